/*
 * Maps blocks of a file through direct pointers in the inode and through blocks of pointers up to
 * three levels deep. A Slot names one pointer and the file blocks below it, and the work moves
 * from slot to slot. TopSlot picks the slot in the inode, and Descend follows it to a data pointer
 * or to the first zero pointer, which is a hole. Writes add the missing levels from there down.
 * Removal first collects and checks what it will free, then clears pointers and frees blocks.
 */
#include "fsdrivers/ext/legacy_location_processor.h"

#include <limits>

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

using Ext::Inode;
using Ext::u32;

/// The place of a pointer, and the blocks of the file that lie below it.
struct LegacyLocationProcessor::Slot {
  BlockRef node;  // null: the inode
  std::uint64_t index;
  // The file blocks below it run from first to first + span - 1. A span of 1 means that the
  // pointer leads to data.
  std::uint64_t first, span;

  /// ahead: that of a later slot of the same node.
  std::uint32_t pointer(ConstBlockMap map, std::uint64_t ahead = 0) const {
    return (node ? node.view() : Common::ByteView(map)).at<u32>((index + ahead) * sizeof(u32)).value().value();
  }
  /// This one and those behind it that span as much.
  std::uint64_t peers() const {
    if (node) return node.bytes().size() / sizeof(u32) - index;
    // Each indirect pointer in the inode spans a different amount, so it counts alone, and a run
    // of direct ones must end before the first of them.
    return index < Inode::directBlocks ? Inode::directBlocks - index : 1;
  }
  /// The slot for a block of the file, in the node that this one points to.
  Slot below(BlockRef child, std::uint64_t logical) const {
    // With 1024 pointers in a block, the slot at 1036 spans 1048576 blocks and each child 1024.
    // For block 5000 the child index is (5000 - 1036) / 1024 = 3, and its slot starts at 1036 + 3
    // * 1024 = 4108.
    const std::uint64_t each = span / (child.bytes().size() / sizeof(u32)), childIndex = (logical - first) / each;
    return {std::move(child), childIndex, first + childIndex * each, each};
  }
  Slot next() const { return {node, index + 1, first + span, span}; }
};

/// Found whole before anything changes: a damaged map must not lose a part of its blocks.
struct LegacyLocationProcessor::Removal {
  std::uint64_t first, end;
  std::vector<Slot> emptied;
  std::vector<resizer::BlockRun> freed;
  std::uint64_t freedBlocks = 0;
  // Blocks of pointers seen so far; one that turns up twice means a loop or a shared node.
  std::set<std::uint64_t> visited;

  void add(std::uint64_t block) {
    ++freedBlocks;
    if (!freed.empty() && freed.back().physical + freed.back().length == block) {
      ++freed.back().length;
    } else {
      freed.push_back({0, block, 1});
    }
  }
};

std::uint64_t LegacyLocationProcessor::pointersPerBlock() const { return driver_.layout().blockSize / sizeof(u32); }

std::uint64_t LegacyLocationProcessor::GetMaxBlocks() const {
  const std::uint64_t pointers = pointersPerBlock();
  // With 4096-byte blocks this is 12 + 1024 + 1048576 + 1073741824 = 1074791436.
  return Inode::directBlocks + pointers + pointers * pointers + pointers * pointers * pointers;
}

std::uint64_t LegacyLocationProcessor::GetFirstBlock(ConstBlockMap map) const {
  for (std::size_t place = 0; place < map.size(); place += sizeof(u32)) {
    if (const std::uint32_t block = Common::ByteView(map).at<u32>(place)->value()) return block;
  }
  return 0;
}

LegacyLocationProcessor::Slot LegacyLocationProcessor::TopSlot(std::uint64_t logical) const {
  if (logical >= GetMaxBlocks()) throw FileBadPosition();
  if (logical < Inode::directBlocks) return {{}, logical, logical, 1};
  Slot slot{{}, Inode::directBlocks, Inode::directBlocks, pointersPerBlock()};
  while (logical - slot.first >= slot.span) {
    slot = slot.next();
    slot.span *= pointersPerBlock();
  }
  return slot;
}

LegacyLocationProcessor::Slot LegacyLocationProcessor::Descend(ConstBlockMap map, std::uint64_t logical,
                                                               MappingPathCache& path) const {
  Slot slot = TopSlot(logical);
  for (unsigned level = 0; slot.span > 1 && slot.pointer(map) != 0; ++level) {
    slot = slot.below(path.GetLevelBlock(slot.pointer(map), level), logical);
  }
  return slot;
}

Mapping LegacyLocationProcessor::MappingAt(ConstBlockMap map, const Slot& slot, std::uint64_t logical) const {
  const std::uint64_t block = slot.pointer(map), peers = slot.peers();
  std::uint64_t count = 1;
  while (count < peers && slot.pointer(map, count) == (block == 0 ? 0 : block + count)) ++count;
  if (block != 0) return {block, count};
  // A zero pointer higher up stands for all the blocks below it. If the first indirect pointer is
  // zero, block 100 gets a hole of 12 + 1024 - 100 = 936.
  return {std::nullopt, slot.first + count * slot.span - logical};
}

