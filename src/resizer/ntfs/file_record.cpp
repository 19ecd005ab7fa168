/*
 * Turns the bytes of a file record into a list of attributes and back, and changes records in
 * memory. The constructor checks the header, undoes the fixups and parses the attributes, which
 * remain views into the record's bytes. Edits go through replace, which moves the bytes behind the
 * change and parses everything again. The header is kept apart from the bytes and takes up changes
 * such as those of release; Save puts it back before the fixups are applied.
 */
#include "resizer/ntfs/file_record.h"

#include "resizer/errors.h"
#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

namespace {

// The size in bytes of one entry in the list of fixups.
constexpr std::size_t markSize = 2;

Attribute readAttribute(const AttributeHeader& header, Common::ByteView bytes) {
  Attribute attribute;
  attribute.bytes = bytes;
  attribute.type = static_cast<AttributeType>(header.type.value());
  attribute.id = header.id.value();
  attribute.flags = header.flags.value();
  attribute.isResident = !header.isNonResident;
  attribute.name = bytes.wideText(header.namePlace.value(), header.nameLength);
  // A view that would pass the attribute's end comes out shorter, so comparing lengths finds a
  // name out of bounds.
  if (attribute.name.size() != header.nameLength) throw CorruptFileRecord();
  if (attribute.isResident) {
    const auto resident = bytes.at<ResidentHeader>(sizeof header);
    if (!resident) throw CorruptFileRecord();
    attribute.valueSize = resident->valueSize.value();
    attribute.content = bytes.part(resident->valuePlace.value(), attribute.valueSize);
    if (attribute.content.size() != attribute.valueSize) throw CorruptFileRecord();
    return attribute;
  }
  const auto nonResident = bytes.at<NonResidentHeader>(sizeof header);
  if (!nonResident) throw CorruptFileRecord();
  attribute.firstCluster = nonResident->firstCluster.value();
  attribute.lastCluster = nonResident->lastCluster.value();
  // The runs have no stated length, so the view extends to the end of the attribute.
  attribute.content = bytes.part(nonResident->runsPlace.value());
  // When an attribute is split over several records, the sizes are taken from its first piece
  // alone.
  if (attribute.firstCluster == 0) {
    attribute.valueSize = nonResident->valueSize.value();
    if (nonResident->initialisedSize.value() > nonResident->allocatedSize.value()) throw CorruptFileRecord();
  }
  // An empty value ends before its first cluster.
  if (attribute.lastCluster + 1 < attribute.firstCluster) throw CorruptFileRecord();
  return attribute;
}

}  // namespace

// Ignores case for the letters a to z. Other characters must be equal.
bool AttrNameEquals(std::u16string_view one, std::u16string_view other) {
  const auto upper = [](char16_t unit) { return unit >= u'a' && unit <= u'z' ? unit - u'a' + u'A' : unit; };
  return std::ranges::equal(one, other, {}, upper, upper);
}

// Looks at the header alone and leaves the fixups as they are, so true doesn't mean that the
// record is whole.
bool isRecordInUse(Common::ByteView bytes) {
  const auto header = bytes.at<RecordHeader>(0);
  return header && std::string_view(header->magic.data(), 4) == "FILE" && header->flags.value() & RecordHeader::InUse;
}

// The size is compared before the fixups are undone, and the attributes are read after that. Until
// then the ends of the sectors hold marks in place of data.
FileRecord::FileRecord(std::uint64_t number, std::vector<std::byte> bytes) : number_(number), bytes_(std::move(bytes)) {
  const auto header = Common::ByteView(bytes_).at<RecordHeader>(0);
  if (!header || std::string_view(header->magic.data(), 4) != "FILE" ||
      header->allocatedSize.value() != bytes_.size() || !UnpatchRecord(bytes_, sizeof *header)) {
    throw CorruptFileRecord();
  }
  header_ = *header;
  // Reported as a conflict with the bitmap and not as a damaged record, since the record itself is
  // well formed.
  if (!(header_.flags.value() & RecordHeader::InUse)) throw CorruptMFTBitmap();
  readAttributes();
}

