/*
 * Recounts the places where an index names its blocks once the size of a cluster changes.
 * rescaleIndexRoot changes a root in memory and has to come first, because RemapIndexBlocks takes
 * the new count of units from the root on the destination and the old one from the source's
 * geometry. sectorsToRescale adds up from counters alone how much this touches.
 */
#include "resizer/ntfs/moving/index_remap.h"

#include <numeric>

#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

static void rescaleChildren(std::span<std::byte> node, const IndexEntries& entries, std::uint32_t from,
                            std::uint32_t to) {
  if (!hasChildren(entries)) return;
  // Dividing first gives the block's index: child 6 with 2 units a block is block 3, and with 4
  // units becomes 12.
  for (const IndexEntry& entry : entries) overwrite(node, entry.childPlace, bytesOf(u64(entry.child / from * to)));
}

bool rescaleIndexRoot(std::span<std::byte> root, const Geometry& from, const Geometry& to) {
  RootNode node = CheckIndexRoot(Common::ByteView(root), from);
  const std::uint32_t units = ClustersPerIndexBlock(to.clusterSize(), node.header.blockSize.value());
  if (units == node.header.blockUnits) return false;
  // The header keeps the units in a single byte.
  if (units > UINT8_MAX) throw FullCopyingRequired();
  // Must run while the header still tells the old units.
  rescaleChildren(root.subspan(sizeof node.header), node.entries, node.header.blockUnits, units);
  node.header.blockUnits = static_cast<std::uint8_t>(units);
  overwrite(root, 0, bytesOf(node.header));
  return true;
}

void RemapIndexBlocks(TableWriter& destination, AttributeListReader& file, const Geometry& from) {
  file.EnumAttrs(AttributeType::IndexRoot, [&](const Attribute& attribute) {
    const RootNode root = CheckIndexRoot(attribute, file.table().geometry());
    const std::uint32_t size = root.header.blockSize.value(), units = root.header.blockUnits;
    const std::uint32_t oldUnits = ClustersPerIndexBlock(from.clusterSize(), size);
    if (!hasChildren(root.entries) || units == oldUnits) return;
    const IndexBlocks blocks(file, std::u16string(attribute.name), size);
    blocks.forEachBatch([&](std::uint64_t first, std::span<std::byte> batch) {
      const std::uint64_t count = batch.size() / size;
      std::uint64_t unchanged = 0;
      for (std::uint64_t number = first; number < first + count; ++number) {
        const std::span<std::byte> block = batch.subspan((number - first) * size, size);
        // The block still carries its old number, so it is checked against that.
        const IndexEntries entries = checkIndexBlock(block, number * oldUnits, oldUnits);
        // Block 0 keeps its number, and without children nothing else changes, so it is left out
        // of the write.
        if (number == 0 && !hasChildren(entries)) unchanged = 1;
        overwrite(block, offsetof(IndexBlock, vcn), bytesOf(u64(number * units)));
        rescaleChildren(block.subspan(sizeof(IndexBlock)), entries, oldUnits, units);
        // Comes after the last change to the block, whose sector ends the update sequence covers.
        PatchRecord(block);
      }
      destination.WriteRunlistSectors(blocks.runs(), (first + unchanged) * blocks.blockSectors(),
                                      (count - unchanged) * blocks.blockSectors(), batch.data() + unchanged * size);
    });
  });
}

std::uint64_t sectorsToRescale(const SizeClasses& counters, const Geometry& from, const Geometry& to) {
  if (from.clusterSectors == to.clusterSectors) return 0;
  // A block smaller than a cluster is counted in 512 bytes: just as it is with clusters of that size.
  const auto [smaller, larger] = std::minmax(from.clusterSectors, to.clusterSectors);
  const int smallest = sizeClassOf(smaller, from.sectorSize);
  const int first = smallest < 0 ? sizeClassOf(larger, from.sectorSize) : smallest;
  return std::accumulate(counters.begin() + first, counters.end(), std::uint64_t{0});
}

}  // namespace resizer::Ntfs
