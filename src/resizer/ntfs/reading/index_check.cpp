/*
 * Makes sure that each index block in use has exactly one parent, by crossing blocks off a copy of
 * the index's bitmap. CheckIndexTree crosses off the root's children first. If that leaves none,
 * the blocks can only be leaves, and defer may store them for FlushDeferredIndexBlocks, which
 * reads the leaves of many indexes together by sector; otherwise the blocks are read at once. The
 * caller must flush after its last index, or the stored leaves stay unchecked.
 */
#include "resizer/ntfs/reading/index_check.h"

#include "fdisk/buffer.h"

namespace resizer::Ntfs {

IndexCheck::IndexCheck(const FSProcessor& volume, const Geometry& geometry, SizeClasses& counters)
    : volume_(volume),
      geometry_(geometry),
      deferredSize_(std::max(usualIndexBlockSize, geometry.sectorSize)),
      counters_(counters) {}

void IndexCheck::count(const IndexBlocks& blocks) {
  const int sizeClass = sizeClassOf(blocks.blockSectors(), geometry_.sectorSize);
  if (sizeClass >= 0) counters_[static_cast<std::size_t>(sizeClass)] += blocks.blockSectors();
}

void IndexCheck::CheckIndexTree(AttributeListReader& file, const Attribute& attribute) {
  const RootNode root = CheckIndexRoot(attribute, geometry_);
  if (!hasChildren(root.entries)) return;
  const std::u16string name = attribute.name;  // what follows may load another record in the root's place
  const std::uint32_t size = root.header.blockSize.value(), units = root.header.blockUnits;
  const IndexBlocks blocks(file, name, size);
  Bitmap unreached = blocks.inUse();
  const auto reach = [&](const IndexEntries& node) {
    if (!hasChildren(node)) return;
    for (const IndexEntry& entry : node) {
      // Fails for a block that isn't in use and for one that already has a parent. With 8 units
      // per block, a second entry with child 8 finds block 1 crossed off.
      if (!unreached.test(entry.child / units)) throw CorruptIndex();
      unreached.SetRange(entry.child / units, entry.child / units + 1, false);
    }
  };
  reach(root.entries);
  if (unreached.CountSet() == 0 && defer(file.table(), blocks, units)) return;

  blocks.forEachBatch([&](std::uint64_t first, std::span<std::byte> batch) {
    for (std::uint64_t vcn = first * units; !batch.empty(); vcn += units, batch = batch.subspan(size)) {
      const IndexEntries node = checkIndexBlock(batch.first(size), vcn, units);
      reach(node);
      // A leaf at VCN 0 holds no VCN but its own, so it isn't counted.
      if (vcn != 0 || hasChildren(node)) count(blocks);
    }
  });
  if (unreached.CountSet() != 0) throw CorruptIndex();
}

/// False unless all blocks have the usual size and each lies in one piece.
bool IndexCheck::defer(const MasterFileTable& table, const IndexBlocks& blocks, std::uint32_t units) {
  constexpr std::size_t mostDeferred = 32768;
  if (blocks.blockSize() != deferredSize_) return false;
  std::vector<Deferred> leaves;
  const Bitmap& inUse = blocks.inUse();
  for (std::uint64_t i = 0; (i = inUse.FindNthSet(i, 0, inUse.size())) != Bitmap::notFound; ++i) {
    const Run sectors = table.MapSector(blocks.runs(), i * blocks.blockSectors());
    // The block is split on the disk, so one read from its first sector wouldn't get it.
    if (sectors.length < blocks.blockSectors()) return false;
    leaves.push_back({i * units, sectors.cluster});
  }
  // Nothing is counted or stored until all blocks have passed, because after a false the caller
  // reads and counts them itself.
  for (const Deferred& leaf : leaves) {
    if (leaf.vcn != 0) count(blocks);
    deferred_.push_back(leaf);
  }
  if (deferred_.size() >= mostDeferred) FlushDeferredIndexBlocks();
  return true;
}

void IndexCheck::FlushDeferredIndexBlocks() {
  std::ranges::sort(deferred_, {}, &Deferred::sector);
  const std::uint64_t sectors = deferredSize_ / geometry_.sectorSize, batch = structureBatchSize / deferredSize_;
  const std::uint32_t units = ClustersPerIndexBlock(geometry_.clusterSize(), deferredSize_);
  Fdisk::AlignedBuffer buffer(structureBatchSize);
  for (std::span<const Deferred> rest(deferred_); !rest.empty();) {
    // Leaves of 8 sectors at 800, 808, 816 and 900 take two reads, if a batch holds three.
    std::size_t count = 1;
    while (count < std::min(rest.size(), batch) && rest[count].sector == rest[0].sector + count * sectors) ++count;
    volume_.ReadSectors(rest[0].sector, count * sectors, buffer.data());
    for (std::size_t i = 0; i < count; ++i) {
      const auto block = buffer.bytes().subspan(i * deferredSize_, deferredSize_);
      // The root has used up all blocks of the index, so none can be left as the child of a leaf.
      if (hasChildren(checkIndexBlock(block, rest[i].vcn, units))) throw CorruptIndex();
    }
    rest = rest.subspan(count);
  }
  deferred_.clear();
}

}  // namespace resizer::Ntfs
