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
    static constexpr std::uint8_t checkIsDue = 1;  // a bit of the state
    static constexpr std::uint8_t endsWithId = 0x28, isWhole = 0x29;

    std::uint8_t drive, state;
    std::uint8_t extended;  // one of these; anything else: not even the state is there
    u32 volumeId;
    std::array<char, 11> label;
    std::array<char, 8> type;  // a remark, often wrong

    bool hasState() const { return extended == endsWithId || extended == isWhole; }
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

  bool isSigned() const { return (jump == 0xE9 || jump == 0xEB) && signature.value() == 0xAA55; }
  Description& description() { return shortTableSectors.value() ? fat16.description : fat32.description; }
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, sectorCount) == 32);
static_assert(offsetof(BootSector, fat16.description.volumeId) == 39);
static_assert(offsetof(BootSector, fat32.description.volumeId) == 67);

/// FAT32 keeps its count of free clusters here.
struct InformationSector {
  static constexpr std::uint32_t lead = 0x41615252, middle = 0x61417272, unknown = 0xFFFFFFFF;

  u32 leadSignature;
  std::array<std::byte, 480> reserved1;
  u32 middleSignature;
  u32 freeClusters, nextFree;
  std::array<std::byte, 14> reserved2;
  u16 signature;

  bool isValid() const {
    return leadSignature.value() == lead && middleSignature.value() == middle && signature.value() == 0xAA55;
  }
};
static_assert(sizeof(InformationSector) == 512 && offsetof(InformationSector, freeClusters) == 488);

/// Eight characters and three, filled up with blanks.
using ShortName = std::array<char, 11>;

consteval ShortName shortName(const char (&text)[12]) {
  ShortName name{};
  for (std::size_t i = 0; i < name.size(); ++i) name[i] = text[i];
  return name;
}

struct DirectoryEntry {
  enum CaseFlag : std::uint8_t { lowerBase = 0x08, lowerExtension = 0x10 };
  enum Attribute : std::uint8_t { label = 0x08, directory = 0x10, longName = 0x0F };
  static constexpr ShortName itself = shortName(".          "), parent = shortName("..         ");
  static constexpr std::size_t mostInDirectory = 65536;
  static constexpr char end = 0, deleted = '\xE5';
  static constexpr char replacesDeleted = '\5';  // where a name begins with the letter of that code

  ShortName name;
  std::uint8_t attributes;
  std::uint8_t caseFlags;
  std::uint8_t creationHundredths;
  u16 creationTime, creationDate, accessDate;
  u16 clusterHigh;  // FAT32 only
  u16 writeTime, writeDate;
  u16 clusterLow;
  u32 size;  // 0 for a directory

  bool isLongName() const { return attributes == longName; }
  bool isLabel() const { return attributes & label && !isLongName(); }
  bool isDirectory() const { return attributes & directory; }
  std::uint32_t cluster(bool isFat32) const {
    return (isFat32 ? std::uint32_t{clusterHigh.value()} << 16 : 0) | clusterLow.value();
  }
  void setCluster(std::uint32_t number) {
    clusterHigh = static_cast<std::uint16_t>(number >> 16);
    clusterLow = static_cast<std::uint16_t>(number);
  }
};
static_assert(sizeof(DirectoryEntry) == 32 && offsetof(DirectoryEntry, clusterHigh) == 20);

/// The entries of a long name stand in front of the short one that they belong to, the last part first.
struct LongNamePart {
  static constexpr std::uint8_t isLast = 0x40;
  static constexpr std::size_t most = 20;

  std::uint8_t order;  // from 1
  std::array<u16, 5> text1;
  std::uint8_t attributes, kind;
  std::uint8_t checksum;  // of the short name
  std::array<u16, 6> text2;
  u16 cluster;
  std::array<u16, 2> text3;
};
static_assert(sizeof(LongNamePart) == sizeof(DirectoryEntry));

}  // namespace resizer::Fat
