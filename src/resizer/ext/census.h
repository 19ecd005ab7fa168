// What planning needs to know of an ext volume. It travels in the volume's record.
#pragma once

#include <cstdint>

namespace resizer::Ext {

struct Census {
  std::uint64_t blocksInUse = 0;    // by files and the journal; not by the inodes of bad blocks and for resizing
  std::uint64_t extentReserve = 0;  // what the trees of extents could grow by when their blocks move
  std::uint64_t minimalEnd = 0;     // the volume could be cut here without moving anything
  std::uint64_t journalBlocks = 0;  // with those of its map
  std::uint64_t journalLength = 0;
  std::uint32_t journalInode = 0;  // from 1; 0: there is no journal
  std::uint32_t features = 0;
  std::uint32_t inodeSize = 0, inodeCount = 0, freeInodes = 0, reservedInodes = 0, bytesPerInode = 0;
  bool hasLargeFiles = false, hasHugeFiles = false;  // of 2 GiB and of 2 TiB
  bool canBeRewritten = false;
};

/// In a record's processorFlags.
enum ProcessorFlag : std::uint32_t { hasLeakedBlocks = 0x8, hasIrregularLink = 0x10 };

}  // namespace resizer::Ext
