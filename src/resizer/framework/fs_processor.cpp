/*
 * Moves sectors between buffers and a partition, with places counted from the partition's start,
 * and converts labels, ids and records on the way. SetPlacement must come before any transfer,
 * because the drive, sector size and bounds are set there. Block and byte calls are turned into
 * ReadSectors and WriteSectors, which check the bounds before they reach the drive. The write path
 * also keeps the progress count, whether a source has been written over, and the contents of
 * sectors that the drive refused; ReadSectors gives those contents back as if they were on the
 * disk. Operations that a concrete type doesn't override mostly throw.
 */
#include "resizer/framework/fs_processor.h"

#include <algorithm>
#include <ctime>

#include "common/guid.h"
#include "common/threads.h"
#include "fdisk/buffer.h"
#include "fdisk/snapshot_volume.h"

namespace resizer {

void Utf8LabelToUtf16(std::array<char16_t, 256>& label, std::string_view bytes) {
  // Tools cut a label at the field's end, in the middle of a character if need be.
  std::size_t last = bytes.size();
  while (last > 0 && (bytes[last - 1] & 0xC0) == 0x80) --last;
  // Here last is one past the final byte that isn't a continuation byte, so that byte tells how
  // long its character should be. A field ending in E2 82 has lead E2 and length 3, but only 2
  // bytes are there, so both are cut off.
  const auto lead = static_cast<unsigned char>(last > 0 ? bytes[last - 1] : 0);
  const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : lead >= 0xC0 ? 2 : 1;
  if (last > 0 && bytes.size() - (last - 1) < length) bytes = bytes.substr(0, last - 1);

  std::u16string text;
  Common::utf8ToWide(text, bytes.data(), bytes.size());
  // Filling with zeros first and copying at most 255 units leaves a NUL at the end, which
  // Utf16LabelToUtf8 needs when it compares by pointer.
  label = {};
  text.copy(label.data(), label.size() - 1);
}

void Utf16LabelToUtf8(std::span<char> field, std::u16string_view label) {
  std::array<char16_t, 256> present;
  Utf8LabelToUtf16(present, {field.data(), field.size()});
  if (label == present.data()) return;
  std::string bytes;
  // Shortens the label by one character until its bytes fit. Six characters of 3 bytes take 18
  // bytes; for a field of 16 the second pass makes 15, and the last byte stays NUL. The cut after
  // the pass that fits has no effect, as bytes is already made.
  do {
    Common::wideToUtf8(bytes, label.data(), label.size());
    // A unit from DC00 to DFFF is the second half of a surrogate pair. Removing it alone would
    // leave half a character.
    const bool endsInPair = label.size() >= 2 && (label.back() & 0xFC00) == 0xDC00;
    label.remove_suffix(endsInPair ? 2 : !label.empty());
  } while (bytes.size() > field.size());
  std::ranges::fill(field, '\0');
  std::ranges::copy(bytes, field.begin());
}

// What a processor refuses unless it knows better.

void FSProcessor::ReadControlStructures(CheckLevel, const GenericPartitionInfo*) { throw UnsupportedFS(); }
void FSProcessor::CalculateParameters(const DestinationOptions&, const FSProcessor*) { throw FormatImpossible(); }
void FSProcessor::Resize(FSProcessor&) { throw ResizeImpossible(); }
void FSProcessor::Format() { throw FormatImpossible(); }
void FSProcessor::SetVolumeLabel(const DestinationOptions&) { throw UnableToSetVolumeLabel(); }
std::unique_ptr<FSProcessor> FSProcessor::Merge(FSProcessor&, const char16_t*) { throw MergeImpossible(); }
// GetBitmapForCopy comes here by default, so a type without a bitmap refuses both.
void FSProcessor::GetBitmap(Bitmap&) { throw UnsupportedFS(); }
void FSProcessor::SetFileFilter(Bitmap&) { throw internalError("file filtering not supported"); }
void FSProcessor::ApplyFileFilter() { throw internalError("file filtering not supported"); }

// Doesn't refuse: the empty results say that no file has a digest and no block is known to be
// unchanged.
void FSProcessor::GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) {
  hashedFiles.Resize(0);
  digests = {};
  unchangedBlocks.Resize(0);
}

// The place.

