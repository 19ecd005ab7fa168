// The two ways in which an ext inode says where its data lies, behind one interface.
#pragma once

#include "fsdrivers/framework/block_ref.h"
#include "resizer/ext/block_run_list.h"
#include "resizer/ext/inode.h"

namespace extfs {

namespace Ext = resizer::Ext;
class ExtfsDriver;

using BlockMap = std::span<std::byte, sizeof(Ext::Inode::blocks)>;
using ConstBlockMap = std::span<const std::byte, sizeof(Ext::Inode::blocks)>;

/// What holds for a stretch of a file.
struct Mapping {
  std::optional<std::uint64_t> block;  // on the volume; nothing: a hole
  std::uint64_t length = 0;            // in blocks
  bool isUnwritten = false;
};

/// The blocks of a map that the last search went through, one for each level.
class MappingPathCache {
 public:
  explicit MappingPathCache(ExtfsDriver& driver) : driver_(driver) {}

  BlockRef GetLevelBlock(std::uint64_t block, unsigned level);
  void clear() { levels_.clear(); }

 private:
  ExtfsDriver& driver_;
  std::vector<BlockRef> levels_;
};

/// The caller stores the map that was changed, and counts the blocks. A lack of space changes nothing.
class InodeLocationProcessor {
 public:
  struct Mapped {
    std::uint64_t first;      // on the volume
    std::uint64_t length;     // at least 1
    std::uint64_t newBlocks;  // of data and of the map
  };

  explicit InodeLocationProcessor(ExtfsDriver& driver) : driver_(driver) {}
  virtual ~InodeLocationProcessor() = default;

  virtual std::uint64_t GetMaxBlocks() const = 0;
  /// The levels of blocks between the inode and its data.
  virtual unsigned GetMaxDepth() const = 0;
  virtual void InitializeMap(BlockMap map) const = 0;
  /// The first that the inode itself names, which may be one of the map; 0 without any.
  virtual std::uint64_t GetFirstBlock(ConstBlockMap map) const = 0;

  virtual Mapping Lookup(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const = 0;
  /// Gives a block of the file a place, and up to count - 1 behind it as far as their places follow and they were in
  /// the same state.
  virtual Mapped MapForWrite(BlockMap map, std::uint64_t logical, std::uint64_t count, bool isUnwritten,
                             MappingPathCache& path) = 0;
  /// Answers how many blocks fewer the file has, those of the map included.
  virtual std::uint64_t RemoveRange(BlockMap map, std::uint64_t first, std::uint64_t count, MappingPathCache& path) = 0;
  /// Frees the blocks that the map can do without, and answers how many.
  virtual std::uint64_t Compact(BlockMap /*map*/, MappingPathCache& /*path*/) { return 0; }

 protected:
  /// Answers how many blocks they have.
  std::uint64_t FreeRuns(std::span<const resizer::BlockRun> runs, MappingPathCache& path);

  ExtfsDriver& driver_;
};

}  // namespace extfs
