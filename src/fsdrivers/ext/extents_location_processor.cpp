/*
 * Translates blocks of a file to blocks of the volume through an extent tree, and changes the tree
 * when blocks are added or removed. Reads go down from the root with Descend and end in
 * LookupInLeaf. Writes take the same way, work out the leaf's new entries in memory, make sure of
 * the space for splits, and then Store them from the leaf upwards. Removal and compaction build a
 * new tree from the extents that stay. Nodes that drop out are freed only after the new form is
 * written.
 */
#include "fsdrivers/ext/extents_location_processor.h"

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

using Ext::ExtentEntry;
using Ext::ExtentNode;
using resizer::BlockRun;

namespace {

ExtentNode parse(std::span<const std::byte> area) {
  const std::optional<ExtentNode> node = ExtentNode::in(area);
  if (!node) throw FileCorrupt();
  return *node;
}

/// A leaf's entries with a run in place of whatever they had for its blocks. Neighbours that can be one are joined.
std::vector<ExtentEntry> withRun(const ExtentNode& leaf, const BlockRun& run) {
  // One entry can become three: if blocks 0 to 99 are unwritten and 10 to 19 get written, the
  // pieces are 0-9, 10-19 and 20-99. A leaf can thus grow by two entries at once.
  std::vector<BlockRun> pieces;
  const auto add = [&](const BlockRun& piece) {
    if (piece.length == 0) return;
    if (!pieces.empty() && piece.logical < pieces.back().end()) throw FileCorrupt();
    if (pieces.empty() || !pieces.back().isContinuedBy(piece) ||
        pieces.back().length + piece.length > ExtentEntry::longestOf(piece.isUnwritten)) {
      return pieces.push_back(piece);
    }
    pieces.back().length += piece.length;
  };
  const std::vector<ExtentEntry> old = leaf.entries();
  for (const ExtentEntry& entry : old) add(entry.run().part(0, run.logical));
  add(run);
  for (const ExtentEntry& entry : old) add(entry.run().part(run.end(), entry.run().end()));

  std::vector<ExtentEntry> entries;
  for (const BlockRun& piece : pieces) entries.push_back(ExtentEntry::of(piece));
  return entries;
}

}  // namespace

std::uint64_t ExtentsLocationProcessor::GetFirstBlock(ConstBlockMap map) const {
  const ExtentNode root = parse(map);
  if (root.size() == 0) return 0;
  return root.depth() == 0 ? root[0].run().physical : root[0].child();
}

ExtentsLocationProcessor::Way ExtentsLocationProcessor::Descend(ConstBlockMap map, std::uint64_t logical,
                                                                MappingPathCache& path) const {
  if (logical >= GetMaxBlocks()) throw FileBadPosition();
  Way way{{{{}, parse(map)}}, GetMaxBlocks()};
  if (way.steps[0].node.depth() >= GetMaxDepth()) throw FileCorrupt();
  for (unsigned level = 0; way.steps.back().node.depth() > 0; ++level) {
    Step& parent = way.steps.back();
    // A block before the first key still goes to the first child, so the index can't fall below 0.
    parent.index = std::max<std::size_t>(parent.node.countUpTo(logical), 1) - 1;
    if (parent.index + 1 < parent.node.size()) {
      // Keys narrow the end on the way down. With root keys 0, 1000 and 2000, block 1500 takes the
      // second child and the end is 2000; if that child has keys 1000 and 1600, the end becomes
      // 1600.
      way.end = std::min<std::uint64_t>(way.end, parent.node[parent.index + 1].logical.value());
    }
    BlockRef block = path.GetLevelBlock(parent.node[parent.index].child(), level);
    const ExtentNode child = parse(block.bytes());
    // The depth must fall by one at each step, which also ends the descent when a damaged tree
    // points back to itself.
    if (child.depth() + 1 != parent.node.depth()) throw FileCorrupt();
    way.steps.push_back({std::move(block), child});
  }
  return way;
}

