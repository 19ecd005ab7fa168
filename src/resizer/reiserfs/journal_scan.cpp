/*
 * Finds the transactions in the journal's ring that are complete but not yet flushed, and maps
 * each logged block's home to its copy in the ring. The journal's header says where to start; if
 * it can't, the whole ring is searched for the oldest transaction. From there the transactions are
 * followed one behind the other until one doesn't fit. CheckTransaction leaves its two blocks in
 * the shared buffers, from which ReplayTransaction takes the homes, so the one must directly
 * precede the other.
 */
#include "resizer/reiserfs/journal_scan.h"

#include "common/byte_view.h"
#include "fdisk/buffer.h"

namespace resizer::Reiser {

namespace {

using Common::ByteView;

constexpr std::uint32_t usualLongestTransaction = 1024;
/// The first mount of a volume has the next one.
constexpr std::uint32_t lowestMountId = 9;

class JournalScan {
 public:
  JournalScan(const FSProcessor& volume, const Geometry& geometry)
      : volume_(volume),
        geometry_(geometry),
        ring_(geometry.journalBlocks),
        description_(geometry.blockSize),
        commit_(geometry.blockSize) {}

  // Can be called only on a temporary, because it moves the state out.
  JournalState run() && {
    const std::uint64_t block = geometry_.journalHeader();
    volume_.ReadBlocks({&block, 1}, description_.data());
    const JournalHeader header = state_.flushedHeader = *ByteView(description_.bytes()).at<JournalHeader>(0);
    longest_ = header.parameters.longestTransaction.value() ? header.parameters.longestTransaction.value()
                                                            : usualLongestTransaction;

    // An offset outside the ring or a last id of 0 can't name a start, so the ring itself is
    // searched.
    const bool namesStart = header.firstUnflushed.value() < ring_ && header.lastFlushed.value() != 0;
    const std::optional<Start> start =
        namesStart ? Start{header.firstUnflushed.value(), header.lastFlushed.value() + 1, header.mountId.value()}
                   : findOldest();
    // Without a start the map stays empty and the header remains as it was read.
    if (start) replayFrom(*start);
    return std::move(state_);
  }

 private:
  struct Start {
    std::uint64_t offset;
    std::uint32_t id, mountId;
  };

  void read(std::uint64_t offset, Fdisk::AlignedBuffer& buffer) const {
    const std::uint64_t block = geometry_.journalStart() + offset % ring_;
    volume_.ReadBlocks({&block, 1}, buffer.data());
  }

  // With blocks of 4096 bytes these are (4096 - 12 - 12) / 4 = 1018.
  std::uint64_t homesInDescription() const {
    return (geometry_.blockSize - sizeof(TransactionDescription) - TransactionDescription::magicFromEnd) / sizeof(u32);
  }

  /// Leaves its description and its commit in the buffers.
  std::optional<TransactionDescription> CheckTransaction(std::uint64_t offset, std::uint32_t leastMountId) {
    read(offset, description_);
    const auto found = *ByteView(description_.bytes()).at<TransactionDescription>(0);
    const std::uint64_t length = found.length.value();
    const auto* magic = reinterpret_cast<const char*>(description_.data()) + geometry_.blockSize - found.magicFromEnd;
    if (length == 0 || std::string_view(magic, found.magic.size()) != found.magic) return std::nullopt;
    // Once a transaction without its commit was met, later ids are refused too, as they build on
    // it. The bound starts at the highest number and can only fall.
    if (found.id.value() > unfinishedId_ || found.mountId.value() < leastMountId) return std::nullopt;
    // Description and commit can list no more than 1018 homes each at 4096 bytes, and the two
    // blocks themselves must fit into the ring beside the logged ones.
    if (length > std::min(longest_, 2 * homesInDescription()) || length + 2 > ring_) return std::nullopt;

    // The commit follows the logged blocks: from offset 100 with a length of 5, they are 101 to
    // 105 and the commit is 106.
    read(offset + length + 1, commit_);
    const auto commit = *ByteView(commit_.bytes()).at<TransactionCommit>(0);
    if (commit.id.value() == found.id.value() && commit.length.value() == length) return found;
    unfinishedId_ = found.id.value();
    return std::nullopt;
  }

  std::optional<Start> findOldest() {
    std::optional<Start> oldest;
    for (std::uint64_t offset = 0; offset < ring_; ++offset) {
      const auto found = CheckTransaction(offset, oldest ? oldest->mountId : lowestMountId);
      if (!found) continue;
      if (!oldest || found->id.value() < oldest->id) oldest = Start{offset, found->id.value(), 0};
      // This mount's id is the least that the rest of the search accepts, and the only one that
      // replayFrom follows.
      oldest->mountId = found->mountId.value();
      // Together with the loop's own step this passes description, logged blocks and commit, so
      // that logged contents aren't taken for a description.
      offset += found->length.value() + 1;
    }
    return oldest;
  }

  void ReplayTransaction(std::uint64_t offset, std::uint64_t length) {
    for (std::uint64_t i = 0; i < length; ++i) {
      const std::uint64_t home =
          i < homesInDescription()
              ? ByteView(description_.bytes()).at<u32>(sizeof(TransactionDescription) + i * sizeof(u32))->value()
              : ByteView(commit_.bytes())
                    .at<u32>(sizeof(TransactionCommit) + (i - homesInDescription()) * sizeof(u32))
                    ->value();
      // A home in the ring or its header would overwrite the journal itself. Superblock and first
      // bitmap lie in front of it and are allowed.
      if (home >= geometry_.blockCount || (home >= geometry_.journalStart() && home < geometry_.reservedEnd())) {
        throw UnfinishedTransactions();
      }
      state_.replayMap.AddPending(home, geometry_.journalStart() + (offset + 1 + i) % ring_, false);
    }
  }

  void replayFrom(const Start& start) {
    // Goes from old to new, so that a home that was logged twice gets its later copy last. A lower
    // id is left over from an earlier round of the ring and ends the replay.
    for (std::uint64_t passed = 0; passed < ring_;) {
      const std::uint64_t offset = (start.offset + passed) % ring_;
      const auto next = CheckTransaction(offset, 0);
      if (!next || next->id.value() < start.id || next->mountId.value() != start.mountId) break;
      ReplayTransaction(offset, next->length.value());
      passed += next->length.value() + 2;
      state_.flushedHeader.firstUnflushed = static_cast<std::uint32_t>((start.offset + passed) % ring_);
      state_.flushedHeader.lastFlushed = next->id;
    }
    state_.replayMap.Commit();
    // With the next mount's id in the header, transactions of this mount that remain in the ring
    // no longer match it.
    state_.flushedHeader.mountId = start.mountId + 1;
  }

  const FSProcessor& volume_;
  const Geometry geometry_;
  const std::uint64_t ring_;
  Fdisk::AlignedBuffer description_, commit_;
  std::uint64_t longest_ = 0;
  std::uint32_t unfinishedId_ = ~std::uint32_t{0};
  JournalState state_;
};

}  // namespace

JournalState scanJournal(const FSProcessor& volume, const Geometry& geometry) {
  return JournalScan(volume, geometry).run();
}

}  // namespace resizer::Reiser
