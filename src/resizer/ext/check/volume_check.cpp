#include "resizer/ext/check/volume_check.h"

#include "fdisk/buffer.h"
#include "resizer/ext/attribute_block.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

namespace {

/// Header, entries and values lie in the block and beside one another.
bool isSoundAttributeBlock(Common::ByteView block) {
  if (!block.at<AttributeBlockHeader>(0)->isValid()) return false;
  Bitmap taken(block.size());
  const auto take = [&](std::uint64_t first, std::uint64_t size) {
    if (first + size > taken.size() || taken.CountSet(first, first + size) != 0) return false;
    taken.SetRange(first, first + size, true);
    return true;
  };
  std::size_t place = sizeof(AttributeBlockHeader);
  take(0, place);
  for (auto next = block.at<u32>(place); next && next->value() != 0; next = block.at<u32>(place)) {
    const auto entry = block.at<AttributeEntry>(place);
    if (!entry || entry->prefix == 0 || entry->valueInode.value() != 0 || !take(place, entry->size())) return false;
    if (entry->valueSize.value() != 0 && !take(entry->valuePlace.value(), entry->valueSize.value())) return false;
    place += entry->size();
  }
  return take(place, sizeof(u32));
}

}  // namespace

std::optional<std::uint64_t> protectionBlockOf(const ExtProcessor& volume) {
  const Superblock& super = volume.super();
  if (!super.has(MountProtection)) return std::nullopt;
  const std::uint64_t block = super.protectionBlockLow.value() | std::uint64_t{super.protectionBlockHigh.value()} << 32;
  if (!volume.metadata().isForFiles(block, 1)) throw InvalidBlockList();
  return block;
}

VolumeCheck::VolumeCheck(ExtProcessor& volume)
    : volume_(volume),
      layout_(volume.layout()),
      usage_(volume.usage()),
      findings_(layout_),
      folders_(layout_.groupCount) {
  usage_.plain = volume.BuildMetadataBitmap();
  if (const auto block = protectionBlockOf(volume)) usage_.plain.SetRange(*block, *block + 1, true);
  usage_.fixup.Resize(layout_.blockCount);
  usage_.indirect.Resize(0);
  usage_.attributeReferences = SparseCounter(volume.super().has(ExtendedAttributes) ? layout_.blockCount : 0);
  usage_.attributeReferencesToDrop.clear();

  if (usage_.isFiltered) {
    if (usage_.inodes.size() != layout_.inodeCount) throw CorruptInodeBitmap();
    usage_.inodes.SetRange(0, layout_.reservedInodes, true);
  } else {
    usage_.inodes = volume.readInodeBitmap();
  }
  for (const std::uint32_t index : usage_.orphansToDelete) {
    if (!usage_.isFiltered && !usage_.inodes.test(index)) throw CorruptInodeBitmap();
    usage_.inodes.SetRange(index, index + 1, false);
  }
  const std::uint32_t journal = volume.census().journalInode;
  if (usage_.inodes.FindNthClear(0, 0) < layout_.reservedInodes || (journal != 0 && !usage_.inodes.test(journal - 1))) {
    throw CorruptInodeBitmap();
  }
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    const std::uint64_t end = std::uint64_t{group + 1} * layout_.inodesPerGroup;
    if (usage_.inodes.CountSet(end - volume.groups().GetUnusedInodes(group), end) != 0) throw CorruptInodeBitmap();
  }
}

// Inodes.

InodeState VolumeCheck::stateOf(std::uint32_t index, Depth depth) const {
  if (!usage_.inodes.test(index)) return usage_.isOrphanToDelete(index) ? InodeState::orphan : InodeState::free;
  // A filtered copy may lack links of the chain of orphans.
  return depth == Depth::dropping || usage_.isOrphanToTruncate(index) ? InodeState::unsettled : InodeState::inUse;
}

void VolumeCheck::scanInodes(Depth depth) {
  const bool isSelective = usage_.isFiltered || (depth == Depth::owners && usage_.orphansToDelete.empty());
  volume_.forEachInode(isSelective ? &usage_.inodes : nullptr, [&](std::uint32_t index, auto record) {
    const InodeAtHand inode{index, stateOf(index, depth), record};
    const bool isKept = usage_.inodes.test(index);
    if (usage_.isFiltered && !isKept) return;
    if (inode.state == InodeState::free && inodeIn(record).links.value() == 0) return;
    if (depth == Depth::owners) FastCheckInodeProcessor(volume_, inode, findings_).Process();
    if (depth == Depth::all) FullCheckInodeProcessor(volume_, inode, findings_).Process();
    if (depth == Depth::dropping) FixCheckInodeProcessor(volume_, inode, findings_).Process();
    folders_[index / layout_.inodesPerGroup] += isKept && inodeIn(record).type() == Inode::folder;
  });
}