void FSProcessor::SetPlacement(const GenericPartitionInfo& place, ResizerCallback* callback,
                               std::uint64_t* progressBase) {
  // The record's own size wins, and the drive is asked only when that is 0. Without a drive, as in
  // planning, the record has to state it. Later divisions by sectorSize_ rely on its not being 0.
  sectorSize_ = place.sectorSize || !place.drive ? place.sectorSize : place.drive->sectorSize();
  if (sectorSize_ == 0) throw internalError("sector size not specified");
  if (place.drive && place.drive->sectorSize() != sectorSize_) {
    throw internalError("sector size does not match in SetPlacement");
  }
  drive_ = place.drive;
  start_ = place.start;
  partitionSize_ = fileSystemSize_ = place.size;
  bootRecordCopies_ = place.bootRecordCopies;
  cancelFlag_ = place.cancelFlag;
  progress_.SetCallback(callback, progressBase);
}

void FSProcessor::GetPlacement(GenericPartitionInfo& place) const {
  place.drive = drive_;
  place.sectorSize = sectorSize_;
  place.start = start_;
  place.size = partitionSize_;
  place.fileSystemSize = place.bootSectorSize = fileSystemSize_;
  // Unknown and "can't be made smaller" both come out as 0: a minimum equal to or above the
  // present size isn't passed on.
  place.minimumSize = minimumSize_ < fileSystemSize_ ? minimumSize_ : 0;
  place.bootRecordCopies = bootRecordCopies_;
  place.cancelFlag = cancelFlag_;
}

std::uint32_t FSProcessor::GetGeometry() const {
  if (!drive_) throw internalError("drive not specified");
  const Geometry& geometry = drive_->geometry();
  // lastHead counts from 0, hence the 1. With 63 sectors per track and a last head of 254 the
  // result is 0x00FF003F.
  return Common::makeLong(geometry.sectorsPerTrack, static_cast<std::uint16_t>(geometry.lastHead + 1));
}

// Transfers.

void FSProcessor::checkTransfer(std::uint64_t sector, std::uint64_t count, const void* buffer) const {
  if (!drive_) throw internalError("drive not specified");
  // Written without sector + count, which could overflow; the first test keeps the subtraction
  // from wrapping. In a partition of 100 sectors, 8 sectors may start at 92 but not at 93.
  if (count > partitionSize_ || sector > partitionSize_ - count) {
    throw internalError("attempt to reach outside partition");
  }
  if (reinterpret_cast<std::uintptr_t>(buffer) % sectorSize_) throw internalError("unaligned transfer");
}

void FSProcessor::checkCanceled() const {
  if (cancelFlag_ && cancelFlag_->load(std::memory_order_relaxed)) throw Canceled();
}

void FSProcessor::readDrive(std::uint64_t sector, std::uint64_t count, void* buffer, Content content) const {
  Common::Error result = content == Content::FileData || skipsUnreadable_
                             ? drive_->io(IoOp::Read, start_ + sector, buffer, count)
                             : drive_->readExactly(start_ + sector, buffer, count);
  if (result.failed()) throw Common::ErrorRecord::create(ErrorCode::readFailed).setCause(std::move(result));
}

void FSProcessor::ReadSectors(std::uint64_t sector, std::uint64_t count, void* buffer, Content content) const {
  checkTransfer(sector, count, buffer);
  auto* bytes = static_cast<std::byte*>(buffer);
  const std::uint64_t end = sector + count;
  // Sectors in leftOut_ come from memory, the gaps between them from the drive. Reading 5 sectors
  // from 10 with 12 left out reads 10 and 11, copies 12, and leaves 13 and 14 to the read after
  // the loop.
  for (auto known = leftOut_.lower_bound(sector); known != leftOut_.end() && known->first < end; ++known) {
    if (known->first != sector) readDrive(sector, known->first - sector, bytes, content);
    bytes += (known->first - sector) * sectorSize_;
    bytes = std::ranges::copy(known->second, bytes).out;
    sector = known->first + 1;
  }
  if (sector != end || count == 0) readDrive(sector, end - sector, bytes, content);
  checkCanceled();
}

