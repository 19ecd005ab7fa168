// What is read behind the boot sector, at both levels of a check.

#include "resizer/ntfs/reading/check.h"

namespace resizer {

using namespace Ntfs;

// The table is stored first, because both helpers below go through table_.
const MasterFileTable& NTFSProcessor::LoadMft() {
  if (table_) return *table_;
  table_ = std::make_unique<MasterFileTable>(*this, geometry(), mftCluster_);
  census_.mftRecordCount = table_->recordCount();
  readLabel();
  findMirrorAndBootArea();
  return *table_;
}

void NTFSProcessor::readLabel() {
  const FileRecord volume = table_->Load(VolumeFile);
  const Attribute* name = volume.FindAttr(AttributeType::VolumeName);
  if (name && name->isResident) setLabel(name->content.wideText(0, name->valueSize / 2));
}

/// Both must lie where every system looks for them.
void NTFSProcessor::findMirrorAndBootArea() {
  const auto firstRunOf = [&](SystemFile number, std::uint64_t& size) {
    OpenFile file(*table_, number);
    StoredRunlist runs;
    size = LoadRunlist(file.reader, AttributeType::Data, {}, fail<CorruptFileRecord>, runs);
    return runs.Lookup(0);
  };
  std::uint64_t size = 0;
  const Run mirror = firstRunOf(MirrorFile, size);
  // A power cut leaves fewer while the volume is marked.
  constexpr std::uint64_t fewestMirrored = 4;
  // The records that fit in the mirror's first run. With clusters of 4096 bytes, records of 1024
  // and a value cut to 1024 bytes, one cluster has room for 4, so max(1, min(4, 4)) gives 4.
  const std::uint64_t room = mirror.length * geometry().clusterSize() / recordSize_;
  mirroredRecords_ = std::max(size / recordSize_, std::min(fewestMirrored, room));
  // The first run alone must hold the whole value, and begin at the cluster kept in
  // mirrorCluster_.
  if (size % recordSize_ || size == 0 || mirroredRecords_ > table_->recordCount() || mirror.cluster != mirrorCluster_ ||
      mirror.length < geometry().clustersFor(size)) {
    throw CorruptFileRecord();
  }
  constexpr std::uint64_t largestBootArea = 0x80000000;
  const Run boot = firstRunOf(BootFile, size);
  if (size < sectorSize_ || boot.cluster != 0) throw CorruptFileRecord();
  census_.bootClusters =
      static_cast<std::uint32_t>(std::min(geometry().clustersFor(std::min(size, largestBootArea)), boot.length));
}

Bitmap NTFSProcessor::CheckMftBitmap() const {
  OpenFile file(*table_, MftFile);
  Bitmap records =
      LoadAttributeBitmap(file.reader, AttributeType::Bitmap, {}, table_->recordCount(), fail<CorruptMFTBitmap>);
  if (records.CountSet(0, firstUserFile) != firstUserFile) throw CorruptMFTBitmap();
  return records;
}

void NTFSProcessor::readClusterBitmap() {
  OpenFile file(*table_, BitmapFile);
  maps_.usedClusters = LoadAttributeBitmap(file.reader, AttributeType::Data, {}, blockCount_, fail<CorruptBlockBitmap>);
}

/// Piece by piece: every find of a search is measured, and the bitmap of a large one fills a small memory.
void NTFSProcessor::measureFreeSpace() {
  const StoredRunlist runs =
      LoadBitmapRunlist(*table_, BitmapFile, AttributeType::Data, blockCount_, fail<CorruptBlockBitmap>);
  constexpr std::uint64_t pieceBits = 8 << 20;
  Bytes piece;
  const auto countUsed = [&](std::uint64_t first, std::uint64_t count) {
    piece.resize(divideUp(count, 8));
    table_->readValue(runs, first / 8, piece);
    return CountSetBits(piece, count);
  };
  // Element i counts the used clusters in front of piece i, so the last one is the total.
  std::vector<std::uint64_t> usedBefore{0};
  for (std::uint64_t first = 0; first < blockCount_; first += pieceBits) {
    usedBefore.push_back(usedBefore.back() + countUsed(first, std::min(pieceBits, blockCount_ - first)));
  }
  const std::uint64_t used = usedBefore.back(), rest = used % pieceBits;
  freeBlocks_ = blockCount_ - used;
  // Looks at as many clusters from the start as are used in total. If 100 are used and 70 of them
  // lie in the first 100, the other 30 lie behind, and 2 * 100 - 70 gives 130 clusters.
  const std::uint64_t inFront = usedBefore[used / pieceBits] + countUsed(used - rest, rest);
  minimumSize_ = (2 * used - inFront) * sectorsPerBlock_;
}

void NTFSProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  LoadMft();
  leftOut_.clear();
  if (level == CheckLevel::Quick) {
    checkQuickly(known);
  } else {
    readClusterBitmap();
    // Counted before any bits are cleared, because confirms compares this number with the earlier
    // one.
    freeBlocks_ = blockCount_ - maps_.usedClusters.CountSet();
    minimumSize_ = maps_.usedClusters.MinimalSizeEstimate() * sectorsPerBlock_;
    maps_.recordsToRemap = maps_.mftBitmap = CheckMftBitmap();
    if (!known || !confirms(*known)) {
      Check(*this).run();
      excludeRebuiltValues();
      if (maps_.usedClusters.CountSet() != census_.reqBlocks[0]) throw internalError("ReqBlocks miscalculated");
    }
    // Set after confirms, because takeOver replaces the whole census.
    census_.isUnfinished = isUnfinished();
  }
  leaveOutExcludedFiles();
}

