/*
 * Holds a file's attribute list as entries in memory, parsed from its stored bytes or added one by
 * one, and turns them back into bytes. Serialize() sorts the entries in place, so a Position taken
 * earlier may then mean another entry.
 */
#include "fsdrivers/ntfs/records/attribute_list_map.h"

namespace ntfs {

namespace {

using Entry = AttributeListMap::Entry;

// With the 26 header bytes of NTFS and an alignment of 8, an unnamed entry takes 32 bytes, and a
// name of four characters makes it 26 + 8 = 34, rounded up to 40.
std::size_t sizeOf(const Entry& entry) {
  return roundUp(sizeof(disk::AttributeListEntry) + 2 * entry.name.size(), alignment);
}

}  // namespace

bool comesBefore(const UpcaseTable& upcase, const Entry& first, const Entry& second) {
  if (first.type != second.type) return first.type < second.type;
  const int order = collateNames(upcase, bytesOfText(first.name), bytesOfText(second.name));
  // Pieces of one attribute have equal names and go by cluster: the one from 0 comes before the
  // one from 500.
  return order ? order < 0 : first.firstCluster < second.firstCluster;
}

AttributeListMap AttributeListMap::Parse(ByteSpan value) {
  AttributeListMap list;
  list.entries_ = disk::ParseAttributeList(Common::ByteView(value));
  return list;
}

Entry AttributeListMap::MakeEntry(FileReference record, const Piece& piece) {
  return {piece.attribute->type, piece.firstVcn, record, piece.id, piece.attribute->name};
}

AttributeListMap::Position AttributeListMap::Find(AttributeType type, Common::WStringView name, std::uint64_t firstVcn,
                                                  std::optional<FileReference> record,
                                                  std::optional<std::uint16_t> id) const {
  return std::ranges::find_if(entries_, [&](const Entry& each) {
    // A record or id that isn't given is replaced by the entry's own, which makes that comparison
    // true.
    return each.type == type && each.name == name && each.firstCluster == firstVcn &&
           each.record == record.value_or(each.record) && each.id == id.value_or(each.id);
  });
}

AttributeListMap::Position AttributeListMap::FindById(AttributeType type, FileReference record,
                                                      std::uint16_t id) const {
  return std::ranges::find_if(
      entries_, [&](const Entry& each) { return each.type == type && each.record == record && each.id == id; });
}

bool AttributeListMap::Erase(Position position) {
  if (position == end()) return false;
  entries_.erase(position);
  return true;
}

std::size_t AttributeListMap::GetSerializedSize() const {
  std::size_t size = 0;
  for (const Entry& entry : entries_) size += sizeOf(entry);
  return size;
}

Bytes AttributeListMap::Serialize(const UpcaseTable& upcase) {
  // Loading depends on this order, since BaseFileRecord takes a continuation only directly behind
  // the piece it continues.
  std::ranges::stable_sort(entries_, [&](const Entry& a, const Entry& b) { return comesBefore(upcase, a, b); });
  Bytes bytes;
  for (const Entry& entry : entries_) {
    disk::AttributeListEntry header{};
    header.type = static_cast<std::uint32_t>(entry.type);
    header.size = static_cast<std::uint16_t>(sizeOf(entry));
    // One byte holds the length, so a name may have at most 255 characters.
    header.nameLength = static_cast<std::uint8_t>(entry.name.size());
    header.namePlace = sizeof header;
    header.firstCluster = entry.firstCluster;
    header.record = entry.record.value();
    header.id = entry.id;
    append(bytes, bytesOf(header));
    append(bytes, bytesOfText(entry.name));
    pad(bytes);
  }
  return bytes;
}

}  // namespace ntfs