void FSProcessor::WriteSectors(std::uint64_t sector, std::uint64_t count, const void* buffer) {
  checkTransfer(sector, count, buffer);
  // Comes after the check, so a transfer that is out of bounds is refused before
  // beforeFirstWrite's function has run.
  prepareToWrite();
  // Of several sectors some may arrive before one fails.
  const bool reachesSource = !noWayBack_ && hitsSource(sector, count);
  // Set ahead of the transfer, since a failed write of several sectors may have changed the source
  // already. A single sector counts only if it succeeds. hasWritten_ follows the same rule.
  if (reachesSource && count > 1) noWayBack_.emplace();
  Common::Error result = drive_->io(IoOp::Write, start_ + sector, const_cast<void*>(buffer), count);
  if (reachesSource && result.ok()) noWayBack_.emplace();
  hasWritten_ |= result.ok() || count > 1;
  // What was kept for these sectors is out of date now, whether or not the write succeeded. It
  // must go before keepLeftOut, whose try_emplace would otherwise hold on to the old bytes.
  leftOut_.erase(leftOut_.lower_bound(sector), leftOut_.lower_bound(sector + count));
  if (result.failed()) {
    // Has to be asked before result is moved into the new error.
    const bool isLeftOut = leavesOutFailedSectors_ && Fdisk::isRestWritten(result);
    Common::Error failure = Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(result));
    if (!isLeftOut) throw failure;
    keepLeftOut(sector, count, static_cast<const std::byte*>(buffer));
    keepFirst(lostWrites_, std::move(failure));
  }
  // Left-out sectors count as written too; otherwise CheckCopiedSectors would find too few at the
  // end.
  writtenSectors_ += count;
  progress_.SetCurrent(writtenSectors_);
  checkCanceled();
}

// Compares half-open ranges in sectors of the drive, not of the partition. For a source at 1000
// with 500 sectors, a write of 8 at 1493 hits it and one at 1500 doesn't.
bool FSProcessor::hitsSource(std::uint64_t sector, std::uint64_t count) const {
  const std::uint64_t first = start_ + sector;
  return std::ranges::any_of(sourcesBelow_, [&](const FSProcessor* source) {
    return source->isOn(drive_) && source->start_ < first + count && first < source->start_ + source->partitionSize_;
  });
}

// Writes back what it has just read, 136 sectors at 512 bytes each. If the start can't be read,
// zeros are written instead, but not where a source lies, as they would destroy it. It uses the
// drive directly, so progress, hasWritten() and beforeFirstWrite stay untouched.
void FSProcessor::checkStart() const {
  constexpr std::uint64_t startBytes = 68 << 10;  // no superblock ends later
  const std::uint64_t count = std::min(startBytes / sectorSize_, partitionSize_);
  Fdisk::AlignedBuffer start(count * sectorSize_);
  if (drive_->readExactly(start_, start.data(), count).failed()) {
    if (hitsSource(0, count)) return;
    std::ranges::fill(start.bytes(), std::byte{0});
  }
  Common::Error result = drive_->io(IoOp::Write, start_, start.data(), count);
  if (result.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(result));
}

/// The drive doesn't tell which of them it couldn't write. One too many does no harm, and each that can't be read
/// either may take half a minute.
void FSProcessor::keepLeftOut(std::uint64_t sector, std::uint64_t count, const std::byte* buffer) {
  constexpr std::size_t most = 1 << 16;
  if (leftOut_.size() + count > most) leftOut_.clear();  // only structures are read back, soon after they were written
  unsigned triesLeft = 8;
  Fdisk::AlignedBuffer now(sectorSize_);
  for (const std::uint64_t end = sector + count; sector < end; ++sector) {
    // Only failed reads use up tries. After the eighth, the remaining sectors are kept without a
    // look at the drive.
    const bool isRead = triesLeft != 0 && drive_->readExactly(start_ + sector, now.data(), 1).ok();
    if (!isRead && triesLeft != 0) --triesLeft;
    const bool isThere = isRead && std::memcmp(now.data(), buffer, sectorSize_) == 0;
    if (!isThere) leftOut_.try_emplace(sector, buffer, buffer + sectorSize_);
    buffer += sectorSize_;
  }
}

/// Calls with the index and the length of each run of numbers that follow one another.
template <class Function>
static void forEachRun(std::span<const std::uint64_t> blocks, std::uint64_t blocksInPartition, Function function) {
  // Blocks 7, 8, 9, 20 give the calls (0, 3) and (3, 1). The inner loop takes at least the first
  // block, so end moves on each time.
  for (std::size_t first = 0, end = 0; first < blocks.size(); first = end) {
    // Keeps the callers' multiplication by sectorsPerBlock_ from overflowing. A number equal to
    // the limit passes here and is refused by checkTransfer, which also judges the end of the run.
    if (blocks[first] > blocksInPartition) throw internalError("attempt to reach outside partition");
    while (end < blocks.size() && blocks[end] == blocks[first] + (end - first)) ++end;
    function(first, end - first);
  }
}

