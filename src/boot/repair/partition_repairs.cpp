// What single partitions need so that the firmware or the BIOS can start from them.
#include <boost/endian/buffers.hpp>
#include <cstring>

#include "boot/detection/efi_loaders.h"
#include "boot/detection/windows_files.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/repair/repairs.h"
#include "boot/views/walkers.h"
#include "fdisk/buffer.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

using Common::Error;

/// The part of a FAT or NTFS boot sector by which its code finds the partition.
struct BootSectorPlace {
  static constexpr std::size_t offset = 0x18;

  boost::endian::little_uint16_buf_t sectorsPerTrack, heads;
  boost::endian::little_uint32_buf_t hiddenSectors;
};
static_assert(sizeof(BootSectorPlace) == 8);

LocationPtr findExtentThatBiosStarts(const partition_info& partition) {
  LocationPtr first;
  std::uint32_t lowest = 256;
  for (const LocationPtr& location : partition.getLocations()) {
    const std::uint32_t number = location->getDisk()->getBiosNumber();
    if (number == 0 || number >= lowest) continue;
    first = location;
    lowest = number;
  }
  return first;
}

void addFirmwareEntry(RepairRun& run, const PartitionPtr& esp, const EfiLoader& loader) {
  run.change(loader.system, Text::changedFirmwareMenu, nullptr,
             [&] { return createUefiBootEntry(esp, loader.path, loader.description); });
}

void restoreUefiBootability(RepairRun& run, const PartitionPtr& partition) {
  const std::vector<PartitionPtr> onDisk = all(partition->getDisk()->getPartitions());
  for (const PartitionPtr& esp : isEfiSystemPartition(*partition) ? std::vector{partition} : onDisk) {
    if (!isEfiSystemPartition(*esp) || !belongsToFirmware(esp->getDisk())) continue;
    const std::vector<EfiLoader> loaders = findEfiLoaders(*esp);
    if (!loaders.empty() && loaders.back().system == u"Windows") addFirmwareEntry(run, esp, loaders.back());
  }
}

void restorePartitionBootability(RepairRun& run, const PartitionPtr& partition, const PartitionPtr& before) {
  const DiskPtr disk = partition->getDisk();
  const std::uint32_t from = before ? before->getDisk()->getEngineValue266() : 0, to = disk->getEngineValue266();
  if (from == Scheme::gpt && to == Scheme::gpt) {
    // One that was put back has changed nothing about the EFI system partition beside it.
    if (partition->getOriginIdentifier()) restoreUefiBootability(run, partition);
  } else if (disk->getEngineValue271() != 0) {
    run.change(u"Windows", Text::changedBootSector, partition, [&] { return restoreBootSectorGeometry(partition); });
  }
}

}  // namespace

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
  if (place.hiddenSectors.value() == extent->getStartSector() &&
      place.sectorsPerTrack.value() == geometry.sectorsPerTrack) {
    return {};
  }
  place.sectorsPerTrack = geometry.sectorsPerTrack;
  place.heads = static_cast<std::uint16_t>(geometry.lastHead + 1);
  place.hiddenSectors = static_cast<std::uint32_t>(extent->getStartSector());
  std::memcpy(bytes, &place, sizeof place);
  const Error error = partition->transferSectors(IoOp::Write, 0, sector.data(), 1);
  return error.ok() ? Repair{.changed = true} : Repair{bootError(BootError::bootSectorFailed, error)};
}

void restoreBootabilityOfPartitions(RepairRun& run) {
  for (const PartitionPtr& partition : partitionsOf(*run.computer)) {
    if (!isChangedPartition(run.context, partition)) continue;
    restorePartitionBootability(run, partition, findCounterpartPartition(run.context, partition));
  }
}

void nameRecreatedEspsInFirmware(RepairRun& run) {
  for (const PartitionPtr& esp : partitionsOf(*run.computer)) {
    if (!isEfiSystemPartition(*esp) || !run.isRecreated(esp)) continue;
    if (!belongsToFirmware(esp->getDisk()) || isNamedByFirmware(*esp)) continue;
    const std::vector<EfiLoader> loaders = findEfiLoaders(*esp);
    if (!loaders.empty()) addFirmwareEntry(run, esp, loaders.front());
  }
}

}  // namespace kel
