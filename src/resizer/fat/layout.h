// What lies on a FAT12, FAT16 or FAT32 volume: its boot sector and the entries of its directories.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>

namespace resizer::Fat {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;

struct BootSector {
  /// Stands at another place on FAT32.
  struct Description {
    std::uint8_t drive, state;
    std::uint8_t extended;  // 0x29: the rest is there
    u32 volumeId;
    std::array<char, 11> label;
    std::array<char, 8> type;  // a remark, often wrong
  };

  struct Fat16Part {
    Description description;
    std::array<std::byte, 448> code;
  };

  struct Fat32Part {
    u32 tableSectors;
    u16 flags;  // bits 0 to 3: the active table, bit 7: only that one is kept
    u16 version;
    u32 rootCluster;
    u16 informationSector, backupSector;
    std::array<std::byte, 12> reserved;
    Description description;
    std::array<std::byte, 420> code;
  };

  std::uint8_t jump;
  std::array<std::uint8_t, 2> code;
  std::array<char, 8> system;
  u16 sectorSize;  // 0 means 512
  std::uint8_t clusterSectors;
  u16 reservedSectors;
  std::uint8_t tableCount;
  u16 rootEntries;  // 0 on FAT32
  u16 shortSectorCount;
  std::uint8_t media;
  u16 shortTableSectors;  // 0 on FAT32
  u16 trackSectors, heads;
  u32 hiddenSectors;
  u32 sectorCount;  // one of this and the short one is 0
  union {
    Fat16Part fat16;
    Fat32Part fat32;
  };
  u16 signature;
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, sectorCount) == 32);
static_assert(offsetof(BootSector, fat16.description.volumeId) == 39);
static_assert(offsetof(BootSector, fat32.description.volumeId) == 67);

struct DirectoryEntry {
  enum Attribute : std::uint8_t { label = 0x08, directory = 0x10, longName = 0x0F };
  static constexpr char end = 0, deleted = '\xE5';
  static constexpr char replacesDeleted = '\5';  // where a name begins with the letter of that code

  std::array<char, 11> name;  // eight characters and three, filled up with blanks
  std::uint8_t attributes;
  std::array<std::uint8_t, 8> creation;
  u16 clusterHigh;  // FAT32 only
  std::array<std::uint8_t, 4> lastWrite;
  u16 clusterLow;
  u32 size;  // 0 for a directory

  bool isLongName() const { return attributes == longName; }
  bool isLabel() const { return attributes & label && !isLongName(); }
  bool isDirectory() const { return attributes & directory; }
};
static_assert(sizeof(DirectoryEntry) == 32 && offsetof(DirectoryEntry, clusterHigh) == 20);

}  // namespace resizer::Fat
