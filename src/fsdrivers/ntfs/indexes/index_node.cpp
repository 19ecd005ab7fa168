/*
 * Builds index entries as the bytes they have on the disk, and turns whole nodes into vectors and
 * back. Parse() splits a node into entries and child numbers; PackRoot() and PackBlock() join them
 * again through appendEntries(), which writes sizes, flags and children afresh. An entry can thus
 * move between leaves and inner nodes without being changed itself.
 */
#include "fsdrivers/ntfs/indexes/index_node.h"

#include "fsdrivers/ntfs/update_sequence.h"

namespace ntfs {

namespace {

using disk::EntryHeader;

constexpr std::size_t fixupPlace = sizeof(disk::IndexBlock) + sizeof(disk::NodeHeader);

Bytes makeEntry(std::uint64_t firstField, ByteSpan key, ByteSpan data) {
  EntryHeader header{};
  header.file = firstField;
  header.keySize = static_cast<std::uint16_t>(key.size());
  Bytes bytes = joined({bytesOf(header), key, data});
  pad(bytes);
  return bytes;
}

/// The node's header lies at the given place of the bytes, whose end is where its entries begin.
void appendEntries(Bytes& bytes, std::size_t headerPlace, const IndexNode& node, std::optional<std::size_t> size) {
  disk::NodeHeader header{};
  header.firstEntry = static_cast<std::uint32_t>(bytes.size() - headerPlace);
  const EntryHeader last{};
  // One round more than there are entries: the last one writes the closing entry, which has no key
  // but, in an inner node, the child behind all others.
  for (std::size_t i = 0; i <= node.entries.size(); ++i) {
    const bool isLast = i == node.entries.size();
    const std::size_t start = bytes.size();
    append(bytes, isLast ? bytesOf(last) : node.entries[i].bytes());
    if (!node.isLeaf()) append(bytes, bytesOf(u64(node.children[i])));
    const unsigned flags = (node.isLeaf() ? 0 : EntryHeader::hasChild) | (isLast ? EntryHeader::isLast : 0);
    // The size is known only now, since the child's 8 bytes count as part of the entry.
    store(bytes, start + offsetof(EntryHeader, size), u16(static_cast<std::uint16_t>(bytes.size() - start)));
    store(bytes, start + offsetof(EntryHeader, flags), u16(static_cast<std::uint16_t>(flags)));
  }
  header.usedSize = static_cast<std::uint32_t>(bytes.size() - headerPlace);
  // Both sizes count from the node's header: with that at place 24 in a block of 4096 bytes, the
  // size is 4072. A root is given no size, so it has no spare room.
  header.size = static_cast<std::uint32_t>(size.value_or(bytes.size()) - headerPlace);
  header.flags = node.isLeaf() ? 0 : disk::NodeHeader::hasChildren;
  store(bytes, headerPlace, header);
}

}  // namespace

IndexEntry::IndexEntry(FileReference file, ByteSpan key) : bytes_(makeEntry(file.value(), key, {})) {}

// Where a directory's entry has its file reference, this one has the place and the size of its
// data, 16 bits each. With a header of 16 bytes, a key of 4 and data of 20, that is 20 | 20 << 16,
// or 0x140014. data() reads the two halves back.
IndexEntry::IndexEntry(ByteSpan key, ByteSpan data)
    : bytes_(makeEntry((sizeof(EntryHeader) + key.size()) | data.size() << 16, key, data)) {}

ByteSpan IndexEntry::data() const { return partOf(bytes_, load<u16>(bytes_).value(), load<u16>(bytes_, 2).value()); }

IndexNode IndexNode::Parse(Common::ByteView bytes) {
  disk::IndexNodeView view = disk::ParseIndexNode(bytes);
  IndexNode node;
  node.children = std::move(view.children);
  node.entries.reserve(view.entries.size());
  for (const Common::ByteView entry : view.entries) {
    if (entry.size() % alignment) throw FileCorrupt();
    node.entries.emplace_back(entry);
  }
  return node;
}

std::size_t IndexNode::entriesSize() const {
  // The closing entry, and 8 bytes for each child, of which an inner node with 3 entries has 4.
  std::size_t size = sizeof(EntryHeader) + children.size() * sizeof(u64);
  for (const IndexEntry& entry : entries) size += entry.bytes().size();
  return size;
}

std::size_t IndexNode::CapacityOf(std::uint32_t blockSize) {
  return blockSize - disk::PlaceBehindFixups(fixupPlace, blockSize);
}

Bytes IndexNode::PackRoot(const disk::IndexRoot& root) const {
  Bytes bytes(sizeof root + sizeof(disk::NodeHeader));
  store(bytes, 0, root);
  appendEntries(bytes, sizeof root, *this, std::nullopt);
  return bytes;
}

Bytes IndexNode::PackBlock(std::uint64_t vcn, std::uint32_t blockSize) {
  if (entriesSize() > CapacityOf(blockSize)) throw FileDiskFull();
  disk::IndexBlock header{};
  header.magic = {'I', 'N', 'D', 'X'};
  header.fixupPlace = fixupPlace;
  header.fixupCount = static_cast<std::uint16_t>(disk::FixupCount(blockSize));
  header.vcn = vcn;
  Bytes bytes;
  bytes.reserve(blockSize);
  // appendEntries() takes the present end as the place of the first entry, so the bytes have to
  // reach behind the fixups before it is called.
  bytes.resize(blockSize - CapacityOf(blockSize));
  store(bytes, 0, header);
  store(bytes, fixupPlace, u16(updateSequence));
  appendEntries(bytes, sizeof header, *this, blockSize);
  bytes.resize(blockSize);
  ApplyUpdateSequence(bytes);
  // What ApplyUpdateSequence() leaves in this place is kept, so that the node's next packing goes
  // on from it.
  updateSequence = load<u16>(bytes, fixupPlace).value();
  return bytes;
}

}  // namespace ntfs
