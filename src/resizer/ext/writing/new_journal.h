// The empty journal that a format makes, or a copy whose source has none.
#pragma once

#include "resizer/ext/ext_processor.h"
#include "resizer/framework/block_gatherer.h"

namespace resizer::Ext {

class NewJournal {
 public:
  /// Hands out so many blocks that nobody has, ascending.
  using Allocate = std::function<std::vector<std::uint64_t>(std::uint64_t count)>;

  /// As long as the volume's census says.
  NewJournal(const ExtProcessor& volume, const Allocate& allocate);

  std::uint64_t blocks() const { return data_.mappedBlocks() + map_.size(); }
  Inode MakeJournalInode() const;
  void write(BlockGatherer& out) const;

 private:
  const ExtProcessor& volume_;
  BlockRunList data_;
  std::vector<std::uint64_t> map_;
};

/// One that was made when the volume was last checked, without its map.
Inode makeInode(const Superblock& super, std::uint16_t mode, std::uint16_t links, std::uint64_t dataBlocks);

}  // namespace resizer::Ext
