#include "boot/starting/boot_code.h"

#include <algorithm>

#include "common/byte_view.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/boot_programs/boot_programs.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::Error;
namespace FSType = resizer::FSType;

Error asBootSectorFailure(const Error& error) {
  return error.ok() ? error : bootError(BootError::bootSectorFailed, error);
}

/// Number: the type of the parameter at spareAt, which says where the spare boot sector lies; 0 for none.
template <class Number>
Error writeBootImage(partition_info& partition, std::span<const std::uint8_t> image, std::size_t spareAt) {
  const std::uint32_t sectorSize = partition.getDisk()->getSectorSize();
  const std::uint64_t sectors = Common::divideUp(image.size(), sectorSize);
  constexpr std::uint32_t ntfsBootFileSize = 8192;  // NTFS reserves no sectors, but begins with the file $Boot
  const bool isNtfs = partition.getFileSystemType() == FSType::ntfs;
  const std::uint32_t room = isNtfs ? ntfsBootFileSize / sectorSize : partition.getReservedSectors();
  if (room < sectors) return bootError(BootError::bootSectorFailed);

  Fdisk::AlignedBuffer area(sectors * sectorSize), spare(sectorSize);
  Error error = partition.transferSectors(IoOp::Read, 0, area.data(), sectors);
  if (error.failed()) return asBootSectorFailure(error);
  const std::uint64_t place = spareAt ? *Common::ByteView(area.bytes()).at<Number>(spareAt) : 0;
  const bool hasSpare = place >= sectors && place < partition.getSectorCount() &&
                        partition.transferSectors(IoOp::Read, place, spare.data(), 1).ok() &&
                        std::equal(spare.data(), spare.data() + sectorSize, area.data());

  resizer::putBootImage(image, area.bytes());
  error = partition.transferSectors(IoOp::Write, 0, area.data(), sectors);
  if (error.ok() && hasSpare) error = partition.transferSectors(IoOp::Write, place, area.data(), 1);
  return asBootSectorFailure(error);
}

bool isWithoutCode(const Fdisk::AlignedBuffer& sector) {
  return std::ranges::all_of(sector.bytes().first(resizer::mbrBootProgram.size()),
                             [](std::byte byte) { return byte == std::byte{0}; });
}

}  // namespace

bool lacksMbrBootCode(const DiskPtr& disk) {
  Fdisk::AlignedBuffer sector(disk->getSectorSize());
  return disk->transferSectors(IoOp::Read, 0, sector.data(), 1).ok() && isWithoutCode(sector);
}

Repair ensureMbrBootCode(const DiskPtr& disk) {
  Fdisk::AlignedBuffer sector(disk->getSectorSize());
  Error error = disk->transferSectors(IoOp::Read, 0, sector.data(), 1);
  if (error.failed() || !isWithoutCode(sector)) return {asBootSectorFailure(error)};
  std::ranges::copy(std::as_bytes(resizer::mbrBootProgram), sector.data());
  error = disk->transferSectors(IoOp::Write, 0, sector.data(), 1);
  return {asBootSectorFailure(error), error.ok()};
}

Error writeNtfsBootCode(const PartitionPtr& partition) {
  constexpr std::size_t sectorCountAt = 40;  // the spare lies behind the last
  if (partition->getFileSystemType() != FSType::ntfs) return bootError(BootError::bootSectorFailed);
  return writeBootImage<std::uint64_t>(*partition, resizer::ntfsBootImage, sectorCountAt);
}

Error writeFatBootCode(const PartitionPtr& partition) {
  constexpr std::size_t spareSectorAt = 50;
  switch (partition->getFileSystemType()) {
    case FSType::fat16:
      return writeBootImage<std::uint16_t>(*partition, resizer::fat16BootImage, 0);
    case FSType::fat32:
      return writeBootImage<std::uint16_t>(*partition, resizer::fat32BootImage, spareSectorAt);
    default:
      return bootError(BootError::bootSectorFailed);
  }
}

}  // namespace kel
