// What a new FAT volume is filled from: one volume, or two that are merged.
//
// A source hands out *blocks*: pieces of the size of its own clusters or of the destination's, whichever are smaller.
// Each cluster of the destination takes blocksPerCluster() of them, and the one that it begins with is a *first block*.
#pragma once

#include "resizer/fat/layout.h"
#include "resizer/fat/run_array.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

class FATProcessor;

namespace Fat {

/// A block's number, or one of these.
using Block = std::int64_t;
inline constexpr Block noBlock = -3, fixedRoot = -2;
/// Fills up a list where the source has nothing for the rest of a cluster. Also follows the last block of a chain.
inline constexpr Block continuation = -1;

/// What a range of sectors holds.
namespace SectorState {
inline constexpr unsigned used = 1, notHandedOut = 2, bad = 4;
inline constexpr unsigned staysInPlace = 8;  // all that a cluster of the destination would get that began there
inline constexpr unsigned free = 16;
}  // namespace SectorState

/// Where the first blocks go, by their index.
struct BlockMap {
  const Fat::RunArray& positions;  // noBlock until it is placed
  std::uint64_t offset = 0;

  /// The number of its cluster in the destination.
  std::uint32_t clusterOf(std::uint64_t index) const;
};

/// How many clusters all files and directories take, with clusters of 1, 2, 4 and so on up to 128 sectors.
struct ClusterNeeds {
  std::array<std::uint64_t, 8> counts{};

  static ClusterNeeds of(std::uint64_t sectors);
  std::uint64_t at(std::uint32_t clusterSectors) const { return counts[HighestBitIndex(clusterSectors)]; }
  ClusterNeeds& operator+=(const ClusterNeeds& other);
  ClusterNeeds& operator-=(const ClusterNeeds& other);
};

}  // namespace Fat

class FATSourceProcessor : public FSProcessor {
 public:
  // For planning, too.

  /// The volume whose root directory, boot code and parameters the destination takes over.
  virtual FATProcessor& GetFATProcessor() = 0;
  virtual Fat::ClusterNeeds clusterNeeds() const = 0;
  /// Cuts the source into blocks for it.
  virtual void SetDestination(const FATProcessor& destination) = 0;
  virtual std::uint32_t blocksPerCluster() const = 0;
  /// All numbers of blocks lie below it.
  virtual std::uint64_t GetUsedBlockCount() const = 0;
  /// Those of whole clusters of the destination.
  virtual std::uint64_t GetRootDirectoryBlocks() const = 0;

  // After a full check.

  /// Finds the first blocks. All that follows needs them.
  virtual void InvertFAT() = 0;
  virtual std::uint64_t firstBlockCount() const = 0;
  virtual std::uint64_t GetFirstBlockIndex(Fat::Block block) const = 0;
  virtual Fat::Block GetBlockPosition(std::uint64_t index) const = 0;
  /// The next first block of its file or directory.
  virtual Fat::Block GetNextBlock(Fat::Block block) const = 0;
  virtual Fat::Block GetRootFirstBlock() const = 0;

  // Sectors count from the start of the destination's drive.

  /// Where its clusters begin there, modulo the unit.
  virtual std::vector<std::uint32_t> GetDataAlignments(std::uint32_t unit) const = 0;
  virtual unsigned GetSectorState(std::uint64_t sector, std::uint64_t count) const = 0;

  /// Nothing is handed out afterwards. Given a destination on its drive, it begins with what lies in that one's way.
  virtual void StartCoping(const FATProcessor* destination) = 0;
  /// The block that stays at the sector, which counts as handed out from now on.
  virtual Fat::Block GetExactBlock(std::uint64_t sector) = 0;
  /// Lists the blocks of as many of the next clusters as fit, and answers their number. A directory comes whole, the
  /// root directory in a call of its own.
  virtual std::size_t GetBlocks(std::span<Fat::Block> list) = 0;
  virtual bool isHandedOut() const = 0;
  /// Between the first cluster of the destination and this sector all is handed out.
  virtual std::uint64_t GetSourceSector() const = 0;
  /// Reads what one call of GetBlocks has listed. Directories come as the destination needs them.
  virtual void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) = 0;
};

}  // namespace resizer
