// The bytes of a GPT: a header and an array of entries, kept twice.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "common/guid.h"
#include "common/text.h"
#include "fdisk/simple_disk.h"

namespace Fdisk::Format {

struct MbrSector;

struct GptHeader {
  std::array<char, 8> signature;  // "EFI PART"
  boost::endian::little_uint32_buf_t revision;
  boost::endian::little_uint32_buf_t headerSize;
  boost::endian::little_uint32_buf_t headerCrc;  // over headerSize bytes, itself taken as 0
  boost::endian::little_uint32_buf_t reserved;
  boost::endian::little_uint64_buf_t ownSector;
  boost::endian::little_uint64_buf_t otherSector;
  boost::endian::little_uint64_buf_t firstUsable;
  boost::endian::little_uint64_buf_t lastUsable;
  Common::Guid diskGuid;
  boost::endian::little_uint64_buf_t arraySector;
  boost::endian::little_uint32_buf_t entryCount;
  boost::endian::little_uint32_buf_t entrySize;
  boost::endian::little_uint32_buf_t arrayCrc;
};
static_assert(sizeof(GptHeader) == 92);

struct GptEntry {
  Common::Guid type;  // zero: unused
  Common::Guid unique;
  boost::endian::little_uint64_buf_t first;
  boost::endian::little_uint64_buf_t last;  // inclusive
  boost::endian::little_uint64_buf_t attributes;
  std::array<boost::endian::little_uint16_buf_t, 36> name;

  bool isFree() const { return type.isZero(); }
  Common::WString getName() const;
  /// Cuts what doesn't fit, never within a character.
  void setName(Common::WStringView text);
};
static_assert(sizeof(GptEntry) == 128);

namespace GptAttribute {
inline constexpr std::uint64_t required = 1;           // must not be removed or moved
inline constexpr std::uint64_t active = 1 << 2;        // for systems started by a BIOS
inline constexpr std::uint64_t hidden = 1ull << 62;    // of basic data partitions
inline constexpr std::uint64_t noLetter = 1ull << 63;  // of basic data partitions
}  // namespace GptAttribute

/// A whole GPT. Reading repairs nothing; writing leaves every entry in its slot and what isn't known as it was.
class Gpt {
 public:
  /// The primary copy if it is good, else the backup: where the primary header or the protective MBR says, at the
  /// disk's end, or in front of a partition. Nothing when no copy is good, or only one in front of a partition that is
  /// older than what is left of the primary one.
  static std::optional<Gpt> read(SimpleDisk& disk);
  /// An empty table that uses the whole disk. Nothing when the disk is too small for one.
  static std::optional<Gpt> create(const SimpleDisk& disk, const Common::Guid& diskGuid);
  /// Whether the primary copy is good. Systems look at no other and show no partitions without it.
  bool isPrimaryGood() const { return current_ == primary && !isCutOff_; }
  /// It is a backup that neither what is left of the primary copy nor its place shows to be the disk's last table.
  /// Other programs leave one in front of a partition as it is, or where a smaller disk ended.
  bool mayBeOld() const { return age_ > Age::assumed; }
  /// It lies where nearly all disks have the last one, but nothing else vouches for it.
  bool isAssumed() const { return age_ == Age::assumed; }
  /// Whether a hybrid MBR names none of its partitions, but one that crosses them. Not all hybrids follow each change.
  bool isRefutedBy(const MbrSector& hybrid) const;
  /// The header of a copy is there, even if its entries are lost.
  static bool hasHeader(SimpleDisk& disk);
  enum class CopyState { missing, badHeader, badEntries, good };
  /// Of the copy whose header belongs in this sector.
  static CopyState examine(SimpleDisk& disk, std::uint64_t place);
  /// Makes the disk one without a GPT, and reads back whether it is. The entries stay where they are. A header that
  /// takes no write leaves the other copy as it is, so that each attempt fails.
  [[nodiscard]] static Common::Error eraseHeaders(SimpleDisk& disk);
  /// Fails where that would, before anything else is given up for it.
  [[nodiscard]] static Common::Error checkErasable(SimpleDisk& disk);

  std::uint64_t firstUsable() const { return header_.firstUsable.value(); }
  std::uint64_t lastUsable() const { return header_.lastUsable.value(); }
  const Common::Guid& diskGuid() const { return header_.diskGuid; }
  void setDiskGuid(const Common::Guid& guid) { header_.diskGuid = guid; }
  std::uint64_t backupHeader() const { return copies_[backup].header; }
  std::uint64_t primaryArray() const { return copies_[primary].array; }
  std::uint64_t backupArray() const { return copies_[backup].array; }
  /// Of each copy's array.
  std::uint64_t arraySectors(const SimpleDisk& disk) const;

