// What the full check of an ext volume does with each inode.
#pragma once

#include "resizer/ext/check/inode_processor.h"

namespace resizer::Ext {

/// What adds up over all inodes, beside the volume's usage.
struct Findings {
  explicit Findings(const Layout& layout) : links(layout.inodeCount), named(layout.inodeCount) {}

  UnixFileCounts files;
  std::uint64_t blocksInUse = 0, extentReserve = 0, badBlocks = 0, highestBlock = 0;
  std::uint64_t journalLength = 0, journalBlocks = 0;
  bool hasLargeFiles = false, hasHugeFiles = false, hasIrregularLink = false;
  std::vector<MetadataAreas::Area> orphanBlocks;  // but those of attributes, which others may share
  /// The entries that name an inode, less the links that it states, plus one.
  SparseCounter links;
  Bitmap named;
  /// Those with more subfolders than an inode can count.
  std::set<std::uint32_t> uncountedFolders;
};

/// Sees to it that no block has two owners, and counts.
class FastCheckInodeProcessor : public InodeProcessor {
 public:
  FastCheckInodeProcessor(ExtProcessor& volume, const InodeAtHand& inode, Findings& findings)
      : InodeProcessor(volume, inode), usage_(volume.usage()), findings_(findings) {}

  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;
  void OnRun(const BlockRun& run) override;
  void OnAttributeBlock(std::uint64_t block) override;

 protected:
  void OnBegin() override;
  void OnEnd() override;

  Usage& usage_;
  Findings& findings_;

 private:
  void claim(std::uint64_t first, std::uint64_t count, Bitmap& map);
  void MarkFixupBlock(std::uint64_t block);
  void OnInodeCounted(std::uint64_t mapBlocks);
  bool isIrregularLink() const;
  void checkSize();

  std::uint64_t writtenEnd_ = 0;  // in the file
};

/// Also reads folders, and counts the links.
class DirectoryCheckInodeProcessor : public FastCheckInodeProcessor {
 public:
  using FastCheckInodeProcessor::FastCheckInodeProcessor;
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;

 protected:
  void OnBegin() override;
  /// Of a block that named inodes which the filter drops, and now doesn't.
  virtual void WriteDirectoryBlock(std::uint64_t block, const std::byte* contents) = 0;
};

/// Also reads the targets of links.
class FullCheckInodeProcessor : public DirectoryCheckInodeProcessor {
 public:
  using DirectoryCheckInodeProcessor::DirectoryCheckInodeProcessor;
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;

 private:
  void WriteDirectoryBlock(std::uint64_t, const std::byte*) override {}
};

/// The one that writes.
class FixCheckInodeProcessor : public DirectoryCheckInodeProcessor {
 public:
  using DirectoryCheckInodeProcessor::DirectoryCheckInodeProcessor;

 private:
  void WriteDirectoryBlock(std::uint64_t block, const std::byte* contents) override {
    volume_.WriteBlocks({&block, 1}, contents);
  }
};

}  // namespace resizer::Ext
