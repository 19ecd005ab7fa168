// The end of every change of a file: its attributes find their places in its records, and these are written.

#include <numeric>

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/records/attribute_list_map.h"

namespace ntfs {

namespace {

std::uint64_t residentLength(const StoredAttribute& attribute, std::uint64_t size) {
  return Piece::HeadSize(attribute) + roundUp(size, alignment);
}

/// Moving out anything shorter than 5/16 of a record gains too little.
bool isWorthMoving(std::uint64_t length, std::size_t recordSize) { return length >= recordSize * 5 / 16; }

bool isOverfull(const RecordImage& image) { return image.usedSize() > image.size(); }

AttributeListMap listOf(const std::list<RecordImage>& images) {
  AttributeListMap list;
  for (const RecordImage& image : images) list.Add(image);
  return list;
}

}  // namespace

bool BaseFileRecord::CanBeResident(const StoredAttribute& attribute, std::uint64_t size) const {
  return size <= attribute.value.size() ||
         (size < base().size() && residentLength(attribute, size) <= GetMaxAttributeSpace());
}

bool BaseFileRecord::CanGrowInPlace(const StoredAttribute& attribute, std::uint64_t size) const {
  for (const RecordImage& image : images_) {
    const auto piece = std::ranges::find(image.pieces, &attribute, &Piece::attribute);
    if (piece == image.pieces.end()) continue;
    return CanBeResident(attribute, size) &&
           image.usedSize() - piece->bytes.size() + residentLength(attribute, size) <= image.size();
  }
  return false;
}

bool BaseFileRecord::CanMoveHeader(const StoredAttribute& attribute, std::uint64_t size) const {
  return isWorthMoving(residentLength(attribute, size), base().size());
}

void BaseFileRecord::WriteRecords() {
  const auto updateOutdated = [&] {
    for (const StoredAttribute* attribute : std::exchange(outdated_, {})) updatePieces(*attribute);
  };
  const auto placePieces = [&] {
    for (;;) {
      updateOutdated();
      if (resizeAttributeList()) continue;
      const auto full = std::ranges::find_if(images_, isOverfull);
      if (full == images_.end()) break;
      MakeRoom(*full);
    }
  };
  placePieces();
  if (replacesAttributeList()) {
    // What the old list names stays as it is, so that one write of the base record leads from the old file to the new.
    moveChangedExtensions();
    moveAttributeList();
    placePieces();
  }
  writeExtensionsAhead();
  WriteAttributeList();
  updateOutdated();

  const auto names = std::ranges::count(attributes_, AttributeType::FileName, &StoredAttribute::type);
  base().isChanged |= base().header.linkCount.value() != names;
  base().header.linkCount = static_cast<std::uint16_t>(names);
  for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
    if (!image->pieces.empty()) driver_.mft().WriteRecord(*image);
  }
  driver_.mft().WriteRecord(base());
}

bool BaseFileRecord::replacesAttributeList() const {
  const std::list<RecordImage>& before = undo_.value().images;
  return before.size() > 1 && listOf(before).Serialize(driver_.upcase()) != listOf(images_).Serialize(driver_.upcase());
}

bool BaseFileRecord::isNew(const RecordImage& image) const {
  return std::ranges::count(undo_.value().newRecords, image.reference().record) > 0;
}

/// On a full volume they are changed where they are. So are the MFT's, which only ever gain runs.
void BaseFileRecord::moveChangedExtensions() {
  if (number() == disk::MftFile) return;
  for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
    if (!image->isChanged || image->pieces.empty() || isNew(*image)) continue;
    RecordImage* replacement = nullptr;
    try {
      replacement = &AllocateExtensionRecord();
    } catch (const Common::Error& error) {
      if (error.code() != Common::ErrorCode::fileNoSpace) throw;
      return;  // only the MFT's own change has failed, and that is undone
    }
    while (!image->pieces.empty()) InsertAttribute(*replacement, image->Take(0));
  }
}

/// Into other clusters, if the volume has them in no more runs: the base record must still hold these.
void BaseFileRecord::moveAttributeList() {
  const StoredPtr list = find(AttributeType::AttributeList);
  if (!list || list->isResident) return;
  RunList fresh = driver_.AllocateClusters(list->runs.EndVcn(), std::nullopt);
  const auto runCount = [](const RunList& runs) { return std::distance(runs.begin(), runs.end()); };
  if (fresh.EndVcn() < list->runs.EndVcn() || runCount(fresh) > runCount(list->runs)) {
    return fresh.FreeClusters(driver_);
  }
  undo_.value().allocated.AppendRange(fresh);
  ShrinkAllocation(Edit(*list), 0);
  list->runs.AppendRange(fresh);
  list->initialisedSize = 0;
}

