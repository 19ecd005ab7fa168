/*
 * Writes boot programs into sector 0 of a disk and into the first sectors of an NTFS or FAT
 * volume. Each write starts from what is there: the sectors are read, the program is put into the
 * buffer and the buffer goes back, so the bytes the program doesn't cover are kept. A failed read
 * or write comes out as BootError::bootSectorFailed with its cause inside.
 */
#include "boot/starting/boot_code.h"

#include <algorithm>

#include "common/byte_view.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/boot_programs/boot_programs.h"
#include "resizer/framework/boot_record.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::Error;
namespace FSType = resizer::FSType;

Error asBootSectorFailure(const Error& error) {
  return error.ok() ? error : bootError(BootError::bootSectorFailed, error);
}

Error writeBootImage(partition_info& partition, std::span<const std::uint8_t> image) {
  const std::uint32_t sectorSize = partition.getDisk()->getSectorSize();
  // Rounded up: an image of 1000 bytes takes 2 sectors of 512 bytes, or 1 of 4096.
  const std::uint64_t sectors = Common::divideUp(image.size(), sectorSize);
  constexpr std::uint32_t ntfsBootFileSize = 8192;  // NTFS reserves no sectors, but begins with the file $Boot
  const bool isNtfs = partition.getFileSystemType() == FSType::ntfs;
  // In sectors: 8192 bytes are 16 sectors of 512 or 2 of 4096. A larger image would run into the
  // volume's other data, so it is refused before anything is written.
  const std::uint32_t room = isNtfs ? ntfsBootFileSize / sectorSize : partition.getReservedSectors();
  if (room < sectors) return bootError(BootError::bootSectorFailed);

  Fdisk::AlignedBuffer area(sectors * sectorSize);
  Error error = partition.transferSectors(IoOp::Read, 0, area.data(), sectors);
  if (error.failed()) return asBootSectorFailure(error);
  // Has to come before the image enters the buffer, because a spare is recognised by being equal
  // to the old first sector.
  const std::uint64_t spare = findSpareBootSector(partition, area.bytes());

  resizer::putBootImage(image, area.bytes());
  error = partition.transferSectors(IoOp::Write, 0, area.data(), sectors);
  // A spare of 0 means none. One inside the area just written is left alone too, as a copy of
  // sector 0 would overwrite part of the image.
  if (error.ok() && spare >= sectors) error = partition.transferSectors(IoOp::Write, spare, area.data(), 1);
  return asBootSectorFailure(error);
}

// Looks only at the bytes the program would fill, not at the rest of the sector.
bool isWithoutCode(const Fdisk::AlignedBuffer& sector) {
  return std::ranges::all_of(sector.bytes().first(resizer::mbrBootProgram.size()),
                             [](std::byte byte) { return byte == std::byte{0}; });
}

}  // namespace

std::uint64_t findSpareBootSector(partition_info& partition, std::span<const std::byte> first) {
  const std::uint32_t sectorSize = partition.getDisk()->getSectorSize();
  const auto record = Common::ByteView(first).at<resizer::BootRecord>(0);
  const std::uint64_t place = record ? record->backupSector(partition.getFileSystemType()) : 0;
  // 0 can stand for none, since sector 0 is the first boot sector itself.
  if (place == 0 || place >= partition.getSectorCount() || first.size() < sectorSize) return 0;
  Fdisk::AlignedBuffer spare(sectorSize);
  const bool isEqual = partition.transferSectors(IoOp::Read, place, spare.data(), 1).ok() &&
                       std::ranges::equal(spare.bytes(), first.first(sectorSize));
  return isEqual ? place : 0;
}

bool lacksMbrBootCode(const DiskPtr& disk) {
  Fdisk::AlignedBuffer sector(disk->getSectorSize());
  return disk->transferSectors(IoOp::Read, 0, sector.data(), 1).ok() && isWithoutCode(sector);
}

Repair ensureMbrBootCode(const DiskPtr& disk) {
  Fdisk::AlignedBuffer sector(disk->getSectorSize());
  Error error = disk->transferSectors(IoOp::Read, 0, sector.data(), 1);
  // A sector that has code already ends here as well, with no error and no change.
  if (error.failed() || !isWithoutCode(sector)) return {asBootSectorFailure(error)};
  std::ranges::copy(std::as_bytes(resizer::mbrBootProgram), sector.data());
  error = disk->transferSectors(IoOp::Write, 0, sector.data(), 1);
  return {asBootSectorFailure(error), error.ok()};
}

Error writeNtfsBootCode(const PartitionPtr& partition) {
  if (partition->getFileSystemType() != FSType::ntfs) return bootError(BootError::bootSectorFailed);
  return writeBootImage(*partition, resizer::ntfsBootImage);
}

Error writeFatBootCode(const PartitionPtr& partition) {
  switch (partition->getFileSystemType()) {
    case FSType::fat16:
      return writeBootImage(*partition, resizer::fat16BootImage);
    case FSType::fat32:
      return writeBootImage(*partition, resizer::fat32BootImage);
    default:
      return bootError(BootError::bootSectorFailed);
  }
}

}  // namespace kel
