// Hands the disks of a commit to the repair of Linux's loaders and files, and tells of a Linux that has no loader left.
#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/grub_reference.h"
#include "boot/grub/uefi/linux_esp_fixers.h"
#include "boot/linux/retarget_computer.h"
#include "boot/linux_files/hibernation.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/repair/repairs.h"
#include "boot/starting/linux_loader.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/boot_repair.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

/// To another disk. What starts the system may still be here.
bool hasGivenPartitionAway(const RepairRun& run, const DiskPtr& disk) {
  // Each former partition is followed to where it is now. One that no longer exists doesn't count,
  // only one that is found on another disk.
  const DiskPtr old = findSnapshotDisk(run.context, disk);
  return findFirst(old ? old->getPartitions() : nullptr, [&](const PartitionPtr& former) {
           const PartitionPtr now = findResultingPartition(run.context, former);
           return now && !samePartitionLocation(now->getDisk(), disk);
         }) != nullptr;
}

bool isWritten(const RepairRun& run, const DiskPtr& disk) {
  if (hasGivenPartitionAway(run, disk)) return true;
  return std::ranges::any_of(all(disk->getPartitions()), [&](const PartitionPtr& partition) {
    const PartitionPtr former = findFormerPartition(run.context, partition);
    // A partition that nobody touched may still have got another number, say 2 instead of 3 after
    // one before it was deleted. Linux device names and GRUB's settings can contain that number,
    // so its disk has to be handled too.
    return run.isTouched(partition) || (former && former->getNumber(0) != partition->getNumber(0));
  });
}

/// As the snapshot has it, and as its systems know it besides.
std::vector<PartitionPtr> findOldSidesOf(const RestoreContext& context, const PartitionPtr& partition) {
  // The counterpart comes first, then what the pairs name. The pairs are needed even when the
  // counterpart is found, because findFormerPartition stops at the partition's own identifier.
  // Nulls and repeated partitions are left out, so a pair of a partition with itself adds nothing
  // new.
  std::vector<PartitionPtr> sides;
  const auto add = [&](const PartitionPtr& old) {
    const auto isIt = [&](const PartitionPtr& each) { return samePartition(each, old); };
    if (old && std::ranges::none_of(sides, isIt)) sides.push_back(old);
  };
  add(findCounterpartPartition(context, partition));
  for (const PartitionPair& pair : context.partitionPairs) {
    if (partitionHasIdentifier(partition, pair.resulting))
      add(findPartitionsInWorkspace(context.snapshotWorkspace, pair.former));
  }
  return sides;
}

RestoreAnywhere::PartitionPairs pairPartitionsOf(const RestoreContext& context,
                                                 const RestoreAnywhere::DiskPairs& disks) {
  // One live partition may appear in several pairs, one for each old side.
  RestoreAnywhere::PartitionPairs pairs, unknown;
  for (const auto& [disk, oldDisk] : disks) {
    for (const PartitionPtr& partition : all(disk->getPartitions())) {
      const std::vector<PartitionPtr> sides = findOldSidesOf(context, partition);
      for (const PartitionPtr& old : sides) pairs.emplace_back(partition, old);
      // Without an old side it stands for itself.
      if (sides.empty()) unknown.emplace_back(partition, partition);
    }
  }
  // Last, because the number that they have now may have been another's.
  pairs.insert(pairs.end(), unknown.begin(), unknown.end());
  return pairs;
}

// GRUB 2 is the default: a kind that isn't one of the two tested gets its fixer.
std::unique_ptr<CommonEspFixer> makeEspFixer(const PartitionPtr& esp, const UefiLoaderFile& file) {
  if (file.kind == UefiLoaderFile::grubLegacy) return std::make_unique<Grub1::RhelEspFixer>(esp);
  if (file.kind == UefiLoaderFile::elilo)
    return std::make_unique<Lilo::ELiloEspFixer>(esp, toFirmwarePath(file.configPath()));
  return std::make_unique<Grub2::Grub2EspFixer>(esp, toFirmwarePath(file.loaderPath()));
}

}  // namespace

