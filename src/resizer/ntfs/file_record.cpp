#include "resizer/ntfs/file_record.h"

#include "resizer/errors.h"

namespace resizer::Ntfs {

namespace {

constexpr std::size_t block = 512, markSize = 2;

Attribute readAttribute(const AttributeHeader& header, Common::ByteView bytes) {
  Attribute attribute;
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

bool UnpatchRecord(std::span<std::byte> record, std::size_t headerSize) {
  const Common::ByteView view(record);
  const auto header = view.at<RecordHeader>(0);
  if (!header) return false;
  const std::size_t place = header->fixupPlace.value(), count = header->fixupCount.value();
  if (count != record.size() / block + 1 || place < headerSize || place + markSize * count > block - markSize) {
    return false;
  }
  const auto mark = *view.at<std::uint16_t>(place);
  if (mark == 0) return false;
  for (std::size_t i = 1; i < count; ++i) {
    const std::size_t end = i * block - markSize;
    if (view.at<std::uint16_t>(end) != mark) return false;
    std::memcpy(&record[end], &record[place + markSize * i], markSize);
  }
  return true;
}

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

}  // namespace resizer::Ntfs
