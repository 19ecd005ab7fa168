// What the search notes on its way, only to keep off it: volumes of kinds that it doesn't restore, and images of disks.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "resizer/file_place.h"
#include "resizer/foreign/raid_superblock.h"
#include "resizer/partition_info.h"

namespace resizer {

/// The sieve hands over each piece of 512 bytes that begins with one of these pairs (LUKS, Linux RAID, XFS, F2FS, HFS+,
/// HFSX, ZFS, Linux RAID of big-endian computers), that has one of the marks below, or that ends like a boot record.
inline constexpr std::array<std::uint16_t, 8> foreignFirstPairs = {0x554C, 0x4EFC, 0x4658, 0x2010,
                                                                   0x2B48, 0x5848, 0x0101, 0x2BA9};
/// They are chosen to stand where the sieve looks anyway.
struct ForeignMark {
  std::uint64_t place;
  std::string_view bytes;
};
inline constexpr std::array<ForeignMark, 4> foreignMarks = {{
    {8, "\xD9\x6A\x60\xCF"},   // bcachefs: part of its magic
    {28, "\x4E\x1A\x45\xCA"},  // bcache: part of its magic
    {36, {"\0\x10\0\0", 4}},   // APFS: its block size
    {48, {"\0\0\1\0", 4}},     // Btrfs: the place of its first superblock
}};

/// Of one disk.
class ForeignNotes {
 public:
  /// Why no partition can lead to a volume.
  enum class Obstacle : std::uint8_t {
    kind,        // it isn't one that the program restores
    diskStart,   // it begins with the disk
    discImage,   // it is the image of a CD or an installer, written over the disk's start
    diskEnd,     // it reaches past the disk's end
    sectorSize,  // not a volume: a table that was made for sectors of another size
  };

  struct Volume {
    std::uint64_t start = 0;
    std::uint64_t length = 0;     // 0: it tells none; never past the disk's end
    std::uint64_t signature = 0;  // the sector that told
    std::string kind;
    bool mayBeSpare = false;   // the kind has spare superblocks that look just like the first
    bool isCutOff = false;     // it claims more than the disk has
    bool isEncrypted = false;  // whatever stands in the clear between its sectors isn't part of it
    bool erasesStart = false;  // making one leaves nothing of what began in its place
    RaidUse raid = {};         // of a member of one
    /// The sector where nothing begins, though the data of a mirror would, or the log of an XFS. 0: none.
    std::uint64_t lostData = 0;
    /// As far as it tells, in seconds since 1970. A BitLocker volume notes only when it was made. 0: nothing.
    std::uint64_t lastUse = 0;
    bool notesWrites = false;    // nothing was written to it after its last use
    bool isWrittenOver = false;  // a part that it can't do without. Of a LUKS, or an ext that had the whole disk
    bool leavesGptCopy = false;  // whoever gives it the whole disk leaves the second copy of an older GPT there
    Obstacle obstacle = Obstacle::kind;
    FindFile findFileAt = {};  // of one without its first superblock. Null where it can't tell
  };

  /// place: of the piece on the disk, in bytes.
  void examine(Fdisk::SimpleDisk& disk, const std::byte* piece, std::uint64_t place);
  /// Adds what libblkid makes of the disk as a whole, unless the sieve has met it. Without partitions, a volume of the
  /// program's own types counts too: no entry can lead to it. So does a table made for sectors of another size.
  void examineWholeDisk(Fdisk::SimpleDisk& disk, bool hasPartitions);
  /// Adds a volume of a kind that only libblkid knows, if one begins at the first whole MiB from the sector on.
  void examineNextBoundary(Fdisk::SimpleDisk& disk, std::uint64_t sector);
  /// Adds a volume of the program's own types that claims more than the disk has, if it still has its folders: it came
  /// from a larger disk, and no entry can lead to it.
  void addCutOff(const GenericPartitionInfo& volume);
  /// Grows with every note.
  std::size_t size() const { return volumes.size() + guestPartitions.size() + extVolumes.size() + lvmVolumes.size(); }

  std::vector<Volume> volumes;
  /// Those of ext, XFS and Windows that have had the whole disk, mostly until it got a table. They may be long gone,
  /// and tell of nothing but what is older than they.
  std::vector<Volume> formerVolumes;
  /// Start and length of what the tables of disk images name.
  std::map<std::uint64_t, std::uint64_t> guestPartitions;
  /// Start and length of the ext volumes that spare superblocks tell of. They may be long gone.
  std::map<std::uint64_t, std::uint64_t> extVolumes;
  /// The same of those of LVM that begin in front of all that the table has room for, under a reserved partition, or
  /// where the table has a sector itself.
  std::map<std::uint64_t, std::uint64_t> lvmVolumes;
  /// The same of what a hybrid MBR names and no sound GPT does, if anything lies at its start.
  std::map<std::uint64_t, std::uint64_t> hybridPartitions;
  /// The same of the volumes in those of them that are living partitions.
  std::map<std::uint64_t, std::uint64_t> hybridVolumes;
  /// The same of what an MBR has without a type, if anything but a table lies at its start.
  std::map<std::uint64_t, std::uint64_t> typelessPartitions;

 private:
  std::set<std::uint64_t> examined_, boundaries_;
  bool isWholeDiskExamined_ = false;
};

}  // namespace resizer