void retargetLinuxSystems(RepairRun& run) {
  RestoreAnywhere::DiskPairs disks;
  for (const DiskPtr& disk : all(run.computer->getDisks())) {
    if (!isWritten(run, disk)) continue;
    // The disk it was copied from has precedence over one with its own identifier, since the
    // systems on a copy still know the values of the original.
    DiskPtr old = findRelatedSnapshotDisk(run.context, disk);
    if (!old) old = findSnapshotDisk(run.context, disk);
    if (old)
      trace("Mapping from %s to %s", narrowBytes(old->getStrId()).c_str(), narrowBytes(disk->getStrId()).c_str());
    // A disk without an old side is paired with itself. It must not be dropped, because
    // pairPartitionsOf looks only at the partitions of the disks in this list.
    disks.emplace_back(disk, old ? old : disk);
  }
  if (!disks.empty()) traceFailure(RestoreAnywhere::retargetComputer(disks, pairPartitionsOf(run.context, disks), run));
}

// Makes at most one change, for the first loader file whose fixer applies. A file whose fixer
// doesn't apply, or can't tell, is passed over.
void copyLinuxFallbackLoader(RepairRun& run, const PartitionPtr& esp, const Common::WString& system) {
  for (const UefiLoaderFile& file : findUefiLoaderFiles(esp)) {
    const auto fixer = makeEspFixer(esp, file);
    bool applies = false, isMissing = false;
    if (fixer->isApplicable(applies).failed() || !applies) continue;
    // This ends the search instead of trying the next file: once a fixer applies, a fallback
    // loader that is there, or a check that failed, means that nothing is copied.
    if (fixer->isFallbackLoaderMissing(isMissing).failed() || !isMissing) return;
    return run.change(system, Text::changedBootLoader, esp, [&]() -> Repair {
      // Has to come before the copying: a hibernated system keeps its view of mounted file systems
      // in memory, and files written meanwhile could damage them when it wakes.
      if (const Error asleep = RestoreAnywhere::checkAwake(esp); asleep.failed()) return {asleep};
      const Error error = fixer->copyLoaderFiles();
      return changedUnless(error.ok() ? error : grubError(Text::fallbackLoaderNotCopied).setCause(error));
    });
  }
}

void reportErasedLinuxLoaders(RepairRun& run) {
  if (!run.isComplete()) return;
  for (const PartitionPtr& partition : partitionsOf(*run.computer)) {
    if (run.isRecreated(partition) && hasLostLinuxLoader(run.computer, partition))
      run.reportTrouble(nameOfLinuxOn(partition), explainLostLinuxLoader(partition));
  }
}

// GRUB's boot sector holds the number of the sector where its core image begins. If no partition
// of the disk contains that sector any more, the partition that held the image is gone, and the
// user gets a note with the number; nothing is written.
void noteLostBiosBootPartitions(RepairRun& run) {
  if (!run.isComplete()) return;
  for (const DiskPtr& disk : all(run.computer->getDisks())) {
    const SectorsPtr sectors = disk->getSectorAccess();
    if (disk->getEngineValue266() != Scheme::gpt || !isWritten(run, disk) || !holdsBiosGrub(disk, sectors)) continue;
    const std::string code = readBootSector(*sectors);
    // Means something only in a GRUB 2 boot sector, so it isn't used until isGrub2BootImage has
    // passed below.
    const std::uint64_t core = pointerIn<CorePointer>(code).sector.value();
    const auto holdsIt = [&](const PartitionPtr& each) {
      // The first comparison keeps the unsigned subtraction from wrapping. For a partition with
      // start 34 and 2014 sectors, sector 2047 is inside (2013 < 2014) and 2048 is not.
      return core >= each->getStartSector() && core - each->getStartSector() < each->getSectorCount();
    };
    if (!isGrub2BootImage(code) || findFirst(disk->getPartitions(), holdsIt)) continue;
    const auto grub = readBiosGrubReference(*GrubLayout::createRegular(disk, sectors));
    // The name comes from the partition that GRUB's own reference leads to; when it leads nowhere,
    // the note is filed under GRUB.
    const PartitionPtr partition = grub ? grub->identify() : nullptr;
    run.note(partition ? nameOfLinuxOn(partition) : Common::WString(u"GRUB"),
             RestoreAnywhere::formatMessage(catalogueTexts[Text::biosBootPartitionIsLost], {std::to_string(core)}));
  }
}

}  // namespace kel
