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
  std::array<std::byte, 14> unused1;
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

  bool operator==(const FileReference&) const = default;

  std::uint64_t record, sequence;
};

/// The numbers of the files that hold the volume together.
enum SystemFile : std::uint64_t {
  MftFile = 0,
  MirrorFile = 1,
  VolumeFile = 3,
  RootDirectory = 5,
  BitmapFile = 6,
  BootFile = 7,
  BadClusterFile = 8
};
constexpr std::uint64_t firstUserFile = 16;

struct RecordHeader {
  enum Flag : std::uint16_t { InUse = 0x1, Directory = 0x2 };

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

enum class AttributeType : std::uint32_t {
  AttributeList = 0x20,
  FileName = 0x30,
  VolumeName = 0x60,
  Data = 0x80,
  IndexRoot = 0x90,
  IndexAllocation = 0xA0,
  Bitmap = 0xB0,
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
  u16 unused;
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

}  // namespace resizer::Ntfs
