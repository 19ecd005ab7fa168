/*
 * Copies or moves a partition sector by sector, whatever file system it holds, and corrects the
 * hidden-sectors field of boot records on the way. CalculateParameters has to come before Resize:
 * it takes the source's record into stored_ and derives the size here and whether boot records are
 * patched. stored_ keeps counting in the source's sectors and from its place, while start_,
 * sectorSize_ and fileSystemSize_ belong to the destination. A source marked by MarkUnsound holds
 * the old sectors in unmarked_; readPiece lays them over what it reads, and TakeMarkBack writes
 * them back.
 */
#include "resizer/raw/no_fs_processor.h"

#include <algorithm>

#include "common/rounding.h"
#include "common/trace.h"
#include "fdisk/buffer.h"
#include "resizer/framework/boot_record.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/framework/entry.h"
#include "resizer/recognition.h"

namespace resizer {

/// Sectors of one size in those of another, of which it is a multiple or a part. A part counts as a whole one.
static std::uint64_t convert(std::uint64_t sectors, std::uint32_t from, std::uint32_t to) {
  // 3 sectors of 4096 bytes are 24 of 512, and 9 of 512 are 2 of 4096. One size has to divide the
  // other, which fitSource makes sure of before it converts.
  if (from >= to) return sectors * (from / to);
  return Common::divideUp(sectors, to / from);
}

/// Whether the file system states the size of its sectors.
static bool dependsOnSectorSize(std::uint32_t type) {
  constexpr std::uint32_t xfs = 9;
  // Bytes are copied unchanged, so a size stated in them would not match a drive with other
  // sectors; fitSource refuses such a copy.
  return type == xfs || (IsWindowsFamily(type) && type != FSType::refs);
}

void NoFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  if (stored_.type == FSType::none) return FSProcessor::GetPartitionInfo(info);
  const auto here = [&](std::uint64_t sectors) { return convert(sectors, stored_.sectorSize, sectorSize_); };
  info = stored_;
  // Follows the assignment, which replaces the whole record and would undo it.
  GetPlacement(info);
  info.sectorsPerBlock = static_cast<std::uint32_t>(here(stored_.sectorsPerBlock));
  info.minimumSize = here(stored_.minimumSize);
}

void NoFSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  if (info.sectorSize == 0 || info.fileSystemSize == 0) throw internalError("invalid FS NONE partition information");
  stored_ = info;
  sectorSize_ = info.sectorSize;
  blockCount_ = fileSystemSize_ = info.fileSystemSize;
}

// Planning.

void NoFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  if (options.sectorsPerBlock > 1) throw FormatImpossible();
  // Without a source the record stays empty, with type none. Then prepareBootRecords finds no
  // field to patch, and MarkUnsound returns at once.
  stored_.Clear();
  if (source) {
    source->GetPartitionInfo(stored_);
    fitSource();
  } else {
    if (options.minimumSize) fileSystemSize_ = 1;
    freeBlocks_ = fileSystemSize_;
  }
  blockCount_ = fileSystemSize_;
  prepareBootRecords(options);
}

void NoFSProcessor::fitSource() {
  const std::uint32_t theirs = stored_.sectorSize;
  if (std::max(theirs, sectorSize_) % std::min(theirs, sectorSize_) != 0) throw ResizeImpossible();
  const std::uint32_t theirsInOurs = std::max(1u, sectorSize_ / theirs);
  if (theirs != sectorSize_ && dependsOnSectorSize(stored_.type)) throw SectorSizeMismatch();
  // A block must fill whole sectors here. From 512 to 4096 bytes, blocks of 8 sectors pass and
  // blocks of 2 don't.
  if (stored_.type != FSType::none && stored_.sectorsPerBlock % theirsInOurs != 0) throw SectorSizeMismatch();
  // Rounded up, so 1001 sectors of 512 bytes need 126 of 4096. readPiece fills the rest of the
  // last one with zeros.
  fileSystemSize_ = convert(stored_.fileSystemSize, theirs, sectorSize_);
  if (fileSystemSize_ > partitionSize_) throw ResizeImpossible();

  for (std::size_t i = 0; i < bootRecordCopies_.size(); ++i) {
    // A sector in front of the source's start wraps round to a huge offset, which the next line
    // drops as beyond the file system.
    const std::uint64_t sector = stored_.bootRecordCopies[i], offset = sector - stored_.start;
    if (sector == 0 || offset >= stored_.fileSystemSize || offset % theirsInOurs != 0) continue;
    bootRecordCopies_[i] = start_ + convert(offset, theirs, sectorSize_);
  }
}

// Boot records.

void NoFSProcessor::prepareBootRecords(const DestinationOptions& options) {
  // An exFAT boot sector has no such field: its bytes are covered by a checksum.
  const bool hasField = stored_.type == FSType::ntfs || stored_.type == FSType::hpfs || stored_.type == FSType::fat16 ||
                        stored_.type == FSType::fat32;
  updatesBootRecords_ = hasField && !options.keepPlacement;
  hiddenSectors_ = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
}

