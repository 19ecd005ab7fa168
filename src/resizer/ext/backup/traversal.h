// Walks the folders of an ext volume, asks its caller about each file, and finds the inodes and blocks that are kept.
//
// It sweeps over the disk: each inode waits for the next block that it needs, and the one that is nearest behind the
// last read comes first, else the lowest.
#pragma once

#include "fdisk/buffer.h"
#include "resizer/ext/backup/incremental_hash.h"
#include "resizer/framework/filter_callback.h"

namespace resizer::Ext {

struct PendingInode {
  std::uint32_t index, parent;
  std::optional<FilterDecision> decision;  // nothing: the caller is yet to be asked
  std::uint8_t entryType;
  Common::WString path;           // the root's is empty
  std::vector<std::byte> record;  // empty until it is loaded
};

class Traversal {
 public:
  /// The blocks of what is kept are added to those of the metadata in `blocks`. Within a run of hashing it is digested.
  Traversal(ExtProcessor& volume, FilterCallback& callback, std::uint32_t cookie, Bitmap& blocks,
            IncrementalHash* hash);

  /// Answers the inodes that are kept.
  Bitmap TraverseDirectoryTree();

  const ExtProcessor& volume() const { return volume_; }
  std::uint32_t cookie() const { return cookie_; }
  void LoadPendingInode(PendingInode& inode);

 private:
  class TraverseInodeProcessor;
  enum class Outcome { kept, dropped, waits };

  /// What is taken over from an inode once it is known to be kept.
  struct Walked {
    std::uint32_t index, parent;
    std::uint64_t waitingChildren, attributeBlock;
    BlockRanges ranges;
    std::optional<Digest> digest;
  };

  std::uint64_t tableBlockOf(std::uint32_t index) const;
  std::uint64_t GetInodeSortBlock(const PendingInode& inode) const;
  PendingInode NewPendingInode(std::uint32_t index, const PendingInode& parent, std::uint8_t entryType,
                               std::string_view name);
  Outcome QueuePendingInode(PendingInode inode);
  Outcome ProcessPendingInode(PendingInode inode, bool isItsTurn);
  Outcome walk(const PendingInode& inode);
  void keep(const Walked& inode);
  void tellFolders(std::uint32_t parent, Outcome outcome);
  void dropUnneededMetadata();

  ExtProcessor& volume_;
  const Layout& layout_;
  FilterCallback& callback_;
  const std::uint32_t cookie_;
  Bitmap& blocks_;
  IncrementalHash* const hash_;

  Bitmap reachable_, walkedFolders_;
  std::multimap<std::pair<std::uint64_t, std::uint32_t>, PendingInode> queue_;  // by block and index
  std::map<std::uint32_t, Walked> undecided_;  // folders that are kept if something in them is
  Fdisk::AlignedBuffer table_;
  std::uint64_t tableBlock_ = 0, position_ = 0;
};

}  // namespace resizer::Ext
