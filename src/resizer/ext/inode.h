// All that ext knows of a file but its names, as it lies on the disk.
#pragma once

#include <span>

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// Inodes count from 1. Times are seconds since 1970, with a sign.
struct Inode {
  enum Flag : std::uint32_t {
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
  static constexpr std::uint32_t rootFolder = 2, journal = 8;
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
