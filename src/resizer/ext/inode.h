// All that ext knows of a file but its names, as it lies on the disk.
#pragma once

#include <span>

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// Inodes count from 1. Times are seconds since 1970, with a sign.
struct Inode {
  enum Flag : std::uint32_t {
    isImmutable = 0x10,
    isNotDumped = 0x40,
    isIndexed = 0x1000,
    countsWholeBlocks = 0x40000,
    hasExtents = 0x80000,
    holdsItsContent = 0x10000000
  };
  enum Type : std::uint16_t {
    fifo = 0x1000,
    characterDevice = 0x2000,
    folder = 0x4000,
    blockDevice = 0x6000,
    regularFile = 0x8000,
    symbolicLink = 0xA000,
    socket = 0xC000
  };
  static constexpr std::uint16_t typeMask = 0xF000, permissionMask = 0xFFF;
  static constexpr std::uint32_t badBlocks = 1, rootFolder = 2, bootLoader = 5, resize = 7, journal = 8;
  static constexpr std::uint32_t sectorSize = 512;
  static constexpr std::uint32_t directBlocks = 12;  // the three pointers behind them lead through 1, 2 and 3 levels

  u16 mode;
  u16 ownerLow;
  u32 sizeLow;
  u32 accessTime, changeTime, modificationTime;
  u32 deletionTime;  // of an orphan: the next one
  u16 groupLow;
  u16 links;
  u32 sectorsLow;  // of 512 bytes, with the blocks of the map and of attributes
  u32 flags;
  u32 version;
  std::array<u32, 15> blocks;  // or the root of a tree of extents, a short link's target, a device's numbers
  u32 generation;
  u32 attributeBlockLow;
  u32 sizeHigh;  // of regular files
  u32 fragment;
  u16 sectorsHigh, attributeBlockHigh;
  u16 ownerHigh, groupHigh;
  u16 checksumLow, unused;

  std::uint16_t type() const { return mode.value() & typeMask; }
  std::uint64_t size() const {
    return sizeLow.value() | (type() == regularFile ? std::uint64_t{sizeHigh.value()} << 32 : 0);
  }
  bool has(Flag flag) const { return flags.value() & flag; }
  void clear(Flag flag) { flags = flags.value() & ~flag; }
  std::uint32_t owner() const { return std::uint32_t{ownerHigh.value()} << 16 | ownerLow.value(); }
  std::uint32_t group() const { return std::uint32_t{groupHigh.value()} << 16 | groupLow.value(); }

  // Small numbers stand in the first pointer, others in the second.
  bool isDevice() const { return type() == characterDevice || type() == blockDevice; }
  std::uint32_t deviceMajor() const {
    const std::uint32_t old = blocks[0].value();
    return !isDevice() ? 0 : old != 0 ? old >> 8 & 0xFF : blocks[1].value() >> 8 & 0xFFF;
  }
  std::uint32_t deviceMinor() const {
    const std::uint32_t old = blocks[0].value(), wide = blocks[1].value();
    return !isDevice() ? 0 : old != 0 ? old & 0xFF : (wide & 0xFF) | (wide >> 12 & 0xFFF00);
  }

  std::span<const std::byte, 60> map() const { return std::as_bytes(std::span(blocks)); }
  std::span<std::byte, 60> map() { return std::as_writable_bytes(std::span(blocks)); }
};
static_assert(sizeof(Inode) == 128 && offsetof(Inode, blocks) == 40);

/// Follows in larger inodes, as far as its size says. Extended attributes take the rest.
struct InodeExtra {
  u16 size;
  u16 checksumHigh;
  u32 changeTimeExtra, modificationTimeExtra, accessTimeExtra;  // nanoseconds << 2 | periods of 2³² seconds to add
  u32 creationTime, creationTimeExtra;
};
static_assert(sizeof(InodeExtra) == 24);

}  // namespace resizer::Ext
