// The private region of a dynamic disk, which holds a copy of its group's database. All numbers are big-endian.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace Fdisk::Ldm {

using Big16 = boost::endian::big_uint16_buf_t;
using Big32 = boost::endian::big_uint32_buf_t;
using Big64 = boost::endian::big_uint64_buf_t;

inline constexpr std::uint32_t sectorSize = 512;  // disks with other sectors are never dynamic
inline constexpr std::uint32_t vblkSize = 128;
inline constexpr std::uint32_t firstVblkIndex = sectorSize / vblkSize;  // the VMDB lies in the slots before it
/// On a GPT disk it is the last sector of the metadata partition instead.
inline constexpr std::uint64_t mbrPrivHeadSector = 6;
/// From privStart. Windows leaves two of them blank.
inline constexpr std::array<std::uint64_t, 4> tocBlockSectors = {1, 2, 2046, 2045};

/// ASCII, filled up with zeros.
template <std::size_t length>
struct FixedText : std::array<char, length> {
  std::string_view text() const {
    const std::string_view all(this->data(), length);
    return all.substr(0, all.find('\0'));
  }
};

struct PrivHead {
  FixedText<8> signature;  // "PRIVHEAD"
  Big16 reserved1;
  Big16 checksum;
  Big16 versionMajor, versionMinor;  // 2.11 or 2.12
  Big64 timestamp;
  Big64 updateSequence;
  std::array<Big64, 2> copyOffsets;  // from privStart
  FixedText<64> diskGuid, hostGuid, dgGuid;
  FixedText<31> dgName;
  Big32 bytesPerSector;
  Big64 reserved2;
  Big64 pubStart, pubLen;    // the volumes' data
  Big64 privStart, privLen;  // the database
  std::array<Big64, 2> tocOffsets;
  std::array<Big32, 2> regionCounts;
  Big64 configSize, logSize;
  std::array<std::uint8_t, 157> rest;
};
static_assert(sizeof(PrivHead) == sectorSize && offsetof(PrivHead, pubStart) == 0x11B);

struct TocBlock {
  struct Region {
    FixedText<10> name;  // "config" or "log"
    Big64 start;         // from privStart
    Big64 size;
    std::array<std::uint8_t, 8> attributes;
  };
  FixedText<8> signature;  // "TOCBLOCK"
  Big16 reserved1;
  Big16 checksum;
  Big64 updateSequence;  // the copy with the largest counts
  std::array<std::uint8_t, 16> reserved2;
  std::array<Region, 2> regions;
  std::array<std::uint8_t, 408> rest;
};
static_assert(sizeof(TocBlock) == sectorSize);

/// The first sector of the "config" region.
struct Vmdb {
  struct Counts {
    Big32 volumes, plexes, subdisks, disks;
    std::array<std::uint8_t, 12> reserved;
  };
  static constexpr std::uint16_t consistent = 1;

  FixedText<4> signature;  // "VMDB"
  Big32 lastVblkIndex;     // the slot behind the last
  Big32 vblkSize;
  Big32 firstVblkOffset;
  Big16 state;
  Big16 versionMajor, versionMinor;  // 4.10
  FixedText<31> dgName;
  FixedText<64> dgGuid;
  Big64 committedLogId, pendingLogId;
  Counts committed, pending;
  Big64 timestamp;  // the group's newest copy counts
  std::array<std::uint8_t, 315> rest;
};
static_assert(sizeof(Vmdb) == sectorSize && offsetof(Vmdb, timestamp) == 0xBD);

/// Begins every slot. The blocks of a record may lie anywhere.
struct VblkHeader {
  FixedText<4> signature;  // "VBLK"
  Big32 slot;
  Big32 groupNumber;   // the same in all blocks of a record
  Big16 recordNumber;  // this block's place among them
  Big16 blockCount;    // 0: the slot is empty
};
static_assert(sizeof(VblkHeader) == 16);

/// Follows it in a record's first block.
struct RecordHeader {
  Big16 status;                 // 0: live
  std::uint8_t flags;           // which optional fields there are
  std::uint8_t versionAndKind;  // a nibble each
  Big32 dataLength;
};
static_assert(sizeof(RecordHeader) == 8);

/// The first two sectors of the "log" region.
struct Klog {
  static constexpr std::uint8_t reset = 0, rewritten = 3;  // of the state

  FixedText<4> signature;  // "KLOG"
  std::array<std::uint8_t, 12> reserved;
  std::array<std::uint8_t, 8> kept;
  std::uint8_t state;
  Big64 previousLogCommitId, logCommitId;
  std::array<std::uint8_t, 471> rest;
};
static_assert(sizeof(Klog) == sectorSize);

/// Of a PrivHead or a TocBlock.
template <class Sector>
std::uint16_t checksumOf(Sector sector) {
  sector.checksum = 0;
  std::uint16_t sum = 0;
  for (const std::byte byte : std::as_bytes(std::span(&sector, 1))) sum += std::to_integer<std::uint8_t>(byte);
  return sum;
}

}  // namespace Fdisk::Ldm
