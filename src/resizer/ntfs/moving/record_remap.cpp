#include "resizer/ntfs/moving/record_remap.h"

#include "resizer/ntfs/filter/index_rebuild.h"
#include "resizer/ntfs/moving/index_remap.h"
#include "resizer/ntfs/records/cluster_claims.h"
#include "resizer/ntfs/writing/system_files.h"

namespace resizer::Ntfs {

static Bitmap extended(const Bitmap& bitmap, std::uint64_t bits) {
  Bitmap longer(bits);
  overwrite(longer.bytes(), 0, bitmap.bytes());
  return longer;
}

/// Systems refuse a file whose first attribute tells other than its data of how that is stored.
static void noteUnpacked(AttributeImage& information, const AttributeImage& data) {
  constexpr std::size_t place = offsetof(StandardInformation, attributes);
  const std::optional<u32> flags = Common::ByteView(information.value).at<u32>(place);
  if (information.type != AttributeType::StandardInformation || !flags) return;
  const std::uint32_t sparse = data.flags & Attribute::Sparse ? FileFlag::sparse : 0;
  overwrite(information.value, place, bytesOf(u32((flags->value() & ~FileFlag::compressed) | sparse)));
}

static void noteUnpacked(FileRecord& base, const AttributeImage& data, const Geometry& geometry) {
  const Attribute* information = base.FindAttr(AttributeType::StandardInformation);
  if (!information || !information->isResident) return;
  AttributeImage image(*information, geometry);
  noteUnpacked(image, data);
  base.ResizeAttr(*information, image.encode());
}

RecordRemap::RecordRemap(const MasterFileTable& source, const VolumeMaps& maps, ClusterPlan& plan, const Bitmap* filter)
    : source_(source),
      plan_(plan),
      to_(plan.task().to.geometry),
      filter_(filter),
      recordsToRemap_(extended(maps.recordsToRemap, plan.task().recordCount)),
      mftBitmap_(extended(maps.mftBitmap, plan.task().recordCount)),
      indexWorkRecords_(plan.task().recordCount) {}

void RecordRemap::RemapRecords() {
  const FileRecord own = source_.Load(MftFile);
  initialisedRecords_ = own.FindAttr(AttributeType::Data)->extent().initialisedSize.value() / to_.recordSize;
  const MoveTask& task = plan_.task();
  const bool nothingMoves = !clustersDiffer() && task.from.start == task.to.start && plan_.copied().CountSet() == 0;
  if (nothingMoves && !filter_) keepOnlySystemFiles();
  source_.forEachRecord(recordsToRemap_, [&](std::uint64_t number, ByteSpan image) {
    if (!IsRecordPending(number)) RemapRecordOrRebuild(source_.Load(number, image));
  });
  for (std::uint64_t number = source_.recordCount(); number < task.recordCount; ++number)
    addSpareRecord({number, 1}, own);
}

void RecordRemap::keepOnlySystemFiles() {
  recordsToRemap_.Resize(recordsToRemap_.size());
  for (const RebuiltValue& value : rebuiltValues) {
    for (const FileReference& each : OpenFile(source_, value.file).reader.CollectListRecords(mftBitmap_)) {
      recordsToRemap_.SetRange(each.record, each.record + 1, true);
    }
  }
}

void RecordRemap::RemapRecordOrRebuild(FileRecord record) {
  const std::uint64_t number = record.RecordNumber();
  const FileReference base = record.base();
  try {
    if (!RemapFileRecord(record)) recordsToRemap_.SetRange(number, number + 1, false);
    return;
  } catch (const FullCopyingRequired&) {
    // Systems read these before they can follow a list.
    if (base.record >= MirrorFile && base.record <= VolumeFile) throw;
  }
  if (!IsRecordPending(base.record)) RebuildFileRecords(base);
  if (!IsRecordPending(number)) throw CorruptAttributeList();
}

void RecordRemap::rewrite(std::uint64_t number, std::span<std::byte> image) {
  if (const auto pending = pendingRecords_.find(number); pending != pendingRecords_.end()) {
    return overwrite(image, 0, pending->second);
  }
  FileRecord record = source_.Load(number, image);
  RemapFileRecord(record);
  record.Save(image);
}

/// Answers whether it has changed. Throws FullCopyingRequired when the file must be built anew.
bool RecordRemap::RemapFileRecord(FileRecord& record) {
  const std::uint64_t file = record.base().record;
  if (filter_ && !filter_->test(file)) {
    record.release();
    return true;
  }
  bool isChanged = false;
  for (std::size_t i = 0; i < record.attributes().size(); ++i) {
    const Attribute& attribute = record.attributes()[i];
    const bool isNameWithSize = attribute.type == AttributeType::FileName && file < firstUserFile;
    if (attribute.isResident && attribute.type != AttributeType::IndexRoot && !isNameWithSize) continue;
    // Such values are only changed as a whole: the borders between their pieces don't stay.
    if (attribute.firstCluster != 0 && (clustersDiffer() || isRebuiltValue(file, attribute.type, attribute.name))) {
      throw FullCopyingRequired();
    }
    AttributeImage image(attribute, source_.geometry());
    if (!remapAttribute(file, image)) continue;
    const bool isUnpacked = image.flags != attribute.flags;
    if (isUnpacked && !record.IsBaseRecord()) throw FullCopyingRequired();
    record.ResizeAttr(attribute, image.encode());
    if (isUnpacked) noteUnpacked(record, image, to_);
    isChanged = true;
  }
  return isChanged;
}

void RecordRemap::remapAttributes(std::uint64_t file, std::vector<AttributeImage>& attributes) {
  for (AttributeImage& attribute : attributes) {
    const std::uint16_t flags = attribute.flags;
    remapAttribute(file, attribute);
    if (attribute.flags != flags) noteUnpacked(attributes.front(), attribute);
  }
}

bool RecordRemap::remapAttribute(std::uint64_t file, AttributeImage& attribute) {
  if (!attribute.isResident) return remapValue(file, attribute);
  if (attribute.type == AttributeType::IndexRoot) return remapIndexRoot(file, attribute);
  return attribute.isUnnamed(AttributeType::FileName) && remapName(file, attribute);
}

std::uint64_t RecordRemap::rebuiltSizeOf(std::uint64_t file) const {
  if (file == MftFile) return bitmapValueSize(plan_.task().recordCount);
  if (file == BitmapFile) return bitmapValueSize(to_.clusterCount);
  return (file == JournalFile ? plan_.task().logClusters : to_.clusterCount) * to_.clusterSize();
}

bool RecordRemap::remapName(std::uint64_t file, AttributeImage& name) const {
  if (file != JournalFile && file != BitmapFile) return false;
  auto fields = Common::ByteView(name.value).at<FileName>(0);
  if (!fields) throw CorruptFileRecord();
  fields->dataSize = rebuiltSizeOf(file);
  fields->allocatedSize = roundUp(rebuiltSizeOf(file), to_.clusterSize());
  overwrite(name.value, 0, bytesOf(*fields));
  return true;
}

bool RecordRemap::remapIndexRoot(std::uint64_t file, AttributeImage& root) {
  const bool isFiltered = filter_ && AttrNameEquals(root.name, directoryIndex);
  if (!isFiltered && !clustersDiffer()) return false;
  const bool isLarge = hasChildren(CheckIndexRoot(Common::ByteView(root.value), source_.geometry()).entries);
  const bool isPruned = isFiltered && PruneIndexRoot(root.value, source_, *filter_);
  const bool isRescaled = rescaleIndexRoot(root.value, source_.geometry(), to_);
  if (isLarge && (isFiltered || isRescaled)) indexWorkRecords_.SetRange(file, file + 1, true);
  return isPruned || isRescaled;
}

bool RecordRemap::remapValue(std::uint64_t file, AttributeImage& attribute) const {
  if (isRebuiltValue(file, attribute.type, attribute.name)) {
    const bool isBad = file == BadClusterFile;  // those of the source aren't the destination's
    attribute.assign(isBad ? std::vector{Run{Run::hole, to_.clusterCount}} : plan_.systemRuns(file),
                     rebuiltSizeOf(file), to_);
    return true;
  }
  std::vector<Run> runs = plan_.remapRuns(attribute.runs);
  if (!clustersDiffer() && runs == attribute.runs) return false;
  attribute.runs = std::move(runs);
  if (clustersDiffer()) rescale(attribute);
  const std::uint64_t recordCount = plan_.task().recordCount;
  if (file == MftFile && attribute.isUnnamed(AttributeType::Data) && recordCount > source_.recordCount()) {
    attribute.assign(attribute.runs, recordCount * to_.recordSize, to_);
  }
  return true;
}

/// The attribute has its new runs already.
void RecordRemap::rescale(AttributeImage& attribute) const {
  const int shift = std::countr_zero(source_.geometry().clusterSectors) - std::countr_zero(to_.clusterSectors);
  std::uint8_t& exponent = attribute.extent.compressionUnit;
  const bool isUnpacked = attribute.compressionUnit > 1;
  if (exponent != 0) exponent = static_cast<std::uint8_t>(isUnpacked ? 0 : std::max(0, exponent + shift));
  if (shift > 0 && !isUnpacked) return;

  std::uint64_t stored = 0;
  for (const Run& run : attribute.runs) stored += run.isHole() ? 0 : run.length;
  if (isUnpacked) {
    // What is left of its holes needs a reason.
    const bool hasHoles = stored != attribute.endCluster();
    attribute.flags =
        static_cast<std::uint16_t>((attribute.flags & ~Attribute::Compressed) | (hasHoles ? Attribute::Sparse : 0));
  }
  attribute.storedSize = stored * to_.clusterSize();
  attribute.extent.allocatedSize = std::max(roundUp(attribute.extent.allocatedSize.value(), to_.clusterSize()),
                                            attribute.endCluster() * to_.clusterSize());
}

}  // namespace resizer::Ntfs
