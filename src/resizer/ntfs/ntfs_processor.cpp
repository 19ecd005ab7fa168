// Recognition, and the record in which one processor tells the next what it knows.

#include "resizer/ntfs/ntfs_processor.h"

#include "resizer/ntfs/records/master_file_table.h"

namespace resizer {

using namespace Ntfs;

namespace {

/// GenericPartitionInfo::typeArea.
struct TypeArea {
  std::array<std::uint64_t, 8> reqBlocks;
  SizeClasses metadataScaleCounters;
  std::uint8_t backupBootInMiddle, isUnfinished;
  // Brings the struct to 128 bytes (64 + 56 + 2 + 6) without hidden padding, which std::bit_cast
  // would turn into indeterminate bytes of typeArea.
  std::array<std::uint8_t, 6> unused;
};

/// Places in GenericPartitionInfo::processorValues.
enum ProcessorValue : std::size_t { FreeRecords = 2, FurtherNames = 5, LogClusters = 11, SavedClusters = 12 };

}  // namespace

NTFSProcessor::NTFSProcessor() = default;
NTFSProcessor::~NTFSProcessor() = default;

void NTFSProcessor::ReadSuperblock() {
  if (sectorSize_ < sizeof(BootSector)) throw InvalidFileSystem();
  const auto boot = readStructure<BootSector>(0);
  const std::optional<Geometry> geometry = GeometryOf(boot, sectorSize_);
  if (!geometry) throw InvalidFileSystem();
  sectorCount_ = boot.sectorCount.value();
  sectorsPerBlock_ = geometry->clusterSectors;
  blockCount_ = geometry->clusterCount;
  mftCluster_ = boot.mftCluster.value();
  mirrorCluster_ = boot.mirrorCluster.value();
  recordSize_ = geometry->recordSize;
  indexBlockSize_ = geometry->indexBlockSize;
  setVolumeId(boot.volumeId);
  // The fit is checked with the sector count that the boot sector states; only then does the size
  // of the whole clusters replace it.
  fileSystemSize_ = sectorCount_;
  checkFileSystemFits();
  if (blockCount_ > mostClusters) throw ErrorInSuperblock(ErrorCode::limitOf32Bit);
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  // The copy of the boot sector follows directly on the stated sectors, so it has a place only if
  // the partition goes on behind them.
  if (sectorCount_ < partitionSize_) bootRecordCopies_[0] = start_ + sectorCount_;
}

// Builds a table of its own from what ReadSuperblock has set, so table_ needn't be loaded yet. The
// readers of times below do the same.
bool NTFSProcessor::HasRootFolder() const {
  return MasterFileTable(*this, geometry(), mftCluster_).Load(RootDirectory).isDirectory();
}

static std::optional<Timestamps> timesOf(const FileRecord& record) {
  const Attribute* information = record.FindAttr(AttributeType::StandardInformation);
  return information ? information->content.at<Timestamps>(0) : std::nullopt;
}

/// Of the files and folders that the volume's users made first.
static void forEachFirstFile(const MasterFileTable& table,
                             const std::function<void(std::uint64_t number, const Timestamps&)>& visit) {
  // Windows gives its users' files the first of these, Linux those from 64 on.
  constexpr std::uint64_t first = 24, end = 192;
  Bitmap wanted(end);
  wanted.SetRange(first, end, true);
  table.forEachRecord(wanted, [&](std::uint64_t number, ByteSpan image) {
    if (!isRecordInUse(Common::ByteView(image))) return;
    const FileRecord record = table.Load(number, image);
    // A flag besides these two marks a record as the volume's own. A folder in use, 0x3, leaves 0
    // and is visited; 0x5 leaves 0x4 and is skipped.
    const bool isOfVolume = record.header().flags.value() & ~(RecordHeader::InUse | RecordHeader::Directory);
    if (isOfVolume) return;
    if (const std::optional<Timestamps> times = timesOf(record)) visit(number, *times);
  });
}

std::optional<FileBirths> NTFSProcessor::ReadFileBirths() const {
  FileBirths births;
  forEachFirstFile(MasterFileTable(*this, geometry(), mftCluster_), [&](std::uint64_t number, const Timestamps& times) {
    births[number] = toMilliseconds(times.creation.value());
  });
  return births;
}

/// Since 1970.
static std::optional<std::uint64_t> toSeconds(const u64& time) {
  // 116'444'736'010'000'000 ticks are 11'644'473'601 seconds and give 1. A time up to 1970, zero
  // included, gives none, so the subtraction can't wrap.
  constexpr std::uint64_t ticksPerSecond = 10'000'000, from1601To1970 = 11'644'473'600;
  const std::uint64_t seconds = time.value() / ticksPerSecond;
  return seconds > from1601To1970 ? std::optional(seconds - from1601To1970) : std::nullopt;
}

// NTFS-3G forgets the times of the files that hold the volume together, except those of the root folder.

std::optional<std::uint64_t> NTFSProcessor::ReadBirth() const {
  const std::optional<Timestamps> root = timesOf(MasterFileTable(*this, geometry(), mftCluster_).Load(RootDirectory));
  return root ? toSeconds(root->creation) : std::nullopt;
}

std::optional<std::uint64_t> NTFSProcessor::ReadLastWrite() const {
  const MasterFileTable table(*this, geometry(), mftCluster_);
  const std::optional<Timestamps> root = timesOf(table.Load(RootDirectory));
  std::optional<std::uint64_t> latest = root ? toSeconds(root->recordChange) : std::nullopt;
  // An empty optional compares less than one with a value, so a time that can't be converted never
  // displaces an earlier find.
  forEachFirstFile(
      table, [&](std::uint64_t, const Timestamps& times) { latest = std::max(latest, toSeconds(times.recordChange)); });
  return latest;
}

// SetPartitionInfo reads back the same places and units, so the two must change together. The boot
// area, for one, is counted in clusters but passed on in sectors.
void NTFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  info.typeValue1 = census_.bootClusters * sectorsPerBlock_;
  info.typeValue6 = recordSize_;
  info.typeWide = census_.mftRecordCount;
  info.processorValues[FreeRecords] = census_.freeMftRecords;
  info.processorValues[FurtherNames] = census_.extraLinkNames;
  info.processorValues[LogClusters] = census_.logFileClusters;
  info.processorValues[SavedClusters] = census_.savedClusters;
  TypeArea area{{}, census_.metadataScaleCounters, census_.backupBootInMiddle, census_.isUnfinished, {}};
  // Only cluster sizes up to 128 sectors are passed on. With 8 sectors per cluster, k runs from 0
  // to 4 (8 to 128 sectors), and entries 5 to 7 stay 0.
  for (unsigned k = 0; k < area.reqBlocks.size() && IsPowerOfTwoUpTo128(sectorsPerBlock_ << k); ++k) {
    area.reqBlocks[k] = census_.reqBlocks[k];
  }
  info.typeArea = std::bit_cast<decltype(info.typeArea)>(area);