void VolumeCheck::checkLinks() {
  usage_.linksToDrop = SparseCounter(usage_.isFiltered ? layout_.inodeCount : 0);
  forEachSetRun(usage_.inodes, 0, layout_.inodeCount, [&](std::uint64_t first, std::uint64_t end) {
    for (auto index = static_cast<std::uint32_t>(first); index < end; ++index) {
      const bool isRoot = index + 1 == Inode::rootFolder, isReserved = index < layout_.reservedInodes;
      if (findings_.named.test(index) == isReserved) throw InconsistentLinkCount();
      if (findings_.uncountedFolders.contains(index)) continue;
      const std::int64_t surplus = 1 - findings_.links.get(index);
      if (surplus == 0 || (surplus > 0 && isReserved && !isRoot)) continue;
      if (surplus < 0 || !usage_.isFiltered) throw InconsistentLinkCount();
      usage_.linksToDrop.add(index, surplus);
    }
  });
}

void UpdateLinkCount(const Usage& usage, std::uint32_t index, Inode& inode) {
  const std::int64_t dropped = usage.linksToDrop.get(index);
  if (dropped == 0) return;
  if (dropped >= inode.links.value()) throw internalError("failed to update link count");
  inode.links = static_cast<std::uint16_t>(inode.links.value() - dropped);
}

// Blocks of attributes.

void VolumeCheck::checkAttributeBlocks() {
  Fdisk::AlignedBuffer contents(layout_.blockSize);
  const Common::ByteView view(contents.bytes());
  forEachSetRun(usage_.attributeReferences.notZero(), 0, layout_.blockCount, [&](std::uint64_t block, auto end) {
    for (; block < end; ++block) {
      volume_.ReadBlocks(block, 1, contents.data());
      if (!isSoundAttributeBlock(view)) throw CorruptAttributeList();
      const std::int64_t surplus =
          view.at<AttributeBlockHeader>(0)->references.value() - usage_.attributeReferences.get(block);
      const auto ofOrphans = usage_.attributeReferencesToDrop.find(block);
      const std::int64_t explained = ofOrphans == usage_.attributeReferencesToDrop.end() ? 0 : ofOrphans->second;
      if (surplus < 0 || (!usage_.isFiltered && surplus != explained)) throw InconsistentLinkCount();
      if (surplus > 0) usage_.attributeReferencesToDrop[block] = static_cast<std::uint32_t>(surplus);
    }
  });
}

void dropAttributeReferences(std::span<std::byte> block, std::uint32_t count) {
  auto header = *Common::ByteView(block).at<AttributeBlockHeader>(0);
  if (!header.isValid()) throw CorruptAttributeList();
  if (count >= header.references.value()) throw internalError("failed to update link count");
  header.references = header.references.value() - count;
  store(block, header);
}

// All blocks.

bool VolumeCheck::checkBlockBitmaps() const {
  bool hasLeaked = false;
  volume_.forEachBlockBitmap([&](std::uint32_t group, const Bitmap& marked) {
    const std::uint64_t start = layout_.groupStart(group), length = layout_.groupLength(group);
    if (marked.FindNthClear(length, 0) < layout_.blocksPerGroup) throw CorruptBlockBitmap();
    for (std::uint64_t bit = 0; bit < length; bit += 64) {
      const std::uint64_t surplus = 64 - std::min<std::uint64_t>(64, length - bit);
      const std::uint64_t stated = marked.wordFrom(bit) << surplus;
      const std::uint64_t used = usage_.blocks().wordFrom(start + bit) << surplus;
      if (used & ~stated) throw CorruptBlockBitmap();
      hasLeaked |= stated != used;
    }
  });
  return hasLeaked;
}

void VolumeCheck::releaseOrphans() {
  for (const MetadataAreas::Area& area : findings_.orphanBlocks) {
    usage_.plain.SetRange(area.first, area.end, false);
    usage_.fixup.SetRange(area.first, area.end, false);
  }
  std::erase_if(usage_.attributeReferencesToDrop, [&](const auto& entry) {
    const bool isNobodys = usage_.attributeReferences.get(entry.first) == 0;
    if (isNobodys) usage_.plain.SetRange(entry.first, entry.first + 1, false);
    return isNobodys;
  });
}

std::uint64_t VolumeCheck::minimalEnd() const {
  const GroupTable& groups = volume_.groups();
  const std::uint64_t lastInode = usage_.inodes.FindNthSet(0, usage_.inodes.CountSet() - 1, layout_.inodeCount);
  const std::uint64_t tableBlocks = lastInode / layout_.inodesPerBlock + 1;
  const std::uint32_t group =
      std::max(static_cast<std::uint32_t>(lastInode / layout_.inodesPerGroup), layout_.groupOf(findings_.highestBlock));
  const std::uint64_t end =
      std::max({findings_.highestBlock, groups.GetBlockBitmapBlock(group), groups.GetInodeBitmapBlock(group)}) + 1;
  if (group != 0) return std::max(end, groups.GetInodeTableBlock(group) + layout_.inodeTableBlocks);
  return std::max(
      {end, tableBlocks * layout_.inodesPerBlock + layout_.firstDataBlock, groups.GetInodeTableBlock(0) + tableBlocks});
}

}  // namespace resizer::Ext
