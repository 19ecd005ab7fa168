// Brings the files of one ext volume into another, which may lie over it.
//
// The order makes that possible. Data that lies where inode tables will be leaves first. Then the inodes go into their
// tables, which frees the old ones. Then data leaves the places of other metadata and what lies outside. Only then are
// those places written, and the superblock last.
#pragma once

#include "resizer/ext/resize/map_remapper.h"
#include "resizer/ext/writing/metadata_writer.h"
#include "resizer/ext/writing/new_journal.h"

namespace resizer::Ext {

class ResizePass {
 public:
  /// Plans all, and writes nothing. The destination has its superblock and layout.
  ResizePass(ExtProcessor& source, ExtProcessor& destination, const Axis& axis);

  std::uint64_t blocksToWrite() const;
  /// Answers the destination's least size in blocks.
  std::uint64_t write();

 private:
  void skipBlock() { destination_.skipSectors(destination_.sectorsPerBlock()); }

  // Blocks.
  void moveOffInodeTables();
  void moveOffMetadata();
  void rewriteInPlace();
  /// Reads blocks of the source, changes the numbers in them, and replaces the list by where they go.
  void RewriteBlocks(std::span<std::uint64_t> blocks, std::byte* buffer) const;
  void readByContent(std::span<const std::uint64_t> blocks, std::byte* buffer) const;
  void rewriteContents(std::uint64_t block, std::span<std::byte> contents) const;
  void rewriteFolder(std::span<std::byte> contents) const;

  // Inodes.
  void CopyInodes();
  /// The block holds the source's inodes of these slots, and gets the destination's.
  void fillSlots(std::uint64_t slotBlock, std::span<std::byte> contents);
  std::span<const std::byte> readRecord(std::uint32_t index);
  void convertInode(std::uint32_t index, std::span<std::byte> record);
  void clearUnusedTables();

  ExtProcessor &source_, &destination_;
  const Usage& usage_;
  const Layout& layout_;  // the destination's
  const Axis axis_;
  const bool dropsJournal_, clearsFileTypes_, clearsIndexes_;
  RemapPlan plan_;
  MapRemapper maps_;
  MetadataWriter writer_;
  const CountedSet staying_;                      // blocks that hold numbers
  std::vector<std::uint64_t> stayingAttributes_;  // blocks that lose references
  std::optional<NewJournal> newJournal_;
  std::uint64_t oldJournalStart_ = 0, rebuiltBlocks_ = 0;

  const std::size_t capacity_;  // of the buffer, in blocks
  Fdisk::AlignedBuffer buffer_, reservedInodes_, lastTable_;
  std::uint64_t lastTableBlock_ = 0;
  std::vector<std::uint32_t> folders_;  // by group
};

}  // namespace resizer::Ext