void FileRecord::readAttributes() {
  const std::size_t used = header_.usedSize.value();
  const Common::ByteView record = Common::ByteView(bytes_).part(0, used);
  std::size_t place = header_.firstAttribute.value();
  // The attributes must start behind the list of fixups. With that list at 48 and three entries of
  // two bytes, 54 is the lowest place.
  if (used > bytes_.size() || place < header_.fixupPlace.value() + markSize * header_.fixupCount.value()) {
    throw CorruptFileRecord();
  }
  for (std::uint32_t previous = 0;;) {
    const auto type = record.at<u32>(place);
    // Attributes are in ascending order of type, and equal types may follow each other. A missing
    // end mark shows when no type can be read within the used size.
    if (!type || type->value() < previous) throw CorruptFileRecord();
    if (static_cast<AttributeType>(type->value()) == AttributeType::End) return;
    previous = type->value();
    const auto header = record.at<AttributeHeader>(place);
    // The minimum size also makes sure that the loop moves on; a size of 0 would keep it at the
    // same place.
    if (!header || header->size.value() < sizeof *header) throw CorruptFileRecord();
    const Common::ByteView attribute = record.part(place, header->size.value());
    if (attribute.size() != header->size.value()) throw CorruptFileRecord();
    attributes_.push_back(readAttribute(*header, attribute));
    place += attribute.size();
  }
}

FileReference FileRecord::base() const {
  return IsBaseRecord() ? reference() : FileReference(header_.baseRecord.value());
}

// The sequence number tells a reference to this file from one to an earlier file in the same
// record.
void FileRecord::CheckReference(const FileReference& reference) const {
  if (reference.record != number_ || reference.sequence != header_.sequence.value()) throw InvalidFileReference();
}

// The pointer leads into the list of attributes, so it is lost when replace rebuilds that list.
const Attribute* FileRecord::FindAttr(AttributeType type, std::uint64_t firstCluster, std::u16string_view name) const {
  const auto found = std::ranges::find_if(attributes_, [&](const Attribute& each) {
    return each.type == type && each.firstCluster == firstCluster && AttrNameEquals(each.name, name);
  });
  return found == attributes_.end() ? nullptr : &*found;
}

// Builds an empty record with nothing but an end mark. With a model, the header and the bytes up
// to its first attribute are copied, so its layout, sequence number and flags carry over.
FileRecord FileRecord::Init(std::uint64_t number, std::uint32_t size, const FileRecord* model) {
  FileRecord record(number);
  record.bytes_.resize(size);
  RecordHeader& header = record.header_;
  if (model) {
    header = model->header_;
    std::copy_n(model->bytes_.begin(), header.firstAttribute.value(), record.bytes_.begin());
  } else {
    header.magic = {'F', 'I', 'L', 'E'};
    header.fixupPlace = sizeof header;
    header.fixupCount = static_cast<std::uint16_t>(FixupCount(size));
    // Record 5 starts with sequence 5. Record 0 gets 1, as does any number whose low 16 bits are
    // 0.
    header.sequence = std::max<std::uint16_t>(static_cast<std::uint16_t>(number), 1);
    header.firstAttribute = static_cast<std::uint16_t>(PlaceBehindFixups(sizeof header, size));
    header.flags = RecordHeader::InUse;
  }
  // Since version 3.1 a record says its own number, where older ones have the list of their marks.
  constexpr std::size_t ownNumberPlace = 44;
  const u32 own(static_cast<std::uint32_t>(number)), end(static_cast<std::uint32_t>(AttributeType::End));
  // The number needs bytes 44 to 47. It is written only if the list of fixups starts at 48 or
  // later, or it would overwrite that list.
  if (header.fixupPlace.value() >= ownNumberPlace + sizeof own) {
    std::memcpy(&record.bytes_[ownNumberPlace], &own, sizeof own);
  }
  header.nextAttribute = 1;
  header.allocatedSize = size;
  header.usedSize = header.firstAttribute.value() + endMarkSize;
  if (header.usedSize.value() > size) throw CorruptFileRecord();
  std::memcpy(&record.bytes_[header.firstAttribute.value()], &end, sizeof end);
  return record;
}

