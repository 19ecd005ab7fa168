#include "fsdrivers/hfsplus/btree/special_file_with_btree.h"

#include "common/rounding.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

FileSystemDriver& SpecialFileWithBTree::asDriver(HFSPlusDriver& driver) { return driver; }

bool SpecialFileWithBTree::makeRoom(std::size_t bytes) {
  // Each record may split a node on every level.
  constexpr std::uint64_t recordsOfEdit = 2, recordsOfRemoval = 1;
  const std::uint64_t levels = header().depth.value() + 1u;
  const std::uint64_t needed = (recordsOfEdit + recordsOfRemoval) * levels + 3 * bytes / nodeSize();
  if (header().freeNodes.value() < needed && !nodes().removed().empty()) driver_.writeTreesBack();
  if (header().freeNodes.value() >= needed) return true;

  const auto blocksFor = [&](std::uint64_t size) {
    const std::uint64_t unit = std::uint64_t{GetBlocksPerNode()} * driver_.blockSize();
    return static_cast<std::uint32_t>(Common::divideUp(size, unit) * GetBlocksPerNode());
  };
  const std::uint32_t least =
      blocksFor((needed - header().freeNodes.value() + 1) * nodeSize());  // one may hold the map
  const std::uint32_t clump =
      blocksFor(std::max<std::uint64_t>(forkData_.clumpSize.value(), fork_.allocatedSize() / 4));
  // The last blocks of a volume are for its files.
  const bool isPlenty = clump > least && clump <= driver_.GetAllocationFile().available() / 4;
  return (isPlenty && ExtendTree(clump)) || ExtendTree(least);
}

/// The header names the new blocks only once they and the further extents are on the disk, and before any node does.
bool SpecialFileWithBTree::ExtendTree(std::uint32_t blocks) {
  Fork grown = fork_;
  const bool staysInPlace = extendInPlace(grown, blocks);
  if (!staysInPlace && !(id_ == NodeId::extentsFile && MoveBlocks(grown, blocks))) return false;
  grown.Write(fork_.allocatedSize(), {}, grown.allocatedSize() - fork_.allocatedSize());
  driver_.writeTreesBack();
  driver_.WriteBackDirtyBlocks();

  std::swap(fork_, grown);
  forkData_.logicalSize = fork_.allocatedSize();
  forkData_.totalBlocks = fork_.extents.totalBlocks();
  forkData_.extents = fork_.extents.GetRecord(0);
  // One that still finds room where it lies grows on in the steps of all files.
  const u32 clump = driver_.GetVolumeHeader().dataClumpSize;
  const bool hasNewExtent = fork_.extents.areas().size() == grown.extents.areas().size() + 1;
  if (!hasNewExtent && clump.value() != 0 && clump.value() % driver_.blockSize() == 0) forkData_.clumpSize = clump;
  if (!staysInPlace) driver_.GetAllocationFile().Free(grown.extents);
  driver_.writeHeaderBack();
  addNodes(static_cast<std::uint32_t>(std::min<std::uint64_t>(fork_.allocatedSize() / nodeSize(), 0xFFFFFFFF)));
  return true;
}

bool SpecialFileWithBTree::extendInPlace(Fork& grown, std::uint32_t blocks) {
  const ExtentsDescriptorArray added = driver_.GetAllocationFile().ExtendSpecialFile(*this, blocks);
  if (added.totalBlocks() == 0) return false;
  grown.extents.AppendAll(added);
  if (grown.extents.recordCount() == 1) return true;
  if (id_ != NodeId::extentsFile && driver_.GetExtentsOverflowFile().makeRoomFor(added)) {
    driver_.edit([&] {
      driver_.GetExtentsOverflowFile().StoreOverflowExtents(id_, ForkType::data, grown.extents,
                                                            fork_.extents.recordCount());
    });
    return true;
  }
  driver_.GetAllocationFile().Free(added);
  return false;
}

/// For the file that must do with the extents in the header.
bool SpecialFileWithBTree::MoveBlocks(Fork& grown, std::uint32_t blocks) {
  grown.extents = driver_.GetAllocationFile().ReallocateSpecialFile(*this, blocks);
  if (grown.extents.recordCount() != 1) {
    driver_.GetAllocationFile().Free(grown.extents);
    return false;
  }
  driver_.writeTreesBack();
  fork_.copyTo(grown);
  return true;
}

}  // namespace hfsplus
