/*
 * Collects an inode's extended attributes from the area inside the inode and from its separate
 * attribute block, and gives them their full names. Both places hold the same kind of list, so one
 * reader walks them; they differ in where the list starts and what the value places count from.
 * Each entry is checked against its area before it is copied. Access lists are widened on the way
 * out. A malformed list ends the whole read with FileCorrupt, so callers get no partial result.
 */
#include "fsdrivers/ext/extended_attributes.h"

#include "fsdrivers/ext/ext_driver.h"
#include "resizer/ext/attribute_block.h"
#include "resizer/ext/checksums.h"

namespace extfs {

using Common::ByteView;
using Ext::AttributeEntry;
using Ext::u16;
using Ext::u32;

namespace {

/// Of an access list. On the volume only those for a named user or group have the id.
struct AccessEntry {
  enum Tag : std::uint16_t { owner = 1, user = 2, owningGroup = 4, group = 8, mask = 16, others = 32 };
  static constexpr std::uint32_t nobody = 0xFFFFFFFF;

  u16 tag, permissions;
  u32 id;
};

// After the version come entries of 4 or 8 bytes; the result has version 2 and 8 bytes for each
// entry. Owner, one named user, owning group, mask and others take 4 + 4 * 4 + 8 = 28 bytes here
// and become 4 + 5 * 8 = 44.
std::vector<std::byte> widenAccessList(ByteView stored) {
  constexpr std::uint32_t storedVersion = 1, posixVersion = 2;
  // Four kinds of entry are short, so what a list has beyond 20 bytes must be whole 8-byte
  // entries: 28 bytes pass, 26 don't.
  constexpr std::size_t shortEntry = offsetof(AccessEntry, id), withAllShort = sizeof(u32) + 4 * shortEntry;
  const auto version = stored.at<u32>(0);
  if (!version || version->value() != storedVersion ||
      (stored.size() > withAllShort && (stored.size() - withAllShort) % sizeof(AccessEntry))) {
    throw FileCorrupt();
  }
  std::vector<std::byte> list;
  const auto append = [&](const auto& part) { std::ranges::copy(Ext::bytesOf(part), std::back_inserter(list)); };
  append(u32(posixVersion));
  for (std::size_t place = sizeof(u32); place < stored.size();) {
    const auto start = stored.at<std::array<u16, 2>>(place);
    if (!start) throw FileCorrupt();
    const std::uint16_t tag = (*start)[0].value();
    const bool isNamed = tag == AccessEntry::user || tag == AccessEntry::group;
    const auto id = isNamed ? stored.at<u32>(place + shortEntry) : u32(AccessEntry::nobody);
    if (!id || !std::has_single_bit(tag) || tag > AccessEntry::others) throw FileCorrupt();
    append(AccessEntry{(*start)[0], (*start)[1], *id});
    place += isNamed ? sizeof(AccessEntry) : shortEntry;
  }
  return list;
}

ExtendedAttribute exported(std::uint8_t prefix, ByteView storedName, ByteView value) {
  if (prefix == AttributeEntry::accessList) return {"system.posix_acl_access", widenAccessList(value)};
  if (prefix == AttributeEntry::defaultAccessList) return {"system.posix_acl_default", widenAccessList(value)};
  std::string name = prefix == AttributeEntry::trusted    ? "trusted."
                     : prefix == AttributeEntry::lustre   ? "lustre."
                     : prefix == AttributeEntry::security ? "security."
                                                          : "user.";
  for (const std::byte letter : storedName.bytes()) name += static_cast<char>(letter);
  return {name, {value.bytes().begin(), value.bytes().end()}};
}

/// The places of values count from the area's start.
void readList(ByteView area, std::size_t place, std::vector<ExtendedAttribute>& attributes) {
  std::uint64_t valueBytes = 0;
  while (const auto entry = area.at<AttributeEntry>(place)) {
    // Four zero bytes end the list, and so does an area without room for another entry.
    if (area.at<u32>(place)->value() == 0) break;
    const std::size_t end = place + entry->size(), size = entry->valueSize.value();
    const ByteView value = area.part(entry->valuePlace.value(), size);
    valueBytes += size;  // no two share their bytes
    // An empty value has no place.
    if (end > area.size() || value.size() != size || (size != 0 && entry->valuePlace.value() < end) ||
        valueBytes > area.size()) {
      throw FileCorrupt();
    }
    attributes.push_back(exported(entry->prefix, area.part(place + sizeof *entry, entry->nameLength), value));
    place = end;
  }
}

bool hasAttributesInside(const ExtfsInode& inode) {
  const auto magic = inode.GetInodeExtraArea().at<u32>(0);
  return magic && magic->value() == Ext::attributeMagic;
}

}  // namespace

bool hasExtendedAttributes(const ExtfsInode& inode) { return inode.GetXattrBlock() != 0 || hasAttributesInside(inode); }

std::vector<ExtendedAttribute> readExtendedAttributes(ExtfsDriver& driver, const ExtfsInode& inode) {
  std::vector<ExtendedAttribute> attributes;
  // The magic number is cut off first, because value places in the inode count from the first
  // entry. In the block they count from the block's start, so there the view keeps the header and
  // only the starting place skips it.
  if (hasAttributesInside(inode)) readList(inode.GetInodeExtraArea().part(sizeof(u32)), 0, attributes);
  if (inode.GetXattrBlock() != 0) {
    const BlockRef block = driver.GetBlock(inode.GetXattrBlock());
    if (!block.load<Ext::AttributeBlockHeader>(0).isValid()) throw FileCorrupt();
    readList(block.view(), sizeof(Ext::AttributeBlockHeader), attributes);
  }
  return attributes;
}

}  // namespace extfs