  std::uint32_t slots() const { return header_.entryCount.value(); }
  GptEntry entry(std::uint32_t slot) const;
  void setEntry(std::uint32_t slot, const GptEntry& entry);

  /// Makes everything between the tables usable, with the backup copy at the disk's end. False when it doesn't fit.
  /// Partitions of a larger disk are cut to this one. Where one of them reaches to the disk's end, the backup copy goes
  /// in front of all partitions or of one, if there is empty room: the cut one still holds files.
  bool useWholeDisk(SimpleDisk& disk);

  /// The last sector for partitions. Tables that came with an image or from a smaller disk have the backup copy farther
  /// in front. It moves to the disk's end when that is free, or else stays where it is.
  std::uint64_t lastPossible(SimpleDisk& disk) const;
  void moveBackupToEnd(const SimpleDisk& disk);
  /// Where the backup copy has empty room in front of all partitions: the place of its header, or 0.
  std::uint64_t findRoomInFront(SimpleDisk& disk) const;
  /// Makes the disk's end usable, with the backup copy's header at that place.
  void moveBackupInFront(const SimpleDisk& disk, std::uint64_t header);
  /// Makes the disk's end usable for a partition that lies there already. The backup copy stays between the partitions,
  /// where other programs find it, too.
  void keepBackup(const SimpleDisk& disk) { header_.lastUsable = disk.lastSector(); }

  /// Makes it the table of another disk, which gets the same partitions. The backup copy goes to the disk's end unless
  /// one of them reaches there.
  void moveTo(const SimpleDisk& disk);

  /// Writes both copies. A table whose primary copy was good shows the old partitions or the new ones at any moment.
  [[nodiscard]] Common::Error write(SimpleDisk& disk);
  /// The same for a table from create(), where another may stand.
  [[nodiscard]] Common::Error writeOver(SimpleDisk& disk);
  /// Whether both say the same of the same disk, whichever copy they come from.
  bool isSameTable(const Gpt& other) const;

 private:
  enum CopyNumber : unsigned { primary = 0, backup = 1 };
  struct Copy {
    std::uint64_t header = 0;
    std::uint64_t array = 0;
  };

  static std::optional<Gpt> readHeader(SimpleDisk& disk, std::uint64_t place);
  static std::optional<Gpt> readCopy(SimpleDisk& disk, std::uint64_t place);
  static std::vector<std::uint64_t> findHeadersInFront(SimpleDisk& disk);
  /// Writes each as it is.
  static Common::Error findErasableHeaders(SimpleDisk& disk, std::vector<std::uint64_t>& headers);
  static std::vector<std::uint64_t> findPlacesBetween(SimpleDisk& disk);
  static std::optional<Gpt> readBackup(SimpleDisk& disk);
  static std::optional<Gpt> readBackupElsewhere(SimpleDisk& disk, const std::optional<Gpt>& damaged);
  static std::vector<Gpt> readCopies(SimpleDisk& disk, const std::vector<std::uint64_t>& places);
  static Gpt& findNewest(SimpleDisk& disk, std::vector<Gpt>& copies, const std::optional<Gpt>& damaged);
  enum class Age { current, assumed, unknown, older };
  Age compareWithPrimary(SimpleDisk& disk, const std::optional<Gpt>& damaged) const;
  bool sharesEntries() const;
  bool isSound(const SimpleDisk& disk) const;
  bool spread(const SimpleDisk& disk);
  Copy findRoom(SimpleDisk& disk, std::uint64_t end) const;
  bool mayTake(SimpleDisk& disk, const Copy& place) const;
  Copy findLostBackup(SimpleDisk& disk) const;
  void cutToDisk(SimpleDisk& disk, const Copy& oldBackup);
  bool isClear(std::uint64_t first, std::uint64_t count) const;
  void placeOtherCopy(SimpleDisk& disk);
  [[nodiscard]] Common::Error writeHeader(SimpleDisk& disk, CopyNumber number, std::uint64_t arraySector,
                                          std::uint32_t arrayCrc) const;
  [[nodiscard]] Common::Error writeCopy(SimpleDisk& disk, CopyNumber number) const;

  GptHeader header_{};
  std::vector<std::byte> headerRest_;  // later versions of the format may have more fields
  std::vector<std::byte> array_;
  std::array<Copy, 2> copies_;
  CopyNumber current_ = primary;  // the copy that counts
  bool isCutOff_ = false;         // it comes from a larger disk
  Age age_ = Age::current;
};

}  // namespace Fdisk::Format
