/*
 * Walks the log of an ext journal once and builds a table from home blocks to their newest logged
 * copies. run() reads the superblock, then takeBlock() follows the ring: descriptors and revokes
 * add pending entries to map_, and a commit makes them count and moves sequence_ on. Checksum
 * failures are only noted in isDamaged_ and judged at the commit, because a damaged transaction
 * that was not committed is dropped anyway. ResetJournalSuperblock() later marks the log as empty,
 * with the sequence number that the scan answers.
 */
#include "resizer/ext/journal_scan.h"

#include <boost/crc.hpp>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/errors.h"
#include "resizer/ext/checksums.h"
#include "resizer/framework/checksums.h"

namespace resizer::Ext {

namespace {

using Common::ByteView;

constexpr std::uint32_t knownFeatures = JournalSuperblock::revokes | JournalSuperblock::sixtyFourBit |
                                        JournalSuperblock::asynchronousCommit | JournalSuperblock::checksums2 |
                                        JournalSuperblock::checksums3;
constexpr std::size_t idSize = 16;
constexpr std::size_t largestRead = 1 << 20;

class JournalScan {
 public:
  JournalScan(const BlockRunList& journal, const Layout& layout, const ReadBlocks& read)
      : journal_(journal), layout_(layout), read_(read), block_(layout.blockSize), logged_(largestRead) {}

  JournalState run() && {
    readSuperblock();
    position_ = super_.start.value();
    // An empty log has start 0, which lies below first, since readSuperblock() refuses a first of
    // 0. The default state then goes back, without a superblock.
    if (position_ < super_.first.value() || position_ >= super_.length.value()) return {};
    sequence_ = super_.sequence.value();
    blocksLeft_ = super_.length.value() - super_.first.value();
    while (blocksLeft_ > 0 && takeBlock()) continue;
    map_.DropPending();
    // Blocks of an unfinished transaction may carry sequence_ itself. Going one further keeps them
    // from matching when a new log begins with this number.
    return {std::move(map_), physical(0), sequence_ + 1, lastCommit_};
  }

 private:
  struct Logged {
    std::uint64_t block;
    JournalTag tag;
  };

  // The block must be mapped, as the result of find() is used unchecked. For a run with logical
  // 100 and physical 5000, block 103 gives 5003.
  std::uint64_t physical(std::uint64_t logical) const {
    const BlockRun& run = *journal_.find(logical);
    return run.physical + (logical - run.logical);
  }

  void readSuperblock() {
    read_(physical(0), 1, block_.data());
    super_ = *ByteView(block_.bytes()).at<JournalSuperblock>(0);
    if (!super_.isValid()) throw UnfinishedTransactions();
    // A superblock of the first version has no such fields, so whatever stands there must not be
    // taken for features.
    if (super_.header.type.value() == JournalHeader::firstSuperblock) {
      super_.compatibleFeatures = super_.features = super_.readOnlyFeatures = super_.users = be32(0);
    }
    const std::uint32_t first = super_.first.value(), length = super_.length.value();
    // The length check keeps every position of the ring within the journal's runs, which
    // physical() depends on.
    if (super_.users.value() > 1 || super_.features.value() & ~knownFeatures || super_.readOnlyFeatures.value() ||
        super_.blockSize.value() != layout_.blockSize || first == 0 || first >= length ||
        length > journal_.logicalLength() || (checksBlocks() && checksumOf(super_) != super_.checksum.value())) {
      throw UnfinishedTransactions();
    }
    seed_ = crc32c(crc32cStart, bytesOf(super_.id));
  }

  // Without checksumsCount both answers are false and mismatches go unnoticed, but
  // checkedContent() still cuts off the checksum, which is no content either way.
  bool checksBlocks() const { return checksumsCount && super_.hasChecksums(); }
  bool checksTransactions() const {
    return checksumsCount && super_.compatibleFeatures.value() & JournalSuperblock::commitChecksums;
  }

  /// The next block of the ring.
  std::uint64_t advance() {
    const std::uint64_t block = physical(position_);
    // Wraps to first and not to 0, where the superblock lies: with first 1 and length 1024,
    // position 1023 is followed by 1.
    if (++position_ == super_.length.value()) position_ = super_.first.value();
    --blocksLeft_;
    return block;
  }

