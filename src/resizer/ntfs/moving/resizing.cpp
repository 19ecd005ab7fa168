// A copy or resize from beginning to end: plan, move the data, then write what describes the new volume.

#include "fdisk/buffer.h"
#include "resizer/framework/free_block_counter.h"
#include "resizer/ntfs/filter/index_rebuild.h"
#include "resizer/ntfs/moving/grouping_plan.h"
#include "resizer/ntfs/moving/index_remap.h"
#include "resizer/ntfs/moving/packing_plan.h"
#include "resizer/ntfs/moving/record_remap.h"
#include "resizer/ntfs/writing/system_files.h"

namespace resizer {

using namespace Ntfs;

class NTFSProcessor::Resizing {
 public:
  Resizing(NTFSProcessor& source, NTFSProcessor& destination)
      : from_(source), to_(destination), source_(*source.table_), maps_(source.maps_) {}

  void RunResize();

 private:
  // Before the first write.
  MoveTask task() const;
  void PlanLayout();
  void planLargerClusters();
  template <class Plan, class... Arguments>
  bool tryPlan(const Arguments&... arguments);
  void MapMftPositions();
  std::vector<Run> MapRegion(const std::vector<Run>& runs, std::uint64_t records) const;
  void describeDestination();
  void findRecordsInPlace();
  std::uint64_t EstimateMetadataWork() const;
  void readStructuresThatMove() const;

  void rewriteCluster(std::uint64_t cluster, std::span<std::byte> bytes);
  void forEachSpanInPlace(const std::function<void(std::uint64_t sector, std::uint64_t count)>& visit) const;
  void RemapRecordsInPlace(TableWriter& writer);
  void WritePendingData(TableWriter& writer);
  void finishIndexes(TableWriter& writer);
  void writeSystemData(TableWriter& writer);
  void writeLabel();
  void writeDirtyMark();

