/*
 * Tells unchanged files by comparing an MD5 of the inode and its map blocks with the one from the
 * last run. A processor for each file collects block ranges and feeds the digest as OnInode,
 * OnBlock and OnRun are called, and finishDigest closes it. In the recording kind OnEnd marks the
 * blocks as used and passes the digest to RecordInodeDigest, which compares and keeps it. finish
 * then gives out the bitmap and digests in the form that the next run takes.
 */
#include "resizer/ext/backup/incremental_hash.h"

#include <openssl/evp.h>

#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

void mergeRanges(Bitmap& blocks, const BlockRanges& ranges) {
  for (const MetadataAreas::Area& range : ranges) {
    // A block that two ranges share is refused. Ranges merged before it stay set.
    if (blocks.CountSet(range.first, range.end) != 0) throw InvalidBlockList();
    blocks.SetRange(range.first, range.end, true);
  }
}

// The run.

IncrementalHash::IncrementalHash(const ExtProcessor& volume, const Bitmap& lastFiles,
                                 std::span<const std::byte> lastDigests, std::vector<std::uint64_t> open)
    : volume_(volume), lastFiles_(lastFiles), lastRanks_(lastFiles), lastDigests_(lastDigests), open_(std::move(open)) {
  // RecordInodeDigest needs the order for its binary search.
  std::ranges::sort(open_);
  InitHashMetadataBitmap();
}

void IncrementalHash::InitHashMetadataBitmap() {
  const Layout& layout = volume_.layout();
  metadata_.Resize(layout.blockCount);
  metadata_.SetRange(layout.firstDataBlock, layout.firstDataBlock + 1, true);
  for (std::uint32_t group = 0; group < layout.groupCount; group += layout.descriptorsPerBlock) {
    metadata_.SetRange(layout.descriptorBlock(group), layout.descriptorBlock(group) + 1, true);
  }
}

void IncrementalHash::RecordInodeDigest(std::uint32_t index, const Digest& digest, const BlockRanges& ranges) {
  const std::uint32_t number = index + 1;
  if (index < volume_.layout().reservedInodes || number == volume_.census().journalInode) return;
  // An open file may change after it was hashed. Without a digest the next run can't take it for
  // unchanged.
  if (std::ranges::binary_search(open_, number)) return;
  records_.emplace_back(index, digest);
  if (!lastFiles_.test(index)) return;
  // Digests are packed in index order, so the count of set bits before the index gives the place.
  // With bits 12, 15 and 20 set, index 20 has rank 2 and its digest starts at byte 32.
  if (Common::ByteView(lastDigests_).at<Digest>(lastRanks_.CountSet(0, index) * sizeof digest) != digest) return;
  if (unchanged_.size() == 0) unchanged_.Resize(volume_.layout().blockCount);
  mergeRanges(unchanged_, ranges);
}

void IncrementalHash::finish(Bitmap& files, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) {
  // The digests must follow the order of the bits, by which the next run finds them.
  std::ranges::sort(records_, {}, &std::pair<std::uint32_t, Digest>::first);
  files.Resize(volume_.layout().inodeCount);
  digests.clear();
  for (const auto& [index, digest] : records_) {
    files.SetRange(index, index + 1, true);
    digests.insert(digests.end(), digest.begin(), digest.end());
  }
  unchangedBlocks = std::move(unchanged_);
}

// One file.

IncrementalHashInodeProcessorBase::IncrementalHashInodeProcessorBase(ExtProcessor& volume, const InodeAtHand& inode,
                                                                     IncrementalHash* run)
    : InodeProcessor(volume, inode), run_(run), context_(run ? EVP_MD_CTX_new() : nullptr) {}

IncrementalHashInodeProcessorBase::~IncrementalHashInodeProcessorBase() { EVP_MD_CTX_free(context_); }

static void checkDigest(int result) {
  if (result != 1) throw internalError("MD5 is not available");
}

void IncrementalHashInodeProcessorBase::addToDigest(std::span<const std::byte> bytes) {
  if (run_) checkDigest(EVP_DigestUpdate(context_, bytes.data(), bytes.size()));
}

void IncrementalHashInodeProcessorBase::OnInode(std::span<const std::byte> record) {
  if (!run_) return;
  // If EVP_MD_CTX_new failed there is no context, and the 0 makes checkDigest throw.
  checkDigest(context_ ? EVP_DigestInit_ex(context_, EVP_md5(), nullptr) : 0);
  std::vector<std::byte> lasting(record.begin(), record.end());
  ClearVolatileInodeFields(lasting, volume_.GetType());
  addToDigest(lasting);
  const std::uint64_t block = volume_.groups().tableBlock(index_ / layout_.inodesPerBlock);
  run_->metadata().SetRange(block, block + 1, true);
}

void IncrementalHashInodeProcessorBase::addBlocks(std::uint64_t first, std::uint64_t count, bool isMetadata) {
  // The resize inode has blocks in the heads of groups, so its blocks are tested one by one with
  // IsMetadataBlock instead of isForFiles.
  const bool mayLieInHeads = number() == Inode::resize;
  for (std::uint64_t block = first; mayLieInHeads && block < first + count; ++block) {
    if (volume_.IsMetadataBlock(block)) throw InvalidBlockList();
  }
  if (!mayLieInHeads && !volume_.metadata().isForFiles(first, count)) throw InvalidBlockList();
  // Neighbours extend one range, whose end is one past its last block: 4 blocks at 100 give 100 to
  // 104, and 2 more at 104 make it 100 to 106.
  if (ranges_.empty() || ranges_.back().end != first) ranges_.push_back({first, first});
  ranges_.back().end += count;
  if (run_ && isMetadata) run_->metadata().SetRange(first, first + count, true);
}

void IncrementalHashInodeProcessorBase::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  if (mapContents.empty()) return;  // added with its run
  addToDigest(mapContents);
  addBlocks(block, 1, holdsNames() || isJournal());
}

void IncrementalHashInodeProcessorBase::OnRun(const BlockRun& run) {
  if (run.isUnwritten) return;
  addBlocks(run.physical, run.length, holdsNames());
  if (isFolder()) InodeProcessor::OnRun(run);
}

std::optional<Digest> IncrementalHashInodeProcessorBase::finishDigest() {
  // The bool compares as 0 or 1. There is no digest if no block was counted, or if just one was
  // and the file has an attribute block.
  if (!run_ || blocksCounted_ == (attributeBlock_ != 0)) return std::nullopt;
  Digest digest;
  checkDigest(EVP_DigestFinal_ex(context_, reinterpret_cast<unsigned char*>(digest.data()), nullptr));
  return digest;
}

void IncrementalHashInodeProcessor::OnEnd() {
  for (const MetadataAreas::Area& range : ranges()) used_.SetRange(range.first, range.end, true);
  // Kept apart from the ranges, since files may share this block and mergeRanges would refuse it
  // the second time.
  if (attributeBlock_ != 0) used_.SetRange(attributeBlock_, attributeBlock_ + 1, true);
  if (const std::optional<Digest> digest = finishDigest()) hash_.RecordInodeDigest(index_, *digest, ranges());
}

}  // namespace resizer::Ext
