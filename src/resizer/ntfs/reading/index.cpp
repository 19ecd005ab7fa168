/*
 * Turns the raw nodes of an index into lists of entries and throws CorruptIndex where they break
 * the format. The root and the blocks have their own headers checked, and both end in
 * CheckIndexNode, which gives each entry its bytes, its child and the place of that child.
 * TraverseIndex starts at the root and, when that has children, lets IndexBlocks read the blocks
 * marked in the index's bitmap by ascending number; it doesn't follow the children. Entries of
 * blocks are views of a buffer that the next batch overwrites, so a traverser must be done with
 * them when OnBatchEnd returns.
 */
#include "resizer/ntfs/reading/index.h"

#include "fdisk/buffer.h"
#include "resizer/ntfs/ntfs_processor.h"

namespace resizer::Ntfs {

IndexEntries CheckIndexNode(Common::ByteView node, std::uint32_t units) {
  const IndexNodeView view = ParseIndexNode(node);
  const auto header = *node.at<NodeHeader>(0);
  IndexEntries entries;
  entries.reserve(view.entries.size() + 1);
  for (const Common::ByteView& bytes : view.entries) {
    const auto place = static_cast<std::size_t>(bytes.bytes().data() - node.bytes().data());
    entries.push_back({bytes, noBlock, place + bytes.size()});
  }
  // The end entry has no bytes. If the node has children, the VCN of the last one fills the final
  // 8 bytes in use.
  entries.push_back({Common::ByteView({}), noBlock, header.usedSize.value() - sizeof(u64)});
  for (std::size_t i = 0; i < view.children.size(); ++i) {
    // With 8 units per block, a child can be 0, 8 or 16, but not 12. noBlock is refused too, since
    // it would make the node look like a leaf.
    if (view.children[i] % units || view.children[i] == noBlock) throw CorruptIndex();
    entries[i].child = view.children[i];
  }
  return entries;
}

RootNode CheckIndexRoot(const Attribute& root, const Geometry& geometry) {
  // A wrong type is the caller's mistake, while a root outside its record is damage to the volume.
  if (root.type != AttributeType::IndexRoot) throw internalError("not index root");
  if (!root.isResident) throw CorruptIndex();
  return CheckIndexRoot(root.content, geometry);
}

RootNode CheckIndexRoot(Common::ByteView value, const Geometry& geometry) {
  const auto header = value.at<IndexRoot>(0);
  if (!header) throw CorruptIndex();
  const std::uint32_t size = header->blockSize.value(), units = ClustersPerIndexBlock(geometry.clusterSize(), size);
  // With sectors of 512 bytes, a block of 4096 is 8 sectors and passes, while 6144 is 12 and
  // fails.
  if (size % geometry.sectorSize || !IsPowerOfTwoUpTo128(size / geometry.sectorSize) || header->blockUnits != units) {
    throw CorruptIndex();
  }
  return {*header, CheckIndexNode(value.part(sizeof *header), units)};
}

IndexEntries checkIndexBlock(std::span<std::byte> block, std::uint64_t vcn, std::uint32_t units) {
  const Common::ByteView node = UnpackIndexBlock(block, vcn);
  const auto header = *Common::ByteView(block).at<IndexBlock>(0);
  const std::size_t marksEnd = header.fixupPlace.value() + sizeof(u16) * header.fixupCount.value();
  // The entries must begin behind the marks: 9 marks of 2 bytes from offset 40 end at 58.
  if (sizeof header + node.at<NodeHeader>(0)->firstEntry.value() < marksEnd) throw CorruptIndex();
  return CheckIndexNode(node, units);
}

NamedEntry::NamedEntry(const IndexEntry& entry, const MasterFileTable& table) {
  const auto header = *entry.bytes.at<EntryHeader>(0);
  const Common::ByteView bytes = entry.bytes.part(sizeof header, header.keySize.value());
  const auto fields = bytes.at<FileName>(0);
  file = FileReference(header.file.value());
  if (!fields || file.record >= table.recordCount()) throw CorruptIndex();
  key = *fields;
  name = bytes.wideText(sizeof key, key.nameLength);
  // A text shorter than its stated length means that the key ended too early.
  if (name.size() != key.nameLength) throw CorruptIndex();
}

IndexBlocks::IndexBlocks(AttributeListReader& file, std::u16string_view name, std::uint32_t blockSize)
    : table_(file.table()), blockSize_(blockSize) {
  const std::uint64_t size = LoadRunlist(file, AttributeType::IndexAllocation, name, fail<CorruptIndex>, runs_);
  if (size == 0 || size % blockSize) throw CorruptIndex();
  inUse_ = LoadAttributeBitmap(file, AttributeType::Bitmap, name, size / blockSize, fail<CorruptIndex>);
  // A root with children needs a block, and the clamp in forEachBatch needs an upper bound of at
  // least 1.
  if (inUse_.CountSet() == 0) throw CorruptIndex();
}

void IndexBlocks::forEachBatch(const std::function<void(std::uint64_t, std::span<std::byte>)>& visit) const {
  const std::uint64_t batch = std::clamp<std::uint64_t>(structureBatchSize / blockSize_, 1, inUse_.CountSet());
  Fdisk::AlignedBuffer buffer(batch * blockSize_);
  for (std::uint64_t first = 0; (first = inUse_.FindNthSet(first, 0, inUse_.size())) != Bitmap::notFound;) {
    const std::uint64_t limit = std::min(first + batch, inUse_.size());
    // Blocks 0, 1 and 3 in use give two visits when a batch has room: number 0 with two blocks,
    // then number 3 with one.
    const std::uint64_t count = FindNthClearBit(inUse_.bytes(), first, limit, 0) - first;
    table_.ReadRunlistSectors(runs_, first * blockSectors(), count * blockSectors(), buffer.data());
    visit(first, buffer.bytes().first(count * blockSize_));
    first += count;
  }
}

void TraverseIndex(AttributeListReader& file, std::u16string_view name, IndexTraverser& traverser) {
  const auto announce = [&](AttributeType type) -> const Attribute& {
    const Attribute* attribute = file.FindAttr(type, 0, name);
    if (!attribute) throw CorruptIndex();
    traverser.OnAttribute(*attribute);
    return *attribute;
  };
  const RootNode root = CheckIndexRoot(announce(AttributeType::IndexRoot), file.table().geometry());
  for (const IndexEntry& entry : root.entries) traverser.OnEntry(noBlock, entry);
  const bool isLarge = hasChildren(root.entries);
  // With a list, the next lookup may load another record over the root.
  if (!isLarge || !file.entries().empty()) traverser.OnBatchEnd();
  if (!isLarge) return;

  announce(AttributeType::IndexAllocation);
  announce(AttributeType::Bitmap);
  // The root's header is a copy, so it is still good after a lookup that replaced the record.
  const std::uint32_t size = root.header.blockSize.value(), units = root.header.blockUnits;
  IndexBlocks(file, name, size).forEachBatch([&](std::uint64_t first, std::span<std::byte> blocks) {
    for (std::uint64_t vcn = first * units; !blocks.empty(); vcn += units, blocks = blocks.subspan(size)) {
      for (const IndexEntry& entry : checkIndexBlock(blocks.first(size), vcn, units)) traverser.OnEntry(vcn, entry);
    }
    // Without a list, the first of these calls also ends the root's entries.
    traverser.OnBatchEnd();
  });
}

}  // namespace resizer::Ntfs