  NTFSProcessor &from_, &to_;
  const MasterFileTable& source_;
  const VolumeMaps& maps_;
  std::optional<UnitView> units_;
  CompressedUnits compressed_;
  std::optional<BlockTable> groups_;
  std::unique_ptr<ClusterPlan> plan_;
  std::optional<RecordRemap> records_;
  StoredRunlist mftRuns_;  // on the destination
  Bitmap inPlace_;         // records that change, but don't pass through memory with the data
};

// Planning.

MoveTask NTFSProcessor::Resizing::task() const {
  const auto sideOf = [](const NTFSProcessor& volume) {
    return Side{volume.start_, volume.partitionSize_, volume.geometry(), volume.census_.bootClusters};
  };
  const Census& census = to_.census_;
  return {sideOf(from_),          sideOf(to_),          to_.isOn(from_.drive_), to_.fixedStart_, census.reqBlocks[0],
          census.logFileClusters, census.mftRecordCount};
}

template <class Plan, class... Arguments>
bool NTFSProcessor::Resizing::tryPlan(const Arguments&... arguments) {
  try {
    records_.reset();
    plan_.reset();
    plan_ = std::make_unique<Plan>(task(), arguments...);
    MapMftPositions();
    records_.emplace(source_, maps_, *plan_, from_.filter());
    records_->RemapRecords();
    return true;
  } catch (const FullCopyingRequired&) {
    return false;
  }
}

void NTFSProcessor::Resizing::MapMftPositions() {
  const Run mirror{from_.mirrorCluster_, source_.geometry().clustersFor(from_.mirroredRecords_ * from_.recordSize_)};
  to_.mirrorCluster_ = MapRegion({mirror}, from_.mirroredRecords_).front().cluster;
  mftRuns_ = StoredRunlist(MapRegion(source_.runs().part(0, source_.runs().EndVcn()), source_.headRecords()));
}

/// Systems read so many records without knowing the runs.
std::vector<Run> NTFSProcessor::Resizing::MapRegion(const std::vector<Run>& runs, std::uint64_t records) const {
  std::vector<Run> mapped = plan_->remapRuns(runs);
  if (mapped.front().length < to_.geometry().clustersFor(records * to_.recordSize_)) throw FullCopyingRequired();
  return mapped;
}

/// Each plan moves more data than the one before, and cuts fewer files into pieces.
void NTFSProcessor::Resizing::PlanLayout() {
  units_.emplace(maps_.usedClusters, from_.sectorsPerBlock_ / to_.sectorsPerBlock_);
  if (units_->scale() > 1 && from_.census_.savedClusters) compressed_ = CompressedUnits(source_, maps_);
  using Window = PackingPlan::Window;
  for (const Window window : {Window::Overlap, Window::Front, Window::None}) {
    if (tryPlan<PackingPlan>(*units_, compressed_, window, maps_.recordsToRemap.CountSet())) return;
  }
  throw FullCopyingRequired();
}

void NTFSProcessor::Resizing::planLargerClusters() {
  groups_.emplace(source_, maps_, to_.sectorsPerBlock_ / from_.sectorsPerBlock_, to_.census_.reqBlocks[0]);
  const auto clustersOf = [&](std::uint64_t records) { return to_.geometry().clustersFor(records * to_.recordSize_); };
  std::vector<Run> heads{{0, to_.census_.bootClusters}};
  if (tryPlan<GroupingPlan>(*groups_, GroupingPlan::Home::Kept, heads)) return;
  heads.push_back({from_.mirrorCluster_, clustersOf(from_.mirroredRecords_)});
  heads.push_back({from_.mftCluster_, clustersOf(source_.headRecords())});
  if (!tryPlan<GroupingPlan>(*groups_, GroupingPlan::Home::Ignored, heads)) throw FullCopyingRequired();
}

void NTFSProcessor::Resizing::describeDestination() {
  const MoveTask& task = plan_->task();
  to_.hiddenSectors_ += static_cast<std::uint32_t>(task.to.start - to_.start_);
  to_.start_ = task.to.start;
  to_.setSize(task.to.size);
  to_.freeBlocks_ = plan_->freeClusters();
  FreeBlockCounter counter(to_.blockCount_, to_.freeBlocks_, to_.blockCount_);
  counter.feed(plan_->taken().bytes());
  to_.minimumSize_ = counter.finish() * to_.sectorsPerBlock_;

  Census& census = to_.census_;
  census.reqBlocks[0] = to_.blockCount_ - to_.freeBlocks_ - task.systemClusters();
  census.freeMftRecords = census.mftRecordCount - records_->mftBitmap().CountSet();
  census.metadataScaleCounters.back() += records_->newSplitListSectors() - records_->oldSplitListSectors();
  to_.mftCluster_ = mftRuns_.Lookup(0).cluster;
  to_.mirroredRecords_ = from_.mirroredRecords_;
  to_.table_ = std::make_unique<MasterFileTable>(to_, to_.geometry(), mftRuns_, census.mftRecordCount);
  mftRuns_.SortByLcn();

  for (std::size_t i = GenericPartitionInfo::trackedSector; i < from_.bootRecordCopies_.size(); ++i) {
    const std::uint64_t sector = from_.bootRecordCopies_[i] - from_.start_;
    if (from_.bootRecordCopies_[i] == 0 || !maps_.usedClusters.test(sector / from_.sectorsPerBlock_)) continue;
    to_.bootRecordCopies_[i] = to_.start_ + plan_->remapSector(sector);
  }
}

void NTFSProcessor::Resizing::findRecordsInPlace() {
  inPlace_ = records_->recordsToRemap();
  const std::uint64_t perCluster = to_.blockSize() / to_.recordSize_;
  for (std::uint64_t first = 0; perCluster != 0 && first < inPlace_.size(); first += perCluster) {
    if (!plan_->copied().test(mftRuns_.Lookup(first / perCluster).cluster)) continue;
    inPlace_.SetRange(first, std::min(first + perCluster, inPlace_.size()), false);
  }
}

/// The sectors that are written behind the data.
std::uint64_t NTFSProcessor::Resizing::EstimateMetadataWork() const {
  constexpr std::uint64_t bootSectors = 2;
  const Geometry geometry = to_.geometry();
  std::uint64_t clusters = plan_->task().systemClusters();
  for (const RecordRemap::PendingValue& list : records_->pendingClusters())
    clusters += geometry.clustersFor(list.bytes.size());
  std::uint64_t sectors = bootSectors + geometry.sectorsFor(to_.mirroredRecords_ * to_.recordSize_);
  forEachSpanInPlace([&](std::uint64_t, std::uint64_t count) { sectors += count; });
  SizeClasses indexBlocks = from_.census_.metadataScaleCounters;
  indexBlocks.back() -= records_->oldSplitListSectors();
  return sectors + clusters * geometry.clusterSectors + sectorsToRescale(indexBlocks, source_.geometry(), geometry) +
         from_.indexEstimate_;
}

/// No check reads all of them, and one that can't be read would end the run when the source is half written over.
void NTFSProcessor::Resizing::readStructuresThatMove() const {
  Bitmap due = plan_->copiedFrom();
  const std::span<std::byte> bytes = due.bytes();
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] &= maps_.structureClusters.bytes()[i];
  // These were read.
  const std::uint64_t recordClusters = source_.recordCount() * from_.recordSize_ / from_.blockSize();
  for (const Run& run : source_.runs().part(0, recordClusters)) {
    due.SetRange(run.cluster, run.cluster + run.length, false);
  }
  const std::uint64_t most = std::min(dataBatchSize / from_.blockSize(), due.CountSet());
  Fdisk::AlignedBuffer buffer(std::max<std::uint64_t>(most, 1) * from_.blockSize());
  forEachSetRun(due, 0, due.size(), [&](std::uint64_t first, std::uint64_t end) {
    for (std::uint64_t count = 0; first < end; first += count) {
      count = std::min(end - first, most);
      from_.ReadSectors(first * from_.sectorsPerBlock_, count * from_.sectorsPerBlock_, buffer.data());
    }
  });
}

