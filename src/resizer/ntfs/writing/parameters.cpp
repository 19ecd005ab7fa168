// The sizes of a volume that is to be written: its clusters, and how many of them the log gets.

#include "resizer/ntfs/writing/system_files.h"

#include "resizer/ntfs/ntfs_processor.h"

namespace resizer {

using namespace Ntfs;

// Sizes come first, from the source or from the format defaults, since sharing out the clusters
// needs the cluster size and the census.
void NTFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  if (source) {
    const auto* volume = dynamic_cast<const NTFSProcessor*>(source);
    if (!volume) throw ResizeImpossible();
    takeParameters(options, *volume);
  } else {
    ComputeFormatLayout(options);
  }
  // The copy of the boot sector takes one sector, and at least one whole cluster has to remain
  // beside it.
  if (partitionSize_ <= sectorsPerBlock_) throw FormatImpossible();
  shareOutClusters(options.minimumSize, source);
  takeIdentity(options, source);
  hiddenSectors_ = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
  fixedStart_ = options.keepStart || start_ == 0;
  markDirty_ = options.checkAtNextStart;
}

/// Whether it begins further on is found out when the clusters are moved.
std::uint64_t NTFSProcessor::StartFor(const FSProcessor& source, const DestinationOptions&) const {
  GenericPartitionInfo from;
  source.GetPlacement(from);
  const bool overlaps = isOn(from.drive) && start_ < from.start + from.size && from.start < start_ + partitionSize_;
  if (source.badBlocks() && overlaps) throw BadBlocks();
  return start_;
}

/// For clusters of another size, in which nothing stays compressed.
static void rescale(Census& census, std::uint32_t from, std::uint32_t to) {
  // Entry k of reqBlocks holds the need at clusters 2^k times as large, so a change of size moves
  // the entries. From 8 to 16 sectors the shift is 1, and entry 0 takes the old entry 1. From 8 to
  // 4 it is -1: entry 0 becomes twice the old entry 0, and entry 1 takes the old entry 0. Entries
  // without a counterpart stay 0.
  const int shift = std::countr_zero(to) - std::countr_zero(from);
  if (shift == 0) return;
  auto counts = std::exchange(census.reqBlocks, {});
  counts[0] += std::exchange(census.savedClusters, 0);
  // Entry 0 is shifted furthest, so this one check keeps the products below within mostClusters.
  if (shift < 0 && counts[0] > mostClusters >> -shift) throw ResizeImpossible();
  for (std::size_t k = 0; k < counts.size(); ++k) {
    const int theirs = static_cast<int>(k) + shift;
    if (theirs < std::ssize(counts))
      census.reqBlocks[k] = theirs < 0 ? counts[0] << -theirs : counts[static_cast<unsigned>(theirs)];
  }
}

void NTFSProcessor::takeParameters(const DestinationOptions& options, const NTFSProcessor& source) {
  if (sectorSize_ != source.sectorSize_) throw SectorSizeMismatch();
  if (!IsPowerOfTwoUpTo128(source.sectorsPerBlock_)) throw UnsupportedFSVersion();
  // The copy has an empty log, and a sleeping system would wake to a volume that it doesn't know.
  if (source.census_.isUnfinished) throw UnfinishedTransactions();
  // Called for its exceptions alone; the start that it returns isn't needed here.
  std::ignore = StartFor(source, options);

  processorFlags_ = source.processorFlags_ & UnsupportedCompression;
  sectorsPerBlock_ = options.sectorsPerBlock ? options.sectorsPerBlock : source.sectorsPerBlock_;
  const bool areLarger = sectorsPerBlock_ > source.sectorsPerBlock_;
  if (!IsPowerOfTwoUpTo128(sectorsPerBlock_) || (areLarger && processorFlags_)) throw ResizeImpossible();

  recordSize_ = source.recordSize_;
  indexBlockSize_ = source.indexBlockSize_;
  fileCount_ = source.fileCount_;
  directoryCount_ = source.directoryCount_;
  dataBytes_ = source.dataBytes_;
  census_ = source.census_;
  // setSize puts the new copy of the boot sector in the last sector.
  census_.backupBootInMiddle = false;
  rescale(census_, source.sectorsPerBlock_, sectorsPerBlock_);
  census_.bootClusters = static_cast<std::uint32_t>(
      divideUp(std::uint64_t{census_.bootClusters} * source.sectorsPerBlock_, sectorsPerBlock_));
  // Others mount no volume whose table ends within its first cluster.
  if (areLarger) census_.mftRecordCount = std::max<std::uint64_t>(census_.mftRecordCount, blockSize() / recordSize_);
}