void FSProcessor::ReadBlocks(std::span<const std::uint64_t> blocks, void* buffer, Content content) const {
  forEachRun(blocks, partitionSize_ / sectorsPerBlock_, [&](std::size_t first, std::size_t count) {
    ReadSectors(blocks[first] * sectorsPerBlock_, count * sectorsPerBlock_,
                static_cast<std::byte*>(buffer) + first * blockSize(), content);
  });
}

void FSProcessor::WriteBlocks(std::span<const std::uint64_t> blocks, const void* buffer) {
  forEachRun(blocks, partitionSize_ / sectorsPerBlock_, [&](std::size_t first, std::size_t count) {
    WriteSectors(blocks[first] * sectorsPerBlock_, count * sectorsPerBlock_,
                 static_cast<const std::byte*>(buffer) + first * blockSize());
  });
}

void FSProcessor::syncDrive() const {
  Common::Error lost = drive_->sync();
  if (lost.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(lost));
}

void FSProcessor::syncContents() {
  try {
    syncDrive();
  } catch (const Common::Error& lost) {
    if (!noWayBack_) throw;
    keepFirst(lostWrites_, lost);
  }
}

void FSProcessor::readBytes(std::uint64_t offset, void* out, std::size_t size) const {
  // size must be at least 1. Offset 1024 and size 1024 give sectors 2 to 3 at 512 bytes, but
  // sector 0 alone at 4096, with the data 1024 bytes into the buffer.
  const std::uint64_t first = offset / sectorSize_, end = (offset + size - 1) / sectorSize_ + 1;
  // Tested before ReadSectors, which would report the same thing as an internal error and not as a
  // foreign file system.
  if (end > partitionSize_) throw InvalidFileSystem();
  Fdisk::AlignedBuffer buffer((end - first) * sectorSize_);
  ReadSectors(first, end - first, buffer.data());
  std::memcpy(out, buffer.data() + offset % sectorSize_, size);
}

// Reads whole sectors, changes the bytes and writes them back. The read comes before WriteSectors
// calls prepareToWrite, so a caller must call that first if beforeFirstWrite's function may change
// these sectors.
void FSProcessor::writeBytes(std::uint64_t offset, const void* bytes, std::size_t size) {
  const std::uint64_t first = offset / sectorSize_, end = (offset + size - 1) / sectorSize_ + 1;
  Fdisk::AlignedBuffer buffer((end - first) * sectorSize_);
  ReadSectors(first, end - first, buffer.data());
  std::memcpy(buffer.data() + offset % sectorSize_, bytes, size);
  WriteSectors(first, end - first, buffer.data());
}

void FSProcessor::prepareToWrite() {
  // The member is emptied before the call, so writes made by the function itself don't start it
  // again.
  if (beforeFirstWrite_) std::exchange(beforeFirstWrite_, nullptr)();
}

// writtenSectors_ isn't reset, so sectors written or skipped earlier also count towards the total
// that CheckCopiedSectors compares.
void FSProcessor::startProgress(std::uint64_t countedSectors) {
  countedSectors_ = countedSectors;
  progress_.Start(countedSectors, sectorSize_);
}

std::uint64_t FSProcessor::CheckCopiedSectors() const {
  if (writtenSectors_ == countedSectors_) return writtenSectors_;
  throw internalError("number of copied sectors differs from counted").setField(allIsWrittenField, std::int64_t{1});
}

// Snapshots.

static void checkSnapshot(Common::Error result) {
  if (result.failed()) throw SnapshotError().setCause(std::move(result));
}

Fdisk::SnapshotVolume& FSProcessor::snapshot() const {
  auto* volume = dynamic_cast<Fdisk::SnapshotVolume*>(drive_);
  if (!volume) throw internalError("snapshot drive not specified");
  return *volume;
}

// blockCount_ and sectorsPerBlock_ must be known by now, so ReadSuperblock comes first. The null
// bitmap announces all blocks before the check starts to read them.
void FSProcessor::ReadAll() {
  SetSnapshotBitmap(false, 0, sectorsPerBlock_, blockCount_, nullptr);
  ReadControlStructures(CheckLevel::Full, nullptr);
}

void FSProcessor::SetSnapshotBitmap(bool lock, std::uint32_t origin, std::uint32_t sectorsPerBit,
                                    std::uint64_t bitCount, const std::byte* bits) const {
  if (lock) checkSnapshot(snapshot().control(Fdisk::SnapshotVolume::holdsForReader));
  checkSnapshot(snapshot().setBitmap(origin, sectorsPerBit, bitCount, bits));
}