// Writing.

void NTFSProcessor::Resizing::RunResize() {
  to_.sectorsPerBlock_ > from_.sectorsPerBlock_ ? planLargerClusters() : PlanLayout();
  describeDestination();
  findRecordsInPlace();
  Bytes bootSector(from_.sectorSize_);
  from_.readBytes(0, bootSector.data(), bootSector.size());
  if (from_.filterActive_) from_.tryFileFilter();
  if (plan_->task().overlaps()) {
    readStructuresThatMove();
    compressed_.readPackedData(from_);
  }

  to_.startProgress(plan_->sectorsToWrite() + EstimateMetadataWork());
  to_.prepareToWrite();  // the table would else be written back without the mark that the volume is unsound
  BatchCopier copier(from_, to_, to_.sectorSize_, maps_.structureClusters,
                     [this](std::uint64_t cluster, std::span<std::byte> bytes) { rewriteCluster(cluster, bytes); });
  plan_->MoveClusters(copier);
  TableWriter writer(to_, *to_.table_, {});
  RemapRecordsInPlace(writer);
  WritePendingData(writer);
  finishIndexes(writer);
  to_.writer().writeMirror();
  writeSystemData(writer);
  to_.syncContents();
  to_.writeBootSectors(bootSector);
  from_.TakeFileFilter(to_.filterRecords_);
  to_.CheckCopiedSectors();
  try {
    writeLabel();
    writeDirtyMark();
  } catch (Common::Error& error) {
    throw error.setField(allIsWrittenField, std::int64_t{1});
  }
}

void NTFSProcessor::Resizing::rewriteCluster(std::uint64_t cluster, std::span<std::byte> bytes) {
  // A copy that breaks off must not pass for a volume.
  if (cluster == 0 && !plan_->task().overlaps()) std::ranges::fill(bytes.first(to_.sectorSize_), std::byte{0});
  const std::uint64_t vcn = mftRuns_.ReverseLookup(cluster), size = to_.recordSize_, count = bytes.size() / size;
  for (std::uint64_t i = 0; vcn != Run::hole && i < count; ++i) {
    const std::uint64_t number = vcn * count + i;
    if (records_->recordsToRemap().test(number)) records_->rewrite(number, bytes.subspan(i * size, size));
  }
}