void NTFSProcessor::checkQuickly(const GenericPartitionInfo* known) {
  measureFreeSpace();
  census_.reqBlocks.fill(blockCount_ - freeBlocks_);
  excludeRebuiltValues();
  if (known && known->freeBlocks == freeBlocks_) takeOver(*known);
}

/// Whether an earlier check stands for this one, so that no record has to be read. Then it is taken over.
bool NTFSProcessor::confirms(const GenericPartitionInfo& known) {
  // The free clusters and the records must number the same as before. An active filter or
  // unclaimed clusters rule the shortcut out.
  if (filterActive_ || known.processorFlags & UnclaimedClusters || known.freeBlocks != freeBlocks_ ||
      known.typeWide != table_->recordCount()) {
    return false;
  }
  // Done for the map. What it changes in the census is replaced by takeOver, while badBlocks_
  // stays.
  excludeRebuiltValues();
  takeOver(known);
  // No file claims this cluster, so the counts lack it, and its bit must go before the comparison.
  if (census_.backupBootInMiddle) maps_.usedClusters.SetRange(blockCount_ / 2, blockCount_ / 2 + 1, false);
  maps_.structureClusters = maps_.usedClusters;  // nobody knows better
  if (maps_.usedClusters.CountSet() == census_.reqBlocks[0]) return true;
  // Bits were cleared above, but the full check that follows starts from the volume's own bitmap,
  // so it is read again.
  readClusterBitmap();
  return false;
}

void NTFSProcessor::takeOver(const GenericPartitionInfo& known) {
  // A second processor unpacks the values, and just these members are copied, so the geometry and
  // the table of this one stay.
  NTFSProcessor earlier;
  earlier.SetPartitionInfo(known);
  census_ = earlier.census_;
  processorFlags_ = earlier.processorFlags_;
  fileCount_ = earlier.fileCount_;
  directoryCount_ = earlier.directoryCount_;
  dataBytes_ = earlier.dataBytes_;
}

void NTFSProcessor::excludeRebuiltValues() {
  for (const RebuiltValue& value : rebuiltValues) {
    const std::uint64_t clusters = ExcludeAttributeClusters(value);
    if (value.file == JournalFile) census_.logFileClusters = clusters;
    if (value.file == BadClusterFile) badBlocks_ = clusters;
  }
}

/// Answers how many they are.
std::uint64_t NTFSProcessor::ExcludeAttributeClusters(const RebuiltValue& value) {
  OpenFile file(*table_, value.file);
  std::uint64_t clusters = 0;
  // A long value may be split among several attributes. Each piece is found by the VCN at which
  // the one before ended.
  for (std::uint64_t vcn = 0; const Attribute* piece = file.reader.FindAttr(value.type, vcn, value.name);) {
    if (piece->isResident) throw CorruptFileRecord();
    CountingRunlist runs(*piece, geometry());
    for (Run run; runs.Next(run);) {
      if (run.isHole()) continue;
      if (maps_.usedClusters.size()) maps_.usedClusters.SetRange(run.cluster, run.cluster + run.length, false);
      if (value.file == BadClusterFile) leftOut_.push_back(run);
    }
    // Takes no more than is there, so no count falls below 0.
    for (std::size_t k = 0; k < census_.reqBlocks.size(); ++k) {
      census_.reqBlocks[k] -= std::min(census_.reqBlocks[k], runs.ReqBlocks()[k]);
    }
    clusters += runs.ReqBlocks()[0];
    // A piece that covers no clusters would be found again for ever, so the search ends when the
    // VCN stands still.
    if (std::exchange(vcn, runs.position()) == runs.position()) break;
  }
  return clusters;
}

void NTFSProcessor::GetBitmap(Bitmap& used) {
  LoadMft();
  if (maps_.usedClusters.size() == 0) readClusterBitmap();
  // The map moves to the caller and an empty one stays, so the next call reads the volume's bitmap
  // again. The loop below then clears the bad clusters in that one too.
  used = std::exchange(maps_.usedClusters, Bitmap());
  for (const Run& run : leftOut_) used.SetRange(run.cluster, run.cluster + run.length, false);
}

std::optional<FilePlace> NTFSProcessor::FindFileAt(std::uint64_t sector) {
  const std::uint64_t cluster = sector / sectorsPerBlock_;
  if (cluster >= blockCount_) return FilePlace{};
  const StoredRunlist runs =
      LoadBitmapRunlist(LoadMft(), BitmapFile, AttributeType::Data, blockCount_, fail<CorruptBlockBitmap>);
  Bytes bits(1);
  // One byte is enough. With 8 sectors per cluster, sector 170 lies in cluster 21, which is bit 5
  // of byte 2.
  table_->readValue(runs, cluster / 8, bits);
  return FilePlace::ofSector(CountSetBits(bits, cluster % 8, cluster % 8 + 1) != 0);
}

}  // namespace resizer