  /// Answers whether the log goes on.
  bool takeBlock() {
    read_(advance(), 1, block_.data());
    const ByteView block(block_.data(), layout_.blockSize);
    const auto header = *block.at<JournalHeader>(0);
    // The ring still holds blocks of earlier rounds. Their other sequence numbers show where the
    // present log ends.
    if (header.magic.value() != JournalHeader::validMagic || header.sequence.value() != sequence_) return false;
    switch (header.type.value()) {
      case JournalHeader::descriptor:
        takeDescriptor(checkedContent(block));
        return true;
      case JournalHeader::revoke:
        takeRevokes(checkedContent(block));
        return true;
      case JournalHeader::commit:
        takeCommit(block);
        return true;
      default:
        return false;
    }
  }

  /// Of a block that holds its checksum at a place.
  bool matchesItsChecksum(ByteView block, std::size_t place) const {
    // The sum runs over the whole block with the four bytes of the checksum taken as zero, as they
    // were when it was calculated.
    std::uint32_t sum = crc32c(seed_, block.part(0, place).bytes());
    sum = crc32c(sum, bytesOf(be32(0)));
    return crc32c(sum, block.part(place + sizeof(be32)).bytes()) == block.at<be32>(place)->value();
  }

  /// What stands in front of a block's last four bytes, where they are a checksum.
  ByteView checkedContent(ByteView block) {
    if (!super_.hasChecksums()) return block;
    const std::size_t end = block.size() - sizeof(be32);
    if (checksBlocks() && !matchesItsChecksum(block, end)) isDamaged_ = true;
    return block.part(0, end);
  }

  // Without version 3 the tags are packed: 8 or 12 bytes, and 10 or 14 with version 2.
  std::size_t tagSize() const {
    if (super_.has(JournalSuperblock::checksums3)) return sizeof(JournalTag);
    // Version 2 counts its checksum twice, by a mistake that became the format.
    return (super_.has(JournalSuperblock::sixtyFourBit) ? 12 : 8) + (super_.has(JournalSuperblock::checksums2) ? 2 : 0);
  }

  void takeDescriptor(ByteView block) {
    // The transaction's sum depends on order: first the raw descriptor block with its tail, then
    // its logged blocks in the order of their tags, which checkLogged() adds.
    if (checksTransactions()) transactionSum_.process_bytes(block_.data(), layout_.blockSize);
    std::vector<Logged> logged;
    for (std::size_t place = sizeof(JournalHeader); place + tagSize() <= block.size() && blocksLeft_ > 0;) {
      // Fields that a shorter tag lacks stay zero.
      JournalTag tag{};
      std::memcpy(&tag, block.part(place).bytes().data(), tagSize());
      // An id of 16 bytes follows unless the tag shares the last one: a tag of 12 bytes then takes
      // up 28.
      place += tagSize() + (tag.flags.value() & JournalTag::sameId ? 0 : idSize);
      if (place > block.size()) break;
      const std::uint64_t high = super_.has(JournalSuperblock::sixtyFourBit) ? tag.homeHigh.value() : 0;
      const std::uint64_t home = high << 32 | tag.homeLow.value();
      // The entry is still added, but isWhole() fails from here on, so it is not committed.
      if (home >= layout_.blockCount) isDamaged_ = true;
      // The copies follow their descriptor in the order of the tags, so the ring must move on by
      // exactly one block per tag.
      logged.push_back({advance(), tag});
      // A copy that would begin with the journal's magic number is logged with those bytes zeroed,
      // and its tag is marked as escaped.
      map_.AddPending(home, logged.back().block, tag.flags.value() & JournalTag::escaped);
      if (tag.flags.value() & JournalTag::last) break;
    }
    if (checksBlocks() || checksTransactions()) checkLogged(logged);
  }

  void checkLogged(std::span<const Logged> logged) {
    const std::size_t blockSize = layout_.blockSize;
    while (!logged.empty()) {
      // Neighbouring blocks are read together, up to 1 MiB or 256 blocks of 4096 bytes. Copies at
      // 10, 11, 12 and 1 take two reads, of three blocks and of one.
      const std::size_t most = std::min(logged.size(), largestRead / blockSize);
      std::size_t count = 1;
      while (count < most && logged[count].block == logged[0].block + count) ++count;
      read_(logged[0].block, count, logged_.data());
      if (checksTransactions()) transactionSum_.process_bytes(logged_.data(), count * blockSize);
      for (std::size_t i = 0; checksBlocks() && i < count; ++i) {
        if (!matchesTag(logged_.bytes().subspan(i * blockSize, blockSize), logged[i].tag)) isDamaged_ = true;
      }
      logged = logged.subspan(count);
    }
  }