Mapping ExtentsLocationProcessor::LookupInLeaf(const Way& way, std::uint64_t logical) {
  const ExtentNode& leaf = way.steps.back().node;
  // Only the last extent that starts at or before the block is tried. If it ends too early, the
  // block is in a hole: between extents 0-9 and 20-29, block 12 gives a hole of 8. Behind the
  // leaf's last extent the hole goes on to the end that Descend found.
  const std::size_t next = leaf.countUpTo(logical);
  if (next > 0) {
    const BlockRun extent = leaf[next - 1].run(), rest = extent.part(logical, extent.end());
    if (extent.physical == 0) throw FileCorrupt();
    if (rest.length > 0) return {rest.physical, rest.length, rest.isUnwritten};
  }
  const std::uint64_t end = next < leaf.size() ? std::min<std::uint64_t>(leaf[next].logical.value(), way.end) : way.end;
  if (end <= logical) throw FileCorrupt();
  return {std::nullopt, end - logical};
}

Mapping ExtentsLocationProcessor::Lookup(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const {
  return LookupInLeaf(Descend(map, logical, path), logical);
}

// ---- Adding

/// A block for the leaf that overflows, and one for each node above it that is full.
std::uint64_t ExtentsLocationProcessor::BlocksForSplit(const Way& way) const {
  // If this reaches the number of steps, the root is full too, and its entries will move down into
  // a new node. A full node under a root with room makes it 2.
  std::uint64_t blocks = 1;
  for (auto step = way.steps.rbegin() + 1; step != way.steps.rend(); ++step, ++blocks) {
    if (step->node.size() < ExtentNode::capacityOf(step->block ? step->block.bytes().size() : BlockMap::extent)) break;
  }
  return blocks;
}

// A hole gets new blocks; blocks in the other state, written or unwritten, keep their place and
// only change state. The answer stays within one extent or hole, so it may cover less than was
// asked for. Its last number is the net growth in blocks, tree nodes included.
InodeLocationProcessor::Mapped ExtentsLocationProcessor::MapForWrite(BlockMap map, std::uint64_t logical,
                                                                     std::uint64_t count, bool isUnwritten,
                                                                     MappingPathCache& path) {
  Way way = Descend(map, logical, path);
  const Mapping old = LookupInLeaf(way, logical);
  count = std::min(count, old.length);
  if (old.block && old.isUnwritten == isUnwritten) return {*old.block, count, 0};

  ExtfsBlockAllocator& allocator = driver_.GetBlockAllocator();
  const std::uint64_t forSplit = BlocksForSplit(way);
  BlockRun run{logical, old.block.value_or(0), 0, isUnwritten};
  run.length = static_cast<std::uint32_t>(std::min<std::uint64_t>(count, ExtentEntry::longestOf(isUnwritten)));
  if (!old.block) {
    // The data leaves the tree what it may need. The volume's last blocks go one by one.
    const std::uint64_t spare = std::max(driver_.freeBlocks(), forSplit + 1) - forSplit;
    // With 100 free blocks and 2 for splits the data may have 98; with 2 free it still asks for 1,
    // since the leaf may not overflow at all.
    const auto data = allocator.AllocateRun(static_cast<std::uint32_t>(std::min<std::uint64_t>(run.length, spare)));
    run.physical = data.first;
    run.length = data.count;
  }
  const Step& leaf = way.steps.back();
  std::vector<ExtentEntry> entries = withRun(leaf.node, run);
  const bool overflows = entries.size() > ExtentNode::capacityOf(leaf.block ? leaf.block.bytes().size() : map.size());
  const bool isTooDeep = forSplit == way.steps.size() && way.steps.size() == GetMaxDepth();
  // The tree hasn't changed yet, so giving the new data blocks back undoes everything. Blocks that
  // were to change their state were there before and stay.
  if (overflows && (driver_.freeBlocks() < forSplit || isTooDeep)) {
    if (!old.block) allocator.FreeRun(run.physical, run.length);
    throw FileDiskFull();
  }
  const bool isAppending = !old.block && logical + old.length == GetMaxBlocks();
  std::vector<BlockRun> replaced;
  std::uint64_t newNodes = Store(map, way, std::move(entries), isAppending, replaced);
  if (!replaced.empty()) {
    way.steps.clear();  // holds them
    newNodes -= FreeRuns(replaced, path);
  }
  return {run.physical, run.length, newNodes + (old.block ? 0 : run.length)};
}

ExtentEntry ExtentsLocationProcessor::NewNode(unsigned depth, std::span<const ExtentEntry> entries) {
  const std::uint64_t block = driver_.GetBlockAllocator().AllocateObject();
  ExtentNode::write(driver_.NewBlock(block).change(WritePhase::data), depth, entries);
  return ExtentEntry::ofChild(entries.front().logical.value(), block);
}

/// Gives the leaf of the way these entries, and splits what is too full, upwards. Answers how many blocks that took.
std::uint64_t ExtentsLocationProcessor::Store(BlockMap map, const Way& way, std::vector<ExtentEntry> entries,
                                              bool isAppending, std::vector<BlockRun>& replaced) {
  // Each level below the root may need two new blocks, one for the split-off part and one for the
  // copy, and the root may need one. This is asked before any is taken, so the choice holds for
  // the whole way up.
  const bool hasRoom = driver_.freeBlocks() >= 2 * way.steps.size();
  std::uint64_t newNodes = 0;
  for (std::size_t level = way.steps.size() - 1; level > 0; --level) {
    const Step &step = way.steps[level], &parent = way.steps[level - 1];
    // Linux wants each key to be the first of its child exactly.
    std::vector<ExtentEntry> above = parent.node.entries();
    bool changesParent = above[parent.index].logical.value() != entries.front().logical.value();
    above[parent.index].logical = entries.front().logical;
    if (entries.size() > ExtentNode::capacityOf(step.block.bytes().size())) {
      // A file that grows at its end leaves full nodes behind.
      const std::size_t kept = isAppending ? entries.size() - 1 : entries.size() - entries.size() / 2;
      // With 341 entries, appending keeps 340 and moves 1; otherwise 171 stay and 170 move. The
      // new node comes right behind the old one, so the parent's keys stay in order.
      above.insert(above.begin() + static_cast<std::ptrdiff_t>(parent.index) + 1,
                   NewNode(step.node.depth(), std::span(entries).subspan(kept)));
      entries.resize(kept);
      ++newNodes;
      changesParent = true;
    }
    // If the disk has the node, it and its parent change in one step: the parent turns to a copy.
    const bool isOnDisk = step.block.changedFor() != WritePhase::data;
    if (changesParent && isOnDisk && !isAppending && hasRoom) {
      above[parent.index] = NewNode(step.node.depth(), entries);
      // The old node is only noted here, because the way still holds its block; the caller frees
      // it after letting go of the way.
      replaced.push_back({0, step.block.first() / driver_.sectorsPerBlock(), 1});
      ++newNodes;
    } else {
      ExtentNode::write(driver_.ChangeFileBlock(step.block, WritePhase::records), step.node.depth(), entries);
    }
    if (!changesParent) return newNodes;
    entries = std::move(above);
  }
  unsigned depth = way.steps[0].node.depth();
  // The root can't split in place: all its entries move to one new node at the old depth, and the
  // root keeps a single entry one level higher.
  if (entries.size() > ExtentNode::capacityOf(map.size())) {
    entries = {NewNode(depth++, entries)};
    ++newNodes;
  }
  ExtentNode::write(map, depth, entries);
  return newNodes;
}

// ---- Removing

Ext::InodeBlocks ExtentsLocationProcessor::Locate(ConstBlockMap map) {
  return Ext::locateExtents(map, driver_.layout(), driver_.GetBlockReader());
}

/// Makes the smallest tree of these extents, which is no larger than the old one, and answers by how much it is
/// smaller. In new blocks if there are any, so that a power cut leaves one of the two.
std::uint64_t ExtentsLocationProcessor::Rebuild(BlockMap map, std::span<const BlockRun> extents,
                                                std::vector<std::uint64_t> oldNodes, MappingPathCache& path) {
  const std::uint32_t blockSize = driver_.layout().blockSize;
  std::vector<std::uint64_t> nodes(Ext::ExtentTreeBlocks(extents.size(), blockSize));
  // Both callers compare the sizes first; otherwise this could wrap below zero.
  const std::uint64_t saved = oldNodes.size() - nodes.size();
  for (const std::uint64_t node : oldNodes) driver_.CheckFileBlocks(node, 1);
  const bool hasRoom = driver_.freeBlocks() >= nodes.size();
  for (std::uint64_t& node : nodes) {
    // Without room, the new tree takes over old nodes from the back of the list, and only those
    // left over are freed below.
    node = hasRoom ? driver_.GetBlockAllocator().AllocateObject() : oldNodes.back();
    if (!hasRoom) oldNodes.pop_back();
  }
  // Keeps the node's block alive while the builder fills the bytes it was handed.
  BlockRef inHand;
  Ext::buildExtentTree(map, extents, nodes, blockSize, [&](std::uint64_t block) {
    inHand = hasRoom ? driver_.NewBlock(block) : driver_.GetBlock(block);
    return inHand.change(hasRoom ? WritePhase::data : WritePhase::records);
  });
  std::vector<BlockRun> freed;
  for (const std::uint64_t node : oldNodes) freed.push_back({0, node, 1});
  FreeRuns(freed, path);
  return saved;
}

std::uint64_t ExtentsLocationProcessor::RemoveRange(BlockMap map, std::uint64_t first, std::uint64_t count,
                                                    MappingPathCache& path) {
  Ext::InodeBlocks old = Locate(map);
  std::vector<BlockRun> kept, removed;
  for (const BlockRun& extent : old.data.runs()) {
    const auto add = [&](std::vector<BlockRun>& list, std::uint64_t from, std::uint64_t to) {
      if (const BlockRun piece = extent.part(from, to); piece.length > 0) list.push_back(piece);
    };
    // Cuts an extent in up to three: removing 20 blocks from 40 on out of 0-99 keeps 0-39 and
    // 60-99.
    add(kept, 0, first);
    add(removed, first, first + count);
    add(kept, first + count, GetMaxBlocks());
  }
  for (const BlockRun& run : removed) driver_.CheckFileBlocks(run.physical, run.length);
  if (Ext::ExtentTreeBlocks(kept.size(), driver_.layout().blockSize) > old.map.size()) {
    // The middle of an extent, and no room for its second half. Removing must not take space.
    for (const BlockRun& run : removed) driver_.ZeroBlocks(run.physical, run.length);
    return 0;
  }
  // With no extents at all the work goes on, because empty nodes may still hang below the root.
  if (removed.empty() && !kept.empty()) return 0;
  const std::uint64_t saved = Rebuild(map, kept, std::move(old.map), path);
  // The data goes back only now that the tree no longer refers to it.
  return saved + FreeRuns(removed, path);
}

/// Splits leave nodes half empty, and e2fsck reports trees that could be smaller.
std::uint64_t ExtentsLocationProcessor::Compact(BlockMap map, MappingPathCache& path) {
  if (parse(map).depth() == 0) return 0;
  Ext::InodeBlocks old = Locate(map);
  if (Ext::ExtentTreeBlocks(old.data.runs().size(), driver_.layout().blockSize) >= old.map.size()) return 0;
  return Rebuild(map, old.data.runs(), std::move(old.map), path);
}

}  // namespace extfs
