/*
 * Works out, without writing anything, where the blocks and inodes in use by the source end up in
 * the destination. Bit tests over 64 axis positions at a time define the sets DI to FI, and
 * counting and finding by rank in them stands in for a table of blocks. The constructor checks the
 * room, orders the tables and then gives inodes their slots, which needs that order. After that,
 * AllocateBlocks and release are what still changes the state, and destBlocksUsedFrom reflects
 * both.
 */
#include "resizer/ext/resize/remap_plan.h"

namespace resizer::Ext {

namespace {

constexpr std::uint64_t allBits = ~std::uint64_t{0};

/// Of the 64 from start on, those in [first, end).
std::uint64_t bitsBetween(std::uint64_t start, std::uint64_t first, std::uint64_t end) {
  // Bit i stands for start + i, so with start 100 the range from 110 to 120 gives bits 10 to 19.
  // Shifting by 64 is undefined in C++, hence the case of its own.
  const auto below = [start](std::uint64_t limit) {
    return limit <= start ? 0 : limit - start >= 64 ? allBits : (std::uint64_t{1} << (limit - start)) - 1;
  };
  return below(end) & ~below(first);
}

/// Asks for blocks of a volume that lies at that offset on the axis.
template <class WordFrom>
std::uint64_t onAxis(std::uint64_t position, std::uint64_t offset, WordFrom wordFrom) {
  // Where the volume begins inside these 64 positions, its block 0 lies further up: at position 10
  // with offset 30, its first word moves up by 20 bits.
  if (position >= offset) return wordFrom(position - offset);
  return offset - position < 64 ? wordFrom(0) << (offset - position) : 0;
}

Bitmap findUsedTableBlocks(const ExtProcessor& source) {
  const std::uint32_t each = source.layout().inodesPerBlock;
  Bitmap used(source.layout().inodeCount / each);
  forEachSetRun(source.usage().inodes, 0, source.layout().inodeCount, [&](std::uint64_t first, std::uint64_t end) {
    // One used inode makes its whole table block used. With 16 inodes to a block, the run from 20
    // up to 40 ends with inode 39 and marks blocks 1 and 2.
    used.SetRange(first / each, (end - 1) / each + 1, true);
  });
  used.SetRange(0, source.layout().reservedTableBlocks(), false);
  return used;
}

}  // namespace

// The sets.

std::uint64_t RemapPlan::UsedSourceBlock(std::uint64_t position) const {
  return onAxis(position, axis_.source, [&](std::uint64_t block) { return source_.usage().blocks().wordFrom(block); });
}

std::uint64_t RemapPlan::UsedSourceInodeTable(std::uint64_t position) const {
  return onAxis(position, axis_.source, [&](std::uint64_t block) {
    std::uint64_t bits = 0;
    for (const MetadataAreas::Table& table : source_.metadata().tablesMeeting(block, 64)) {
      // The bitmap goes by table index, not by position. For a table that begins 8 blocks past
      // block, its word moves up by 8, and the mask cuts off the indexes that belong to another
      // table.
      const std::uint64_t first = std::max(block, table.first);
      bits |= UsedInodeTableBlocks.wordFrom(table.firstIndex + first - table.first) << (first - block) &
              bitsBetween(block, table.first, table.end);
    }
    return bits;
  });
}

std::uint64_t RemapPlan::DestDataBlock(std::uint64_t position) const {
  return onAxis(position, axis_.destination, [&](std::uint64_t block) {
    std::uint64_t bits = bitsBetween(block, 0, destination_.layout().blockCount);
    for (const MetadataAreas::Area& area : destination_.metadata().meeting(block, 64)) {
      bits &= ~bitsBetween(block, area.first, area.end);
    }
    return bits;
  });
}

std::uint64_t RemapPlan::DestInodeTable(std::uint64_t position) const {
  return onAxis(position, axis_.destination, [&](std::uint64_t block) {
    std::uint64_t bits = 0;
    for (const MetadataAreas::Table& table : destination_.metadata().tablesMeeting(block, 64)) {
      // The blocks of the reserved inodes count neither as data nor as table, so file data that
      // lies on them falls into DU and is moved away.
      bits |= bitsBetween(block, table.first + (table.firstIndex == 0 ? reservedBlocks_ : 0), table.end);
    }
    return bits;
  });
}

PredicateSet RemapPlan::inSource(Test test) const {
  return {std::move(test), axis_.source, axis_.source + source_.layout().blockCount};
}

PredicateSet RemapPlan::inDestination(Test test) const {
  return {std::move(test), axis_.destination, axis_.destination + destination_.layout().blockCount};
}

PredicateSet RemapPlan::inBoth(Test test) const {
  return {std::move(test), std::max(axis_.source, axis_.destination), std::min(inSource({}).to, inDestination({}).to)};
}

// The lambdas keep this, so a plan has to stay at its address. They read members that are declared
// before the sets, so that order matters. Inodes per block and reserved table blocks come from the
// source but are applied to both sides, so the two volumes must agree in them.
RemapPlan::RemapPlan(const ExtProcessor& source, const ExtProcessor& destination, const Axis& axis)
    : source_(source),
      destination_(destination),
      axis_(axis),
      inodesPerBlock_(source.layout().inodesPerBlock),
      reservedBlocks_(source.layout().reservedTableBlocks()),
      UsedInodeTableBlocks(findUsedTableBlocks(source)),
      DI(inBoth([this](std::uint64_t at) { return UsedSourceBlock(at) & DestInodeTable(at); })),
      II(inBoth([this](std::uint64_t at) { return UsedSourceInodeTable(at) & DestInodeTable(at); })),
      ID(inBoth([this](std::uint64_t at) { return UsedSourceInodeTable(at) & DestDataBlock(at); })),
      IU(inSource(
          [this](std::uint64_t at) { return UsedSourceInodeTable(at) & ~DestDataBlock(at) & ~DestInodeTable(at); })),
      FD(inDestination(
          [this](std::uint64_t at) { return DestDataBlock(at) & ~UsedSourceBlock(at) & ~UsedSourceInodeTable(at); })),
      DU(inSource([this](std::uint64_t at) { return UsedSourceBlock(at) & ~DestDataBlock(at) & ~DestInodeTable(at); })),
      FI(inDestination(
          [this](std::uint64_t at) { return DestInodeTable(at) & ~UsedSourceBlock(at) & ~UsedSourceInodeTable(at); })),
      taken_(DI.size() + DU.size()) {
  // DI queues before DU, and FD is filled before ID. With 5 in DI, 1 in DU, 3 in FD and 4 in ID, 6
  // of 7 places are taken and one is left for AllocateBlocks.
  if (taken_ > FD.size() + ID.size()) throw internalError("invalid block after remap");
  orderTables();
  placeInodes();
}

// Blocks.

RemapPlan::Stretch RemapPlan::freePlace(std::uint64_t rank, std::uint64_t most) const {
  const CountedSet& set = rank < FD.size() ? FD : ID;
  const std::uint64_t position = set.Find(0, rank < FD.size() ? rank : rank - FD.size());
  if (position == PredicateSet::notFound) throw internalError("invalid block after remap");
  return {position - axis_.destination, most == 1 ? 1 : set.runFrom(position, most)};
}

RemapPlan::Stretch RemapPlan::remapStretch(std::uint64_t first, std::uint64_t most) const {
  if (first == 0 || first >= source_.layout().blockCount) {
    throw internalError("invalid block in Ext2fsProcessor::RemapBlock");
  }
  const std::uint64_t position = first + axis_.source;
  if (!source_.usage().blocks().test(first)) {
    // What no file uses may still be a table block that changes places with data. Its partner's
    // rank in DI is its own rank in ID plus firstExchanged(): with 3 in FD, rank 1 pairs with rank
    // 4, which is freePlace the other way round.
    const std::uint64_t partner = ID.Count(0, position) + firstExchanged();
    if (!ID.contains(position) || partner >= DI.size())
      throw internalError("free block in Ext2fsProcessor::RemapBlock");
    return {DI.Find(0, partner) - axis_.destination, 1};
  }
  if (stays(first)) {
    // The position stays, but the number shifts with the axis: with the source at 0 and the
    // destination at 10, block 100 becomes 90. Whether the blocks after the first are in use isn't
    // checked.
    const std::uint64_t block = position - axis_.destination;
    const auto inTheWay = destination_.metadata().meeting(block, most);
    const std::uint64_t end = inTheWay.empty() ? destination_.layout().blockCount : inTheWay[0].first;
    return {block, std::min(most, end - block)};
  }
  if (DI.contains(position)) return freePlace(DI.Count(0, position), DI.runFrom(position, most));
  return freePlace(DI.size() + DU.Count(0, position), DU.runFrom(position, most));
}

std::vector<std::uint64_t> RemapPlan::AllocateBlocks(std::uint64_t count) {
  if (count > blocksLeft()) throw internalError("allocation failed");
  std::vector<std::uint64_t> blocks;
  while (blocks.size() < count) blocks.push_back(freePlace(taken_++, 1).first);
  // Ranks run through FD before ID, so the positions found need not ascend.
  std::ranges::sort(blocks);
  return blocks;
}

void RemapPlan::release(std::uint64_t block) {
  // Releasing a block twice throws. The place isn't handed out again, since taken_ stays as it is.
  if (!DestBlockIsUsed(block)) throw internalError("invalid block");
  released_.insert(block);
}

std::uint64_t RemapPlan::destBlocksUsedFrom(std::uint64_t block) const {
  const std::uint64_t position = block + axis_.destination;
  // Places are taken by rank, so the lowest members from here on go first. With 10 before, 12
  // taken and the members 10110 in binary, two bits are cleared and 10000 is left. If 64 or more
  // are still to be taken, nothing in this word can be left.
  const auto leftOf = [position](const CountedSet& set, std::uint64_t taken) {
    std::uint64_t members = set.membersFrom(position);
    const std::uint64_t before = set.Count(0, position);
    if (before + 64 <= taken) return std::uint64_t{0};
    for (std::uint64_t rank = before; rank < taken; ++rank) members &= members - 1;
    return members;
  };
  std::uint64_t free = leftOf(FD, taken_) | leftOf(ID, taken_ - std::min(taken_, FD.size()));
  for (auto next = released_.lower_bound(block); next != released_.end() && *next < block + 64; ++next) {
    free |= std::uint64_t{1} << (*next - block);
  }
  // Whatever is in neither set, such as metadata or blocks that stay, has no bit in free and so
  // comes out as used.
  return ~free;
}

bool RemapPlan::DestBlockIsUsed(std::uint64_t block) const {
  if (!(DestDataBlock(block + axis_.destination) & 1)) throw internalError("specified block is not dest data block");
  return destBlocksUsedFrom(block) & 1;
}

std::uint64_t RemapPlan::stayingFixupBlocks(std::uint64_t position) const {
  return DestDataBlock(position) &
         onAxis(position, axis_.source, [&](std::uint64_t block) { return source_.usage().fixup.wordFrom(block); });
}

// Inodes.

/// Tables that stay come first. Those that have changed places with data are where they belong then, too.
void RemapPlan::orderTables() {
  const auto list = [](std::vector<std::uint32_t>& tables, const CountedSet& set, const ExtProcessor& volume,
                       std::uint64_t offset, std::uint64_t limit) {
    forEachRun(set, [&](std::uint64_t first, std::uint64_t length) {
      for (std::uint64_t at = first; at < first + length && tables.size() < limit; ++at) {
        tables.push_back(static_cast<std::uint32_t>(volume.metadata().GetInodeTableBlockIndex(at - offset).value()));
      }
    });
  };
  for (std::uint32_t table = 0; table < reservedBlocks_; ++table) sourceTables_.push_back(table);
  destTables_ = sourceTables_;
  for (const CountedSet* set : {&II, &ID, &IU}) list(sourceTables_, *set, source_, axis_.source, allBits);
  for (const CountedSet* set : {&II, &DI}) list(destTables_, *set, destination_, axis_.destination, allBits);
  // DI was listed without a limit because this counts DI.size() back from the end. With 5 in DI
  // and 3 in FD the order becomes 3, 4, 0, 1, 2, so the first table of ID meets rank 3 of DI,
  // which is where the exchange puts it.
  const auto firstOfDI = destTables_.end() - static_cast<std::ptrdiff_t>(DI.size());
  std::rotate(firstOfDI, firstOfDI + static_cast<std::ptrdiff_t>(firstExchanged()), destTables_.end());
  list(destTables_, FI, destination_, axis_.destination, sourceTables_.size());
  destTables_.resize(std::min(destTables_.size(), sourceTables_.size()));
}

void RemapPlan::placeInodes() {
  const Bitmap& inodes = source_.usage().inodes;
  const std::uint32_t destCount = destination_.layout().inodeCount;
  if (inodes.CountSet() > destCount) throw internalError("invalid calculated inode in RemapInode #1");

  // Tables without slots keep 0 here, which would read as the first block of slots. InodeSrc2Int
  // therefore refuses free inodes.
  slotBlockOf_.resize(UsedInodeTableBlocks.size());
  Bitmap used(sourceTables_.size() * inodesPerBlock_);
  for (std::uint32_t slotBlock = 0; slotBlock < sourceTables_.size(); ++slotBlock) {
    slotBlockOf_[sourceTables_[slotBlock]] = slotBlock;
    const std::uint64_t firstSlot = std::uint64_t{slotBlock} * inodesPerBlock_, firstInode = InodeInt2Src(firstSlot);
    forEachSetRun(inodes, firstInode, firstInode + inodesPerBlock_, [&](std::uint64_t first, std::uint64_t end) {
      used.SetRange(firstSlot + first - firstInode, firstSlot + end - firstInode, true);
    });
  }
  slots_.emplace(std::move(used));
  // Used slots past destCount move into the free ones from the front. With 3 of them and free
  // slots 5, 9, 20 and 30, they fill 5, 9 and 20, and the limit is 30, the first that stays free.
  compactionLimit_ = slots_->FindFree(0, slots_->CountUsed(destCount, slots_->size()));

  destInodes_.Resize(destCount);
  for (std::uint64_t slot = 0; slot < slotBlocks() * inodesPerBlock_; ++slot) {
    if (slot >= compactionLimit_ && !slots_->isUsed(slot)) continue;
    const std::uint64_t inode =
        std::uint64_t{destTables_[slot / inodesPerBlock_]} * inodesPerBlock_ + slot % inodesPerBlock_;
    destInodes_.SetRange(inode, inode + 1, true);
  }
}

std::uint32_t RemapPlan::InodeSrc2Int(std::uint32_t inode) const {
  if (inode >= source_.layout().inodeCount) throw internalError("invalid inode in InodeSrc2Int");
  if (!source_.usage().inodes.test(inode)) throw internalError("free inode in InodeSrc2Int");
  return slotBlockOf_[inode / inodesPerBlock_] * inodesPerBlock_ + inode % inodesPerBlock_;
}

std::uint32_t RemapPlan::InodeInt2Src(std::uint64_t slot) const {
  if (slot / inodesPerBlock_ >= sourceTables_.size()) throw internalError("invalid inode in InodeInt2Src #1");
  return sourceTables_[slot / inodesPerBlock_] * inodesPerBlock_ + static_cast<std::uint32_t>(slot % inodesPerBlock_);
}

std::uint32_t RemapPlan::RemapInode(std::uint32_t inode) const {
  const std::uint32_t destCount = destination_.layout().inodeCount;
  std::uint64_t slot = InodeSrc2Int(inode);
  if (slot >= destCount) slot = slots_->FindFree(0, slots_->CountUsed(destCount, slot));
  return destTables_[slot / inodesPerBlock_] * inodesPerBlock_ + static_cast<std::uint32_t>(slot % inodesPerBlock_);
}

bool RemapPlan::DestInodeIsUsed(std::uint32_t inode) const {
  if (inode >= destInodes_.size()) throw internalError("invalid inode in DestInodeIsUsed");
  return destInodes_.test(inode);
}

std::optional<std::uint32_t> RemapPlan::inodeFor(std::uint64_t slot) const {
  if (slots_->isUsed(slot)) return InodeInt2Src(slot);
  if (slot >= compactionLimit_) return std::nullopt;
  // Turns RemapInode around. With free slots 5, 9 and 20, slot 9 has 8 used ones before it, so
  // freeBefore is 1 and it gets the second used slot past destCount.
  const std::uint64_t freeBefore = slot - slots_->CountUsed(0, slot);
  return InodeInt2Src(slots_->FindUsed(destination_.layout().inodeCount, freeBefore, slots_->size()));
}

std::uint64_t RemapPlan::placeOfSlots(std::uint64_t slotBlock) const {
  // In slot order, ID follows the reserved tables and II. Tables that changed places are found
  // where their partner from DI was, so the answer holds only after that exchange. A wrapped rank
  // is huge, fails the test and leads to the table's own block.
  const std::uint64_t rankInID = slotBlock - reservedBlocks_ - II.size();  // wraps for those in front
  if (rankInID < DI.size() - firstExchanged()) return DI.Find(0, firstExchanged() + rankInID) - axis_.source;
  return source_.groups().tableBlock(sourceTables_[slotBlock]);
}

bool RemapPlan::holdsFreeInodes(std::uint64_t destBlock) const {
  const Usage& usage = source_.usage();
  // A false answer costs no more than a write of zeros, so volumes that lie apart, filtered files
  // and orphans to delete all give false without a closer look.
  if (!axis_.isShared || usage.isFiltered || !usage.orphansToDelete.empty()) return false;
  const auto index = source_.metadata().GetInodeTableBlockIndex(destBlock + axis_.destination - axis_.source);
  return index && *index >= reservedBlocks_ && !UsedInodeTableBlocks.test(*index) &&
         !source_.groups().IsUnusedInodeTableBlock(*index);
}

}  // namespace resizer::Ext
