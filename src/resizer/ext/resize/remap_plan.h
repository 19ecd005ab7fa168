// Where each block and each inode of an ext volume goes when it is copied or resized.
//
// There is no table of blocks. Source and destination lie on one axis, and whatever stands where the destination can
// leave it stays. What is in the way is queued, and the n-th of the queue goes to the n-th place that is free.
#pragma once

#include "resizer/ext/ext_processor.h"
#include "resizer/ext/resize/inode_slot_set.h"
#include "resizer/framework/counted_set.h"

namespace resizer::Ext {

/// Where block 0 of each lies. Volumes that don't overlap lie one behind the other.
struct Axis {
  std::uint64_t source, destination;
  bool isShared;
};

class RemapPlan {
 public:
  /// The source's usage has only the blocks of files, and doesn't change any more.
  RemapPlan(const ExtProcessor& source, const ExtProcessor& destination, const Axis& axis);

  // Blocks.

  struct Stretch {
    std::uint64_t first, length;
  };
  /// Where blocks in use go: as many of them, from the first on, as stay together.
  Stretch remapStretch(std::uint64_t first, std::uint64_t most) const;
  std::uint64_t RemapBlock(std::uint64_t block) const { return remapStretch(block, 1).first; }
  /// Ascending.
  std::vector<std::uint64_t> AllocateBlocks(std::uint64_t count);
  std::uint64_t blocksLeft() const { return FD.size() + ID.size() - taken_; }
  /// Of the destination: a block that turns out not to be needed.
  void release(std::uint64_t block);
  /// By files, a bit each for the 64 from this one on. Metadata counts as used.
  std::uint64_t destBlocksUsedFrom(std::uint64_t block) const;
  bool DestBlockIsUsed(std::uint64_t block) const;

  /// The blocks of DI from this rank on have no free place, and change places with the first ones of ID.
  std::uint64_t firstExchanged() const { return std::min(FD.size(), DI.size()); }
  /// A bit for each of the 64 positions from this one on that hold numbers and stay where they are.
  std::uint64_t stayingFixupBlocks(std::uint64_t position) const;
  bool stays(std::uint64_t sourceBlock) const { return DestDataBlock(sourceBlock + axis_.source) & 1; }

  // Inodes, by their indexes. The blocks of tables that are in use get an order, and with them their inodes get slots.

  std::uint32_t InodeSrc2Int(std::uint32_t inode) const;
  std::uint32_t InodeInt2Src(std::uint64_t slot) const;
  std::uint32_t RemapInode(std::uint32_t inode) const;
  const Bitmap& destInodes() const { return destInodes_; }
  bool DestInodeIsUsed(std::uint32_t inode) const;
  /// The source's inode that ends in this slot: its own, or one for whose slot the destination has no room.
  std::optional<std::uint32_t> inodeFor(std::uint64_t slot) const;

  /// The blocks of slots that are written, those of the reserved inodes first.
  std::uint64_t slotBlocks() const { return destTables_.size(); }
  /// Its block in the source, once the blocks of DI have moved; and its index among the destination's tables.
  std::uint64_t placeOfSlots(std::uint64_t slotBlock) const;
  std::uint32_t destTableOf(std::uint64_t slotBlock) const { return destTables_[slotBlock]; }
  /// Whether a block of the destination lies where the source has inodes that are all free, and were written so.
  bool holdsFreeInodes(std::uint64_t destBlock) const;

 private:
  // Each answers for the 64 positions from this one on.
  std::uint64_t UsedSourceBlock(std::uint64_t position) const;
  std::uint64_t UsedSourceInodeTable(std::uint64_t position) const;
  std::uint64_t DestDataBlock(std::uint64_t position) const;
  std::uint64_t DestInodeTable(std::uint64_t position) const;

  using Test = std::function<std::uint64_t(std::uint64_t)>;
  PredicateSet inSource(Test test) const;
  PredicateSet inDestination(Test test) const;
  PredicateSet inBoth(Test test) const;
  /// The position of a rank among the free places.
  Stretch freePlace(std::uint64_t rank, std::uint64_t most) const;
  void orderTables();
  void placeInodes();

  const ExtProcessor &source_, &destination_;
  const Axis axis_;
  const std::uint32_t inodesPerBlock_, reservedBlocks_;
  const Bitmap UsedInodeTableBlocks;  // by their indexes; never those of the reserved inodes

 public:
  // Positions, named by what the source has there and by what the destination wants: Data, Inode tables, Free, or
  // Unusable: other metadata, or nothing at all.
  const CountedSet DI, II, ID, IU, FD, DU, FI;

 private:
  std::uint64_t taken_;  // of the free places: those of FD, then those of ID
  std::set<std::uint64_t> released_;
  std::vector<std::uint32_t> sourceTables_, destTables_;  // by block of slots
  std::vector<std::uint32_t> slotBlockOf_;                // by index in the source's tables
  std::optional<InodeSlotSet> slots_;
  std::uint64_t compactionLimit_ = 0;  // all slots below it end up used
  Bitmap destInodes_;
};

/// Calls with the first position and the length of each run of members.
template <class Use>
void forEachRun(const CountedSet& set, Use use) {
  for (std::uint64_t rank = 0; rank < set.size();) {
    const std::uint64_t first = set.Find(0, rank), length = set.runFrom(first, set.size() - rank);
    use(first, length);
    rank += length;
  }
}

}  // namespace resizer::Ext
