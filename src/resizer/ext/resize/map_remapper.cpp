/*
 * Renumbers the block pointers in inodes and their trees after a plan has moved the blocks.
 * PlanExtentRebuild() has to run first: it finds the files whose split extents would overflow a
 * leaf, reserves blocks for them in fragmented_ and notes their old tree blocks in oldTrees_.
 * RemapInodeRoot() and RemapTreeBlock() change the other maps in place and leave these alone.
 * RebuildFragmentedExtents() comes last, as it reads the inodes and old trees back from the
 * destination.
 */
#include "resizer/ext/resize/map_remapper.h"

#include "resizer/ext/extent_node.h"
#include "resizer/ext/inode_blocks.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/ext/writing/indirects_builder.h"

namespace resizer::Ext {

namespace {

/// Also notes how the extents are shared among the leaves.
class InodeLocationProcessorEx : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;

  struct Leaf {
    std::size_t extents, capacity;
  };
  std::vector<Leaf> leaves;

  InodeBlocks LocateInodeEx(const Inode& inode) {
    // The root lies in the inode and is noted before the tree's blocks. planFile() needs the
    // leaves in the order of the file's extents.
    noteLeaf(inode.map());
    WalkExtentTree(inode.map());
    return take();
  }

 private:
  void noteLeaf(std::span<const std::byte> area) {
    const auto node = ExtentNode::in(area);
    // Only leaves can overflow, because an inner node keeps its number of entries when it is
    // remapped.
    if (node && node->depth() == 0) leaves.push_back({node->size(), ExtentNode::capacityOf(area.size())});
  }

  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override {
    InodeLocationProcessor::OnBlock(block, mapContents);
    noteLeaf(mapContents);
  }
};

}  // namespace

// Maps that are changed where they stand.

void MapRemapper::RemapRun(const BlockRun& run, BlockRunList& pieces) const {
  BlockRun piece;
  for (std::uint64_t done = 0; done < run.length;) {
    // The plan answers how much of the rest moves as one. If 10 blocks at 1000 go to 5000 for the
    // first 4 and to 9000 for the others, two pieces come out, the second with its logical start 4
    // higher. Stretches that meet again are joined.
    const RemapPlan::Stretch stretch = plan_.remapStretch(run.physical + done, run.length - done);
    const BlockRun next{run.logical + done, stretch.first, static_cast<std::uint32_t>(stretch.length), run.isUnwritten};
    if (done != 0 && piece.isContinuedBy(next)) {
      piece.length += next.length;
    } else {
      if (done != 0) pieces.insert(piece);
      piece = next;
    }
    done += stretch.length;
  }
  pieces.insert(piece);
}

BlockRunList MapRemapper::RemapRunList(std::span<const BlockRun> runs) const {
  BlockRunList pieces;
  for (const BlockRun& run : runs) RemapRun(run, pieces);
  return pieces;
}

void MapRemapper::RemapExtentNode(std::span<std::byte> area) const {
  const auto node = ExtentNode::in(area);
  if (!node) throw internalError("invalid extent header");
  // The new entries are gathered apart, because the node is read from the same bytes that are
  // overwritten at the end.
  std::vector<ExtentEntry> entries;
  BlockRunList pieces;
  for (const ExtentEntry& entry : node->entries()) {
    if (node->depth() == 0) {
      RemapRun(entry.run(), pieces);
    } else {
      entries.push_back(ExtentEntry::ofChild(entry.logical.value(), plan_.RemapBlock(entry.child())));
    }
  }
  for (const BlockRun& piece : pieces.runs()) entries.push_back(ExtentEntry::of(piece));
  // planFile() has sorted out the files with such leaves, so this means that plan and remapping
  // disagree.
  if (entries.size() > ExtentNode::capacityOf(area.size())) {
    throw internalError("indirect block contents can't be remapped inplace");
  }
  ExtentNode::write(area, node->depth(), entries);
}

void MapRemapper::RemapIndirectBlock(std::span<std::byte> pointers) const {
  const std::size_t count = pointers.size() / sizeof(u32);
  const auto at = [&](std::size_t i) -> std::uint64_t { return Common::ByteView(pointers).at<u32>(4 * i)->value(); };
  for (std::size_t i = 0; i < count;) {
    const std::uint64_t first = at(i);
    std::size_t length = 1;
    while (first != 0 && i + length < count && at(i + length) == first + length) ++length;
    // A zero pointer is a hole and stays zero. Pointers 100, 101, 102, 0, 200 are looked up as a
    // run of three, a hole and a single block. If the plan answers less than the run, the rest is
    // looked up in the next round, still with its old numbers.
    const RemapPlan::Stretch stretch = first == 0 ? RemapPlan::Stretch{0, 1} : plan_.remapStretch(first, length);
    for (std::uint64_t block = stretch.first; block < stretch.first + stretch.length; ++block, ++i) {
      store(pointers.subspan(i * sizeof(u32)), u32(static_cast<std::uint32_t>(block)));
    }
  }
}

void MapRemapper::RemapInodeRoot(Inode& inode, std::uint32_t index) const {
  if (!inode.has(Inode::hasExtents)) return RemapIndirectBlock(inode.map());
  // The keys are inode indexes of the destination. A file that gets a new tree keeps its old
  // numbers here, since rebuild() translates them itself.
  if (!fragmented_.contains(plan_.RemapInode(index))) RemapExtentNode(inode.map());
}

void MapRemapper::RemapTreeBlock(std::uint64_t block, std::span<std::byte> contents) const {
  // A volume with extents can still have files with indirect blocks, so the usage map decides for
  // each block. Block numbers are those of the source, as in oldTrees_.
  if (!source_.super().has(Extents) || source_.usage().indirect.test(block)) return RemapIndirectBlock(contents);
  if (!oldTrees_.contains(block)) RemapExtentNode(contents);
}

