#include "fsdrivers/ntfs/records/base_file_record_impl.h"

#include <numeric>

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

bool isOverfull(const RecordImage& image) { return image.usedSize() > image.size(); }
bool isEmpty(const RecordImage& image) { return image.pieces.empty(); }

AttributeListMap BuildAttributeList(const std::list<RecordImage>& images) {
  AttributeListMap list;
  for (const RecordImage& image : images) {
    for (const Piece& piece : image.pieces) {
      if (piece.attribute->type == AttributeType::AttributeList) continue;
      list.Add(AttributeListMap::MakeEntry(image.reference(), piece));
    }
  }
  return list;
}

}  // namespace

void BaseFileRecordImpl::placeAttributes() {
  makeAllFit();
  if (mustSwitchOver()) {
    // What the old list names stays as it is, so that one write of the base record leads from the old file to the new.
    if (canMoveExtensions()) moveChangedExtensions();
    moveAttributeList();
    makeAllFit();
  }
  writeExtensionsAhead();
  WriteAttributeList();
  followEditor();
}

// ---- Pieces

void BaseFileRecordImpl::followEditor() {
  for (const StoredAttribute* attribute : editor().takeDirty()) {
    FindPiece(*attribute, 0) ? ResizeAttributeRecord(*attribute) : InsertAttributeRecord(*attribute);
  }
}

void BaseFileRecordImpl::InsertAttributeRecord(const StoredAttribute& attribute) {
  InsertAttribute(base(), {&attribute, 0, attribute.runs.EndVcn()});
}

/// Pieces behind the value's end go, and the last one takes the runs that were added.
void BaseFileRecordImpl::ResizeAttributeRecord(const StoredAttribute& attribute) {
  const std::uint64_t end = attribute.runs.EndVcn();
  const auto isBehind = [&](const Piece& each) {
    return each.attribute == &attribute && each.firstVcn != 0 && each.firstVcn >= end;
  };
  std::uint64_t lastStart = 0;
  for (RecordImage& image : images_) {
    image.isChanged |= std::erase_if(image.pieces, isBehind) > 0;
    for (const Piece& piece : image.pieces) {
      if (piece.attribute == &attribute) lastStart = std::max(lastStart, piece.firstVcn);
    }
  }
  for (RecordImage& image : images_) {
    for (Piece& piece : image.pieces) {
      if (piece.attribute != &attribute) continue;
      if (piece.firstVcn == lastStart) piece.endVcn = end;
      image.isChanged |= piece.Encode(driver_.geometry().clusterSize());
    }
  }
}

void BaseFileRecordImpl::RemoveAttributeRecord(const StoredAttribute& attribute) {
  for (RecordImage& image : images_) {
    image.isChanged |= std::erase_if(image.pieces, [&](const Piece& each) { return each.attribute == &attribute; }) > 0;
  }
}

std::size_t BaseFileRecordImpl::FindInsertPosition(const RecordImage& image, const Piece& piece) const {
  const auto entryOf = [&](const Piece& each) { return AttributeListMap::MakeEntry(image.reference(), each); };
  const AttributeListMap::Entry entry = entryOf(piece);
  const auto next = std::ranges::find_if(
      image.pieces, [&](const Piece& each) { return comesBefore(driver_.upcase(), entry, entryOf(each)); });
  return static_cast<std::size_t>(next - image.pieces.begin());
}

void BaseFileRecordImpl::InsertAttribute(RecordImage& image, Piece piece) {
  if (piece.bytes.empty()) piece.Encode(driver_.geometry().clusterSize());
  const std::size_t place = FindInsertPosition(image, piece);
  image.Insert(place, std::move(piece));
}

// ---- Room

void BaseFileRecordImpl::makeAllFit() {
  for (;;) {
    followEditor();
    if (resizeAttributeList()) continue;
    const auto full = std::ranges::find_if(images_, isOverfull);
    if (full == images_.end()) return;
    if (!editor().allowMove) throw FileDiskFull();
    MakeRoom(*full);
  }
}

