// Finds the files of an ext volume that haven't changed since the last backup, without reading their data.
#pragma once

#include <deque>

#include "resizer/ext/check/inode_processor.h"

struct evp_md_ctx_st;

namespace resizer::Ext {

/// MD5 of an inode and the blocks of its map.
using Digest = std::array<std::byte, 16>;
using BlockRanges = std::vector<MetadataAreas::Area>;

/// Sets them. One that is set already is InvalidBlockList.
void mergeRanges(Bitmap& blocks, const BlockRanges& ranges);

/// One run: it compares with the digests of the last, and gathers its own.
class IncrementalHash {
 public:
  /// The last run's have a digest for each set bit, and outlive it. open: numbers of inodes that may be changing.
  IncrementalHash(const ExtProcessor& volume, const Bitmap& lastFiles, std::span<const std::byte> lastDigests,
                  std::vector<std::uint64_t> open);

  void RecordInodeDigest(std::uint32_t index, const Digest& digest, const BlockRanges& ranges);
  /// The blocks that every backup takes.
  Bitmap& metadata() { return metadata_; }
  /// Unchanged blocks have no bits at all when there are none.
  void finish(Bitmap& files, std::vector<std::byte>& digests, Bitmap& unchangedBlocks);

 private:
  void InitHashMetadataBitmap();

  const ExtProcessor& volume_;
  const Bitmap& lastFiles_;
  const CountedBitmap lastRanks_;
  const std::span<const std::byte> lastDigests_;
  std::vector<std::uint64_t> open_;
  std::deque<std::pair<std::uint32_t, Digest>> records_;
  Bitmap metadata_, unchanged_;
};

/// Gathers a file's blocks and, within a run of hashing, its digest.
class IncrementalHashInodeProcessorBase : public InodeProcessor {
 public:
  IncrementalHashInodeProcessorBase(ExtProcessor& volume, const InodeAtHand& inode, IncrementalHash* run);
  ~IncrementalHashInodeProcessorBase() override;

  void OnInode(std::span<const std::byte> record) override;
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;
  void OnRun(const BlockRun& run) override;

  /// Once, after Process. Nothing for a file without blocks of its own.
  std::optional<Digest> finishDigest();
  const BlockRanges& ranges() const { return ranges_; }
  std::uint64_t attributeBlock() const { return attributeBlock_; }

 private:
  void addToDigest(std::span<const std::byte> bytes);
  void addBlocks(std::uint64_t first, std::uint64_t count, bool isMetadata);
  bool holdsNames() const { return isFolder() || inode_.type() == Inode::symbolicLink; }

  IncrementalHash* const run_;
  evp_md_ctx_st* const context_;
  BlockRanges ranges_;
};

/// Records the digest, and marks all blocks as used.
class IncrementalHashInodeProcessor : public IncrementalHashInodeProcessorBase {
 public:
  IncrementalHashInodeProcessor(ExtProcessor& volume, const InodeAtHand& inode, IncrementalHash& run, Bitmap& used)
      : IncrementalHashInodeProcessorBase(volume, inode, &run), hash_(run), used_(used) {}

 private:
  void OnEnd() override;

  IncrementalHash& hash_;
  Bitmap& used_;
};

}  // namespace resizer::Ext