std::vector<std::uint64_t> NoFSProcessor::findWrongBootRecords(const FSProcessor& volume) {
  if (!updatesBootRecords_) return {};
  Fdisk::AlignedBuffer sector(sectorSize_);
  const auto load = [&](std::uint64_t number) {
    // One that the user gives up is no boot record any more.
    volume.ReadSectors(number, 1, sector.data(), Content::FileData);
    BootRecord record;
    std::memcpy(&record, sector.data(), sizeof record);
    return record;
  };
  // In logical partitions some systems count from the disk's start, too. Either serves them all.
  const auto isWrong = [&](const BootRecord& record) {
    const std::uint32_t hidden = record.hiddenSectors.value();
    // At sector 2111 with a base of 2048, both 63 and 2111 are left as they are.
    return hidden != hiddenSectors_ && hidden != static_cast<std::uint32_t>(start_);
  };

  const BootRecord first = load(0);
  if (!first.isValid() || std::string_view(first.system.data(), 5) == "EXFAT") return {};
  std::vector<std::uint64_t> wrong;
  const std::uint64_t end = std::min(stored_.size, partitionSize_);
  // With no copy noted, 0 less the start wraps round and fails the test against end, or is 0 and
  // is skipped as the first sector.
  const std::uint64_t noted = stored_.bootRecordCopies[0] - stored_.start;
  for (const std::uint64_t number : {first.backupSector(stored_.type), noted}) {
    if (number == 0 || number >= end || std::ranges::count(wrong, number)) continue;
    const BootRecord copy = load(number);
    if (number == noted && !copy.isValid()) bootRecordCopies_[0] = 0;
    if (copy.isCopyOf(first) && isWrong(copy)) wrong.push_back(number);
  }
  if (isWrong(first)) wrong.push_back(0);
  return wrong;
}

void NoFSProcessor::PatchBootSector(std::byte* sector) const {
  BootRecord record;
  std::memcpy(&record, sector, sizeof record);
  if (!record.isValid()) return;
  record.hiddenSectors = hiddenSectors_;
  std::memcpy(sector, &record, sizeof record);
}

// The copies first: while they differ from the first, that one is still as systems knew it.
void NoFSProcessor::updateBootRecords() {
  // A cancel between two of these writes would leave the records with different values.
  DisableCancel();
  Fdisk::AlignedBuffer sector(sectorSize_);
  for (const std::uint64_t number : findWrongBootRecords(*this)) {
    ReadSectors(number, 1, sector.data());
    PatchBootSector(sector.data());
    WriteSectors(number, 1, sector.data());
  }
}

void NoFSProcessor::UpdateBootRecord(const DestinationOptions& options) {
  prepareBootRecords(options);
  updateBootRecords();
}

// The mark of a volume that is half moved.

/// Keeps what lay where it writes.
class NoFSProcessor::MarkedDisk final : public Fdisk::SimpleDisk {
 public:
  MarkedDisk(Fdisk::SimpleDisk& disk, SectorsByNumber& before) : disk_(disk), before_(before) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Write) return disk_.readExactly(first, buffer, count);
    Fdisk::AlignedBuffer sector(sectorSize_);
    for (std::uint64_t number = first; number < first + count; ++number) {
      if (Common::Error error = disk_.readExactly(number, sector.data(), 1); error.failed()) return error;
      // try_emplace leaves an entry that is there already, so a second write to a sector doesn't
      // replace its original bytes with marked ones.
      before_.try_emplace(number, sector.data(), sector.data() + sectorSize_);
    }
    return disk_.io(operation, first, buffer, count);
  }
  Common::Error sync() override { return disk_.sync(); }

 private:
  Fdisk::SimpleDisk& disk_;
  SectorsByNumber& before_;
};

void NoFSProcessor::MarkUnsound() {
  if (stored_.type == FSType::none) return;
  MarkedDisk disk(*drive_, unmarked_);
  GenericPartitionInfo volume = stored_, found;
  volume.drive = &disk;
  volume.candidates = 0;
  // A cancel must not stop the processor between its writes.
  volume.cancelFlag = nullptr;
  // What is damaged, or unknown to its processor, moves without a mark.
  traceText(3, runEntry([&] { RecogniseFileSystem(volume, found)->MarkUnsound(); }));
}

void NoFSProcessor::TakeMarkBack() {
  Fdisk::AlignedBuffer buffer(sectorSize_);
  for (const auto& [number, bytes] : unmarked_) {
    std::ranges::copy(bytes, buffer.data());
    // The map's keys are sectors of the drive, while WriteSectors counts from the partition's
    // start.
    WriteSectors(number - start_, 1, buffer.data());
  }
}

// Writing.

static bool hasSectorOfZeros(std::span<const std::byte> bytes, std::size_t sectorSize) {
  for (; !bytes.empty(); bytes = bytes.subspan(sectorSize)) {
    if (std::ranges::all_of(bytes.first(sectorSize), [](std::byte byte) { return byte == std::byte{0}; })) return true;
  }
  return false;
}

