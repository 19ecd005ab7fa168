/*
 * Joins the pieces of a file's attributes from its base record and extensions, and finds, adds and
 * removes attributes and names. The constructor takes what starts in the base record;
 * LoadAttributeList() must follow to bring in the rest and check the whole. Changes run inside
 * Change(), whose outermost call places and writes the records or rolls everything back, so nested
 * operations succeed or fail together. Delete() works outside it.
 */
#include "fsdrivers/ntfs/records/base_file_record.h"

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "resizer/ntfs/update_sequence.h"

namespace ntfs {

namespace {

constexpr std::uint64_t largestFileName = sizeof(FileName) + 2 * 255;

bool arePartners(std::uint8_t first, std::uint8_t second) {
  // Taking the smaller and the larger makes the order of the arguments irrelevant. It relies on
  // Win32 being the lower number. Two equal name spaces are no partners.
  return std::min(first, second) == FileName::Win32 && std::max(first, second) == FileName::Dos;
}

std::uint64_t residentLength(const StoredAttribute& attribute, std::uint64_t size) {
  return Piece::HeadSize(attribute) + roundUp(size, alignment);
}

}  // namespace

// ---- Loading

BaseFileRecord::BaseFileRecord(NTFSDriver& driver, const disk::FileRecord& record) : driver_(driver) {
  if (!record.IsBaseRecord()) throw FileCorrupt();
  images_.emplace_back(record);
  for (std::size_t i = 0; i < base().pieces.size(); ++i) {
    // A later piece may continue an attribute that starts in a record not yet read. It stays
    // without an attribute until loadListed() gets to it.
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
  // Sorted by type, the unnamed one first; upper_bound keeps named ones of a type in order of
  // arrival. If $DATA "a" is there, an unnamed $DATA goes before it and $DATA "b" behind it.
  attributes_.insert(std::ranges::upper_bound(attributes_, rank(attribute), {}, rank), attribute);
  return *attribute;
}

/// Makes the piece a new attribute, or the continuation of one.
void BaseFileRecord::adopt(Piece& piece, const disk::Attribute& source) {
  const bool isFirst = source.firstCluster == 0;
  StoredAttribute* attribute = isFirst ? &addStored(source.type, source.name) : find(source.type, source.name).get();
  // The runs must end exactly where this piece starts. If they end at VCN 100, a piece from 120
  // leaves a gap and one from 80 overlaps; both are FileCorrupt, and so is a continuation whose
  // attribute isn't known yet.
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
    // Capped, so that the initialised part is never longer than the data.
    attribute->initialisedSize = std::min(header.initialisedSize.value(), attribute->dataSize);
  }
  // Some systems let an empty value end at its cluster 0.
  const bool isEmpty = isFirst && source.lastCluster == 0 && header.allocatedSize.value() == 0;
  // lastCluster is inclusive and endVcn is not: a last cluster of 99 gives 100, and the -1 of an
  // ordinary empty value gives 0. A last cluster of 0 means one cluster if something is allocated,
  // else none.
  piece.endVcn = isEmpty ? 0 : source.lastCluster + 1;
  const disk::Geometry& geometry = driver_.geometry();
  // Dividing here keeps the product of clusters and cluster size within largestSize, so the
  // multiplication in LoadAttributeList() can't overflow.
  if (piece.endVcn > NonresAttribute::largestSize / geometry.clusterSize()) throw FileCorrupt();
  // Only a first piece may be empty, as OpenNextPiece() takes an empty one for the end.
  if (!isFirst && piece.endVcn == piece.firstVcn) throw FileCorrupt();
  attribute->runs.Decode(source.content, piece.endVcn, geometry.clusterCount);
}

void BaseFileRecord::loadListed(const AttributeListMap& list) {
  struct Loaded {
    disk::FileRecord record;
    RecordImage* image;
  };
  // Each record is read once, however many entries name it. The image pointers stay valid while
  // more are added, because images_ is a std::list.
  std::map<std::uint64_t, Loaded> loaded;
  for (const disk::ListedAttribute& entry : list) {
    const std::uint64_t holder = entry.record.record;
    if (!loaded.contains(holder)) {
      disk::FileRecord record = driver_.mft().GetRawRecord(holder);
      // A record that belongs to another file is refused before any of its attributes are taken.
      if (record.base() != GetFileReference()) throw FileCorrupt();
      // The base record is read again for its attributes, but its pieces are those already in
      // base(); a second image would hold them twice.
      RecordImage* image = holder == number() ? &base() : &images_.emplace_back(record);
      loaded.emplace(holder, Loaded{std::move(record), image});
    }
    const Loaded& found = loaded.at(holder);
    found.record.CheckReference(entry.record);
    const std::vector<disk::Attribute>& sources = found.record.attributes();
    const auto source = std::ranges::find_if(sources, [&](const disk::Attribute& each) { return entry.means(each); });
    // A piece is found by the position of its source, so both lists must have the same length.
    if (source == sources.end() || sources.size() != found.image->pieces.size()) throw FileCorrupt();
    Piece& piece = found.image->pieces[static_cast<std::size_t>(source - sources.begin())];
    // Pieces that the constructor has adopted are listed too. Adopting them again would append
    // their contents twice.
    if (!piece.attribute) adopt(piece, *source);
  }
}

void BaseFileRecord::LoadAttributeList() {
  // The list can be found already, since the constructor has adopted it from the base record.
  if (const AttributeRef list = FindAttribute(AttributeType::AttributeList)) {
    loadListed(AttributeListMap::Parse(list->ReadAll(disk::largestAttributeList)));
  }
  for (const RecordImage& image : images_) {
    // A piece still without an attribute was named by no entry, or continues something in a file
    // that has no list.
    if (std::ranges::count(image.pieces, nullptr, &Piece::attribute)) throw FileCorrupt();
  }
  for (const StoredPtr& each : attributes_) {
    // The clusters must cover the data: ten clusters of 4096 bytes hold at most 40960, so a size
    // of 40961 is FileCorrupt.
    if (each->dataSize > each->runs.EndVcn() * driver_.geometry().clusterSize()) throw FileCorrupt();
  }
  if (linkCount() == 0 || !find(AttributeType::FileName)) throw FileCorrupt();
}

// ---- Attributes

StoredPtr BaseFileRecord::find(AttributeType type, Common::WStringView name) const {
  const auto found = std::ranges::find_if(
      attributes_, [&](const StoredPtr& each) { return each->type == type && each->name == name; });
  return found == attributes_.end() ? nullptr : *found;
}

// Answers a reference to the element itself, not a copy, because behind() works out the index from
// its address. It holds until attributes_ changes.
const StoredPtr& BaseFileRecord::ownerOf(const StoredAttribute& attribute) const {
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

StoredPtr BaseFileRecord::behind(const StoredAttribute* previous) const {
  // The attribute at index 2 leads to 3, and null to 0. One that has been removed meanwhile makes
  // ownerOf() throw FileNotFound, so a walk can't go on from it.
  const std::size_t next = previous ? static_cast<std::size_t>(&ownerOf(*previous) - attributes_.data()) + 1 : 0;
  return next < attributes_.size() ? attributes_[next] : nullptr;
}

AttributeRef BaseFileRecord::NextDistinctAttribute(const Attribute* previous) {
  StoredPtr next = behind(previous ? &previous->GetHeader() : nullptr);
  return next ? Attribute::Create(*this, std::move(next)) : nullptr;
}

void BaseFileRecord::ReadAllAttributes() {
  constexpr std::size_t portion = 102400;
  Bytes buffer(portion);
  for (AttributeRef each; (each = NextDistinctAttribute(each.get()));) {
    if (each->GetHeader().type == AttributeType::Data && each->GetHeader().name.empty()) continue;
    for (const FileRange& range : each->GetAllocatedRanges(0, each->GetSize())) {
      // Each read asks for a full portion, also the last. A range of 250000 bytes is read at 0,
      // 102400 and 204800, the last time asking for more than is left of it.
      for (std::uint64_t done = 0; done < range.length; done += portion) each->Read(range.offset + done, buffer);
    }
  }
}

AttributeRef BaseFileRecord::AddAttribute(AttributeType type, Common::WStringView name, bool keepResident) {
  const std::uint64_t size = driver_.attributeDefinitions().Get(type).minimumSize.value();
  // The checks come before Change(), so a refused attribute leaves nothing to roll back.
  if (name.size() > std::numeric_limits<std::uint8_t>::max()) throw FileBadName();
  if (size > GetMaxAttributeSpace()) throw FileCorrupt();
  StoredPtr added;
  Change([&] {
    added = ownerOf(editor().InsertRecord(type, name));
    editor().ResizeRecord(*added, size);
    if (!keepResident && driver_.attributeDefinitions().MayBeNonResident(type)) editor().MakeNonResidentHeader(*added);
  });
  return Attribute::Create(*this, added);
}

AttributeRef BaseFileRecord::RemoveAttribute(AttributeRef attribute, bool onlyIfLast) {
  const StoredAttribute& stored = attribute->GetHeader();
  const auto holdsIt = [&](const Attribute* holder) { return &holder->GetHeader() == &stored; };
  // The caller's attribute is itself among the holders, so a count of 1 means that nobody else has
  // it. Holders are matched by the stored attribute they share.
  if (onlyIfLast && std::ranges::count_if(holders_, holdsIt) > 1) return attribute;
  Change([&] { editor().RemoveRecord(stored); });
  return nullptr;
}

AttributeRef BaseFileRecord::CreateAttribute(AttributeType type, Common::WStringView name, bool keepResident) {
  AttributeRef created;
  Change([&] {
    // The inner Change() joins this one, so the new attribute and the link count reach the disk
    // together.
    created = AddAttribute(type, name, keepResident);
    if (type == AttributeType::FileName) created->SetIndexed();
    countLinks();
  });
  return created;
}

AttributeRef BaseFileRecord::DeleteAttribute(AttributeRef attribute, bool onlyIfLast) {
  Change([&] {
    attribute = RemoveAttribute(std::move(attribute), onlyIfLast);
    countLinks();
  });
  return attribute;
}

void BaseFileRecord::countLinks() {
  const auto names = std::ranges::count(attributes_, AttributeType::FileName, &StoredAttribute::type);
  // Compared before the new count is set; |= keeps a mark made by an earlier step.
  base().isChanged |= linkCount() != names;
  base().header.linkCount = static_cast<std::uint16_t>(names);
}

void BaseFileRecord::MarkIndex(Common::WStringView name, AttributeType indexedType) {
  using Header = disk::RecordHeader;
  const auto root = GetAttribute(AttributeType::IndexRoot, name)->ReadFirst<disk::IndexRoot>();
  if (!root || AttributeType{root->attributeType.value()} != indexedType) throw FileCorrupt();
  Change([&] {
    const std::uint16_t flag = indexedType == AttributeType::FileName ? Header::Directory : Header::ViewIndex;
    base().header.flags = base().header.flags.value() | flag;
    base().isChanged = true;
  });
}

// ---- Pieces

const Piece* BaseFileRecord::FindPiece(const StoredAttribute& attribute, std::uint64_t firstVcn) const {
  for (const RecordImage& image : images_) {
    for (const Piece& piece : image.pieces) {
      if (piece.attribute == &attribute && piece.firstVcn == firstVcn) return &piece;
    }
  }
  return nullptr;
}

const Piece* BaseFileRecord::OpenNextPiece(const Piece& piece) const {
  // An empty piece has to stop here: with firstVcn and endVcn both 0 the search would find the
  // same piece again, and NextAttribute() would never get on.
  return piece.endVcn > piece.firstVcn ? FindPiece(*piece.attribute, piece.endVcn) : nullptr;
}

const Piece* BaseFileRecord::NextAttribute(const Piece* previous) const {
  // The continuations of an attribute come before the next attribute, wherever their records are.
  if (const Piece* next = previous ? OpenNextPiece(*previous) : nullptr) return next;
  const StoredPtr attribute = behind(previous ? previous->attribute : nullptr);
  return attribute ? FindPiece(*attribute, 0) : nullptr;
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
      if (!std::ranges::count(pair, each->ReadAll(largestFileName))) continue;
      // A returned attribute is still held by somebody. Throwing inside Change() also brings back
      // a partner that was removed just before.
      if (DeleteAttribute(std::move(each), true)) throw FileNameHeld();
    }
  });
}

