/*
 * Opens the journal of an HFS+ volume and empties it, leaving the round buffer and the reading of
 * single lists to HFSPlusJournalCircularBuffer and HFSPlusTransactionIterator. The constructor
 * checks the info block and the header, and reads the lists only where something waits.
 * readTransactions commits lists to replayItems_ by whole transactions and may move header_.end to
 * where it stopped. createView shows the volume with that table, and Replay applies it, syncs, and
 * then writes a header whose start is its end.
 */
#include "fsdrivers/hfsplus/journal/journal.h"

namespace hfsplus {

namespace {

constexpr std::uint64_t smallestJournal = 256 << 10, largestJournal = 1 << 30;
constexpr std::uint32_t smallestBlockList = 4096, largestBlockList = 1 << 20, ownBlockList = 65536;

void checkWrite(const Common::Error& error) {
  if (error.failed()) throw FileWriteFailed().setCause(error);
}

}  // namespace

HFSPlusJournal::HFSPlusJournal(Fdisk::SimpleDisk& device, const VolumeHeader& volume)
    : device_(device),
      sectorSize_(device.sectorSize()),
      infoPosition_(std::uint64_t{volume.journalInfoBlock.value()} * volume.blockSize.value()) {
  if (infoPosition_ == 0) throw FileNotSupported();
  info_ = load<JournalInfoBlock>(Common::ByteView(readSectors(device, infoPosition_, sectorSize_)));
  checkInfoBlock(volume);
  if (needsInitialization()) return;
  header_ = load<JournalHeader>(Common::ByteView(readSectors(device, offset(), sectorSize_)));
  checkHeader();
  const HFSPlusJournalCircularBuffer buffer(device, offset(), size());
  header_.start = buffer.advance(header_.start.value(), 0);
  header_.end = buffer.advance(header_.end.value(), 0);
  if (IsClean()) return;
  // Whoever used the volume without its journal has left old blocks in there.
  constexpr std::uint32_t journaledMount = fourCharacters("HFSJ");
  // Asked only once something waits, as an empty journal has no old blocks to bring back. The four
  // letters make 0x4846534A.
  if (volume.lastMountedVersion.value() != journaledMount) throw FileWriteProtected();
  readTransactions();
}

void HFSPlusJournal::checkInfoBlock(const VolumeHeader& volume) const {
  const std::uint64_t volumeBytes = std::min(std::uint64_t{volume.totalBlocks.value()} * volume.blockSize.value(),
                                             (device_.lastSector() + 1) * sectorSize_);
  if (info_.flags.value() & JournalInfoBlock::isOnOtherDevice) throw FileNotSupported();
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
      !isPlace(header_.end.value()) || !isValidChecksum(header_.checksum.value(), checksumOfHeader(header_))) {
    throw FileCorrupt();
  }
}

// Transfers.

void HFSPlusJournal::overwrite(std::uint64_t position, std::span<const std::byte> start, bool clearsRest) {
  // Without clearsRest the bytes behind start are kept as they are on the disk. start has to fit
  // into one sector.
  Bytes sector = clearsRest ? Bytes(sectorSize_) : readSectors(device_, position, sectorSize_);
  std::ranges::copy(start, sector.begin());
  checkWrite(device_.io(IoOp::Write, position / sectorSize_, sector.data(), 1));
  checkWrite(device_.sync());
}

void HFSPlusJournal::readTransactions() {
  const HFSPlusJournalCircularBuffer buffer(device_, offset(), size());
  HFSPlusTransactionIterator parts(buffer, header_.start.value(), header_.end.value(), header_.blockListSize.value());
  bool marksBeginnings = false, isWhole = true, isContinued = false;
  // isWhole is asked first, so after a failed list the iterator stays where it is, and place() is
  // right behind that list. part holds until the next call of Next.
  while (const HFSPlusTransaction* part = isWhole ? parts.Next() : nullptr) {
    // A transaction may have several lists, and counts whole or not at all.
    marksBeginnings |= part->isFirstPart();
    if (part->isFirstPart() || !marksBeginnings) replayItems_.Commit();
    isContinued = part->isContinued();
    try {
      isWhole = part->Apply(replayItems_);
    } catch (const FileCorrupt&) {
      // In front of the end the header names the list as waiting, so impossible numbers there go
      // on to the caller as an error.
      if (!parts.isPastEnd()) throw;
      isWhole = false;  // a power cut came before all of the list was there
    }
  }
  // The header's end is that of a transaction. Elsewhere the last one may miss a list.
  isWhole &= !isContinued || parts.place() == header_.end.value();
  // A last list that says more follow counts only if it ends right at the header's end. Otherwise
  // the pending lists go, and the transactions committed before them stay. Past the end,
  // header_.end then moves behind the last list read, even a dropped one, and MarkEmpty later puts
  // start there.
  isWhole ? replayItems_.Commit() : replayItems_.DropPending();
  // Once the journal is emptied, nothing that was read may follow on what a Mac writes next.
  if (parts.isPastEnd()) header_.end = parts.place();
}

std::unique_ptr<resizer::BlockRemapDisk> HFSPlusJournal::createView() const {
  return std::make_unique<resizer::BlockRemapDisk>(device_, 0, 1, replayItems_);
}

// Writing.

void HFSPlusJournal::Replay() {
  if (IsClean()) return;
  if (needsInitialization()) return Initialize();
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
  header_ = empty;
}

void HFSPlusJournal::Initialize() {
  // Both places are the first one behind the header, which makes the journal empty. The 0 is the
  // checksum, which MarkEmpty fills in.
  header_ = {le32(header_.ownMagic), le32(header_.ownEndian), le64(sectorSize_), le64(sectorSize_),
             le64(size()),           le32(ownBlockList),      le32(0),           le32(sectorSize_)};
  MarkEmpty(true);
  // The flag goes last. If the power fails before that, the journal still counts as not set up,
  // and this is done again.
  JournalInfoBlock ready = info_;
  ready.flags = ready.flags.value() & ~std::uint32_t{JournalInfoBlock::needsInitialization};
  overwrite(infoPosition_, bytesOf(ready));
  info_ = ready;
}

}  // namespace hfsplus