bool BaseFileRecordImpl::CanMoveAttribute(const Piece& piece) const {
  const StoredAttribute& attribute = *piece.attribute;
  if (attribute.isResident && !driver_.attributeDefinitions().MayBeNonResident(attribute.type)) return false;
  if (attribute.type != AttributeType::AttributeList) return isWorthMoving(piece.bytes.size());
  // The list stays in the base record. Its value goes as soon as one run takes less room.
  return attribute.isResident && attribute.value.size() > sizeof(disk::NonResidentHeader) + alignment;
}

void BaseFileRecordImpl::MakeRoom(RecordImage& image) {
  std::vector<Piece>& pieces = image.pieces;
  if (&image != &base() && pieces.size() == 1 && !pieces[0].attribute->isResident) {
    return splitLongRuns(image, pieces[0]);
  }
  constexpr std::size_t candidates = 3;
  std::vector<std::size_t> longest(pieces.size());
  std::iota(longest.begin(), longest.end(), 0);
  std::ranges::stable_sort(longest, std::greater(), [&](std::size_t place) { return pieces[place].bytes.size(); });
  longest.resize(std::min(longest.size(), candidates));
  for (const std::size_t place : longest) {
    if (!CanMoveAttribute(pieces[place])) continue;
    const StoredAttribute& attribute = *pieces[place].attribute;
    return attribute.isResident ? editor().MakeNonResidentHeader(attribute) : MoveAttributeOut(image, place);
  }
  SplitRecord(image);
}

void BaseFileRecordImpl::MoveAttributeOut(RecordImage& image, std::size_t place) {
  AddAttributesInNewRecord(image, place, 1);
}

void BaseFileRecordImpl::SplitRecord(RecordImage& image) {
  const auto mustStay = [&](std::size_t place) {
    return place == 0 || image.pieces[place].attribute->type <= AttributeType::AttributeList;
  };
  std::size_t first = image.pieces.size(), moved = 0;
  while (first > 0 && !mustStay(first - 1) &&
         (moved == 0 || moved + image.pieces[first - 1].bytes.size() <= image.usedSize() / 2)) {
    moved += image.pieces[--first].bytes.size();
  }
  if (moved == 0) throw FileDiskFull();
  AddAttributesInNewRecord(image, first, image.pieces.size() - first);
}

/// So many of the record's pieces. Nothing has changed when there is no new record to be had.
void BaseFileRecordImpl::AddAttributesInNewRecord(RecordImage& image, std::size_t first, std::size_t count) {
  for (RecordImage& extension = CreateExtensionRecord(); count > 0; --count) {
    InsertAttribute(extension, image.Take(first));
  }
}

void BaseFileRecordImpl::splitLongRuns(RecordImage& image, Piece& piece) {
  const std::size_t others = image.usedSize() - piece.bytes.size() + Piece::HeadSize(*piece.attribute, piece.firstVcn);
  const std::size_t room = (image.size() - std::min(others, image.size())) / alignment * alignment;
  splitRuns(image, piece, piece.attribute->runs.EndOfFitting(piece.firstVcn, room), CreateExtensionRecord());
}

void BaseFileRecordImpl::splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension) {
  if (vcn <= piece.firstVcn || vcn >= piece.endVcn) throw FileDiskFull();
  InsertAttribute(extension, {piece.attribute, vcn, piece.endVcn});
  piece.endVcn = vcn;
  image.isChanged |= piece.Encode(driver_.geometry().clusterSize());
}

RecordImage BaseFileRecordImpl::AllocateExtensionRecord() { return driver_.mft().AllocateRecord(); }

RecordImage& BaseFileRecordImpl::CreateExtensionRecord() {
  RecordImage image = AllocateExtensionRecord();
  editor().noteNew(image);
  image.header.baseRecord = GetFileReference().value();
  return images_.emplace_back(std::move(image));
}

// ---- The list, and the order of writes

