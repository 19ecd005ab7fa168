// Writes an empty ext volume: a root folder, lost+found, and a journal if the type has one.
#pragma once

#include "resizer/ext/writing/metadata_writer.h"
#include "resizer/ext/writing/new_journal.h"

namespace resizer::Ext {

/// Gives bitmaps and inode tables their places, packed at the start of each flexible group.
void placeMetadata(GroupTable& groups);

class Formatter {
 public:
  /// Plans all, and writes nothing. The volume has its superblock and layout.
  explicit Formatter(ExtProcessor& volume);

  std::uint64_t blocksToWrite() const;
  /// Answers the volume's least size in blocks.
  std::uint64_t write();

 private:
  std::vector<std::uint64_t> AllocateBlocks(std::uint64_t count);
  void writeFolders();
  void writeInodeTables();

  ExtProcessor& volume_;
  const Layout& layout_;
  const std::uint32_t lostAndFound_;
  MetadataWriter writer_;
  std::uint64_t position_ = 0;  // all blocks in front of it are in use
  std::optional<NewJournal> journal_;
  std::vector<std::uint64_t> folderBlocks_;  // the root's, and that of lost+found
  Bitmap inodes_;
};

}  // namespace resizer::Ext
