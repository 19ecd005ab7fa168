/*
 * Collects index entries into one run of bytes and wraps that run as a root value or as a whole
 * index block. Entries go in through add, already in the order of the index, as nothing here sorts
 * them; end then closes the list, and asRoot or asBlock puts the heads in front. A flag shared by
 * these steps tells whether the entries point to child blocks.
 */
#include "resizer/ntfs/writing/node_builder.h"

#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

static constexpr std::size_t blockHeadSize = sizeof(IndexBlock) + sizeof(NodeHeader);

std::size_t NodeBuilder::capacityOf(std::size_t blockSize) {
  return blockSize - PlaceBehindFixups(blockHeadSize, blockSize);
}

void NodeBuilder::add(ByteSpan entry, std::uint64_t child) {
  // The last call decides for the node's header, so the entries of a node must agree on having
  // children, the one from end included.
  hasChildren_ = child != noBlock;
  const std::size_t place = entries_.size();
  append(entries_, entry);
  pad(entries_);
  if (hasChildren_) append(entries_, bytesOf(u64(child)));
  auto header = *Common::ByteView(entry).at<EntryHeader>(0);
  header.size = static_cast<std::uint16_t>(entries_.size() - place);
  header.flags = (header.flags.value() & ~EntryHeader::hasChild) | (hasChildren_ ? EntryHeader::hasChild : 0);
  overwrite(entries_, place, bytesOf(header));
}

void NodeBuilder::end(std::uint64_t child) {
  EntryHeader last{};
  last.flags = EntryHeader::isLast;
  add(bytesOf(last), child);
}

NodeHeader NodeBuilder::header(std::size_t firstEntry, std::size_t size) const {
  return {u32(static_cast<std::uint32_t>(firstEntry)), u32(static_cast<std::uint32_t>(firstEntry + entries_.size())),
          u32(static_cast<std::uint32_t>(size)), u32(hasChildren_ ? NodeHeader::hasChildren : 0)};
}

Bytes NodeBuilder::asRoot(const IndexRoot& root) const {
  return joined({bytesOf(root), bytesOf(header(sizeof(NodeHeader), sizeof(NodeHeader) + entries_.size())), entries_});
}

Bytes NodeBuilder::asBlock(std::uint64_t vcn, std::size_t size) const {
  const std::size_t firstEntry = size - capacityOf(size);
  const IndexBlock head{
      {'I', 'N', 'D', 'X'}, u16(blockHeadSize), u16(static_cast<std::uint16_t>(FixupCount(size))), u64(0), u64(vcn)};
  // Offsets in a node header count from that header, so the block's own head is taken off both.
  Bytes block = joined({bytesOf(head), bytesOf(header(firstEntry - sizeof head, size - sizeof head))});
  block.resize(size);
  overwrite(block, firstEntry, entries_);
  PatchRecord(block);
  return block;
}

}  // namespace resizer::Ntfs
