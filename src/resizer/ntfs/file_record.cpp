#include "resizer/ntfs/file_record.h"

#include "resizer/errors.h"
#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

namespace {

constexpr std::size_t markSize = 2;

Attribute readAttribute(const AttributeHeader& header, Common::ByteView bytes) {
  Attribute attribute;
  attribute.bytes = bytes;
  attribute.type = static_cast<AttributeType>(header.type.value());
  attribute.id = header.id.value();
  attribute.flags = header.flags.value();
  attribute.isResident = !header.isNonResident;
  attribute.name = bytes.wideText(header.namePlace.value(), header.nameLength);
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
  attribute.content = bytes.part(nonResident->runsPlace.value());
  if (attribute.firstCluster == 0) {
    attribute.valueSize = nonResident->valueSize.value();
    if (nonResident->initialisedSize.value() > nonResident->allocatedSize.value()) throw CorruptFileRecord();
  }
  // An empty value ends before its first cluster.
  if (attribute.lastCluster + 1 < attribute.firstCluster) throw CorruptFileRecord();
  return attribute;
}

}  // namespace

FileRecord::FileRecord(std::uint64_t number, std::vector<std::byte> bytes) : number_(number), bytes_(std::move(bytes)) {
  const auto header = Common::ByteView(bytes_).at<RecordHeader>(0);
  if (!header || std::string_view(header->magic.data(), 4) != "FILE" ||
      header->allocatedSize.value() != bytes_.size() || !UnpatchRecord(bytes_, sizeof *header)) {
    throw CorruptFileRecord();
  }
  header_ = *header;
  if (!(header_.flags.value() & RecordHeader::InUse)) throw CorruptMFTBitmap();
  readAttributes();
}

void FileRecord::readAttributes() {
  const std::size_t used = header_.usedSize.value();
  const Common::ByteView record = Common::ByteView(bytes_).part(0, used);
  std::size_t place = header_.firstAttribute.value();
  if (used > bytes_.size() || place < header_.fixupPlace.value() + markSize * header_.fixupCount.value()) {
    throw CorruptFileRecord();
  }
  for (std::uint32_t previous = 0;;) {
    const auto type = record.at<u32>(place);
    if (!type || type->value() < previous) throw CorruptFileRecord();
    if (static_cast<AttributeType>(type->value()) == AttributeType::End) return;
    previous = type->value();
    const auto header = record.at<AttributeHeader>(place);
    if (!header || header->size.value() < sizeof *header) throw CorruptFileRecord();
    const Common::ByteView attribute = record.part(place, header->size.value());
    if (attribute.size() != header->size.value()) throw CorruptFileRecord();
    attributes_.push_back(readAttribute(*header, attribute));
    place += attribute.size();
  }
}

FileReference FileRecord::base() const {
  const FileReference own(number_ | std::uint64_t{header_.sequence.value()} << 48);
  return isBase() ? own : FileReference(header_.baseRecord.value());
}

void FileRecord::CheckReference(const FileReference& reference) const {
  if (reference.record != number_ || reference.sequence != header_.sequence.value()) throw InvalidFileReference();
}

const Attribute* FileRecord::FindAttr(AttributeType type, std::uint64_t firstCluster, std::u16string_view name) const {
  const auto found = std::ranges::find_if(attributes_, [&](const Attribute& each) {
    return each.type == type && each.firstCluster == firstCluster && each.name == name;
  });
  return found == attributes_.end() ? nullptr : &*found;
}

std::vector<ListedAttribute> ParseAttributeList(Common::ByteView list) {
  std::vector<ListedAttribute> entries;
  std::uint32_t previous = 0;
  do {
    const auto header = list.at<AttributeListEntry>(0);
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
