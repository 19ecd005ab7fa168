#include "boot/maker_loader/boot_sector_info.h"

#include <boost/endian/buffers.hpp>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/fs_type.h"

namespace LoaderActivator {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
namespace FSType = resizer::FSType;

constexpr std::size_t portion = 512, signatureAt = 510;
constexpr std::uint16_t signature = 0xAA55;

bootsect_info::bootsect_info(std::uint32_t fileSystemType, std::span<const std::byte> sector)
    : fileSystemType_(fileSystemType) {
  const Common::ByteView bytes(sector);
  const auto word = [&](std::uint64_t offset) { return bytes.at<little_uint16_buf_t>(offset)->value(); };
  const bool isFat16 = fileSystemType == FSType::fat16, isFat32 = fileSystemType == FSType::fat32;
  if (isFat16 || isFat32 || fileSystemType == FSType::ntfs) sectorsPerCluster_ = *bytes.at<std::uint8_t>(13);
  if (isFat16 || isFat32) {
    reservedSectors_ = word(14);
    fatCount_ = *bytes.at<std::uint8_t>(16);
  }
  if (isFat16) {
    rootEntryCount_ = word(17);
    sectorsPerFat_ = word(22);
  }
  if (isFat32) sectorsPerFat_ = bytes.at<little_uint32_buf_t>(36)->value();
}

Common::Error readBootSectorInfo(kel::disk_info& disk, std::uint64_t sector, std::uint32_t fileSystemType,
                                 std::shared_ptr<bootsect_info>& out) {
  out = nullptr;
  const std::uint32_t sectorSize = disk.getSectorSize();
  Fdisk::AlignedBuffer buffer(sectorSize);
  const Common::Error error = disk.transferSectors(IoOp::Read, sector, buffer.data(), 1);
  return error.failed() ? error : parseBootSectorInfo(buffer.bytes().first(sectorSize), fileSystemType, out);
}

Common::Error parseBootSectorInfo(std::span<const std::byte> sector, std::uint32_t fileSystemType,
                                  std::shared_ptr<bootsect_info>& out) {
  out = nullptr;
  const bool isWhole = !sector.empty() && sector.size() % portion == 0;
  if (!isWhole || Common::ByteView(sector).at<little_uint16_buf_t>(signatureAt)->value() != signature) {
    return kel::invalidBootSectorError();
  }
  out = std::make_shared<bootsect_info>(fileSystemType, sector);
  return {};
}

}  // namespace LoaderActivator