  bool matchesTag(std::span<const std::byte> block, const JournalTag& tag) const {
    // The sequence number is part of the sum, so a copy left over from another transaction does
    // not match.
    const std::uint32_t sum = crc32c(crc32c(seed_, bytesOf(be32(sequence_))), block);
    if (super_.has(JournalSuperblock::checksums3)) return sum == tag.checksum3.value();
    // Version 2 keeps only the low half: of 0x12345678 the tag holds 0x5678.
    return (sum & 0xFFFF) == tag.checksum2.value();
  }

  void takeRevokes(ByteView block) {
    const bool isWide = super_.has(JournalSuperblock::sixtyFourBit);
    const std::size_t size = isWide ? 8 : 4;
    // The size counts from the start of the block, header included. A rest shorter than one entry
    // is ignored.
    const ByteView used = block.part(0, block.at<JournalRevoke>(0)->size.value());
    for (std::size_t place = sizeof(JournalRevoke); place + size <= used.size(); place += size) {
      const std::uint64_t home =
          isWide ? used.at<boost::endian::big_uint64_buf_t>(place)->value() : used.at<be32>(place)->value();
      // Overrides older copies of the block, which must not be replayed. A number beyond the
      // volume is skipped here and does not count as damage.
      if (home < layout_.blockCount) map_.AddPending(home, RemapTable::none, false);
    }
  }

  bool isWhole(ByteView block) const {
    if (isDamaged_ || (checksBlocks() && !matchesItsChecksum(block, offsetof(JournalCommit, checksum)))) return false;
    const auto commit = *block.at<JournalCommit>(0);
    // Type and size both zero mean that the commit carries no sum of its transaction.
    if (!checksTransactions() || (commit.checksumType == 0 && commit.checksumSize == 0)) return true;
    if (commit.checksumType != JournalCommit::crc32 || commit.checksumSize != sizeof(be32)) {
      throw UnfinishedTransactions();
    }
    return commit.checksum.value() == transactionSum_.checksum();
  }

  void takeCommit(ByteView block) {
    // A commit behind the torn one proves that the torn one was not the last.
    if (wasTorn_) throw UnfinishedTransactions();
    if (isWhole(block)) {
      map_.Commit();
      lastCommit_ = block.at<JournalCommit>(0)->time.value();
    } else {
      // An asynchronous commit may reach the disk before its blocks, but only the last one can have been cut off so.
      if (!super_.has(JournalSuperblock::asynchronousCommit)) throw UnfinishedTransactions();
      wasTorn_ = true;
    }
    transactionSum_.reset();
    // Moves on even after a torn commit, so that a further one is still found. The torn entries
    // stay pending until run() drops them.
    ++sequence_;
  }

  const BlockRunList& journal_;
  const Layout& layout_;
  const ReadBlocks& read_;
  Fdisk::AlignedBuffer block_, logged_;
  JournalSuperblock super_{};
  std::uint32_t seed_ = 0;
  std::uint32_t position_ = 0, sequence_ = 0;
  std::uint32_t blocksLeft_ = 0;  // of one way round the ring
  std::uint64_t lastCommit_ = 0;
  // Bits are not reflected and the result is not inverted, unlike in boost::crc_32_type, whose
  // sums would not match.
  boost::crc_optimal<32, 0x04C11DB7, 0xFFFFFFFF, 0, false, false> transactionSum_;
  bool isDamaged_ = false;  // the transaction in hand; that matters only if it was committed
  bool wasTorn_ = false;
  RemapTable map_;
};

}  // namespace

// Works on a copy, so zeroing the field leaves the caller's superblock as it is.
std::uint32_t checksumOf(JournalSuperblock super) {
  super.checksum = 0;
  return crc32c(crc32cStart, bytesOf(super));
}

JournalState scanJournal(const BlockRunList& journal, const Layout& layout, const ReadBlocks& read) {
  // The scan starts by looking up logical block 0, which an empty journal lacks.
  if (journal.logicalLength() == 0) throw CorruptInode();
  return JournalScan(journal, layout, read).run();
}

void ResetJournalSuperblock(JournalSuperblock& super, std::uint32_t nextSequence) {
  if (!super.isValid()) throw internalError("journal superblock got corrupted");
  super.start = 0;
  super.sequence = nextSequence;
  // Comes last, because the sum covers the two fields set above.
  if (super.hasChecksums()) super.checksum = checksumOf(super);
}

}  // namespace resizer::Ext
