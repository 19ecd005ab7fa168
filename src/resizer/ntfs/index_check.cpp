#include "resizer/ntfs/index_check.h"

#include <bit>

#include "fdisk/buffer.h"

namespace resizer::Ntfs {

namespace {

struct NodeHeader {
  static constexpr std::uint32_t hasChildren = 1;

  u32 firstEntry;  // from here
  u32 usedSize, size;
  u32 flags;
};

struct IndexRoot {
  u32 attributeType, order;
  u32 blockSize;
  std::uint8_t blockUnits;
  std::array<std::byte, 3> unused;
};
static_assert(sizeof(IndexRoot) == 16);

struct IndexBlock {
  std::array<char, 4> magic;
  u16 fixupPlace, fixupCount;
  u64 logPlace;
  u64 vcn;
};
static_assert(sizeof(IndexBlock) == 24);

struct EntryHeader {
  enum Flag : std::uint16_t { hasChild = 1, isLast = 2 };

  u64 file;
  u16 size, keySize;
  u16 flags;
  u16 unused;
};
static_assert(sizeof(EntryHeader) == 16);

/// Blocks are counted in clusters, or in 512 bytes where they are smaller than one.
std::uint32_t ClustersPerIndexBlock(const Geometry& geometry, std::uint32_t blockSize) {
  const std::uint32_t clusterSize = geometry.clusterSectors * geometry.sectorSize;
  return blockSize / (blockSize < clusterSize ? 512 : clusterSize);
}

/// Answers the blocks that the node's entries lead to.
std::vector<std::uint64_t> CheckIndexNode(Common::ByteView node, std::uint32_t blockUnits) {
  const auto header = node.at<NodeHeader>(0);
  if (!header || header->size.value() != node.size() || header->usedSize.value() > node.size() ||
      header->firstEntry.value() < sizeof *header) {
    throw CorruptIndex();
  }
  const bool hasChildren = header->flags.value() & NodeHeader::hasChildren;
  const std::size_t fixedSize = sizeof(EntryHeader) + (hasChildren ? sizeof(u64) : 0);
  std::vector<std::uint64_t> children;
  Common::ByteView rest = node.part(0, header->usedSize.value()).part(header->firstEntry.value());
  for (;;) {
    const auto entry = rest.at<EntryHeader>(0);
    if (!entry) throw CorruptIndex();
    const std::size_t size = entry->size.value();
    const bool hasChild = entry->flags.value() & EntryHeader::hasChild;
    if (hasChild != hasChildren || size > rest.size() || entry->keySize.value() + fixedSize > size)
      throw CorruptIndex();
    if (hasChild) {
      const std::uint64_t vcn = rest.at<u64>(size - sizeof(u64))->value();
      if (vcn % blockUnits) throw CorruptIndex();
      children.push_back(vcn / blockUnits);
    }
    rest = rest.part(size);
    if (!(entry->flags.value() & EntryHeader::isLast)) continue;
    if (rest.size()) throw CorruptIndex();
    return children;
  }
}

}  // namespace

Bitmap LoadAttributeBitmap(const MasterFileTable& table, AttributeListReader& file, std::u16string_view name,
                           std::uint64_t count, Fail fail) {
  const std::uint64_t size = (count + 7) / 8;
  const Attribute* attribute = file.FindAttr(AttributeType::Bitmap, 0, name);
  if (!attribute || attribute->valueSize < size) fail();
  Bitmap bitmap(count);
  if (attribute->isResident) {
    std::memcpy(bitmap.bytes().data(), attribute->content.bytes().data(), size);
  } else {
    StoredRunlist runs;
    LoadRunlist(table, file, AttributeType::Bitmap, name, fail, runs);
    const std::uint32_t sectorSize = table.geometry().sectorSize;
    const std::uint64_t sectors = (size + sectorSize - 1) / sectorSize;
    Fdisk::AlignedBuffer buffer(sectors * sectorSize);
    table.ReadRunlistSectors(runs, 0, sectors, buffer.data());
    std::memcpy(bitmap.bytes().data(), buffer.data(), size);
  }
  bitmap.trim();
  return bitmap;
}

void CheckIndexTree(const MasterFileTable& table, AttributeListReader& file, const Attribute& root) {
  const Geometry& geometry = table.geometry();
  const auto header = root.content.at<IndexRoot>(0);
  if (!root.isResident || !header) throw CorruptIndex();
  const std::uint32_t blockSize = header->blockSize.value(), blockSectors = blockSize / geometry.sectorSize;
  if (blockSize % geometry.sectorSize || !std::has_single_bit(blockSectors) || blockSectors > 128 ||
      header->blockUnits != ClustersPerIndexBlock(geometry, blockSize)) {
    throw CorruptIndex();
  }
  const std::vector<std::uint64_t> first = CheckIndexNode(root.content.part(sizeof *header), header->blockUnits);
  if (first.empty()) return;

  const std::u16string name = root.name;  // what follows may load another record in the root's place
  StoredRunlist runs;
  const std::uint64_t size = LoadRunlist(table, file, AttributeType::IndexAllocation, name, fail<CorruptIndex>, runs);
  const std::uint64_t count = size / blockSize;
  if (size == 0 || size % blockSize) throw CorruptIndex();
  const Bitmap inUse = LoadAttributeBitmap(table, file, name, count, fail<CorruptIndex>);
  Bitmap reached(count);
  const auto reach = [&](const std::vector<std::uint64_t>& children) {
    for (const std::uint64_t child : children) {
      if (!inUse.test(child) || reached.test(child)) throw CorruptIndex();
      reached.SetRange(child, child + 1, true);
    }
  };
  reach(first);
  Fdisk::AlignedBuffer buffer(blockSize);
  const std::span<std::byte> block(buffer.data(), blockSize);
  for (std::uint64_t i = 0; (i = inUse.FindNthSet(i, 0, count)) != Bitmap::notFound; ++i) {
    table.ReadRunlistSectors(runs, i * blockSectors, blockSectors, buffer.data());
    const Common::ByteView view(block);
    const auto blockHeader = *view.at<IndexBlock>(0);
    if (std::string_view(blockHeader.magic.data(), 4) != "INDX" || blockHeader.vcn.value() != i * header->blockUnits ||
        !UnpatchRecord(block, sizeof blockHeader + sizeof(NodeHeader))) {
      throw CorruptIndex();
    }
    reach(CheckIndexNode(view.part(sizeof blockHeader), header->blockUnits));
  }
  if (reached.CountSet() != inUse.CountSet()) throw CorruptIndex();
}

}  // namespace resizer::Ntfs
