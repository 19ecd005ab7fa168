#include "boot/starting/linux_loader.h"

#include <algorithm>

#include "boot/boot_errors.h"
#include "boot/detection/efi_loaders.h"
#include "boot/detection/os_iterator.h"
#include "boot/detection/partition_helper.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/grub_reference.h"
#include "boot/grub/loader_detection.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/repair/covered_esp.h"
#include "boot/starting/boot_code.h"
#include "boot/starting/esp_fixer.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "common/quote_for_shell.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/holders.h"
#include "engine/model/lost_volumes.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "texts/boot_repair.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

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

bool isInMenuOfOtherDisk(const ComputerPtr& computer, const PartitionPtr& partition) {
  // A damaged image on its own disk still passes for a loader there, with the first partition's menu.
  const DiskPtr disk = partition->getDisk();
  if (detectLegacyGrubLoader(GrubLayout::create(disk, disk->getSectorAccess()))) return false;
  return std::ranges::any_of(all(createOsIterator(computer)), [&](const OsPtr& system) {
    return samePartition(system->getBootPartition(), partition) ||
           (!system->isGuess() && samePartition(system->getSystemPartition(), partition));
  });
}

struct Room {
  std::uint64_t first, count;
};

/// Of no less than isBlank reads at once.
bool isUnused(stddisk& disk, const Room& room) {
  const std::uint64_t step = (1 << 17) / disk.sectorSize();
  for (std::uint64_t sector = room.first + room.count; sector > room.first;) {
    sector = std::max(room.first + step, sector) - step;
    if (!isBlank(disk, sector)) return false;
  }
  return true;
}

/// Where a BIOS boot partition would take nothing from anybody: in front of the first partition, as its installers have
/// it, or behind another one. Nothing where a tool that writes the GPT would put its second copy over a volume.
std::optional<Room> findRoomForLoader(const DiskPtr& view) {
  stddisk* disk = findDiskByNumber(engineNumberOf(view->getIdentifier()));
  const GptTableHolder* gpt = disk ? disk->getLayout().gpt() : nullptr;
  if (!gpt || isGptCopyKeptOffEnd(*disk)) return std::nullopt;
  const std::uint64_t mebibyte = (1 << 20) / disk->sectorSize(), firstUsable = gptSectors(*disk) + 1;
  const std::vector<PartitionPtr> partitions = all(view->getPartitions());
  const auto isFree = [&](const Room& room) {
    const auto isInIt = [&](std::uint64_t first, std::uint64_t count) {
      return rangesOverlap(first, count, room.first, room.count);
    };
    return room.first >= gpt->table->firstUsable && room.first + room.count - 1 <= gpt->table->lastUsable &&
           std::ranges::none_of(
               partitions,
               [&](const PartitionPtr& each) { return isInIt(each->getStartSector(), each->getSectorCount()); }) &&
           std::ranges::none_of(disk->lostVolumes,
                                [&](const LostVolume& each) { return isInIt(each.first, each.count); });
  };
  // What lies right in front of a partition there is an old loader. Elsewhere it may be a volume that no search has
  // met.
  const Room usual = {firstUsable, mebibyte - firstUsable};
  if (isFree(usual) && (!isFree({mebibyte, 1}) || isUnused(*disk, usual))) return usual;
  for (const PartitionPtr& each : partitions) {
    const std::uint64_t end = each->getStartSector() + each->getSectorCount();
    const Room behind = {(end + mebibyte - 1) / mebibyte * mebibyte, mebibyte};
    if (isFree(behind) && isBlank(*disk, end) && isUnused(*disk, behind)) return behind;
  }
  return std::nullopt;
}

Error adviseBiosBootPartition(const DiskPtr& disk) {
  const std::optional<Room> room = findRoomForLoader(disk);
  if (!room) return Common::ErrorRecord::createWide(BootError::advice, catalogueTexts[Text::noRoomForLoader]);
  const std::string path = quoteForShell(findDiskByNumber(engineNumberOf(disk->getIdentifier()))->getPath());
  return RestoreAnywhere::makeError(BootError::advice, Text::makeRoomForLoader,
                                    {std::to_string(room->first), std::to_string(room->first + room->count - 1), path});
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

bool hasLostLinuxLoader(const ComputerPtr& computer, const PartitionPtr& partition) {
  return holdsOwnGrubMenu(partition) && !holdsLinuxLoader(partition->getDisk()) &&
         !isInMenuOfOtherDisk(computer, partition);
}

bool lacksBiosBootPartition(const PartitionPtr& partition) {
  const DiskPtr disk = partition->getDisk();
  const auto isIt = [](const PartitionPtr& each) { return each->getTypeGuid() == Fdisk::GptType::biosBoot; };
  if (disk->getEngineValue266() != Scheme::gpt || findFirst(disk->getPartitions(), isIt)) return false;
  PartitionRoot root(partition);
  std::string path;
  // Where UEFI starts it now, the files of its old loader may have stayed.
  return findGrubFile(root, "core.img", path) && !findGrubFile(root, "x86_64-efi/core.efi", path);
}

Error explainLostLinuxLoader(const PartitionPtr& partition) {
  const DiskPtr disk = partition->getDisk();
  if (hasCoveredEsp(disk))
    return Common::ErrorRecord::createWide(BootError::advice, catalogueTexts[Text::efiPartitionIsCovered]);
  Error erased = grubError(Text::loaderWasErased);
  return lacksBiosBootPartition(partition) ? erased.setCause(adviseBiosBootPartition(disk)) : erased;
}

}  // namespace kel
