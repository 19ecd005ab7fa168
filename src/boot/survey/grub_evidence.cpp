// Asks each GRUB of the disks that are written for the slot and the kind of table that it knows its partition by.
#include "boot/detection/linux_names.h"
#include "boot/grub/grub_reference.h"
#include "boot/grub/partition_root.h"
#include "boot/starting/linux_loader.h"
#include "boot/survey/evidence_sources.h"
#include "boot/views/trace.h"

namespace kel {
namespace {

// Two partitions matter here: the one that the loader lies on and the one that its reference leads
// to. Only the second can get a claim, but the system is listed if either is a find, since it
// needs both to start.
void take(Evidence& evidence, const std::optional<GrubReference>& reference, bool liesOnFind) {
  const PartitionPtr partition = reference ? reference->identify() : nullptr;
  if (!partition) return;
  if (evidence.isFind(partition))
    evidence.claim(partition, {.number = reference->number, .isInGpt = reference->scheme == Scheme::gpt});
  if (liesOnFind || evidence.isFind(partition)) evidence.addSystem(nameOfLinuxOn(partition));
}

void takeBootSector(Evidence& evidence, const DiskPtr& disk, const SectorsPtr& sectors, bool liesOnFind) {
  traceWhatIsThrown([&] { take(evidence, readBiosGrubReference(RegularGrubLayout(disk, sectors)), liesOnFind); });
}

void takeLoadersOf(Evidence& evidence, const PartitionPtr& partition) {
  const bool isFind = evidence.isFind(partition);
  takeBootSector(evidence, partition->getDisk(), partition->getSectorAccess(), isFind);
  for (const UefiLoaderFile& file : findUefiLoaderFiles(partition))
    traceWhatIsThrown([&] { take(evidence, readUefiGrubReference(partition, file), isFind); });
}

bool holdsFilesOfBiosGrub(const PartitionPtr& partition) {
  PartitionRoot root(partition);
  std::string path;
  // The lookup that succeeds leaves its result in path, and openConfigFile goes on from there, so
  // it has to come last. GRUB 2 has core.img, GRUB Legacy has stage2.
  return (findGrubFile(root, "core.img", path) || findGrubFile(root, "stage2", path)) && openConfigFile(root, path);
}

/// The code in an MBR that isn't GRUB's starts the active partition, and some BIOSes pass over a disk that has none.
void markActive(Evidence& evidence) {
  std::vector<PartitionPtr> primaries = evidence.finds();
  std::erase_if(primaries, [](const PartitionPtr& find) {
    return find->getDisk()->getEngineValue266() != Scheme::mbr || find->getNumber(0) > primarySlots;
  });
  // Two passes, because makeActive keeps the first for each disk. If find 1 has only GRUB's files
  // and find 2 has GRUB in its boot sector, a single loop would choose find 1; this way it is find
  // 2.
  for (const PartitionPtr& find : primaries) {
    if (holdsBiosGrub(find->getDisk(), find->getSectorAccess())) evidence.makeActive(find);
  }
  for (const PartitionPtr& find : primaries) {
    if (holdsFilesOfBiosGrub(find)) evidence.makeActive(find);
  }
}

void takeLostLoader(Evidence& evidence, const PartitionPtr& find) {
  if (!hasLostLinuxLoader(evidence.computer(), find)) return;
  const Common::WString name = nameOfLinuxOn(find);
  // The survey later strikes this name from the systems that start, even if a loader's reference
  // has already put it there.
  evidence.addWithoutLoader(name);
  if (lacksBiosBootPartition(find)) evidence.addStoppedByGpt({find->getDisk(), name});
}

}  // namespace

void surveyGrub(Evidence& evidence) {
  for (const DiskPtr& disk : all(evidence.computer()->getDisks())) {
    if (!evidence.isWritten(disk)) continue;
    // An MBR lies on no partition, hence false: its system counts only if the reference leads to a
    // find.
    takeBootSector(evidence, disk, disk->getSectorAccess(), false);
    // Partitions that were there all along are asked too, as their loaders may lead to a find.
    for (const PartitionPtr& partition : all(disk->getPartitions())) takeLoadersOf(evidence, partition);
  }
  for (const PartitionPtr& find : evidence.finds()) takeLostLoader(evidence, find);
  markActive(evidence);
}

}  // namespace kel
