#include "resizer/foreign/raid_member.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/foreign/signatures.h"

namespace resizer {

bool isRaidMember(const GenericPartitionInfo& partition) {
  using boost::endian::little_uint32_buf_t, boost::endian::little_uint64_buf_t;
  constexpr std::uint32_t magic = 0xA92B4EFC;
  constexpr std::uint64_t piece = 512, smallest = 256;  // all places count in such pieces
  if (!partition.drive || partition.type == FSType::none) return false;
  const std::uint64_t unit = partition.drive->sectorSize(), size = partition.size * (unit / piece);
  if (size < smallest) return false;
  const std::uint64_t old = size / 128 * 128 - 128, place = (size - 16) / 8 * 8;
  // The sectors behind the last cluster are the file system's, too.
  const std::uint64_t end = std::max(partition.fileSystemSize, partition.bootSectorSize);
  Fdisk::AlignedBuffer buffer(unit);
  const auto isSuperblockAt = [&](std::uint64_t at, std::uint32_t major) {
    const std::uint64_t sector = at * piece / unit;
    if (sector < end || partition.drive->io(IoOp::Read, partition.start + sector, buffer.data(), 1).failed()) {
      return false;
    }
    const Common::ByteView bytes(buffer.data(), unit);
    constexpr std::size_t ownPlace = 144;
    return bytes.at<little_uint32_buf_t>(0)->value() == magic && bytes.at<little_uint32_buf_t>(4)->value() == major &&
           (major == 0 || bytes.at<little_uint64_buf_t>(ownPlace)->value() == at);
  };
  return isSuperblockAt(old, 0) || isSuperblockAt(place, 1);
}

bool isRaidMember(Fdisk::SimpleDisk& disk) {
  const auto isOfRaid = [](const std::string& signature) { return signature.ends_with("_raid_member"); };
  return std::ranges::any_of(findSignatures(disk, 0, disk.lastSector() + 1, LookAt::startAndEnd), isOfRaid);
}

}  // namespace resizer