/// Answers whether that changed anything. The list is there exactly while an extension record is.
bool BaseFileRecordImpl::resizeAttributeList() {
  AttributeRef list = FindAttribute(AttributeType::AttributeList);
  if (std::all_of(std::next(images_.begin()), images_.end(), isEmpty)) {
    if (list) RemoveAttribute(std::move(list));
    return false;
  }
  const std::size_t size = BuildAttributeList(images_).GetSerializedSize();
  if (list && list->GetSize() == size) return false;
  if (size > disk::largestAttributeList) throw FileDiskFull();
  if (!list) list = AddAttribute(AttributeType::AttributeList);
  list->SetSizeExactly(size);
  return true;
}

/// Last of all, since what is written to a list's clusters can't be taken back.
void BaseFileRecordImpl::WriteAttributeList() {
  const AttributeRef list = FindAttribute(AttributeType::AttributeList);
  if (!list) return;
  const Bytes bytes = BuildAttributeList(images_).Serialize(driver_.upcase());
  if (bytes == list->ReadAll(disk::largestAttributeList)) return;
  list->WriteExactly(0, bytes);
  if (!list->GetHeader().isResident) driver_.WriteBackDirtyBlocks();  // ahead of the record that leads to it
}

/// Whether a power cut between the writes of its records would leave them at odds: the list and what it names, a size
/// and its runs, the root of an index and its blocks. Times and attribute bits may well differ.
bool BaseFileRecordImpl::mustSwitchOver() {
  const std::list<RecordImage>& before = editor().imagesBefore();
  if (before.size() == 1) return false;
  if (canMoveExtensions() && editor().hasEditedNonResident() &&
      std::ranges::count(images_, true, &RecordImage::isChanged) > 1) {
    return true;
  }
  const UpcaseTable& upcase = driver_.upcase();
  return BuildAttributeList(before).Serialize(upcase) != BuildAttributeList(images_).Serialize(upcase);
}

/// On a full volume they are changed where they are.
void BaseFileRecordImpl::moveChangedExtensions() {
  try {
    for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
      if (!image->isChanged || isEmpty(*image) || editor().isNew(*image)) continue;
      AddAttributesInNewRecord(*image, 0, image->pieces.size());
    }
  } catch (const Common::Error& error) {
    // Only the MFT's own change has failed, and that is undone.
    if (error.code() != Common::ErrorCode::fileNoSpace || editor().inOneStep) throw;
  }
}

/// Into other clusters, if the volume has them in no more runs: the base record must still hold these.
void BaseFileRecordImpl::moveAttributeList() {
  const AttributeRef list = FindAttribute(AttributeType::AttributeList);
  if (!list || list->GetHeader().isResident) return;
  const RunList& old = list->GetHeader().runs;
  RunList fresh = driver_.AllocateClusters(old.EndVcn(), std::nullopt);
  const auto runCount = [](const RunList& runs) { return std::distance(runs.begin(), runs.end()); };
  if (fresh.EndVcn() < old.EndVcn() || runCount(fresh) > runCount(old)) {
    fresh.FreeClusters(driver_);
    if (editor().inOneStep) throw FileDiskFull();
    return;
  }
  editor().ReplaceAllocation(list->GetHeader(), fresh);
}

/// A new record must be on the disk before the list that names it, and the MFT's runs before the size that counts them:
/// a power cut in between would cost the whole file, which for the MFT is all files.
void BaseFileRecordImpl::writeExtensionsAhead() {
  bool hasWritten = false;
  for (auto image = std::next(images_.begin()); image != images_.end(); ++image) {
    if (!image->isChanged || (canMoveExtensions() && !editor().isNew(*image))) continue;
    driver_.mft().WriteRecord(*image);
    hasWritten = true;
  }
  if (hasWritten) driver_.WriteBackDirtyBlocks();
}

/// Only once no list on the disk names them.
void BaseFileRecordImpl::freeEmptyExtensions() {
  if (std::none_of(std::next(images_.begin()), images_.end(), isEmpty)) return;
  driver_.WriteBackDirtyBlocks();
  for (auto next = std::next(images_.begin()); next != images_.end();) {
    if (const auto image = next++; isEmpty(*image)) FreeExtensionRecord(image);
  }
}

void BaseFileRecordImpl::FreeExtensionRecord(std::list<RecordImage>::iterator image) {
  driver_.mft().FreeRecord(*image);
  images_.erase(image);
}

}  // namespace ntfs
