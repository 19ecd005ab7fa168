/*
 * Walks the lists of blocks that go round behind a journal's header and turns their entries into a
 * table from volume sectors to journal sectors. HFSPlusTransactionIterator finds list after list,
 * each checked by HFSPlusTransaction::read, and its caller uses Apply on one before asking for the
 * next. The lists are read through HFSPlusJournalCircularBuffer, which hides the jump from the
 * journal's end to the place behind its header.
 */
#include "fsdrivers/hfsplus/journal/transactions.h"

#include "resizer/framework/checksums.h"

namespace hfsplus {

// Bytes 01 02 give 1, then 0x100 ^ 3 = 0x103, and inverted 0xFFFFFEFC. No bytes at all give
// 0xFFFFFFFF.
std::uint32_t journalChecksum(std::span<const std::byte> bytes) {
  std::uint32_t sum = 0;
  for (const std::byte byte : bytes) sum = (sum << 8) ^ (sum + std::to_integer<std::uint32_t>(byte));
  return ~sum;
}

bool isValidChecksum(std::uint32_t stored, std::uint32_t right) { return stored == right || !resizer::checksumsCount; }

Bytes readSectors(Fdisk::SimpleDisk& device, std::uint64_t position, std::uint64_t length) {
  Bytes bytes(length);
  const std::uint32_t sectorSize = device.sectorSize();
  const Common::Error error = device.io(IoOp::Read, position / sectorSize, bytes.data(), length / sectorSize);
  if (error.failed()) throw FileReadFailed().setCause(error);
  return bytes;
}

std::uint64_t HFSPlusJournalCircularBuffer::advance(std::uint64_t place, std::uint64_t distance) const {
  return sectorSize_ + (place - sectorSize_ + distance) % (size_ - sectorSize_);
}

Bytes HFSPlusJournalCircularBuffer::Read(std::uint64_t place, std::uint64_t length) const {
  Bytes bytes = readSectors(device_, offset_ + place, std::min(length, size_ - place));
  // 4096 bytes from 1024 before the end come as 1024 there and 3072 from behind the header. This
  // goes round only once, so the length asked for may be at most length().
  if (bytes.size() < length) append(bytes, readSectors(device_, offset_ + sectorSize_, length - bytes.size()));
  return bytes;
}

bool HFSPlusJournalCircularBuffer::mayBeTarget(std::uint64_t sector, std::uint64_t count) const {
  // With the journal in sectors 100 to 199, ten sectors from 90 pass, since 100 < 100 is false,
  // and eleven don't.
  const bool meetsJournal = sector < sectorAt(size_) && sectorAt(0) < sector + count;
  return sector <= device_.lastSector() && count <= device_.lastSector() + 1 - sector && !meetsJournal;
}

std::optional<HFSPlusTransaction> HFSPlusTransaction::read(const HFSPlusJournalCircularBuffer& journal,
                                                           std::uint64_t place, std::uint32_t listSize) {
  const auto header = load<BlockListHeader>(Common::ByteView(journal.Read(place, journal.sectorSize())));
  const std::uint32_t used = header.bytesUsed.value(), entries = header.entryCount.value();
  if (entries == 0 || (entries + 1) * sizeof(BlockEntry) > listSize || used < listSize ||
      used % journal.sectorSize() != 0 || used >= journal.length() ||
      !isValidChecksum(header.checksum.value(), checksumOfHeader(header))) {
    return std::nullopt;
  }
  return HFSPlusTransaction(journal, place, listSize, header);
}

bool HFSPlusTransaction::Apply(HFSPlusReplayItemsMap& items) const {
  constexpr std::uint64_t largestBlock = 1 << 20;
  const std::uint32_t sectorSize = journal_.sectorSize();
  const Bytes entries = journal_.Read(place_, listSize_);
  std::uint64_t used = listSize_;
  for (std::size_t i = 1; i < header_.entryCount.value(); ++i) {
    const auto entry = load<BlockEntry>(Common::ByteView(entries), sizeof header_ + (i - 1) * sizeof(BlockEntry));
    const std::uint64_t length = entry.size.value(), first = entry.sector.value(), count = length / sectorSize;
    const std::uint64_t data = journal_.advance(place_, used);
    used += length;
    if (length % sectorSize != 0 || length > largestBlock || used > header_.bytesUsed.value()) throw FileCorrupt();
    if (first == BlockEntry::cancelled) continue;
    if (hasChecksums() && entry.checksum.value() != 0 &&
        !isValidChecksum(entry.checksum.value(), journalChecksum(journal_.Read(data, length))))
      return false;
    if (!journal_.mayBeTarget(first, count)) throw FileCorrupt();
    for (std::uint64_t n = 0; n < count; ++n)
      items.AddPending(first + n, journal_.sectorAt(journal_.advance(data, n * sectorSize)), false);
  }
  // The blocks have to fill the list's length exactly. Those added before a throw or a false are
  // still pending, so the caller has to drop them.
  if (used != header_.bytesUsed.value()) throw FileCorrupt();
  return true;
}

/// Behind the end the journal goes on for as long as the sequence numbers do. In front of it a number that doesn't
/// follow is an older list's: the power went when the disk had the header, but not yet all that it speaks of.
const HFSPlusTransaction* HFSPlusTransactionIterator::Next() {
  isPastEnd_ |= place_ == end_;
  const std::optional<HFSPlusTransaction> next = HFSPlusTransaction::read(journal_, place_, listSize_);
  // A 0 is no number: in front of the end such a list is taken without comparison, behind it the
  // walk stops there.
  const bool areNumbered = next && sequence_ != 0 && next->sequence() != 0;
  const bool isInOrder = areNumbered && next->sequence() - sequence_ <= 1;
  // After number 7 only 7 or 8 is in order, since 6 - 7 wraps to 0xFFFFFFFF. Behind the end the
  // lists also have to stay shorter in all than the round, so that place_ can't come back to the
  // start and make the journal look empty.
  if (isPastEnd_ ? !isInOrder || passed_ + next->length() >= journal_.length() : areNumbered && !isInOrder)
    return nullptr;
  if (!next || passed_ > journal_.length()) throw FileCorrupt();
  sequence_ = next->sequence();
  passed_ += next->length();
  place_ = journal_.advance(place_, next->length());
  // Points into current_, which the next list replaces.
  return &current_.emplace(*next);
}

}  // namespace hfsplus
