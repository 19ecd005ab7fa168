// What lies on an NTFS volume: its boot sector, and the records and attributes that describe its files.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>

namespace resizer::Ntfs {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

struct BootSector {
  std::array<std::uint8_t, 3> jump;
  std::array<char, 8> system;
  u16 sectorSize;
  std::uint8_t clusterSectors;  // 0xF4 to 0xF8: 2 to the power of its complement
  std::array<std::byte, 10> unused1;
  u32 geometry;  // sectors in a track, then heads
  u32 hiddenSectors;
  std::array<std::byte, 8> unused2;
  u64 sectorCount;  // one less than the partition's: the copy of the boot sector comes last
  u64 mftCluster, mirrorCluster;
  std::int8_t recordSize;  // in clusters; negative: 2 to the power of its absolute value, in bytes
  std::array<std::byte, 3> unused3;
  std::int8_t indexBlockSize;  // likewise
  std::array<std::byte, 3> unused4;
  u64 volumeId;
  std::array<std::byte, 430> code;
  u16 signature;
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, sectorCount) == 40);
static_assert(offsetof(BootSector, volumeId) == 72);

/// Names a record, and by the sequence number which of the files that it has held.
struct FileReference {
  explicit FileReference(std::uint64_t value = 0) : record(value & 0xFFFFFFFFFFFF), sequence(value >> 48) {}

  FileReference(std::uint64_t number, std::uint16_t sequenceNumber) : record(number), sequence(sequenceNumber) {}

  bool operator==(const FileReference&) const = default;
  std::uint64_t value() const { return record | sequence << 48; }

  std::uint64_t record, sequence;
};

/// The numbers of the files that hold the volume together.
enum SystemFile : std::uint64_t {
  MftFile = 0,
  MirrorFile = 1,
  JournalFile = 2,
  VolumeFile = 3,
  AttrDefFile = 4,
  RootDirectory = 5,
  BitmapFile = 6,
  BootFile = 7,
  BadClusterFile = 8,
  SecurityFile = 9,
  UpcaseFile = 10,
  ExtendDirectory = 11,
  FirstMftExtension = 15
};
constexpr std::uint64_t firstUserFile = 16;

struct RecordHeader {
  enum Flag : std::uint16_t { InUse = 0x1, Directory = 0x2, ViewIndex = 0x8 };

  std::array<char, 4> magic;
  u16 fixupPlace, fixupCount;
  u64 logPlace;
  u16 sequence, linkCount;
  u16 firstAttribute;
  u16 flags;
  u32 usedSize, allocatedSize;
  u64 baseRecord;  // 0 in the file's first record
  u16 nextAttribute;
};
static_assert(sizeof(RecordHeader) == 42);

/// The type that ends a record's attributes, and a word that means nothing.
constexpr std::uint32_t endMarkSize = 8;

enum class AttributeType : std::uint32_t {
  None = 0,
  StandardInformation = 0x10,
  AttributeList = 0x20,
  FileName = 0x30,
  ObjectId = 0x40,
  SecurityDescriptor = 0x50,
  VolumeName = 0x60,
  VolumeInformation = 0x70,
  Data = 0x80,
  IndexRoot = 0x90,
  IndexAllocation = 0xA0,
  Bitmap = 0xB0,
  ReparsePoint = 0xC0,
  EaInformation = 0xD0,
  Ea = 0xE0,
  LoggedUtilityStream = 0x100,
  End = 0xFFFFFFFF
};

struct AttributeHeader {
  u32 type, size;
  std::uint8_t isNonResident;
  std::uint8_t nameLength;
  u16 namePlace;
  u16 flags;
  u16 id;
};
static_assert(sizeof(AttributeHeader) == 16);

/// Follows the header of an attribute whose value lies in the record.
struct ResidentHeader {
  u32 valueSize;
  u16 valuePlace;
  std::uint8_t isIndexed;
  std::byte unused;
};
static_assert(sizeof(ResidentHeader) == 8);

/// Follows the header of an attribute whose value lies in clusters. A long value has several such pieces.
struct NonResidentHeader {
  u64 firstCluster, lastCluster;  // of the value, that this piece describes
  u16 runsPlace;
  std::uint8_t compressionUnit;
  std::array<std::byte, 5> unused;
  u64 allocatedSize, valueSize, initialisedSize;  // of the whole value, in the first piece
};
static_assert(sizeof(NonResidentHeader) == 48);

struct AttributeListEntry {
  u32 type;
  u16 size;
  std::uint8_t nameLength, namePlace;
  u64 firstCluster;
  u64 record;
  u16 id;
};
static_assert(sizeof(AttributeListEntry) == 26);

/// In units of 100 ns since 1601.
struct Timestamps {
  u64 creation, modification, recordChange, access;
};

/// Bits of StandardInformation::attributes and FileName::attributes.
namespace FileFlag {
inline constexpr std::uint32_t sparse = 0x200, reparsePoint = 0x400, compressed = 0x800, encrypted = 0x4000;
inline constexpr std::uint32_t directory = 0x10000000;
}  // namespace FileFlag

struct StandardInformation {
  /// Before version 3.0 it ends in front of the owner.
  static constexpr std::size_t oldSize = 48;

  Timestamps times;
  u32 attributes;
  u32 versionLimit, version, classId;
  u32 ownerId, securityId;
  u64 quotaCharged, changeJournalPlace;
};
static_assert(sizeof(StandardInformation) == 72);

/// One name of a file, and the key of its entry in a directory. The name itself follows.
struct FileName {
  enum Space : std::uint8_t { Posix, Win32, Dos, Win32AndDos };

  u64 parent;
  Timestamps times;
  u64 allocatedSize, dataSize;
  u32 attributes;
  u32 reparseTag;
  std::uint8_t nameLength;
  std::uint8_t nameSpace;
};
static_assert(sizeof(FileName) == 66);

struct VolumeInformation {
  static constexpr std::uint16_t dirty = 0x1;

  u64 unused;
  std::uint8_t majorVersion, minorVersion;
  u16 flags;
};
static_assert(sizeof(VolumeInformation) == 12);

/// A row of $AttrDef.
struct AttributeDefinition {
  static constexpr std::uint32_t residentOnly = 0x40;

  std::array<u16, 64> name;
  u32 type, displayRule, collationRule, flags;
  u64 minimumSize, maximumSize;
};
static_assert(sizeof(AttributeDefinition) == 160);

/// Stands before each descriptor in $Secure's stream $SDS, and in the entries of its two indexes.
struct SecurityHeader {
  u32 hash, id;
  u64 place;
  u32 size;  // with this header
};
static_assert(sizeof(SecurityHeader) == 20);

}  // namespace resizer::Ntfs
