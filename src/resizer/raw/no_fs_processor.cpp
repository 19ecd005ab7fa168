#include "resizer/raw/no_fs_processor.h"

#include <algorithm>

#include "fdisk/buffer.h"
#include "resizer/framework/boot_record.h"

namespace resizer {

void NoFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  if (stored_.type == FSType::none) return;
  const GenericPartitionInfo place = info;
  info = stored_;
  info.drive = place.drive;
  info.sectorSize = place.sectorSize;
  info.start = place.start;
  info.size = place.size;
  info.cancelFlag = place.cancelFlag;
}

void NoFSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  if (info.sectorSize == 0 || info.fileSystemSize == 0) throw internalError("invalid FS NONE partition information");
  stored_ = info;
  sectorSize_ = info.sectorSize;
  blockCount_ = fileSystemSize_ = info.fileSystemSize;
}

void NoFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  if (options.sectorsPerBlock > 1) throw FormatImpossible();
  if (!source) {
    stored_.Clear();
    if (options.minimumSize) fileSystemSize_ = 1;
    blockCount_ = freeBlocks_ = fileSystemSize_;
    return;
  }
  source->GetPartitionInfo(stored_);
  if (stored_.sectorSize != sectorSize_) throw SectorSizeMismatch();
  const bool isInPlace = stored_.drive && drive_ && drive_->isSameDisk(*stored_.drive) && stored_.start == start_;
  if (!isInPlace || stored_.fileSystemSize > partitionSize_) throw ResizeImpossible();
  blockCount_ = fileSystemSize_ = stored_.fileSystemSize;

  // An exFAT boot sector has no such field: its bytes are covered by a checksum.
  const bool hasField = stored_.type == FSType::ntfs || stored_.type == FSType::hpfs || stored_.type == FSType::fat16 ||
                        stored_.type == FSType::fat32;
  updatesBootRecords_ = hasField && !options.keepPlacement;
  hiddenSectors_ = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
}

void NoFSProcessor::Resize(FSProcessor&) {
  DisableCancel();
  if (updatesBootRecords_) updateBootRecords();
}

void NoFSProcessor::Format() {
  constexpr std::uint64_t startBytes = (1 << 20) + 4096, endBytes = 128 << 10;
  const std::uint64_t first = std::min(startBytes / sectorSize_, partitionSize_);
  const std::uint64_t last = std::min(endBytes / sectorSize_, partitionSize_ - first);
  Fdisk::AlignedBuffer zeros(first * sectorSize_);
  std::ranges::fill(zeros.bytes(), std::byte{0});
  WriteSectors(0, first, zeros.data());
  if (last != 0) WriteSectors(partitionSize_ - last, last, zeros.data());
}

void NoFSProcessor::updateBootRecords() {
  Fdisk::AlignedBuffer sector(sectorSize_);
  const auto load = [&](std::uint64_t number) {
    ReadSectors(number, 1, sector.data());
    BootRecord record;
    std::memcpy(&record, sector.data(), sizeof record);
    return record;
  };
  const auto update = [&](std::uint64_t number, BootRecord record) {
    // In logical partitions some systems count from the disk's start, too. Either serves them all.
    const std::uint32_t hidden = record.hiddenSectors.value();
    if (hidden == hiddenSectors_ || hidden == static_cast<std::uint32_t>(start_)) return;
    record.hiddenSectors = hiddenSectors_;
    std::memcpy(sector.data(), &record, sizeof record);
    WriteSectors(number, 1, sector.data());
  };

  const BootRecord first = load(0);
  if (!first.isValid() || std::string_view(first.system.data(), 5) == "EXFAT") return;
  std::array<std::uint64_t, 5> copies{first.backupSector(stored_.type)};
  for (std::size_t i = 0; i < stored_.bootRecordCopies.size(); ++i) {
    copies[i + 1] = stored_.bootRecordCopies[i] - start_;
  }
  // The copies first: while they differ from the first, that one is still as systems knew it.
  for (const std::uint64_t number : copies) {
    if (number == 0 || number >= partitionSize_) continue;
    const BootRecord copy = load(number);
    if (copy.isCopyOf(first)) update(number, copy);
  }
  load(0);
  update(0, first);
}

}  // namespace resizer
