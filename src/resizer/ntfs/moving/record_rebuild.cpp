// Builds the records of a file anew, with the records and clusters that this takes or gives back.

#include "resizer/ntfs/moving/file_layout.h"
#include "resizer/ntfs/moving/record_remap.h"
#include "resizer/ntfs/writing/system_files.h"

namespace resizer::Ntfs {

void RecordRemap::RebuildFileRecords(const FileReference& base) {
  OpenFile file(source_, base.record);
  file.record.CheckReference(base);
  std::vector<FileReference> records = recordsOf(file.reader);
  std::vector<AttributeImage> attributes = loadAttributes(file.reader);
  remapAttributes(base.record, attributes);
  oldSplitListSectors_ += file.reader.splitListSectors();

  const std::size_t frame = file.record.header().firstAttribute.value() + endMarkSize;
  FileLayout layout(std::move(attributes),
                    (to_.recordSize - std::min<std::size_t>(frame, to_.recordSize)) / alignment * alignment);
  const bool needsList = layout.needsList();
  if (needsList && base.record == MftFile) {
    if (records.size() == 1) records.push_back(takeMftExtension());
    layout.cutTableAt(to_.clustersFor(std::max(records[1].record + 1, firstUserFile) * to_.recordSize));
  }
  const std::uint64_t listSize = layout.listSize();
  const bool listHasClusters = needsList && !layout.listFitsInBase();
  const std::vector<Run> listRuns = MakeAttrlistPatch(clustersOfList(file.record), listHasClusters ? listSize : 0);
  std::optional<AttributeImage> list;
  if (listHasClusters) {
    list.emplace(AttributeType::AttributeList, u"", listRuns, listSize, to_);
  } else if (needsList) {
    list.emplace(AttributeType::AttributeList, u"", Bytes(listSize));
  }

  const std::size_t count = layout.pack(std::move(list));
  while (records.size() < count) records.push_back(takeFreeRecord());
  std::sort(records.begin() + 1, records.end(), [](const auto& a, const auto& b) { return a.record < b.record; });
  if (!layout.isTableReachable(records, to_)) throw FullCopyingRequired();
  Bytes listValue = layout.fillList(records);
  if (listHasClusters) {
    const bool isSplit =
        std::ranges::any_of(ParseAttributeList(Common::ByteView(listValue)), &ListedAttribute::firstCluster);
    newSplitListSectors_ += isSplit ? to_.sectorsFor(listSize) : 0;
    pendingClusters_.push_back({listRuns, std::move(listValue)});
  }
  WriteRebuiltRecords(layout, std::span(records).first(count), file.record);
  for (const FileReference& spare : std::span(records).subspan(count)) addSpareRecord(spare, file.record);
}

/// The base record comes first. The others are named as they will be written.
std::vector<FileReference> RecordRemap::recordsOf(const AttributeListReader& file) const {
  std::vector<FileReference> records{file.base().reference()};
  if (file.entries().empty()) return records;
  std::size_t attributes = file.base().attributes().size() - 1;
  for (FileReference extension : file.CollectListRecords(mftBitmap_)) {
    if (extension.record == file.base().RecordNumber()) continue;
    if (extension.record <= UpcaseFile) throw internalError("standard record is extension record");
    attributes += source_.Load(extension.record).attributes().size();
    if (extension.record >= firstUserFile)
      extension.sequence = nextSequence(static_cast<std::uint16_t>(extension.sequence));
    records.push_back(extension);
  }
  // What the list doesn't name would be lost, and what it names twice would be there twice.
  std::vector<std::pair<std::uint64_t, std::uint16_t>> named;
  for (const ListedAttribute& entry : file.entries()) {
    if (entry.type != AttributeType::AttributeList) named.emplace_back(entry.record.record, entry.id);
  }
  std::ranges::sort(named);
  if (named.size() != attributes || std::ranges::adjacent_find(named) != named.end()) throw CorruptAttributeList();
  return records;
}

/// Where the old list goes on the destination.
std::vector<std::uint64_t> RecordRemap::clustersOfList(const FileRecord& base) const {
  std::vector<std::uint64_t> clusters;
  const Attribute* list = base.FindAttr(AttributeType::AttributeList);
  if (!list) return clusters;
  for (const Run& run : plan_.remapRuns(AttributeImage(*list, source_.geometry()).runs)) {
    for (std::uint64_t i = 0; i < run.length; ++i) clusters.push_back(run.cluster + i);
  }
  return clusters;
}

/// Answers the runs of a new list of that size: first the old one's clusters, of which the rest become free.
std::vector<Run> RecordRemap::MakeAttrlistPatch(std::vector<std::uint64_t> clusters, std::uint64_t size) {
  if (size > largestAttributeList) throw FullCopyingRequired();
  const std::uint64_t count = to_.clustersFor(size);
  while (clusters.size() < count) clusters.push_back(plan_.AllocateFreeCluster());
  std::ranges::sort(clusters);
  std::vector<Run> runs;
  for (std::size_t i = 0; i < clusters.size(); ++i)
    i < count ? appendRun(runs, {clusters[i], 1}) : plan_.release(clusters[i]);
  return runs;
}

FileReference RecordRemap::takeMftExtension() const {
  const FileRecord reserved = source_.Load(FirstMftExtension);
  if (!reserved.IsBaseRecord() || NeedsVisit(reserved)) throw FullCopyingRequired();
  return reserved.reference();
}

FileReference RecordRemap::takeFreeRecord() {
  constexpr std::uint64_t firstUnreserved = 24;
  const std::uint64_t number = mftBitmap_.FindNthClear(firstUnreserved, 0);
  if (number >= std::min(initialisedRecords_, source_.recordCount())) throw FullCopyingRequired();
  mftBitmap_.SetRange(number, number + 1, true);
  const auto header = *Common::ByteView(source_.ReadMftRecord(number)).at<RecordHeader>(0);
  const bool wasRecord = std::string_view(header.magic.data(), header.magic.size()) == "FILE";
  return {number, nextSequence(wasRecord ? header.sequence.value() : static_cast<std::uint16_t>(number - 1))};
}

void RecordRemap::WriteRebuiltRecords(const FileLayout& layout, std::span<const FileReference> records,
                                      const FileRecord& model) {
  for (std::size_t i = 0; i < records.size(); ++i) {
    FileRecord record = FileRecord::Init(records[i].record, to_.recordSize, &model);
    RecordHeader& header = record.header();
    header.sequence = static_cast<std::uint16_t>(records[i].sequence);
    if (i != 0) {
      header.baseRecord = records[0].value();
      header.linkCount = 0;
      header.flags = RecordHeader::InUse;
    }
    layout.fill(record, i);
    SavePendingRecord(record);
  }
}

void RecordRemap::addSpareRecord(const FileReference& reference, const FileRecord& model) {
  FileRecord record = FileRecord::Init(reference.record, to_.recordSize, &model);
  record.header().sequence = static_cast<std::uint16_t>(reference.sequence);
  buildSpareRecord(record);
  mftBitmap_.SetRange(reference.record, reference.record + 1, reference.record < firstUserFile);
  SavePendingRecord(record);
}

void RecordRemap::SavePendingRecord(FileRecord& record) {
  Bytes& image = pendingRecords_[record.RecordNumber()];
  image.resize(to_.recordSize);
  record.Save(image);
  recordsToRemap_.SetRange(record.RecordNumber(), record.RecordNumber() + 1, true);
}

}  // namespace resizer::Ntfs
