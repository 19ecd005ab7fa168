#include "fsdrivers/ntfs/records/base_file_record.h"

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "resizer/ntfs/update_sequence.h"

namespace ntfs {

namespace {

constexpr std::uint64_t largestFileName = sizeof(FileName) + 2 * 255;

bool arePartners(std::uint8_t first, std::uint8_t second) {
  return std::min(first, second) == FileName::Win32 && std::max(first, second) == FileName::Dos;
}

}  // namespace

// ---- Loading

BaseFileRecord::BaseFileRecord(NTFSDriver& driver, const disk::FileRecord& record) : driver_(driver) {
  if (!record.isBase()) throw FileCorrupt();
  images_.emplace_back(record);
  for (std::size_t i = 0; i < base().pieces.size(); ++i) {
    if (base().pieces[i].firstVcn == 0) adopt(base().pieces[i], record.attributes()[i]);
  }
}

BaseFileRecord::BaseFileRecord(NTFSDriver& driver, RecordImage record) : driver_(driver) {
  images_.push_back(std::move(record));
}

StoredAttribute& BaseFileRecord::addStored(AttributeType type, Common::WStringView name) {
  const auto rank = [](const StoredPtr& each) { return std::pair(each->type, !each->name.empty()); };
  const auto attribute = std::make_shared<StoredAttribute>();
  attribute->type = type;
  attribute->name = name;
  attributes_.insert(std::ranges::upper_bound(attributes_, rank(attribute), {}, rank), attribute);
  return *attribute;
}

/// Makes the piece a new attribute, or the continuation of one.
void BaseFileRecord::adopt(Piece& piece, const disk::Attribute& source) {
  const bool isFirst = source.firstCluster == 0;
  StoredAttribute* attribute = isFirst ? &addStored(source.type, source.name) : find(source.type, source.name).get();
  if (!attribute || attribute->runs.EndVcn() != source.firstCluster) throw FileCorrupt();
  piece.attribute = attribute;
  if (isFirst) {
    attribute->flags = source.flags;
    attribute->isResident = source.isResident;
  }
  if (source.isResident) {
    attribute->isIndexed = load<disk::ResidentHeader>(piece.bytes, sizeof(disk::AttributeHeader)).isIndexed & 1;
    append(attribute->value, source.content.bytes());
    return;
  }
  const auto header = load<disk::NonResidentHeader>(piece.bytes, sizeof(disk::AttributeHeader));
  if (isFirst) {
    attribute->compressionUnit = header.compressionUnit;
    attribute->dataSize = header.valueSize.value();
    attribute->initialisedSize = std::min(header.initialisedSize.value(), attribute->dataSize);
  }
  // Some systems let an empty value end at its cluster 0.
  const bool isEmpty = isFirst && source.lastCluster == 0 && header.allocatedSize.value() == 0;
  piece.endVcn = isEmpty ? 0 : source.lastCluster + 1;
  const disk::Geometry& geometry = driver_.geometry();
  if (piece.endVcn > NonresAttribute::largestSize / geometry.clusterSize()) throw FileCorrupt();
  if (!isFirst && piece.endVcn == piece.firstVcn) throw FileCorrupt();
  attribute->runs.Decode(source.content, piece.endVcn, geometry.clusterCount);
}

void BaseFileRecord::loadListed(const std::vector<disk::ListedAttribute>& list) {
  struct Loaded {
    disk::FileRecord record;
    RecordImage* image;
  };
  std::map<std::uint64_t, Loaded> loaded;
  for (const disk::ListedAttribute& entry : list) {
    const std::uint64_t holder = entry.record.record;
    if (!loaded.contains(holder)) {
      disk::FileRecord record = driver_.mft().ReadRecord(holder);
      if (record.base() != GetFileReference()) throw FileCorrupt();
      RecordImage* image = holder == number() ? &base() : &images_.emplace_back(record);
      loaded.emplace(holder, Loaded{std::move(record), image});
    }
    const Loaded& found = loaded.at(holder);
    found.record.CheckReference(entry.record);
    const std::vector<disk::Attribute>& sources = found.record.attributes();
    const auto source = std::ranges::find_if(sources, [&](const disk::Attribute& each) { return entry.means(each); });
    if (source == sources.end() || sources.size() != found.image->pieces.size()) throw FileCorrupt();
    Piece& piece = found.image->pieces[static_cast<std::size_t>(source - sources.begin())];
    if (!piece.attribute) adopt(piece, *source);
  }
}

void BaseFileRecord::LoadAttributeList() {
  if (const AttributeRef list = FindAttribute(AttributeType::AttributeList)) {
    const Bytes bytes = list->ReadAll(disk::largestAttributeList);
    loadListed(disk::ParseAttributeList(Common::ByteView(bytes)));
  }
  for (const RecordImage& image : images_) {
    if (std::ranges::count(image.pieces, nullptr, &Piece::attribute)) throw FileCorrupt();
  }
  for (const StoredPtr& each : attributes_) {
    if (each->dataSize > each->runs.EndVcn() * driver_.geometry().clusterSize()) throw FileCorrupt();
  }
  if (GetRecordHeader().linkCount.value() == 0 || !find(AttributeType::FileName)) throw FileCorrupt();
}

// ---- Attributes

std::size_t BaseFileRecord::GetMaxAttributeSpace() const {
  constexpr std::size_t headerAndEndMark = 56;
  return base().size() - roundUp(2 * (disk::FixupCount(base().size()) - 1), alignment) - headerAndEndMark;
}

BaseFileRecord::StoredPtr BaseFileRecord::find(AttributeType type, Common::WStringView name) const {
  const auto found = std::ranges::find_if(
      attributes_, [&](const StoredPtr& each) { return each->type == type && each->name == name; });
  return found == attributes_.end() ? nullptr : *found;
}

const BaseFileRecord::StoredPtr& BaseFileRecord::ownerOf(const StoredAttribute& attribute) const {
  const auto found = std::ranges::find_if(attributes_, [&](const StoredPtr& each) { return each.get() == &attribute; });
  if (found == attributes_.end()) throw FileNotFound();
  return *found;
}

AttributeRef BaseFileRecord::FindAttribute(AttributeType type, Common::WStringView name) {
  StoredPtr stored = find(type, name);
  return stored ? Attribute::Create(*this, std::move(stored)) : nullptr;
}

AttributeRef BaseFileRecord::GetAttribute(AttributeType type, Common::WStringView name) {
  AttributeRef attribute = FindAttribute(type, name);
  if (!attribute) throw FileCorrupt();
  return attribute;
}

std::vector<AttributeRef> BaseFileRecord::FindAttributes(AttributeType type) {
  std::vector<AttributeRef> found;
  for (const StoredPtr& each : attributes_) {
    if (each->type == type) found.push_back(Attribute::Create(*this, each));
  }
  return found;
}

void BaseFileRecord::ReadAllAttributes() {
  constexpr std::size_t portion = 102400;
  Bytes buffer(portion);
  for (const StoredPtr& each : attributes_) {
    if (each->type == AttributeType::Data && each->name.empty()) continue;
    const AttributeRef attribute = Attribute::Create(*this, each);
    for (const FileRange& range : attribute->GetAllocatedRanges(0, attribute->GetSize())) {
      for (std::uint64_t done = 0; done < range.length; done += portion) attribute->Read(range.offset + done, buffer);
    }
  }
}

AttributeRef BaseFileRecord::CreateAttribute(AttributeType type, Common::WStringView name, bool keepResident) {
  const std::uint64_t size = driver_.attributeDefinitions().Get(type).minimumSize.value();
  if (name.size() > std::numeric_limits<std::uint8_t>::max()) throw FileBadName();
  if (size > GetMaxAttributeSpace()) throw FileCorrupt();
  StoredPtr created;
  Change([&] {
    created = ownerOf(addStored(type, name));
    created->isIndexed = type == AttributeType::FileName;
    Edit(*created).value.resize(size);
    if (!keepResident && driver_.attributeDefinitions().MayBeNonResident(type)) MakeNonResident(*created);
  });
  return Attribute::Create(*this, created);
}

void BaseFileRecord::remove(const StoredAttribute& attribute) {
  ShrinkAllocation(Edit(attribute), 0);
  std::erase(outdated_, &attribute);
  for (RecordImage& image : images_) {
    image.isChanged |= std::erase_if(image.pieces, [&](const Piece& each) { return each.attribute == &attribute; }) > 0;
  }
  std::erase_if(attributes_, [&](const StoredPtr& each) { return each.get() == &attribute; });
}

void BaseFileRecord::DeleteAttribute(AttributeRef attribute) {
  Change([&] { remove(attribute->GetHeader()); });
}

void BaseFileRecord::MarkIndex(AttributeType indexedType) {
  using Header = disk::RecordHeader;
  Change([&] {
    const std::uint16_t flag = indexedType == AttributeType::FileName ? Header::Directory : Header::ViewIndex;
    base().header.flags = base().header.flags.value() | flag;
    base().isChanged = true;
  });
}

// ---- Names

std::vector<Bytes> BaseFileRecord::GetFileNames() {
  std::vector<Bytes> names;
  for (const AttributeRef& each : FindAttributes(AttributeType::FileName))
    names.push_back(each->ReadAll(largestFileName));
  return names;
}

void BaseFileRecord::AddFileName(ByteSpan value) {
  Change([&] { CreateAttribute(AttributeType::FileName)->Assign(value); });
}

std::vector<Bytes> BaseFileRecord::FindFileNamePair(ByteSpan key) {
  const auto wanted = load<FileName>(key);
  std::optional<Bytes> match, partner;
  for (Bytes& value : GetFileNames()) {
    const auto fields = load<FileName>(value);
    if (fields.parent.value() != wanted.parent.value()) continue;
    if (arePartners(fields.nameSpace, wanted.nameSpace)) {
      partner = std::move(value);
    } else if (fields.nameSpace == wanted.nameSpace &&
               compareNames(driver_.upcase(), nameBytesOf(value), nameBytesOf(key), match.has_value()) == 0) {
      match = std::move(value);  // of two that differ only in case, the exact one
    }
  }
  if (!match) throw FileCorrupt();
  std::vector<Bytes> pair{*match};
  if (partner) pair.push_back(*partner);
  return pair;
}

void BaseFileRecord::RemoveFileName(ByteSpan key) {
  const std::vector<Bytes> pair = FindFileNamePair(key);
  Change([&] {
    for (AttributeRef& each : FindAttributes(AttributeType::FileName)) {
      if (std::ranges::count(pair, each->ReadAll(largestFileName))) DeleteAttribute(std::move(each));
    }
  });
}

void BaseFileRecord::Delete() {
  driver_.PrepareBlockWrite();
  for (RecordImage& image : images_) driver_.mft().FreeRecord(image);
  for (const StoredPtr& each : attributes_) each->runs.FreeClusters(driver_);
}

// ---- Changes

void BaseFileRecord::Change(const std::function<void()>& work) {
  if (undo_) return work();
  driver_.PrepareBlockWrite();
  undo_ = Undo{attributes_, images_};
  try {
    work();
    WriteRecords();
  } catch (...) {
    rollBack();
    throw;
  }
  RunList freed = std::move(undo_->freed);
  undo_.reset();
  freed.FreeClusters(driver_);
  freeEmptyExtensions();
}

void BaseFileRecord::rollBack() {
  Undo undo = std::move(*undo_);
  undo_.reset();
  outdated_.clear();
  attributes_ = std::move(undo.attributes);
  images_ = std::move(undo.images);
  for (auto& [attribute, before] : undo.edited) *attribute = std::move(before);
  undo.allocated.FreeClusters(driver_);
  for (const std::uint64_t record : undo.newRecords) driver_.mft().ReleaseUnwritten(record);
}

StoredAttribute& BaseFileRecord::Edit(const StoredAttribute& attribute) {
  const StoredPtr& owner = ownerOf(attribute);
  auto& edited = undo_.value().edited;
  if (std::ranges::none_of(edited, [&](const auto& each) { return each.first == owner; })) {
    edited.emplace_back(owner, attribute);
  }
  if (!std::ranges::count(outdated_, &attribute)) outdated_.push_back(&attribute);
  return *owner;
}

void BaseFileRecord::GrowAllocation(StoredAttribute& attribute, std::uint64_t clusters) {
  RunList& runs = attribute.runs;
  if (clusters <= runs.EndVcn()) return;
  std::optional<std::uint64_t> near;
  if (!runs.empty() && !runs.back().isHole()) near = runs.back().cluster + runs.back().length;
  const RunList more = driver_.AllocateClusters(clusters - runs.EndVcn(), near);
  undo_.value().allocated.AppendRange(more);
  runs.AppendRange(more);
}

void BaseFileRecord::ShrinkAllocation(StoredAttribute& attribute, std::uint64_t clusters) {
  for (const Run& run : attribute.runs.SplitAt(clusters)) {
    if (!run.isHole()) undo_.value().freed.Append(run);
  }
}

void BaseFileRecord::MakeNonResident(const StoredAttribute& attribute) {
  if (!driver_.attributeDefinitions().MayBeNonResident(attribute.type)) throw FileDiskFull();
  StoredAttribute& edited = Edit(attribute);
  const Bytes value = std::exchange(edited.value, {});
  edited.isResident = false;
  edited.flags = 0;
  NonresAttribute(*this, ownerOf(attribute)).Assign(value);
}

}  // namespace ntfs