// Trees that are built anew.

/// Answers the blocks of its new tree, if it gets one.
std::uint64_t MapRemapper::planFile(std::uint32_t index, std::span<const std::byte> record) {
  InodeLocationProcessorEx locator(source_.layout(), source_.reader());
  const InodeBlocks old = locator.LocateInodeEx(inodeIn(record));
  std::span<const BlockRun> runs = old.data.runs();
  std::uint64_t extents = 0;
  bool fits = true;
  // Each leaf is judged alone, as remapping in place cannot shift extents between leaves. A root
  // in the inode holds 4 extents, so a full one overflows as soon as a single extent is split.
  for (const InodeLocationProcessorEx::Leaf& leaf : locator.leaves) {
    const std::size_t pieces = RemapRunList(runs.first(leaf.extents)).runs().size();
    runs = runs.subspan(leaf.extents);
    extents += pieces;
    fits &= pieces <= leaf.capacity;
  }
  if (fits) return 0;

  const std::uint64_t needed = ExtentTreeBlocks(extents, source_.layout().blockSize);
  // The blocks of the old tree are used again: if 3 are needed and the old tree has 1, only 2 are
  // allocated; if it has more than needed, none.
  const std::uint64_t further = needed - std::min<std::uint64_t>(needed, old.map.size());
  if (further > plan_.blocksLeft()) throw internalError("incorrectly calculated resize reserve!!!");
  // The entry is made even without further blocks, because its presence marks the file for
  // rebuilding.
  fragmented_[plan_.RemapInode(index)] = plan_.AllocateBlocks(further);
  oldTrees_.insert(old.map.begin(), old.map.end());
  return needed;
}

// Answers how many blocks RebuildFragmentedExtents() has to write at most: those of the new trees
// and the inode table blocks that hold their roots.
std::uint64_t MapRemapper::PlanExtentRebuild() {
  if (!source_.super().has(Extents) || plan_.DI.size() + plan_.DU.size() == 0) return 0;
  std::uint64_t blocks = 0;
  const Bitmap& inodes = source_.usage().inodes;
  source_.forEachInode(&inodes, [&](std::uint32_t index, std::span<const std::byte> record) {
    const Inode inode = inodeIn(record);
    // Indexes count from 0 but inode numbers from 1.
    const bool isCarried = inodes.test(index) && index + 1 != Inode::badBlocks && index + 1 != Inode::resize;
    if (isCarried && inode.has(Inode::hasExtents) && hasMap(inode, source_.super())) blocks += planFile(index, record);
  });
  // A table block counts once however many of its inodes change: with 16 inodes per block, indexes
  // 3, 5 and 20 touch two.
  std::set<std::uint32_t> tableBlocks;
  for (const auto& file : fragmented_) tableBlocks.insert(file.first / source_.layout().inodesPerBlock);
  return blocks + tableBlocks.size();
}

/// The inode and its old tree still have the numbers of the source.
void MapRemapper::rebuild(Inode& inode, std::vector<std::uint64_t> blocks, BlockGatherer& out) {
  if (!inode.has(Inode::hasExtents)) throw internalError("not extent-based inode is marked as fragmented");
  // The old tree names its blocks by source numbers, but they are read from where the plan has put
  // them.
  const InodeBlocks old = locateInode(inode, source_.layout(), [&](std::uint64_t block, std::byte* buffer) {
    destination_.ReadBlocks(plan_.RemapBlock(block), 1, buffer);
  });
  const BlockRunList extents = RemapRunList(old.data.runs());
  const std::uint32_t blockSize = source_.layout().blockSize;
  // The old tree's blocks go behind the newly allocated ones, under their new numbers. What the
  // new tree does not need is given back from the end: with 2 old blocks and 1 needed, one is
  // released.
  for (const std::uint64_t block : old.map) blocks.push_back(plan_.RemapBlock(block));
  for (const auto needed = ExtentTreeBlocks(extents.runs().size(), blockSize); blocks.size() > needed;
       blocks.pop_back()) {
    plan_.release(blocks.back());
  }
  BuildIndirects(inode, extents, blocks, blockSize, [&](std::uint64_t block) { return out.add(block); });
  const Superblock& super = destination_.super();
  // The inode's block count covers data, tree and the block of its attributes, so it can be set
  // only once the surplus is released.
  setInodeBlocks(inode, super, extents.mappedBlocks() + blocks.size() + (GetFileAclBlock(inode, super) != 0));
}

void MapRemapper::RebuildFragmentedExtents(BlockGatherer& out) {
  const Layout& layout = destination_.layout();
  Fdisk::AlignedBuffer table(layout.blockSize);
  // Relies on fragmented_ being ordered by index: files of one table block then follow each other,
  // and the block is read and written once for all of them.
  for (auto file = fragmented_.begin(); file != fragmented_.end();) {
    const std::uint32_t tableIndex = file->first / layout.inodesPerBlock;
    const std::uint64_t block = destination_.groups().tableBlock(tableIndex);
    destination_.ReadBlocks(block, 1, table.data());
    for (; file != fragmented_.end() && file->first / layout.inodesPerBlock == tableIndex; ++file) {
      // With 16 inodes of 256 bytes per block, index 35 lies in table block 2 at byte 768.
      const std::span<std::byte> record = table.bytes().subspan(file->first % layout.inodesPerBlock * layout.inodeSize);
      Inode inode = inodeIn(record);
      rebuild(inode, file->second, out);
      store(record, inode);
    }
    std::ranges::copy(table.bytes(), out.add(block).begin());
  }
  out.flush();
}

}  // namespace resizer::Ext
