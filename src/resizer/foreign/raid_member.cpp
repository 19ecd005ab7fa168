#include "resizer/foreign/raid_member.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/foreign/signatures.h"

namespace resizer {

/// Whether a Linux RAID has its superblock at the end of the volume, behind the file system.
static bool hasSuperblockBehind(const GenericPartitionInfo& volume, std::uint64_t fileSystemEnd) {
  using boost::endian::little_uint32_buf_t, boost::endian::little_uint64_buf_t;
  constexpr std::uint32_t magic = 0xA92B4EFC;
  constexpr std::uint64_t piece = 512, smallest = 256;  // all places count in such pieces
  const std::uint64_t unit = volume.drive->sectorSize(), size = volume.size * (unit / piece);
  if (size < smallest) return false;
  const std::uint64_t old = size / 128 * 128 - 128, place = (size - 16) / 8 * 8;
  Fdisk::AlignedBuffer buffer(unit);
  const auto isSuperblockAt = [&](std::uint64_t at, std::uint32_t major) {
    const std::uint64_t sector = at * piece / unit;
    if (sector < fileSystemEnd || volume.drive->io(IoOp::Read, volume.start + sector, buffer.data(), 1).failed()) {
      return false;
    }
    const Common::ByteView bytes(buffer.data(), unit);
    constexpr std::size_t ownPlace = 144;
    return bytes.at<little_uint32_buf_t>(0)->value() == magic && bytes.at<little_uint32_buf_t>(4)->value() == major &&
           (major == 0 || bytes.at<little_uint64_buf_t>(ownPlace)->value() == at);
  };
  return isSuperblockAt(old, 0) || isSuperblockAt(place, 1);
}

bool isRaidMember(const GenericPartitionInfo& partition) {
  if (!partition.drive || partition.type == FSType::none) return false;
  // The sectors behind the last cluster are the file system's, too.
  return hasSuperblockBehind(partition, std::max(partition.fileSystemSize, partition.bootSectorSize));
}

bool isRaidMember(Fdisk::SimpleDisk& disk) {
  GenericPartitionInfo whole;
  whole.drive = &disk;
  whole.size = disk.lastSector() + 1;
  // Behind a superblock near its start, a disk of a RAID has no partitions: theirs is what an earlier use has left.
  const auto isOfRaid = [&](const std::string& signature) {
    return signature == "linux_raid_member" ? hasSuperblockBehind(whole, 0) : signature.ends_with("_raid_member");
  };
  return std::ranges::any_of(findSignatures(disk, 0, whole.size, LookAt::startAndEnd), isOfRaid);
}

}  // namespace resizer
