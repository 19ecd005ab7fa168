// What a member of a Linux RAID tells of itself, wherever its version has the superblock.
#pragma once

#include <cstdint>
#include <optional>

#include "common/byte_view.h"
#include "fdisk/simple_disk.h"

namespace resizer {

struct RaidUse {
  static constexpr std::uint64_t day = 24 * 60 * 60;  // clocks differ by hours

  /// Whether something was made a day or more after the last use. A birth that is still to come proves nothing.
  bool isOlderThan(std::uint64_t birth) const;
  /// Whether it was used a day or more after something was written, as far as both clocks can be trusted.
  bool isNewerThan(std::uint64_t write) const;
  /// Whether a volume that was made then, and lies where the RAID's data does, proves that the RAID is gone.
  bool hadEndedBy(std::uint64_t birth) const { return notesWrites && isOlderThan(birth); }

  bool isMirror = false;     // what it holds isn't longer than itself
  std::uint64_t last = 0;    // in seconds since 1970; 0: it tells none
  bool notesWrites = false;  // nothing was written to it later
};

struct RaidSuperblock {
  /// place: of the bytes, on the disk or in the partition. Nothing for what is no superblock, or a copy of one.
  static std::optional<RaidSuperblock> read(Common::ByteView bytes, std::uint64_t place);

  std::uint64_t before = 0, length = 0;  // in bytes: of the member in front of the superblock, and of all the member
  std::uint64_t data = 0;                // from the member's start to what it holds, in bytes
  bool isExact = true;                   // else before and length are those of the shortest member
  RaidUse use;
};

/// Where the data of a mirror that begins at start would lie, if nothing begins there: a volume over that place has
/// replaced it. 0 for all others.
std::uint64_t findLostData(Fdisk::SimpleDisk& disk, std::uint64_t start, const RaidSuperblock& raid);

}  // namespace resizer