/// A drive doesn't tell whether a read that it was let off ended with zeros. So a failure is narrowed down here: what
/// can be read after all, in smaller pieces or at another try, is whole.
void NoFSProcessor::readContents(const NoFSProcessor& source, std::uint64_t first, std::uint64_t count,
                                 std::byte* buffer) {
  const std::uint32_t size = stored_.sectorSize;
  const std::uint64_t fewest = std::max(4096 / size, 1u);
  try {
    return source.ReadSectors(first, count, buffer);
  } catch (const Common::Error& failure) {
    if (failure.code() != ErrorCode::readFailed) throw;
    // The smallest piece is read once more, now as file data, which the user may let go. If a
    // sector of it is zeros after that, the piece counts as given up, and the first such failure
    // is kept for Resize to throw.
    if (count <= fewest) {
      source.ReadSectors(first, count, buffer, Content::FileData);
      if (hasSectorOfZeros({buffer, count * size}, size)) keepFirst(givenUp_, failure);
      return;
    }
  }
  // With fewest at 8, 20 sectors split into 16 and 4, and 9 into 8 and 1. As count is above
  // fewest, neither part is empty, so the recursion ends.
  const std::uint64_t half = Common::roundUp(count / 2, fewest);
  readContents(source, first, half, buffer);
  readContents(source, first + half, count - half, buffer + half * size);
}

void NoFSProcessor::readPiece(const NoFSProcessor& source, std::uint64_t first, std::uint64_t count,
                              std::byte* buffer) {
  const std::uint32_t theirs = stored_.sectorSize;
  const std::uint64_t from = convert(first, sectorSize_, theirs);
  const std::uint64_t there = std::min(convert(count, sectorSize_, theirs), stored_.fileSystemSize - from);
  readContents(source, from, there, buffer);
  for (const auto& [number, bytes] : source.unmarked_) {
    // Sectors in front of this piece wrap round to a huge place and are passed over, like those
    // behind it.
    const std::uint64_t place = number - source.start_ - from;
    if (place < there) std::ranges::copy(bytes, buffer + place * theirs);
  }
  std::fill(buffer + there * theirs, buffer + count * sectorSize_, std::byte{0});
  // Done after the saved sectors are laid over, which would bring the old field back. The buffer
  // is changed, not the source.
  for (const std::uint64_t number : wrongBootRecords_) {
    if (number >= first && number - first < count) PatchBootSector(buffer + (number - first) * sectorSize_);
  }
}

void NoFSProcessor::Resize(FSProcessor& volume) {
  auto& source = dynamic_cast<NoFSProcessor&>(volume);
  const bool isOneDrive = isOn(source.drive());
  if (isOneDrive && stored_.start == start_) return updateBootRecords();
  // Asked before the first write, as an overlapping move may write over the source's boot records.
  wrongBootRecords_ = findWrongBootRecords(source);

  // Pieces are counted in the larger of the two kinds of sectors.
  constexpr std::uint64_t bufferSize = 16 << 20;
  // From 4096 to 512 bytes a unit is 8 sectors here; in the other direction it is 1. Thus no piece
  // starts inside a source sector.
  const std::uint32_t unit = std::max(stored_.sectorSize, sectorSize_), sectorsPerUnit = unit / sectorSize_;
  const std::uint64_t units = std::min(bufferSize / unit, fileSystemSize_ / sectorsPerUnit);
  Fdisk::AlignedBuffer buffer(units * unit, std::max(unit, 4096u));
  SectorCopyPipeline pipeline(units, unit, buffer.data(), *this, isOneDrive);
  // No sector is written over before it was read.
  const bool isBackwards = isOneDrive && stored_.start < start_ && start_ < stored_.start + fileSystemSize_;
  startProgress(fileSystemSize_);
  for (std::uint64_t left = fileSystemSize_; left != 0;) {
    const std::uint64_t count = std::min(pipeline.capacity() * sectorsPerUnit, left);
    const std::uint64_t first = isBackwards ? left - count : fileSystemSize_ - left;
    readPiece(source, first, count, pipeline.buffer());
    pipeline.Write(first, count);
    left -= count;
  }
  pipeline.Finish();
  // Thrown after Finish: the copy is complete but for the zeros, and the field tells the caller
  // so.
  if (givenUp_.failed()) throw givenUp_.setField(allIsWrittenField, std::int64_t{1});
}

void NoFSProcessor::Format() {
  constexpr std::uint64_t startBytes = (1 << 20) + 4096, endBytes = 128 << 10;
  const std::uint64_t first = std::min(startBytes / sectorSize_, partitionSize_);
  // Limited to what the first range leaves: with 512-byte sectors, a partition of 2100 has 44 left
  // and one of 1000 none, so the two ranges don't overlap.
  const std::uint64_t last = std::min(endBytes / sectorSize_, partitionSize_ - first);
  Fdisk::AlignedBuffer zeros(first * sectorSize_);
  std::ranges::fill(zeros.bytes(), std::byte{0});
  startProgress(first + last);
  WriteSectors(0, first, zeros.data());
  if (last != 0) WriteSectors(partitionSize_ - last, last, zeros.data());
}

}  // namespace resizer