/// Only once no list on the disk names them.
void BaseFileRecord::freeEmptyExtensions() {
  const auto isEmpty = [](const RecordImage& image) { return image.pieces.empty(); };
  if (std::none_of(std::next(images_.begin()), images_.end(), isEmpty)) return;
  driver_.WriteBackDirtyBlocks();
  for (auto image = std::next(images_.begin()); image != images_.end();) {
    if (isEmpty(*image)) {
      driver_.mft().FreeRecord(*image);
      image = images_.erase(image);
    } else {
      ++image;
    }
  }
}

/// A new record must be on the disk before the list that names it, and the MFT's runs before the size that counts them:
/// a power cut in between would cost the whole file, which for the MFT is all files.
void BaseFileRecord::writeExtensionsAhead() {
  bool hasWritten = false;
  for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
    if (!image->isChanged || !(isNew(*image) || number() == disk::MftFile)) continue;
    driver_.mft().WriteRecord(*image);
    hasWritten = true;
  }
  if (hasWritten) driver_.WriteBackDirtyBlocks();
}

/// Pieces behind the value's end go, and the last one takes the runs that were added.
void BaseFileRecord::updatePieces(const StoredAttribute& attribute) {
  const std::uint64_t end = attribute.runs.EndVcn();
  const std::uint32_t clusterSize = driver_.geometry().clusterSize();
  const auto isBehind = [&](const Piece& each) {
    return each.attribute == &attribute && each.firstVcn != 0 && each.firstVcn >= end;
  };
  Piece* last = nullptr;
  for (RecordImage& image : images_) {
    image.isChanged |= std::erase_if(image.pieces, isBehind) > 0;
    for (Piece& piece : image.pieces) {
      if (piece.attribute == &attribute && (!last || piece.firstVcn > last->firstVcn)) last = &piece;
    }
  }
  if (!last) return InsertAttribute(base(), {&attribute, 0, end});
  last->endVcn = end;
  for (RecordImage& image : images_) {
    for (Piece& piece : image.pieces) {
      if (piece.attribute == &attribute) image.isChanged |= piece.Encode(clusterSize);
    }
  }
}

void BaseFileRecord::InsertAttribute(RecordImage& image, Piece piece) {
  if (piece.bytes.empty()) piece.Encode(driver_.geometry().clusterSize());
  const auto next =
      std::ranges::find_if(image.pieces, [&](const Piece& each) { return comesBefore(driver_.upcase(), piece, each); });
  image.Insert(static_cast<std::size_t>(next - image.pieces.begin()), std::move(piece));
}

/// Answers whether that changed anything. The list is there exactly while an extension record is.
bool BaseFileRecord::resizeAttributeList() {
  const bool isNeeded =
      std::any_of(std::next(images_.begin()), images_.end(), [](const auto& each) { return !each.pieces.empty(); });
  AttributeRef list = FindAttribute(AttributeType::AttributeList);
  if (!isNeeded) {
    if (list) remove(list->GetHeader());
    return false;
  }
  const std::size_t size = listOf(images_).GetSerializedSize();
  if (list && list->GetSize() == size) return false;
  if (size > disk::largestAttributeList) throw FileDiskFull();
  if (!list) list = CreateAttribute(AttributeType::AttributeList);
  list->SetSizeExactly(size);
  return true;
}

/// Last of all, since what is written to a list's clusters can't be taken back.
void BaseFileRecord::WriteAttributeList() {
  const AttributeRef list = FindAttribute(AttributeType::AttributeList);
  if (!list) return;
  const Bytes bytes = listOf(images_).Serialize(driver_.upcase());
  if (bytes == list->ReadAll(disk::largestAttributeList)) return;
  list->WriteExactly(0, bytes);
  if (!list->GetHeader().isResident) driver_.WriteBackDirtyBlocks();  // ahead of the record that leads to it
}

bool BaseFileRecord::isMftData(const Piece& piece) const {
  return number() == disk::MftFile && piece.attribute->type == AttributeType::Data;
}

