#include "resizer/ntfs/index_check.h"

#include <bit>

#include "fdisk/buffer.h"
#include "resizer/ntfs/index_node.h"

namespace resizer::Ntfs {

namespace {

/// Answers the blocks that the node's entries lead to.
std::vector<std::uint64_t> CheckIndexNode(Common::ByteView bytes, std::uint32_t blockUnits) {
  std::vector<std::uint64_t> children = ParseIndexNode(bytes).children;
  for (std::uint64_t& child : children) {
    if (child % blockUnits) throw CorruptIndex();
    child /= blockUnits;
  }
  return children;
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
      header->blockUnits != ClustersPerIndexBlock(geometry.clusterSize(), blockSize)) {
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
    reach(CheckIndexNode(UnpackIndexBlock(block, i * header->blockUnits), header->blockUnits));
  }
  if (reached.CountSet() != inUse.CountSet()) throw CorruptIndex();
}

}  // namespace resizer::Ntfs
