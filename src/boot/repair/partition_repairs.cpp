// What single partitions need so that the firmware or the BIOS can start from them.
#include <boost/endian/buffers.hpp>
#include <cstring>

#include "boot/detection/boot_sector_probe.h"
#include "boot/detection/efi_loaders.h"
#include "boot/detection/linux_names.h"
#include "boot/detection/windows_files.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/repair/repairs.h"
#include "boot/starting/boot_code.h"
#include "boot/starting/esp_fixer.h"
#include "boot/starting/other_firmware.h"
#include "boot/views/finders.h"
#include "boot/views/walkers.h"
#include "boot/windows/volume_state.h"
#include "fdisk/buffer.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

using Common::Error;

/// The part of a FAT or NTFS boot sector by which its code finds the partition.
struct BootSectorPlace {
  static constexpr std::size_t offset = 0x18;

  // These buffer types are stored as plain bytes without alignment, so the fields lie at 0x18,
  // 0x1A and 0x1C of the sector on any processor.
  boost::endian::little_uint16_buf_t sectorsPerTrack, heads;
  boost::endian::little_uint32_buf_t hiddenSectors;
};
// The structure is copied to and from the sector as a whole; padding would shift the fields and
// overwrite the bytes behind them.
static_assert(sizeof(BootSectorPlace) == 8);

/// The first one where the system doesn't tell how the BIOS counts its disks.
LocationPtr findExtentThatBiosStarts(const partition_info& partition) {
  const std::vector<LocationPtr> locations = partition.getLocations();
  LocationPtr first = locations.empty() ? nullptr : locations.front();
  // Above any number that can win, so the first disk with a number from 1 to 255 replaces it. Of
  // extents on disks numbered 0, 0x81 and 0x80, the third is returned; if all are 0, the first
  // stays.
  std::uint32_t lowest = 256;
  for (const LocationPtr& location : locations) {
    const std::uint32_t number = location->getDisk()->getBiosNumber();
    if (number == 0 || number >= lowest) continue;
    first = location;
    lowest = number;
  }
  return first;
}

/// As its other changes and troubles call it. The partition holds its menu or its folder.
Common::WString nameOfWindowsOn(const RepairRun& run, const PartitionPtr& partition) {
  const WindowsFiles files = findWindowsFiles(*run.computer);
  // A folder names its menus by their index in files.menus, so both have to come from the same
  // detection result.
  const auto holdsMenu = [&](std::size_t menu) { return samePartition(files.menus[menu].partition, partition); };
  for (const WindowsFolder& windows : files.folders) {
    if (samePartition(windows.partition, partition) || std::ranges::any_of(windows.menus, holdsMenu))
      return windows.name;
  }
  return u"Windows";
}

void changeBootFiles(RepairRun& run, const PartitionPtr& partition, const std::function<Repair()>& work) {
  run.change(nameOfWindowsOn(run, partition), Text::changedBootLoader, partition, [&] {
    // The whole disk is asked, because the partition to be changed may be an EFI system partition
    // while the sleeping Windows lies beside it. The test runs inside the change, so a refusal
    // becomes that change's result.
    return hasSleepingWindows(partition->getDisk()) ? Repair{bootError(BootError::hibernated)} : work();
  });
}

/// Whether a store of its own disk, of the kind that such a disk starts by, leads to it.
bool isStartedAlready(const RepairRun& run, const PartitionPtr& system) {
  const DiskPtr disk = system->getDisk();
  const auto kind = disk->getEngineValue266() == Scheme::gpt ? WindowsMenu::efiStore : WindowsMenu::biosStore;
  for (const WindowsMenu& menu : findWindowsFiles(*run.computer).menus) {
    // A store on another disk doesn't count, even if it leads to this system.
    if (menu.kind != kind || !samePartitionLocation(menu.partition->getDisk(), disk)) continue;
    for (const MenuReference& reference : menu.references) {
      const bool isSystem = reference.role == MenuReference::system;
      if (isSystem && samePartition(findCarrier(reference.location, disk), system)) return true;
    }
  }
  return false;
}

/// A copy of data needs nothing.
bool lacksBootManager(const RepairRun& run, const PartitionPtr& partition) {
  // The origin is looked up in the live workspace, so a copy whose original is gone gets false.
  // The origin is tested first because findWindowsSystemOn is a whole detection run.
  const PartitionPtr origin = findOriginInLive(run.context, partition);
  return origin && findWindowsSystemOn(origin) && !isStartedAlready(run, partition);
}

