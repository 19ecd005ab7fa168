// The base of all that validate an ext inode before they walk its blocks, and those that release the blocks.
#pragma once

#include "resizer/ext/ext_processor.h"
#include "resizer/ext/inode_blocks.h"

namespace resizer::Ext {

enum class InodeState {
  free,
  inUse,
  orphan,    // deleted, but its blocks are still its own
  unsettled  // in use, and its time of deletion may name the next orphan
};

struct InodeAtHand {
  std::uint32_t index;
  InodeState state;
  std::span<const std::byte> record;
};

class InodeProcessor : public InodeBlocksProcessor {
 public:
  InodeProcessor(ExtProcessor& volume, const InodeAtHand& inode);

  /// Throws CorruptInode, CorruptInodeBitmap or InvalidBlockList.
  void Process();

 protected:
  virtual void OnBegin() {}
  virtual void OnEnd() {}

  std::uint32_t number() const { return index_ + 1; }
  bool isInUse() const { return state_ == InodeState::inUse || state_ == InodeState::unsettled; }
  bool isReserved() const { return index_ < layout_.reservedInodes; }
  bool isJournal() const { return number() == volume_.census().journalInode; }
  /// Any but the reserved ones that are no files.
  bool isOrdinary() const { return !isReserved() || number() == Inode::rootFolder || isJournal(); }
  bool isFolder() const { return inode_.type() == Inode::folder; }

  ExtProcessor& volume_;
  const std::uint32_t index_;
  const InodeState state_;
  const std::span<const std::byte> record_;
  const Inode inode_;
  const std::uint64_t attributeBlock_;

 private:
  bool isSoundReserved() const;
  bool isSoundOrdinary() const;
};

/// Takes all blocks out of the volume's usage.
class FreeBlocksInodeProcessor : public InodeProcessor {
 public:
  using InodeProcessor::InodeProcessor;
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;
};

/// Takes the blocks of data out of a bitmap that has all of the file's.
class FreeLeafsInodeProcessor : public InodeProcessor {
 public:
  FreeLeafsInodeProcessor(ExtProcessor& volume, const InodeAtHand& inode, Bitmap& used)
      : InodeProcessor(volume, inode), used_(used) {}
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;

 private:
  Bitmap& used_;
};

/// The inode is one that every filter keeps. expected: its blocks but that of attributes. With a bitmap only its data
/// is released, and from that.
void ReleaseInodeBlocks(ExtProcessor& volume, std::uint32_t number, std::optional<std::uint64_t> expected,
                        Bitmap* leavesOnly = nullptr);

}  // namespace resizer::Ext