void BaseFileRecord::Delete() {
  // Nothing is placed or written here, so of Change() only this preparation is needed.
  driver_.PrepareBlockWrite();
  driver_.unwrittenBlocks().Forget(number());
  for (RecordImage& image : images_) driver_.mft().FreeRecord(image);
  for (const StoredPtr& each : attributes_) each->runs.FreeClusters(driver_);
}

// ---- Changes

void BaseFileRecord::Change(const std::function<void()>& work) {
  // An exception from nested work must reach the outermost call, which alone rolls back. If it
  // were caught on the way, half of the work would be committed.
  if (editor_) return work();
  // Done before editor_ is set, so a failure here leaves no change open.
  driver_.PrepareBlockWrite();
  RecordEditor change(*this);
  editor_ = &change;
  try {
    work();
    placeAttributes();
    WriteRecords();
  } catch (...) {
    editor_ = nullptr;
    change.rollBack();
    throw;
  }
  editor_ = nullptr;
  change.commit();
  // Comes after the records are written, since until then the list on the disk may still name the
  // emptied extensions.
  freeEmptyExtensions();
}

/// An extension that has been emptied stays as it is on the disk, where the old list may still name it.
void BaseFileRecord::WriteRecords() {
  for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
    if (!image->pieces.empty()) driver_.mft().WriteRecord(*image);
  }
  // The base record goes last, so that it doesn't lead to extensions whose new contents aren't on
  // the disk yet.
  driver_.mft().WriteRecord(base());
}