  if (sectorCount_ > partitionSize_) return;
  // The copy of the boot sector is part of the volume, though no cluster holds it.
  const std::uint64_t copy = census_.backupBootInMiddle ? 0 : 1;
  // Adds the sector of a copy at the end, if the partition has it: 1000 becomes 1001 in a
  // partition of 1001 sectors, but stays 1000 in one of 1000.
  info.fileSystemSize = std::min(fileSystemSize_ + copy, partitionSize_);
  info.bootSectorSize = std::min(sectorCount_ + copy, partitionSize_);
  if (census_.backupBootInMiddle) info.bootRecordCopies[0] = start_ + blockCount_ / 2 * sectorsPerBlock_;
}

void NTFSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (sectorSize_ < sizeof(BootSector)) throw internalError("invalid NTFS sector size");
  // The cluster size must not be zero, because the boot area is divided by it below.
  if (info.size < fileSystemSize_ || sectorsPerBlock_ == 0 || info.typeValue6 == 0) {
    throw internalError("invalid NTFS partition information");
  }
  if (blockCount_ > mostClusters) throw LimitOf32Bit();
  const auto area = std::bit_cast<TypeArea>(info.typeArea);
  // The braces fill Census by position, so the order here has to follow that of its members.
  census_ = {area.reqBlocks,
             info.processorValues[SavedClusters],
             area.metadataScaleCounters,
             info.typeWide,
             info.processorValues[FreeRecords],
             info.processorValues[FurtherNames],
             info.processorValues[LogClusters],
             info.typeValue1 / sectorsPerBlock_,
             area.backupBootInMiddle != 0,
             area.isUnfinished != 0};
  recordSize_ = info.typeValue6;
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  // Takes the copy's sector off again. With 1000 sectors in clusters and 1003 stated,
  // bootSectorSize is 1004 in a larger partition, and max(1001, 1004) - 1 gives 1003. With a copy
  // in the middle nothing had been added, so the flag makes up for the 1. The result is never
  // below fileSystemSize_.
  sectorCount_ = std::max(fileSystemSize_ + 1, info.bootSectorSize + census_.backupBootInMiddle) - 1;
}

}  // namespace resizer