void NTFSProcessor::ComputeFormatLayout(const DestinationOptions& options) {
  constexpr std::uint32_t usualClusterSize = 4096, usualRecordSize = 1024, mirrored = 4;
  constexpr std::uint64_t fewestClusters = 1 << 19;  // a smaller volume gets smaller clusters
  if (sectorSize_ < sizeof(BootSector)) throw FormatImpossible();
  const std::uint32_t physical = IsPowerOfTwoUpTo128(options.physicalSectorRatio) ? options.physicalSectorRatio : 1;
  sectorsPerBlock_ = options.sectorsPerBlock;
  if (sectorsPerBlock_ == 0) {
    const std::uint64_t usual = options.minimumSize ? 1 : divideUp(usualClusterSize, sectorSize_);
    // With 512-byte sectors, 1 GiB has 2097152 of them; divided by 524288 that gives 4 sectors a
    // cluster. From 2 GiB on it is the usual 8.
    const std::uint64_t fitting = std::bit_floor(std::clamp<std::uint64_t>(partitionSize_ / fewestClusters, 1, usual));
    sectorsPerBlock_ = std::max(static_cast<std::uint32_t>(fitting), physical);
  }
  if (!IsPowerOfTwoUpTo128(sectorsPerBlock_)) throw FormatImpossible();
  recordSize_ = std::max(usualRecordSize, sectorSize_);
  indexBlockSize_ = std::max(usualIndexBlockSize, (physical <= sectorsPerBlock_ ? physical : 1) * sectorSize_);
  mirroredRecords_ = mirrored;

  const std::uint64_t wanted = std::max<std::uint64_t>(options.ntfsRecordCount, firstUserFile);
  // Rounded up so that the table fills its last cluster: 101 records of 1024 bytes become 104 in
  // clusters of 4096.
  census_ = {.mftRecordCount = roundUp(wanted * recordSize_, blockSize()) / recordSize_};
  census_.freeMftRecords = census_.mftRecordCount - firstUserFile;
  directoryCount_ = 1;
  Geometry larger = geometry();
  for (std::size_t k = 0; IsPowerOfTwoUpTo128(larger.clusterSectors); ++k, larger.clusterSectors *= 2) {
    const SystemFiles files(larger, census_.mftRecordCount, mirrored, 0);
    // The table's bitmap is left out because shareOutClusters adds it, as it does the log, which
    // lies further back.
    census_.reqBlocks[k] = files.FileFirstBlock(JournalFile) - files.mftBitmap().length;
    if (k != 0) continue;
    census_.bootClusters = static_cast<std::uint32_t>(files.mftBitmap().cluster);
    mftCluster_ = files.FileFirstBlock(MftFile);
    mirrorCluster_ = files.FileFirstBlock(MirrorFile);
  }
}

/// The last sector is the copy of the first.
void NTFSProcessor::setSize(std::uint64_t sectors) {
  partitionSize_ = sectors;
  // With 1001 sectors and 8 to a cluster, 1000 count and make 125 clusters; with 1000, 999 count
  // and make 124.
  sectorCount_ = sectors - 1;
  blockCount_ = std::min(sectorCount_ / sectorsPerBlock_, mostClusters);
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  bootRecordCopies_[0] = start_ + sectorCount_;
}

void NTFSProcessor::shareOutClusters(bool isSmallest, bool hasSource) {
  constexpr std::uint64_t smallestLog = 2 << 20, largestLog = 64 << 20, logStep = 16 << 10;
  setSize(partitionSize_);
  const Geometry sizes = geometry();
  // A reference, so what is added to the log further down lands in the census.
  std::uint64_t& log = census_.logFileClusters = sizes.clustersFor(smallestLog);
  const std::uint64_t required = census_.reqBlocks[0] + log + sizes.clustersForBits(census_.mftRecordCount);
  const std::uint64_t room = blockCount_ - sizes.clustersForBits(blockCount_);
  // The first test catches a sum that wrapped round.
  if (required < log || room < required) {
    if (hasSource) throw ResizeImpossible();
    throw FormatImpossible();
  }
  if (isSmallest) {
    // The bitmap has bits for its own clusters too, so its length is raised until it no longer
    // changes.
    std::uint64_t bitmap = 1;
    while (bitmap != sizes.clustersForBits(required + bitmap)) bitmap = sizes.clustersForBits(required + bitmap);
    freeBlocks_ = 0;
    // The sector added is the one that setSize takes off for the copy.
    return setSize((required + bitmap) * sectorsPerBlock_ + 1);
  }
  // The log grows to a hundredth of the volume, but by no more than half of that.
  const std::uint64_t hundredth = std::min(divideUp(blockCount_, 100), largestLog / sizes.clusterSize());
  // For a million clusters of 4096 bytes the log starts at 512 and a hundredth is 10000, so the
  // lesser of 5000 and 9488 is added. Where the log already exceeds the hundredth, it doesn't
  // grow.
  const std::uint64_t wanted = std::min(divideUp(blockCount_, 200), std::max(hundredth, log) - log);
  const std::uint64_t step = sizes.clustersFor(logStep);
  const std::uint64_t added = std::min(room - required, wanted + step - 1) / step * step;
  log += added;
  freeBlocks_ = room - required - added;
}

}  // namespace resizer