/// For a copy between GPT disks.
void restoreUefiBootability(RepairRun& run, const PartitionPtr& partition) {
  if (isEfiSystemPartition(*partition))
    return changeBootFiles(run, partition, [&] { return runWindowsEspFixers(partition); });
  const std::vector<PartitionPtr> neighbours = all(partition->getDisk()->getPartitions());
  const auto isEsp = [](const PartitionPtr& each) { return isEfiSystemPartition(*each); };
  // Without an EFI system partition on the same disk there is no place for the loader. This is
  // tested before lacksBootManager, which is far more expensive.
  if (std::ranges::none_of(neighbours, isEsp) || !lacksBootManager(run, partition)) return;
  changeBootFiles(run, partition, [&] { return restoreUefiBootabilityFromBios(run.context, partition); });
}

// Compares the partition scheme it came from with the one it is on now. Between GPT disks only
// copies are handled, a change of scheme needs the boot files of the other firmware, and what is
// left, such as MBR to MBR, gets its boot sector corrected.
void restorePartitionBootability(RepairRun& run, const PartitionPtr& partition, const PartitionPtr& before) {
  const DiskPtr disk = partition->getDisk();
  // Without a former partition there is no old scheme to compare, and 0 stands for that.
  const std::uint32_t from = before ? before->getDisk()->getEngineValue266() : 0, to = disk->getEngineValue266();
  if (from == Scheme::gpt && to == Scheme::gpt) {
    // One that was put back has changed nothing about the EFI system partition beside it.
    if (hasOriginIdentifier(partition)) restoreUefiBootability(run, partition);
  } else if ((from == Scheme::mbr && to == Scheme::gpt) || (from == Scheme::gpt && to == Scheme::mbr)) {
    const auto restore = to == Scheme::gpt ? restoreUefiBootabilityFromBios : restoreBiosBootability;
    if (lacksBootManager(run, partition))
      changeBootFiles(run, partition, [&] { return restore(run.context, partition); });
  } else if (disk->getEngineValue271() != 0) {
    run.change(u"Windows", Text::changedBootSector, partition, [&] { return restoreBootSectorGeometry(partition); });
  }
}

/// Every volume that Windows has formatted has its boot code. Only one that starts it has the loader too.
bool startsWindows(partition_info& partition) {
  if (!partition.getEngineFlag2() || !isFatOrNtfs(partition)) return false;
  // The boot code and the file that it loads have to agree: a sector that asks for bootmgr on a
  // volume that has only ntldr doesn't count.
  const BootSectorKind kind = probeBootSector(partition);
  return (kind == BootSectorKind::bootmgr && holdsFile(partition, u"bootmgr")) ||
         (kind == BootSectorKind::ntldr && holdsFile(partition, u"ntldr")) ||
         (kind == BootSectorKind::msDos && holdsFile(partition, u"io.sys"));
}

}  // namespace

// Writes the partition's present start and the disk's geometry into its boot sector, and into the
// spare copy if there is one. An empty result means that there was nothing to do; an error and a
// change can be reported together.
Repair restoreBootSectorGeometry(const PartitionPtr& partition) {
  const LocationPtr extent = isFatOrNtfs(*partition) ? findExtentThatBiosStarts(*partition) : nullptr;
  const std::uint32_t sectorSize = extent ? extent->getDisk()->getSectorSize() : 0;
  if (sectorSize == 0 || extent->getStartSector() == 0) return {};
  Geometry geometry;
  extent->getDisk()->getGeometry(geometry);

  Fdisk::AlignedBuffer sector(sectorSize);
  if (Error error = partition->transferSectors(IoOp::Read, 0, sector.data(), 1); error.failed()) {
    return {bootError(BootError::bootSectorFailed, error)};
  }
  std::byte* const bytes = sector.bytes().data() + BootSectorPlace::offset;
  BootSectorPlace place;
  std::memcpy(&place, bytes, sizeof place);
  // The head count isn't compared: it is renewed along with the others, but a difference in it
  // alone causes no write.
  if (place.hiddenSectors.value() == extent->getStartSector() &&
      place.sectorsPerTrack.value() == geometry.sectorsPerTrack) {
    return {};
  }
  // Must come before the buffer is changed, because the search is given the sector as it was read.
  // Zero means that there is no spare.
  const std::uint64_t spare = findSpareBootSector(*partition, sector.bytes());
  place.sectorsPerTrack = geometry.sectorsPerTrack;
  // Heads are numbered from 0, so a last head of 254 makes 255 heads.
  place.heads = static_cast<std::uint16_t>(geometry.lastHead + 1);
  place.hiddenSectors = static_cast<std::uint32_t>(extent->getStartSector());
  std::memcpy(bytes, &place, sizeof place);
  // The first comes first: the BIOS starts from it.
  Error error = partition->transferSectors(IoOp::Write, 0, sector.data(), 1);
  // Kept apart from the error: if only the spare can't be written, the failure is reported, but so
  // is the change already made to the first sector.
  const bool changed = error.ok();
  if (changed && spare) error = partition->transferSectors(IoOp::Write, spare, sector.data(), 1);
  return {error.ok() ? error : bootError(BootError::bootSectorFailed, error), changed};
}

