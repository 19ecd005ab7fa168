/*
 * Opens the journal of an HFS+ volume, gathers the sectors that wait in it and copies them to
 * their places on request. The constructor checks the info block, then the journal's header, and
 * walks the lists of blocks only if start and end differ. The walk collects a transaction as
 * pending in replayItems_ and commits it when the next one begins or the walk ends well.
 * createView and Replay work from that table, and Replay empties the journal only after its blocks
 * are on the disk.
 */
#include "fsdrivers/hfsplus/journal.h"

#include "resizer/framework/checksums.h"

namespace hfsplus {

namespace {

constexpr std::uint64_t smallestJournal = 256 << 10, largestJournal = 1 << 30;
constexpr std::uint32_t smallestBlockList = 4096, largestBlockList = 1 << 20, ownBlockList = 65536;

std::uint32_t checksumOf(std::span<const std::byte> bytes) {
  std::uint32_t sum = 0;
  for (const std::byte byte : bytes) sum = (sum << 8) ^ (sum + std::to_integer<std::uint32_t>(byte));
  return ~sum;
}

template <class Header>
std::uint32_t checksumOfHeader(Header header) {
  header.checksum = 0;
  return checksumOf(bytesOf(header));
}

template <class Header>
bool hasValidChecksum(const Header& header) {
  return !resizer::checksumsCount || checksumOfHeader(header) == header.checksum.value();
}

void checkWrite(const Common::Error& error) {
  if (error.failed()) throw FileWriteFailed().setCause(error);
}

}  // namespace

HFSPlusJournal::HFSPlusJournal(Fdisk::SimpleDisk& device, const VolumeHeader& volume)
    : device_(device),
      sectorSize_(device.sectorSize()),
      infoPosition_(std::uint64_t{volume.journalInfoBlock.value()} * volume.blockSize.value()) {
  if (infoPosition_ == 0) throw FileNotSupported();
  if (infoPosition_ / sectorSize_ > device.lastSector()) throw FileCorrupt();
  info_ = load<JournalInfoBlock>(Common::ByteView(read(infoPosition_, sectorSize_)));
  checkInfoBlock(volume);
  if (needsInitialization()) return;
  header_ = load<JournalHeader>(Common::ByteView(read(offset(), sectorSize_)));
  checkHeader();
  // A place equal to size() becomes the first one behind the header: with sectors of 512 bytes and
  // a size of 1 MiB, 1048576 turns into 512. Otherwise IsClean could see two numbers for the same
  // place. checkHeader has to come first, since a place below sectorSize_ would wrap.
  header_.start = advance(header_.start.value(), 0);
  header_.end = advance(header_.end.value(), 0);
  if (!IsClean()) readTransactions();
}

void HFSPlusJournal::checkInfoBlock(const VolumeHeader& volume) const {
  const std::uint64_t volumeBytes = std::min(std::uint64_t{volume.totalBlocks.value()} * volume.blockSize.value(),
                                             (device_.lastSector() + 1) * sectorSize_);
  if (info_.flags.value() & JournalInfoBlock::isOnOtherDevice) throw FileNotSupported();
  // offset() is compared with volumeBytes before the subtraction at the end, which would wrap
  // otherwise.
  if (!(info_.flags.value() & JournalInfoBlock::isInVolume) || offset() < volume.blockSize.value() ||
      offset() >= volumeBytes || size() < smallestJournal || size() > largestJournal ||
      size() >= volumeBytes - offset()) {
    throw FileCorrupt();
  }
  if (offset() % sectorSize_ != 0 || size() % sectorSize_ != 0) throw FileNotSupported();
}

void HFSPlusJournal::checkHeader() const {
  const auto isPlace = [&](std::uint64_t place) {
    return place >= sectorSize_ && place <= size() && place % sectorSize_ == 0;
  };
  const std::uint32_t listSize = header_.blockListSize.value();
  if (header_.magic.value() != header_.ownMagic || header_.endian.value() != header_.ownEndian ||
      header_.size.value() != size() || listSize < smallestBlockList || listSize > largestBlockList ||
      listSize % sectorSize_ != 0 || header_.headerSize.value() != sectorSize_ || !isPlace(header_.start.value()) ||
      !isPlace(header_.end.value()) || !hasValidChecksum(header_)) {
    throw FileCorrupt();
  }
}

// Transfers.

Bytes HFSPlusJournal::read(std::uint64_t position, std::uint64_t length) const {
  Bytes bytes(length);
  const Common::Error error = device_.io(IoOp::Read, position / sectorSize_, bytes.data(), length / sectorSize_);
  if (error.failed()) throw FileReadFailed().setCause(error);
  return bytes;
}

void HFSPlusJournal::overwrite(std::uint64_t position, std::span<const std::byte> start, bool clearsRest) {
  Bytes sector = clearsRest ? Bytes(sectorSize_) : read(position, sectorSize_);
  std::ranges::copy(start, sector.begin());
  checkWrite(device_.io(IoOp::Write, position / sectorSize_, sector.data(), 1));
  checkWrite(device_.sync());
}

std::uint64_t HFSPlusJournal::advance(std::uint64_t place, std::uint64_t distance) const {
  // Goes round between sectorSize_ and size(), never onto the header: with sectors of 512 bytes
  // and a size of 1 MiB, 1024 bytes on from the last sector at 1048064 is place 1024.
  return sectorSize_ + (place - sectorSize_ + distance) % (size() - sectorSize_);
}

Bytes HFSPlusJournal::readRound(std::uint64_t place, std::uint64_t length) const {
  Bytes bytes = read(offset() + place, std::min(length, size() - place));
  if (bytes.size() < length) append(bytes, read(offset() + sectorSize_, length - bytes.size()));
  return bytes;
}

// Transactions.

std::optional<BlockListHeader> HFSPlusJournal::readBlockListHeader(std::uint64_t place) const {
  const auto list = load<BlockListHeader>(Common::ByteView(readRound(place, sectorSize_)));
  const std::uint64_t used = list.bytesUsed.value(), listSize = header_.blockListSize.value();
  // The count includes one for the rest of the header, so 3 stands for two entries behind 32
  // bytes, or (3 + 1) * 16 = 64. A list as long as the whole round would end at its own start, and
  // is refused.
  const bool fits = list.entryCount.value() != 0 && (list.entryCount.value() + 1u) * sizeof(BlockEntry) <= listSize &&
                    used >= listSize && used % sectorSize_ == 0 && used < size() - sectorSize_;
  return fits && hasValidChecksum(list) ? std::optional(list) : std::nullopt;
}

bool HFSPlusJournal::addBlockList(std::uint64_t place, const BlockListHeader& list) {
  constexpr std::uint64_t largestBlock = 1 << 20;
  const Bytes entries = readRound(place, header_.blockListSize.value());
  std::uint64_t used = entries.size();
  for (std::size_t i = 1; i < list.entryCount.value(); ++i) {
    const auto entry = load<BlockEntry>(Common::ByteView(entries), sizeof list + (i - 1) * sizeof(BlockEntry));
    const std::uint64_t length = entry.size.value(), first = entry.sector.value(), count = length / sectorSize_;
    const std::uint64_t data = advance(place, used);
    // A cancelled block still takes up its space, so this comes before the skip, and the next
    // block is found behind it.
    used += length;
    if (length % sectorSize_ != 0 || length > largestBlock || used > list.bytesUsed.value()) throw FileCorrupt();
    if (first == BlockEntry::cancelled) continue;
    const bool hasChecksum =
        list.flags.value() & list.hasChecksums && entry.checksum.value() != 0 && resizer::checksumsCount;
    // A wrong sum makes the caller drop the transaction and stop, while impossible numbers throw.
    if (hasChecksum && checksumOf(readRound(data, length)) != entry.checksum.value()) return false;
    const bool meetsJournal = first < (offset() + size()) / sectorSize_ && offset() / sectorSize_ < first + count;
    // The first test keeps the subtraction in the second from wrapping, and catches a first so
    // large that first + count did.
    if (first > device_.lastSector() || count > device_.lastSector() + 1 - first || meetsJournal) throw FileCorrupt();
    for (std::uint64_t n = 0; n < count; ++n) {
      // A block may run over the journal's end, so each sector's place is worked out by itself.
      replayItems_.AddPending(first + n, (offset() + advance(data, n * sectorSize_)) / sectorSize_, false);
    }
  }
  return true;
}

/// A Mac writes the header late. Behind its end the journal goes on for as long as the sequence numbers do.
void HFSPlusJournal::readTransactions() {
  std::uint64_t place = header_.start.value(), passed = 0;
  std::uint32_t sequence = 0;
  bool isPastEnd = false, marksBeginnings = false;
  while (passed < size()) {
    isPastEnd |= place == header_.end.value();
    const std::optional<BlockListHeader> list = readBlockListHeader(place);
    // Unsigned, the difference lets only the same number or the next go on: after 7 come 7 or 8,
    // while 6 gives 0xFFFFFFFF. In front of the end a missing list is an error instead.
    if (isPastEnd && (!list || sequence == 0 || list->sequence.value() - sequence > 1)) return replayItems_.Commit();
    if (!list) break;
    // A transaction may have several lists, and counts whole or not at all.
    const bool begins = list->flags.value() & list->beginsTransaction;
    marksBeginnings |= begins;
    // A new beginning shows that the lists before it are complete. Until some list marks one, each
    // counts as a whole transaction.
    if (begins || !marksBeginnings) replayItems_.Commit();
    if (!addBlockList(place, *list)) return replayItems_.DropPending();
    sequence = list->sequence.value();
    passed += list->bytesUsed.value();
    place = advance(place, list->bytesUsed.value());
  }
  throw FileCorrupt();
}

std::unique_ptr<resizer::BlockRemapDisk> HFSPlusJournal::createView() const {
  return std::make_unique<resizer::BlockRemapDisk>(device_, 0, 1, replayItems_);
}

// Writing.

void HFSPlusJournal::Replay() {
  if (IsClean()) return;
  if (needsInitialization()) return Initialize();
  // A power cut before MarkEmpty leaves the header as it was, and the next opening finds the same
  // blocks to replay again.
  checkWrite(createView()->Apply());
  checkWrite(device_.sync());
  MarkEmpty(false);
  replayItems_ = {};
}

void HFSPlusJournal::MarkEmpty(bool isNew) {
  JournalHeader empty = header_;
  empty.start = empty.end;
  empty.checksum = checksumOfHeader(empty);
  overwrite(offset(), bytesOf(empty), isNew);
  // Set only after the write went through, so that IsClean doesn't change when it throws.
  header_ = empty;
}

void HFSPlusJournal::Initialize() {
  header_ = {le32(header_.ownMagic), le32(header_.ownEndian), le64(sectorSize_), le64(sectorSize_),
             le64(size()),           le32(ownBlockList),      le32(0),           le32(sectorSize_)};
  MarkEmpty(true);
  JournalInfoBlock ready = info_;
  ready.flags = ready.flags.value() & ~std::uint32_t{JournalInfoBlock::needsInitialization};
  overwrite(infoPosition_, bytesOf(ready));
  info_ = ready;
}

}  // namespace hfsplus