bool BaseFileRecord::CanMoveAttribute(const Piece& piece) const {
  const StoredAttribute& attribute = *piece.attribute;
  if (attribute.isResident && !driver_.attributeDefinitions().MayBeNonResident(attribute.type)) return false;
  if (attribute.type != AttributeType::AttributeList) return isWorthMoving(piece.bytes.size(), base().size());
  // The list stays in the base record. Its value goes as soon as one run takes less room.
  return attribute.isResident && attribute.value.size() > sizeof(disk::NonResidentHeader) + alignment;
}

/// Takes one step towards a record that can hold its pieces.
void BaseFileRecord::MakeRoom(RecordImage& image) {
  std::vector<Piece>& pieces = image.pieces;
  if (&image != &base()) {
    const auto mftData = std::ranges::find_if(pieces, [&](const Piece& each) { return isMftData(each); });
    if (mftData != pieces.end()) return splitLongRuns(image, *mftData);
    if (pieces.size() == 1 && !pieces[0].attribute->isResident) return splitLongRuns(image, pieces[0]);
  }

  constexpr std::size_t candidates = 3;
  std::vector<std::size_t> longest(pieces.size());
  std::iota(longest.begin(), longest.end(), 0);
  std::ranges::stable_sort(longest, std::greater(), [&](std::size_t place) { return pieces[place].bytes.size(); });
  longest.resize(std::min(longest.size(), candidates));
  for (const std::size_t place : longest) {
    if (!CanMoveAttribute(pieces[place])) continue;
    const StoredAttribute& attribute = *pieces[place].attribute;
    return attribute.isResident ? MakeNonResident(attribute) : MoveAttributeOut(image, place);
  }
  SplitRecord(image);
}

void BaseFileRecord::MoveAttributeOut(RecordImage& image, std::size_t place) {
  RecordImage& extension = AllocateExtensionRecord();
  if (!isMftData(image.pieces[place])) return InsertAttribute(extension, image.Take(place));

  // The base record must lead to the system's files, and to the record that tells of the rest.
  const std::uint64_t records = std::max<std::uint64_t>(disk::firstUserFile, extension.reference().record + 1);
  const std::uint64_t vcn = divideUp(records * image.size(), driver_.geometry().clusterSize());
  splitRuns(image, image.pieces[place], vcn, extension);
}

/// The upper half of the pieces goes into a new record.
void BaseFileRecord::SplitRecord(RecordImage& image) {
  if (number() == disk::MftFile) throw FileCorrupt();
  const auto mustStay = [&](std::size_t place) {
    return place == 0 || image.pieces[place].attribute->type <= AttributeType::AttributeList;
  };
  std::size_t first = image.pieces.size(), moved = 0;
  while (first > 0 && !mustStay(first - 1) &&
         (moved == 0 || moved + image.pieces[first - 1].bytes.size() <= image.usedSize() / 2)) {
    moved += image.pieces[--first].bytes.size();
  }
  if (moved == 0) throw FileDiskFull();
  RecordImage& extension = AllocateExtensionRecord();
  while (image.pieces.size() > first) InsertAttribute(extension, image.Take(first));
}

/// The record keeps as many of the piece's runs as it can hold.
void BaseFileRecord::splitLongRuns(RecordImage& image, Piece& piece) {
  const std::size_t others = image.usedSize() - piece.bytes.size() + Piece::HeadSize(*piece.attribute, piece.firstVcn);
  const std::size_t room = (image.size() - std::min(others, image.size())) / alignment * alignment;
  splitRuns(image, piece, piece.attribute->runs.EndOfFitting(piece.firstVcn, room), AllocateExtensionRecord());
}

void BaseFileRecord::splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension) {
  const std::uint32_t clusterSize = driver_.geometry().clusterSize();
  const bool hidesItself = isMftData(piece) && (extension.reference().record + 1) * image.size() > vcn * clusterSize;
  if (vcn <= piece.firstVcn || vcn >= piece.endVcn || hidesItself) throw FileDiskFull();
  InsertAttribute(extension, {piece.attribute, vcn, piece.endVcn});
  piece.endVcn = vcn;
  image.isChanged |= piece.Encode(clusterSize);
}

RecordImage& BaseFileRecord::AllocateExtensionRecord() {
  Mft& mft = driver_.mft();
  RecordImage image = number() == disk::MftFile ? mft.AllocateOwnExtension(images_.size() == 1) : mft.AllocateRecord();
  undo_.value().newRecords.push_back(image.reference().record);
  image.header.baseRecord = GetFileReference().value();
  return images_.emplace_back(std::move(image));
}

}  // namespace ntfs