Mapping LegacyLocationProcessor::Lookup(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const {
  return MappingAt(map, Descend(map, logical, path), logical);
}

void LegacyLocationProcessor::SetPointer(BlockMap map, const Slot& slot, std::uint64_t block) {
  const std::span<std::byte> node = slot.node ? driver_.ChangeFileBlock(slot.node, WritePhase::records) : map;
  const u32 pointer(static_cast<std::uint32_t>(block));
  std::memcpy(&node[slot.index * sizeof pointer], &pointer, sizeof pointer);
}

InodeLocationProcessor::Mapped LegacyLocationProcessor::MapForWrite(BlockMap map, std::uint64_t logical,
                                                                    std::uint64_t count, bool isUnwritten,
                                                                    MappingPathCache& path) {
  // A pointer has no place to mark its block as unwritten.
  if (isUnwritten) throw FileNotSupported();
  Slot slot = Descend(map, logical, path);
  const Mapping old = MappingAt(map, slot, logical);
  if (old.block) return {*old.block, std::min(old.length, count), 0};

  std::vector<std::uint64_t> nodes;
  // One node for each level between the empty slot and the data: with 1024 pointers in a block, a
  // span of 1048576 needs two, 1024 needs one, and 1 needs none.
  for (std::uint64_t span = slot.span; span > 1; span /= pointersPerBlock()) nodes.emplace_back();
  ExtfsBlockAllocator& allocator = driver_.GetBlockAllocator();
  allocator.Require(nodes.size() + 1);
  for (std::uint64_t& node : nodes) node = allocator.AllocateObject();
  // The run must not leave the lowest new node: for block 100 below the slot at 12, that leaves
  // 1024 - 88 = 936.
  const std::uint64_t room =
      nodes.empty() ? old.length : pointersPerBlock() - (logical - slot.first) % pointersPerBlock();
  const auto data = allocator.AllocateRun(static_cast<std::uint32_t>(std::min(count, room)));

  const auto isOutOfReach = [](std::uint64_t block) { return block > std::numeric_limits<std::uint32_t>::max(); };
  // Pointers have 32 bits, so a higher block can't be stored. Nothing refers to the new blocks
  // yet, and giving them back undoes everything.
  if (isOutOfReach(data.first + data.count - 1) || std::ranges::any_of(nodes, isOutOfReach)) {
    for (const std::uint64_t node : nodes) allocator.FreeObject(node);
    allocator.FreeRun(data.first, data.count);
    throw FileDiskFull();
  }
  for (const std::uint64_t node : nodes) {
    SetPointer(map, slot, node);
    slot = slot.below(driver_.NewBlock(node), logical);
  }
  for (std::uint32_t i = 0; i < data.count; ++i, slot = slot.next()) SetPointer(map, slot, data.first + i);
  return {data.first, data.count, nodes.size() + data.count};
}

/// A block of pointers that the range covers only in part stays, also when it is empty then.
void LegacyLocationProcessor::Remove(BlockMap map, const Slot& slot, Removal& removal, bool clearsPointer) {
  const std::uint64_t block = slot.pointer(map);
  if (block == 0) return;
  const bool goesWhole = removal.first <= slot.first && slot.first + slot.span <= removal.end;
  if (slot.span > 1) {
    if (!removal.visited.insert(block).second) throw FileCorrupt();
    driver_.CheckFileBlocks(block, 1);
    Slot child = slot.below(driver_.GetBlock(block), std::max(removal.first, slot.first));
    // The pointers of a node that is itself freed aren't cleared one by one; only a node that
    // stays needs that.
    for (; child.peers() > 0 && child.first < removal.end; child = child.next())
      Remove(map, child, removal, !goesWhole);
  }
  if (!goesWhole) return;
  removal.add(block);
  // Data blocks aren't in visited, so their number is the bound against a map that repeats them.
  if (removal.freedBlocks >= driver_.layout().blockCount) throw FileCorrupt();
  if (clearsPointer) removal.emptied.push_back(slot);
}

std::uint64_t LegacyLocationProcessor::RemoveRange(BlockMap map, std::uint64_t first, std::uint64_t count,
                                                   MappingPathCache& path) {
  Removal removal{first, first + count};
  for (std::uint64_t logical = first; logical < removal.end;) {
    const Slot top = TopSlot(logical);
    Remove(map, top, removal, true);
    logical = top.first + top.span;
  }
  for (const resizer::BlockRun& run : removal.freed) driver_.CheckFileBlocks(run.physical, run.length);
  // Pointers are cleared before their blocks are freed, so that none is left leading to a free
  // block.
  for (const Slot& slot : removal.emptied) SetPointer(map, slot, 0);
  return FreeRuns(removal.freed, path);
}

}  // namespace extfs
