// Hands the disks of a commit to the repair of Linux's loaders and files, and tells of a Linux that has no loader left.
#include <algorithm>

#include "boot/detection/efi_loaders.h"
#include "boot/detection/linux_names.h"
#include "boot/detection/os_iterator.h"
#include "boot/detection/partition_helper.h"
#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/grub_reference.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/uefi/linux_esp_fixers.h"
#include "boot/linux/retarget_computer.h"
#include "boot/linux_files/hibernation.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/repair/covered_esp.h"
#include "boot/repair/repairs.h"
#include "boot/starting/boot_code.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "boot/views/walkers.h"
#include "resizer/fs_type.h"
#include "texts/boot_repair.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

/// To another disk. What starts the system may still be here.
bool hasGivenPartitionAway(const RepairRun& run, const DiskPtr& disk) {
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
    return run.isTouched(partition) || (former && former->getNumber(0) != partition->getNumber(0));
  });
}

/// As the snapshot has it, and as its systems know it besides.
std::vector<PartitionPtr> findOldSidesOf(const RestoreContext& context, const PartitionPtr& partition) {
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
  RestoreAnywhere::PartitionPairs pairs, unknown;
  for (const auto& [disk, oldDisk] : disks) {
    for (const PartitionPtr& partition : all(disk->getPartitions())) {
      const std::vector<PartitionPtr> sides = findOldSidesOf(context, partition);
      for (const PartitionPtr& old : sides) pairs.emplace_back(partition, old);
      if (sides.empty()) unknown.emplace_back(partition, partition);
    }
  }
  // Last, because the number that they have now may have been another's.
  pairs.insert(pairs.end(), unknown.begin(), unknown.end());
  return pairs;
}

std::unique_ptr<CommonEspFixer> makeEspFixer(const PartitionPtr& esp, const UefiLoaderFile& file) {
  if (file.kind == UefiLoaderFile::grubLegacy) return std::make_unique<Grub1::RhelEspFixer>(esp);
  if (file.kind == UefiLoaderFile::elilo)
    return std::make_unique<Lilo::ELiloEspFixer>(esp, toFirmwarePath(file.configPath()));
  return std::make_unique<Grub2::Grub2EspFixer>(esp, toFirmwarePath(file.loaderPath()));
}

bool holdsLinuxLoader(const DiskPtr& disk) {
  const auto isLinuxs = [](const EfiLoader& loader) { return loader.path != windowsBootManagerPath(); };
  const auto holdsOne = [&](const PartitionPtr& partition) {
    return std::ranges::any_of(findEfiLoaders(*partition), isLinuxs) || !findUefiLoaderFiles(partition).empty() ||
           (holdsBiosLoader(disk, partition->getSectorAccess()) && !lacksMbrBootCode(disk));
  };
  return holdsBiosLoader(disk, disk->getSectorAccess()) || std::ranges::any_of(all(disk->getPartitions()), holdsOne);
}

/// The menu in a backup of a system's files names the file systems that it was copied from.
bool isMenuOfOtherDisk(const std::string& menu, const DiskPtr& disk) {
  const auto isNamed = [&](const PartitionPtr& partition) {
    const std::string uuid = PartitionHelper(partition).getUuid();
    return !uuid.empty() && bufferContainsString(menu, uuid);
  };
  return (bufferContainsString(menu, "--fs-uuid") || bufferContainsString(menu, "root=UUID=")) &&
         !findFirst(disk->getPartitions(), isNamed);
}

bool holdsOwnGrubMenu(const PartitionPtr& partition) {
  PartitionRoot root(partition);
  std::string path;
  return resizer::IsLinuxFamily(partition->getFileSystemType()) && openConfigFile(root, path) &&
         !isMenuOfOtherDisk(readPartitionPath(partition, path).value_or(""), partition->getDisk());
}

bool isInMenuOfOtherDisk(const RepairRun& run, const PartitionPtr& partition) {
  // A damaged image on its own disk still passes for a loader there, with the first partition's menu.
  const DiskPtr disk = partition->getDisk();
  if (detectLegacyGrubLoader(GrubLayout::create(disk, disk->getSectorAccess()))) return false;
  return std::ranges::any_of(all(createOsIterator(run.computer)), [&](const OsPtr& system) {
    return samePartition(system->getBootPartition(), partition) ||
           (!system->isGuess() && samePartition(system->getSystemPartition(), partition));
  });
}