// Exchanges a stretch of the record for an image of any size. Of 400 used bytes, replacing 50 at
// place 100 by 80 moves the last 250 from 150 to 180 and leaves 430 in use. The image must not lie
// within this record, because the move comes before the copy.
void FileRecord::replace(std::size_t place, std::size_t size, std::span<const std::byte> image) {
  const std::size_t used = header_.usedSize.value(), behind = used - place - size;
  // Thrown before anything is changed, so the record is still intact when the image doesn't fit.
  if (used - size + image.size() > bytes_.size()) throw FullCopyingRequired();
  std::memmove(&bytes_[place + image.size()], &bytes_[place + size], behind);
  std::ranges::copy(image, &bytes_[place]);
  header_.usedSize = static_cast<std::uint32_t>(place + image.size() + behind);
  // The old views have wrong places and sizes after the move. Attributes obtained earlier must not
  // be used any more.
  attributes_.clear();
  readAttributes();
}

void FileRecord::ResizeAttr(const Attribute& attribute, std::span<const std::byte> image) {
  // The place is found by the distance between pointers, so the attribute must be one of this
  // record's own and still current. An empty image removes it.
  replace(static_cast<std::size_t>(attribute.bytes.bytes().data() - bytes_.data()), attribute.bytes.size(), image);
}

void FileRecord::append(std::span<const std::byte> image) {
  // The sum of the sizes leads to the end mark, which then moves behind the new attribute. The
  // image's type must not be lower than that of the last attribute, or parsing refuses the order.
  std::size_t end = header_.firstAttribute.value();
  for (const Attribute& attribute : attributes_) end += attribute.bytes.size();
  replace(end, 0, image);
  header_.nextAttribute = static_cast<std::uint16_t>(attributes_.back().id + 1);
}

void FileRecord::release() {
  // With a new sequence number, references to the old file no longer pass CheckReference. The
  // change is in the header alone until Save.
  header_.sequence = nextSequence(header_.sequence.value());
  header_.flags = header_.flags.value() & ~RecordHeader::InUse;
}

void FileRecord::Save(std::span<std::byte> image) {
  std::memcpy(bytes_.data(), &header_, sizeof header_);
  // Clears what removed or shortened attributes left behind the used part.
  std::fill(bytes_.begin() + header_.usedSize.value(), bytes_.end(), std::byte{0});
  const bool isPatched = PatchRecord(bytes_);
  std::ranges::copy(bytes_, image.begin());
  // The image keeps the marks that the disk needs. The record's own bytes are restored, so that it
  // can be read and changed further after saving.
  if (!isPatched || !UnpatchRecord(bytes_, sizeof header_)) throw internalError("failed to unpatch file record");
}

std::vector<ListedAttribute> ParseAttributeList(Common::ByteView list) {
  std::vector<ListedAttribute> entries;
  std::uint32_t previous = 0;
  // The body runs at least once, so an empty list is refused as corrupt.
  do {
    const auto header = list.at<AttributeListEntry>(0);
    // An entry must hold its header and its name. That also rules out a size of 0, with which the
    // loop would never end.
    if (!header || header->type.value() < previous || header->size.value() > list.size() ||
        header->namePlace < sizeof *header || header->size.value() < header->namePlace + 2u * header->nameLength) {
      throw CorruptAttributeList();
    }
    previous = header->type.value();
    entries.push_back({static_cast<AttributeType>(previous), header->firstCluster.value(),
                       FileReference(header->record.value()), header->id.value(),
                       list.wideText(header->namePlace, header->nameLength)});
    list = list.part(header->size.value());
  } while (list.size());
  return entries;
}

}  // namespace resizer::Ntfs
