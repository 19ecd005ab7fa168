#include "resizer/ntfs/records/attribute_list.h"

namespace resizer::Ntfs {

AttributeListReader::AttributeListReader(const MasterFileTable& table, const FileRecord& base)
    : table_(table), base_(base), holder_(&base) {
  if (!base.IsBaseRecord()) throw InvalidFileReference();
  const Attribute* list = base.FindAttr(AttributeType::AttributeList);
  if (!list) return;
  if (list->isResident) {
    readList(list->content);
    return;
  }
  StoredRunlist runs;
  const std::uint64_t size = LoadRunlist(*this, AttributeType::AttributeList, {}, fail<CorruptAttributeList>, runs);
  if (size > largestAttributeList) throw CorruptAttributeList();
  Bytes bytes(size);
  table.readValue(runs, 0, bytes);
  readList(Common::ByteView(bytes));
  if (std::ranges::any_of(entries_, &ListedAttribute::firstCluster)) {
    splitListSectors_ = table.geometry().sectorsFor(size);
  }
}

void AttributeListReader::readList(Common::ByteView list) {
  entries_ = ParseAttributeList(list);
  for (const ListedAttribute& entry : entries_) {
    if (entry.record.record >= table_.recordCount()) throw CorruptAttributeList();
    if (entry.record.record == base_.RecordNumber()) base_.CheckReference(entry.record);
  }
}

static const Attribute& FindAttrByListEntry(const FileRecord& record, const ListedAttribute& entry) {
  record.CheckReference(entry.record);
  const auto found =
      std::ranges::find_if(record.attributes(), [&](const Attribute& each) { return entry.means(each); });
  if (found == record.attributes().end()) throw CorruptAttributeList();
  return *found;
}

const Attribute& AttributeListReader::LoadListEntryAttr(const ListedAttribute& entry) {
  const bool isInBase = entry.record.record == base_.RecordNumber();
  if (!isInBase && (!extension_ || extension_->RecordNumber() != entry.record.record)) {
    extension_.emplace(table_.Load(entry.record.record));
  }
  holder_ = isInBase ? &base_ : &*extension_;
  base_.CheckReference(holder_->base());
  return FindAttrByListEntry(*holder_, entry);
}

const Attribute* AttributeListReader::FindAttr(AttributeType type, std::uint64_t firstCluster,
                                               std::u16string_view name) {
  holder_ = &base_;
  if (entries_.empty() || type == AttributeType::AttributeList) return base_.FindAttr(type, firstCluster, name);
  const auto entry = std::ranges::find_if(entries_, [&](const ListedAttribute& each) {
    return each.type == type && each.firstCluster == firstCluster && AttrNameEquals(each.name, name);
  });
  return entry == entries_.end() ? nullptr : &LoadListEntryAttr(*entry);
}

void AttributeListReader::EnumAttrs(AttributeType type, const Visitor& visit) {
  if (entries_.empty() || type == AttributeType::AttributeList) {
    holder_ = &base_;
    for (const Attribute& attribute : base_.attributes()) {
      if (attribute.type == type) visit(attribute);
    }
    return;
  }
  for (const ListedAttribute& entry : entries_) {
    if (entry.type == type) visit(LoadListEntryAttr(entry));
  }
}

std::vector<FileReference> AttributeListReader::CollectListRecords(const Bitmap& mftBitmap) const {
  std::vector<FileReference> records{base_.reference()};
  for (const ListedAttribute& entry : entries_) records.push_back(entry.record);
  std::ranges::sort(records, {}, &FileReference::record);
  records.erase(std::unique(records.begin(), records.end()), records.end());
  const bool isTwice = std::ranges::adjacent_find(records, {}, &FileReference::record) != records.end();
  const auto isInUse = [&](const FileReference& each) { return mftBitmap.test(each.record); };
  if (isTwice || !std::ranges::all_of(records, isInUse)) throw InvalidFileReference();
  return records;
}

std::uint64_t LoadRunlist(AttributeListReader& file, AttributeType type, std::u16string_view name, Fail fail,
                          StoredRunlist& runs) {
  const Attribute* piece = file.FindAttr(type, 0, name);
  if (!piece || piece->isResident || piece->flags) fail();
  const std::uint64_t size = piece->valueSize;
  const Geometry& geometry = file.table().geometry();
  for (std::uint64_t begin = 0; piece; piece = file.FindAttr(type, begin = runs.EndVcn(), name)) {
    if (piece->isResident) fail();
    RunlistReader reader(piece->content, geometry.clusterCount);
    for (Run run; reader.Next(run);) {
      if (run.isHole()) fail();
      runs.Add(run);
    }
    if (runs.EndVcn() > geometry.clusterCount) fail();
    if (runs.EndVcn() == begin) break;
  }
  if (geometry.clustersFor(size) > runs.EndVcn()) fail();
  return size;
}

StoredRunlist LoadBitmapRunlist(const MasterFileTable& table, std::uint64_t file, AttributeType type,
                                std::uint64_t bitCount, Fail fail) {
  OpenFile open(table, file);
  StoredRunlist runs;
  if (LoadRunlist(open.reader, type, {}, fail, runs) < divideUp(bitCount, 8)) fail();
  return runs;
}

Bitmap LoadAttributeBitmap(AttributeListReader& file, AttributeType type, std::u16string_view name,
                           std::uint64_t bitCount, Fail fail) {
  const std::uint64_t size = divideUp(bitCount, 8);
  const Attribute* attribute = file.FindAttr(type, 0, name);
  // Only an index, whose attributes have names, may keep its bitmap in a record.
  if (!attribute || attribute->valueSize < size || (attribute->isResident && name.empty())) fail();
  Bitmap bitmap;
  if (attribute->isResident) {
    bitmap.Resize(bitCount);
    std::copy_n(attribute->content.bytes().begin(), size, bitmap.bytes().begin());
  } else {
    StoredRunlist runs;
    LoadRunlist(file, type, name, fail, runs);
    bitmap.Resize(bitCount);
    for (std::uint64_t done = 0; done < size; done += structureBatchSize) {
      file.table().readValue(runs, done, bitmap.bytes().subspan(done, std::min(structureBatchSize, size - done)));
    }
  }
  bitmap.trim();
  return bitmap;
}

}  // namespace resizer::Ntfs