std::uint64_t FSProcessor::NextSnapshotRequest() const {
  Fdisk::SnapshotVolume* volume = nullptr;
  std::uint64_t sector = noRequest;
  checkSnapshot(snapshot().nextPendingRead(volume, sector));
  return volume == drive_ ? sector : noRequest;  // those of other volumes are saved by the group
}

std::vector<std::uint64_t> FSProcessor::GetChangedFileList() const {
  std::vector<std::uint64_t> files;
  checkSnapshot(snapshot().getOpenedFileIds(files));
  return files;
}

// What is known of the file system.

std::uint32_t FSProcessor::CurrentTime32() { return static_cast<std::uint32_t>(std::time(nullptr)); }

void FSProcessor::drawVolumeId() {
  Common::randomBytes(volumeId_.data(), volumeId_.size());
  // Where it serves as a UUID, these bits say that it is a random one.
  volumeId_[6] = static_cast<std::uint8_t>(0x40 | (volumeId_[6] & 0x0F));
  // A byte of FF becomes BF here and 4F in the line before. Six bits are fixed, and 122 stay
  // random.
  volumeId_[8] = static_cast<std::uint8_t>(0x80 | (volumeId_[8] & 0x3F));
}

// Leaves volumeId_ alone without a source or when a new id is wanted; the caller then has to
// provide one. A label from the options is taken last and wins, even if it is empty.
void FSProcessor::takeIdentity(const DestinationOptions& options, const FSProcessor* source) {
  if (source && !options.newVolumeId) volumeId_ = source->volumeId_;
  if (source) label_ = source->label_;
  if (options.labelPresent) label_ = options.label;
}

void FSProcessor::checkFileSystemFits() const {
  if (fileSystemSize_ > partitionSize_) throw ErrorInSuperblock(ErrorCode::invalidPartitionSize);
}

// The label must not be a view of label_, which is emptied first. It is cut to 255 units so that a
// NUL remains.
void FSProcessor::setLabel(std::u16string_view label) {
  label_ = {};
  label.substr(0, label_.size() - 1).copy(label_.data(), label_.size() - 1);
}

void FSProcessor::setLabelFromOem(std::string_view field) {
  std::string text(field);
  std::ranges::replace(text, '\0', ' ');
  // If nothing but blanks is left, find_last_not_of gives npos, and adding 1 makes that 0, so the
  // whole text goes. A failed conversion leaves label_ as it was.
  text.erase(text.find_last_not_of(' ') + 1);
  std::u16string label;
  if (Common::oemToWide(label, text.data(), text.size())) setLabel(label);
}

// The slots of processorValues must match those in SetPartitionInfo. Slot 2 is neither filled here
// nor read there.
void FSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  info.Clear();
  GetPlacement(info);
  info.type = GetType();
  info.processorFlags = processorFlags_;
  info.sectorsPerBlock = sectorsPerBlock_;
  info.blockCount = blockCount_;
  info.freeBlocks = freeBlocks_;
  info.label = label_;
  info.volumeId = volumeId_;
  info.processorValues[0] = dataBytes_;
  info.processorValues[1] = badBlocks_;
  info.processorValues[3] = fileCount_;
  info.processorValues[4] = directoryCount_;
}

// Checks before it assigns, so a refused record changes nothing. With 100 blocks and 10 bad ones,
// 90 may be free but not 91; bad is compared first so that the subtraction can't wrap. Drive,
// start and partition size aren't taken from the record, so a processor keeps its place.
void FSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  const std::uint64_t bad = info.processorValues[1];
  if (info.sectorSize == 0 || info.fileSystemSize == 0 || info.blockCount == 0 || bad > info.blockCount ||
      info.freeBlocks > info.blockCount - bad) {
    throw internalError("invalid generic partition information");
  }
  sectorSize_ = info.sectorSize;
  fileSystemSize_ = info.fileSystemSize;
  sectorsPerBlock_ = info.sectorsPerBlock;
  blockCount_ = info.blockCount;
  freeBlocks_ = info.freeBlocks;
  badBlocks_ = bad;
  processorFlags_ = info.processorFlags;
  label_ = info.label;
  volumeId_ = info.volumeId;
  minimumSize_ = info.minimumSize;
  dataBytes_ = info.processorValues[0];
  fileCount_ = info.processorValues[3];
  directoryCount_ = info.processorValues[4];
}

}  // namespace resizer