void restoreChangedPartitions(RepairRun& run) {
  for (const PartitionPtr& partition : partitionsOf(*run.computer)) {
    if (!isChangedPartition(run.context, partition)) continue;
    // The counterpart may be null, for example when a pair names a partition that the snapshot
    // doesn't have.
    restorePartitionBootability(run, partition, findCounterpartPartition(run.context, partition));
  }
}

void restoreMbrBootCode(RepairRun& run) {
  for (const DiskPtr& disk : all(run.computer->getDisks())) {
    const std::vector<PartitionPtr> partitions = all(disk->getPartitions());
    const bool isWritten =
        std::ranges::any_of(partitions, [&](const PartitionPtr& each) { return run.isTouched(each); });
    // The cheap tests come first; startsWindows below reads boot sectors and looks for files on
    // the volumes.
    if (!isWritten || disk->getEngineValue266() != Scheme::mbr || !lacksMbrBootCode(disk)) continue;
    const auto active = std::ranges::find_if(partitions, [](const PartitionPtr& each) { return startsWindows(*each); });
    // Without a volume that starts Windows, the boot code would have nothing to start, so the disk
    // is left as it is.
    if (active == partitions.end()) continue;
    run.change(nameOfWindowsOn(run, *active), Text::changedBootLoader, *active,
               [&] { return ensureMbrBootCode(disk); });
  }
}

// Gives an EFI system partition that was put back, and that no firmware entry names, two ways to
// start: an entry in the firmware's menu and a loader at the fallback path, which firmware tries
// when no entry works.
void makeRecreatedEspsStart(RepairRun& run) {
  for (const PartitionPtr& esp : partitionsOf(*run.computer)) {
    if (!isEfiSystemPartition(*esp) || !run.isRecreated(esp) || isNamedByFirmware(*esp)) continue;
    const std::vector<EfiLoader> loaders = findEfiLoaders(*esp);
    if (loaders.empty()) continue;
    const EfiLoader& first = loaders.front();
    // Only the first loader found decides, and any path other than that of Windows' boot manager
    // is treated as a Linux's.
    const bool isLinuxs = first.path != windowsBootManagerPath();
    const Common::WString system = isLinuxs ? nameOfLinuxOn(esp, first.system) : nameOfWindowsOn(run, esp);
    // An entry is made only if the disk belongs to this firmware; the fallback loader below is
    // handled in either case.
    if (belongsToFirmware(esp->getDisk())) {
      run.change(system, Text::changedFirmwareMenu, nullptr,
                 [&] { return createUefiBootEntry(esp, first.path, first.description); });
    }
    // Beside a Linux, Windows' loader in that place would hide it.
    if (isLinuxs) copyLinuxFallbackLoader(run, esp, system);
    WinESPFixer fixer(esp);
    bool isMissing = false;
    // A check that fails is treated like a loader that is there: nothing is copied over it.
    if (isLinuxs || fixer.isFallbackLoaderMissing(isMissing).failed() || !isMissing) continue;
    changeBootFiles(run, esp, [&] { return changedUnless(fixer.copyLoaderFiles()); });
  }
}

}  // namespace kel