/// Sectors of the table. Records that lie near each other are written together, with what lies between them.
void NTFSProcessor::Resizing::forEachSpanInPlace(const std::function<void(std::uint64_t, std::uint64_t)>& visit) const {
  constexpr std::uint64_t widestGap = 64 << 10;
  const std::uint64_t size = to_.recordSize_, perSector = divideUp(to_.sectorSize_, size);
  for (std::uint64_t next = inPlace_.FindNthSet(0, 0, inPlace_.size()); next != Bitmap::notFound;) {
    const std::uint64_t first = next / perSector * perSector;
    std::uint64_t end = first;
    while (next != Bitmap::notFound && (next - end) * size <= widestGap && (next - first) * size < dataBatchSize) {
      end = roundUp(next + 1, perSector);
      next = inPlace_.FindNthSet(end, 0, inPlace_.size());
    }
    visit(first * size / to_.sectorSize_, (end - first) * size / to_.sectorSize_);
  }
}

void NTFSProcessor::Resizing::RemapRecordsInPlace(TableWriter& writer) {
  const std::uint64_t size = to_.recordSize_, sectorSize = to_.sectorSize_;
  Fdisk::AlignedBuffer buffer(std::min(dataBatchSize, roundUp(inPlace_.size() * size, sectorSize)));
  forEachSpanInPlace([&](std::uint64_t sector, std::uint64_t count) {
    writer.table().ReadRunlistSectors(mftRuns_, sector, count, buffer.data());
    for (std::uint64_t place = 0; place < count * sectorSize; place += size) {
      const std::uint64_t number = (sector * sectorSize + place) / size;
      if (inPlace_.test(number)) records_->rewrite(number, buffer.bytes().subspan(place, size));
    }
    writer.WriteRunlistSectors(mftRuns_, sector, count, buffer.data());
  });
}

void NTFSProcessor::Resizing::WritePendingData(TableWriter& writer) {
  for (const RecordRemap::PendingValue& list : records_->pendingClusters()) {
    writer.writeValue(StoredRunlist(list.runs), sourceOf(list.bytes));
  }
}

void NTFSProcessor::Resizing::finishIndexes(TableWriter& writer) {
  Bitmap files = records_->indexWorkRecords();
  for (std::uint64_t file = 0; (file = files.FindNthSet(file, 0, files.size())) != Bitmap::notFound; ++file) {
    OpenFile open(writer.table(), file);
    RemapIndexBlocks(writer, open.reader, source_.geometry());
  }
  if (!from_.filterActive_) return;
  const std::uint64_t limit = to_.writtenSectors() + from_.indexEstimate_;
  RebuildIndexes(writer, std::move(files), from_.extendIndexes_, from_.filterRecords_);
  to_.skipSectors(limit - std::min(limit, to_.writtenSectors()));
}

void NTFSProcessor::Resizing::writeSystemData(TableWriter& writer) {
  writer.writeValue(StoredRunlist(plan_->systemRuns(MftFile)), sourceOf(records_->mftBitmap(), std::byte{0}));
  writer.writeValue(StoredRunlist(plan_->systemRuns(JournalFile)), emptyLog);
  writer.writeValue(StoredRunlist(plan_->systemRuns(BitmapFile)), sourceOf(plan_->taken(), std::byte{0xFF}));
}

void NTFSProcessor::Resizing::writeLabel() {
  const std::u16string_view label = storedLabel(to_.label_.data());
  if (label != storedLabel(from_.label_.data()) && !to_.WriteVolumeName(label)) to_.label_ = from_.label_;
}

void NTFSProcessor::Resizing::writeDirtyMark() {
  if (to_.markDirty_) return to_.MarkVolumeDirty();
  if (!from_.isMarkedUnsound_) return;
  to_.syncDrive();
  to_.setDirtyMark(false);
}

void NTFSProcessor::Resize(FSProcessor& source) {
  auto* volume = dynamic_cast<NTFSProcessor*>(&source);
  if (!volume || volume->maps_.recordsToRemap.size() == 0 || volume->maps_.usedClusters.size() == 0) {
    throw internalError("source is not checked");
  }
  Resizing(*volume, *this).RunResize();
}

}  // namespace resizer
