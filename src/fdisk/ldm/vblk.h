// A record of the database of dynamic disks, and its packing into blocks. Fields have the names of the format.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "fdisk/ldm/trace.h"

namespace Fdisk::Ldm {

/// The number of a record, in itself and in those that belong to it. What is among others keeps its numbers, for they
/// find each other by them (records.h). So a mere number can't be assigned.
class Rid {
 public:
  constexpr Rid(std::uint64_t number = 0) : number_(number) {}
  constexpr Rid(const Rid&) = default;
  constexpr Rid& operator=(const Rid&) = default;
  Rid& operator=(std::uint64_t) = delete;
  constexpr operator std::uint64_t() const { return number_; }

 private:
  std::uint64_t number_;
};

struct VolumeFields {
  static constexpr std::uint32_t olderParityFlag = 0x100000;

  std::string VolTypeName, Comment;
  std::array<std::uint8_t, 14> VolState{};
  std::uint8_t VolType = 0;
  std::uint64_t VolNum = 0;
  std::uint32_t VolFlags = 0;
  std::uint64_t NumChild = 0, LogComId = 0, Id = 0, VolSize = 0, DrlSize = 0;
  std::uint32_t PartType = 0;
  RecordGuid GUID{};
  std::uint64_t Prefer = 0, LogRid = 0, SubVolSiz = 0, Checkpnt = 0;
  std::uint32_t RecverSeq = 0;
  std::string NtMntName;  // the drive letter that it would like
  RecordGuid ExtraGuid{};

  bool operator==(const VolumeFields&) const = default;
};

/// One whole copy of a volume's data.
struct PlexFields {
  static constexpr std::uint8_t striped = 1, concatenated = 2, raid = 3;
  static constexpr std::uint32_t waitsForCopy = 2, waitsForCheck = 8;  // of PlxFlags

  std::string PlxState;
  std::uint8_t Layout = 0;
  std::uint32_t PlxFlags = 0;
  std::uint64_t NumChild = 0, LogComId = 0, Unknown = 0;
  Rid Parent;  // the volume
  std::uint64_t LogPart = 0, StripeSiz = 0, NumCol = 0, SnapId = 0;
  RecordGuid PlexGuid{};
  std::uint64_t DcoPlex = 0;

  bool operator==(const PlexFields&) const = default;
};

/// A stretch of one disk in a plex.
struct SubdiskFields {
  /// Of Flags: its column of a RAID-5 plex. In a mirror, which has a flag of its own for that: it was never written.
  static constexpr std::uint32_t waitsForRebuild = 8;

  std::uint32_t Flags = 0;
  std::uint64_t LogComId = 0;
  std::uint64_t Start = 0;   // from pubStart
  std::uint64_t VolOff = 0;  // within its column
  std::uint64_t Size = 0;
  Rid PlexRID, DiskRID;
  std::uint64_t PlexIdx = 0;  // its column
  std::uint64_t Deatach = 0, Detach = 0, Minor = 0, HidSec = 0, OrigRid = 0, OrigPar = 0;

  bool operator==(const SubdiskFields&) const = default;
};

/// Version 3 of a record stores the text, version 4 the bytes. After unpacking the text is there in both.
struct NamingGuid {
  std::string text;
  RecordGuid bytes{};

  bool operator==(const NamingGuid&) const = default;
};

struct DiskFields {
  /// In Flags: with the first bit, data on the disk counts only together with all others of the second.
  static constexpr std::uint32_t wasDetached = 0x200, isUsableAgain = 0x214;

  NamingGuid DiskGuid;
  RecordGuid SecondGuid{};
  std::string AltName;
  std::uint32_t Flags = 0;
  std::uint64_t LogId = 0;

  bool operator==(const DiskFields&) const = default;
};

struct DgFields {
  NamingGuid DgGUID;
  RecordGuid SecondGuid{};
  std::uint32_t DgFlags = 0;
  std::uint64_t LogId = 0, Ncopy1 = 0, Ncopy2 = 0;
  std::uint32_t DgVer = 0, DgBaseMn = 0;

  bool operator==(const DgFields&) const = default;
};

enum class VblkKind : std::uint8_t { Volume = 1, Plex, Subdisk, Disk, Dg };

struct Vblk {
  Rid rid;
  std::uint32_t luid = 0;  // of a volume: a number that stays its own while the program runs
  std::string name;
  std::uint8_t version = 3;
  std::uint8_t flags = 0;  // which optional fields are stored; none is ever taken back
  std::variant<VolumeFields, PlexFields, SubdiskFields, DiskFields, DgFields> fields;
  std::vector<std::byte> blocks;  // end to end, each with its header
  bool holdsMore = false;         // the blocks have data that the fields don't

  VblkKind kind() const { return static_cast<VblkKind>(fields.index() + 1); }
  /// Null for a record of another kind.
  template <class Fields>
  const Fields* as() const {
    return std::get_if<Fields>(&fields);
  }
  template <class Fields>
  Fields* as() {
    return std::get_if<Fields>(&fields);
  }
};

/// From the blocks into the fields. False for an unknown kind or version, and for fields that run past the blocks.
[[nodiscard]] bool unpackVblk(Vblk& record);
/// Raises flags and version to what the values need, and says how many blocks they take then.
std::uint32_t vblkBlockCount(Vblk& record);
/// From the fields into the blocks. Their headers are left to whoever places them.
void packVblk(Vblk& record);

inline constexpr std::size_t longestName = 31;

/// In lower case, without braces.
std::string guidText(const RecordGuid& guid);
/// Zeros for a text that is none.
RecordGuid guidOfText(const std::string& text);

}  // namespace Fdisk::Ldm