Error explainMissingLoader(const DiskPtr& disk) {
  if (!hasCoveredEsp(disk)) return grubError(Text::loaderWasErased);
  return Common::ErrorRecord::createWide(BootError::advice, catalogueTexts[Text::efiPartitionIsCovered]);
}

}  // namespace

bool holdsBiosLoader(const DiskPtr& disk, const SectorsPtr& sectors) {
  std::string sector;
  if (sectors) traceWhatIsThrown([&] { sector = readBootSector(*sectors); });
  for (const char* name : {"LILO", "SYSLINUX", "EXTLINUX"}) {
    if (bufferContainsString(sector, name)) return true;
  }
  return holdsBiosGrub(disk, sectors);
}

void retargetLinuxSystems(RepairRun& run) {
  RestoreAnywhere::DiskPairs disks;
  for (const DiskPtr& disk : all(run.computer->getDisks())) {
    if (!isWritten(run, disk)) continue;
    DiskPtr old = findRelatedSnapshotDisk(run.context, disk);
    if (!old) old = findSnapshotDisk(run.context, disk);
    if (old)
      trace("Mapping from %s to %s", narrowBytes(old->getStrId()).c_str(), narrowBytes(disk->getStrId()).c_str());
    disks.emplace_back(disk, old ? old : disk);
  }
  if (!disks.empty()) traceFailure(RestoreAnywhere::retargetComputer(disks, pairPartitionsOf(run.context, disks), run));
}

void copyLinuxFallbackLoader(RepairRun& run, const PartitionPtr& esp, const Common::WString& system) {
  for (const UefiLoaderFile& file : findUefiLoaderFiles(esp)) {
    const auto fixer = makeEspFixer(esp, file);
    bool applies = false, isMissing = false;
    if (fixer->isApplicable(applies).failed() || !applies) continue;
    if (fixer->isFallbackLoaderMissing(isMissing).failed() || !isMissing) return;
    return run.change(system, Text::changedBootLoader, esp, [&]() -> Repair {
      if (const Error asleep = RestoreAnywhere::checkAwake(esp); asleep.failed()) return {asleep};
      const Error error = fixer->copyLoaderFiles();
      return changedUnless(error.ok() ? error : grubError(Text::fallbackLoaderNotCopied).setCause(error));
    });
  }
}

void reportErasedLinuxLoaders(RepairRun& run) {
  if (!run.isComplete()) return;
  for (const PartitionPtr& partition : partitionsOf(*run.computer)) {
    if (!run.isRecreated(partition) || !holdsOwnGrubMenu(partition)) continue;
    if (!holdsLinuxLoader(partition->getDisk()) && !isInMenuOfOtherDisk(run, partition))
      run.reportTrouble(nameOfLinuxOn(partition), explainMissingLoader(partition->getDisk()));
  }
}

void noteLostBiosBootPartitions(RepairRun& run) {
  if (!run.isComplete()) return;
  for (const DiskPtr& disk : all(run.computer->getDisks())) {
    const SectorsPtr sectors = disk->getSectorAccess();
    if (disk->getEngineValue266() != Scheme::gpt || !isWritten(run, disk) || !holdsBiosGrub(disk, sectors)) continue;
    const std::string code = readBootSector(*sectors);
    const std::uint64_t core = pointerIn<CorePointer>(code).sector.value();
    const auto holdsIt = [&](const PartitionPtr& each) {
      return core >= each->getStartSector() && core - each->getStartSector() < each->getSectorCount();
    };
    if (!isGrub2BootImage(code) || findFirst(disk->getPartitions(), holdsIt)) continue;
    const auto grub = readBiosGrubReference(*GrubLayout::createRegular(disk, sectors));
    const PartitionPtr partition = grub ? grub->identify() : nullptr;
    run.note(partition ? nameOfLinuxOn(partition) : Common::WString(u"GRUB"),
             RestoreAnywhere::formatMessage(catalogueTexts[Text::biosBootPartitionIsLost], {std::to_string(core)}));
  }
}

}  // namespace kel
