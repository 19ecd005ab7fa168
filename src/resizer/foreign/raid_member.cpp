#include "resizer/foreign/raid_member.h"

#include <algorithm>
#include <array>
#include <vector>

#include "fdisk/buffer.h"
#include "resizer/foreign/raid_superblock.h"
#include "resizer/foreign/signatures.h"
#include "resizer/recognition.h"

namespace resizer {

namespace {

/// A RAID that the partition, or the disk, is or was a member of.
struct Membership {
  RaidUse use;
  /// No volume in a partition lies over these while the RAID is in use. 0: none.
  std::array<std::uint64_t, 2> ownSectors;

  /// Whether the volume has taken the RAID's place. An older one may lie there, too.
  bool endedWith(const GenericPartitionInfo& volume) const {
    if (volume.type == FSType::none) return false;
    const auto isUnder = [&](std::uint64_t sector) {
      return sector > volume.start && sector - volume.start < volume.fileSystemSize;
    };
    return std::ranges::any_of(ownSectors, isUnder) || use.hadEndedBy(FindBirth(volume).value_or(0));
  }
};

/// A superblock behind the data counts only from the sector first on.
std::vector<Membership> findMemberships(const GenericPartitionInfo& member, std::uint64_t first) {
  constexpr std::uint64_t piece = 512, smallest = 256;  // all places count in such pieces
  const std::uint64_t unit = member.drive->sectorSize(), size = member.size * (unit / piece);
  std::vector<Membership> found;
  if (size < smallest) return found;
  Fdisk::AlignedBuffer buffer(unit);
  for (const std::uint64_t place : {std::uint64_t{0}, std::uint64_t{8}, size / 128 * 128 - 128, (size - 16) / 8 * 8}) {
    const std::uint64_t sector = place * piece / unit;
    // Making any volume but a swap area writes over a superblock in front of the data.
    const bool isLeft = place > 8 ? sector < first : member.type == FSType::linuxSwap;
    if (isLeft || member.drive->io(IoOp::Read, member.start + sector, buffer.data(), 1).failed()) continue;
    const Common::ByteView bytes = Common::ByteView(buffer.data(), unit).part(place * piece % unit);
    const auto superblock = RaidSuperblock::read(bytes, place * piece);
    if (!superblock || (superblock->isExact && superblock->before != place * piece)) continue;
    const bool endsMirror = superblock->use.isMirror && place > 8;
    found.push_back({superblock->use,
                     {findLostData(*member.drive, member.start, *superblock), endsMirror ? member.start + sector : 0}});
  }
  return found;
}

}  // namespace

bool isRaidMember(const GenericPartitionInfo& partition) {
  if (!partition.drive || partition.type == FSType::none) return false;
  // The sectors behind the last cluster are the file system's, too.
  const std::uint64_t end = std::max(partition.fileSystemSize, partition.bootSectorSize);
  const auto isMember = [&](const Membership& one) { return !one.endedWith(partition); };
  return std::ranges::any_of(findMemberships(partition, end), isMember);
}

static GenericPartitionInfo wholeOf(Fdisk::SimpleDisk& disk) {
  GenericPartitionInfo whole;
  whole.drive = &disk;
  whole.size = disk.lastSector() + 1;
  return whole;
}

bool isRaidMember(Fdisk::SimpleDisk& disk, std::span<const GenericPartitionInfo> volumes) {
  const GenericPartitionInfo whole = wholeOf(disk);
  const auto isMember = [&](const Membership& one) {
    return std::ranges::none_of(volumes, [&](const auto& volume) { return one.endedWith(volume); });
  };
  const auto isOfRaid = [&](const std::string& signature) {
    if (signature != "linux_raid_member") return signature.ends_with("_raid_member");
    const std::vector<Membership> found = findMemberships(whole, 0);
    return found.empty() || std::ranges::any_of(found, isMember);  // none: its superblock can't be read any more
  };
  return std::ranges::any_of(findSignatures(disk, 0, whole.size, LookAt::startAndEnd), isOfRaid);
}

bool isRaidOlderThan(Fdisk::SimpleDisk& disk, std::uint64_t birth) {
  const std::vector<Membership> found = findMemberships(wholeOf(disk), 0);
  const auto isOlder = [&](const Membership& one) { return one.use.hadEndedBy(birth); };
  return !found.empty() && std::ranges::all_of(found, isOlder);
}

}  // namespace resizer
