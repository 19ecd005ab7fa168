#include "fsdrivers/ntfs/records/attribute_list_map.h"

namespace ntfs {

namespace {

std::size_t entrySize(const Piece& piece) {
  return roundUp(sizeof(disk::AttributeListEntry) + 2 * piece.attribute->name.size(), alignment);
}

}  // namespace

bool comesBefore(const UpcaseTable& upcase, const Piece& first, const Piece& second) {
  const StoredAttribute &a = *first.attribute, &b = *second.attribute;
  if (a.type != b.type) return a.type < b.type;
  const int order = collateNames(upcase, bytesOfText(a.name), bytesOfText(b.name));
  return order ? order < 0 : first.firstVcn < second.firstVcn;
}

void AttributeListMap::Add(const RecordImage& record) {
  for (const Piece& piece : record.pieces) {
    if (piece.attribute->type != AttributeType::AttributeList) entries_.push_back({&piece, record.reference()});
  }
}

std::size_t AttributeListMap::GetSerializedSize() const {
  std::size_t size = 0;
  for (const Entry& entry : entries_) size += entrySize(*entry.piece);
  return size;
}

Bytes AttributeListMap::Serialize(const UpcaseTable& upcase) {
  std::ranges::stable_sort(entries_,
                           [&](const Entry& a, const Entry& b) { return comesBefore(upcase, *a.piece, *b.piece); });
  Bytes bytes;
  for (const Entry& entry : entries_) {
    const StoredAttribute& attribute = *entry.piece->attribute;
    disk::AttributeListEntry header{};
    header.type = static_cast<std::uint32_t>(attribute.type);
    header.size = static_cast<std::uint16_t>(entrySize(*entry.piece));
    header.nameLength = static_cast<std::uint8_t>(attribute.name.size());
    header.namePlace = sizeof header;
    header.firstCluster = entry.piece->firstVcn;
    header.record = entry.record.value();
    header.id = entry.piece->id;
    append(bytes, bytesOf(header));
    append(bytes, bytesOfText(attribute.name));
    pad(bytes);
  }
  return bytes;
}

}  // namespace ntfs