// ---- Room

std::size_t BaseFileRecord::GetMaxAttributeSpace() const {
  constexpr std::size_t headerAndEndMark = 56;
  const std::size_t size = GetRecordImage().size();
  // With an alignment of 8, the fixups of a 1024-byte record take 8 bytes after rounding, which
  // leaves 1024 - 8 - 56 = 960.
  return size - roundUp(2 * (disk::FixupCount(size) - 1), alignment) - headerAndEndMark;
}

bool BaseFileRecord::CanBeResident(const StoredAttribute& attribute, std::uint64_t size) const {
  // A value that doesn't grow is accepted without measuring. For others the plain size is compared
  // first, so that a huge one can't overflow in residentLength().
  return size <= attribute.value.size() ||
         (size < GetRecordImage().size() && residentLength(attribute, size) <= GetMaxAttributeSpace());
}

bool BaseFileRecord::CanGrowInPlace(const StoredAttribute& attribute, std::uint64_t size) const {
  for (const RecordImage& image : images_) {
    const auto piece = std::ranges::find(image.pieces, &attribute, &Piece::attribute);
    if (piece == image.pieces.end()) continue;
    return CanBeResident(attribute, size) &&
           image.usedSize() - piece->bytes.size() + residentLength(attribute, size) <= image.size();
  }
  // An attribute that has no piece in a record yet can't grow in place.
  return false;
}

/// Moving out anything shorter than 5/16 of a record gains too little.
bool BaseFileRecord::isWorthMoving(std::uint64_t length) const { return length >= GetRecordImage().size() * 5 / 16; }

bool BaseFileRecord::CanMoveHeader(const StoredAttribute& attribute, std::uint64_t size) const {
  // Head and padding count too: in a 1024-byte record the limit is 320 bytes, which a 24-byte head
  // reaches with a value of 289 to 296 bytes.
  return isWorthMoving(residentLength(attribute, size));
}

}  // namespace ntfs
