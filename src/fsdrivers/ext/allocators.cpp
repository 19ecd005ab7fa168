/*
 * Allocates and frees runs of blocks or inodes by one shared algorithm, with virtual methods for
 * what differs between the two. AllocateRun walks the groups from a cursor, passes by those whose
 * descriptor has none free, then loads a bitmap and marks a run in it; FreeRun marks the other way
 * and leaves the cursor alone. One bitmap is held at a time, with a free count taken from its
 * bits, and each marking carries that count into the descriptor. A bitmap flagged as uninitialised
 * is built when first needed.
 */
#include "fsdrivers/ext/allocators.h"

#include "fsdrivers/ext/ext_driver.h"
#include "resizer/framework/bitmap.h"

namespace extfs {

using Ext::GroupDescriptor;

namespace {

/// The first bit in [from, end) that has the value; end when none has.
std::uint32_t findBit(std::span<const std::byte> bitmap, std::uint32_t from, std::uint32_t end, bool value) {
  // A byte with this value holds no bit of the kind sought, so the loop can pass it by whole.
  const std::byte without = value ? std::byte{0} : std::byte{0xFF};
  while (from < end) {
    const std::byte byte = bitmap[from / 8];
    if (std::to_integer<bool>(byte >> from % 8 & std::byte{1}) == value) return from;
    // From bit 10 this goes to (10 | 7) + 1 = 16, the start of the next byte. It may step over
    // end, which is why end and not the position is returned below.
    from = byte == without ? (from | 7) + 1 : from + 1;
  }
  return end;
}

void setBits(std::span<std::byte> bitmap, std::uint64_t first, std::uint64_t end, bool value) {
  for (std::uint64_t bit = first; bit < end; ++bit) {
    const std::byte mask = std::byte{1} << bit % 8;
    bitmap[bit / 8] = value ? bitmap[bit / 8] | mask : bitmap[bit / 8] & ~mask;
  }
}

}  // namespace

void ExtfsObjectAllocator::Require(std::uint64_t count) const {
  if (GetFreeCount() < count) throw FileDiskFull();
}

ExtfsObjectAllocator::Position ExtfsObjectAllocator::PositionOf(std::uint64_t number) const {
  // With first = 1, perGroup = 8192 and end = 20000, number 16390 is bit 5 of group 2. That group
  // starts at 16385, so its size is 20000 - 16385 = 3615 and not 8192.
  const auto bit = static_cast<std::uint32_t>((number - numbers_.first) % numbers_.perGroup);
  return {static_cast<std::uint32_t>((number - numbers_.first) / numbers_.perGroup), bit,
          static_cast<std::uint32_t>(std::min<std::uint64_t>(numbers_.perGroup, numbers_.end - (number - bit)))};
}

ExtfsObjectAllocator::Run ExtfsObjectAllocator::AllocateRun(std::uint32_t most) {
  // With a full volume ruled out here, a walk that finds nothing can only mean counts that
  // contradict the bitmaps. most must be at least 1, for with 0 no group would yield a run.
  Require(1);
  // The group of the cursor comes twice, for what lies in front of it.
  for (std::uint64_t visited = 0; visited <= driver_.layout().groupCount; ++visited) {
    // Goes back to restart and not to first, so the reserved inodes in front of it are never
    // handed out.
    if (cursor_ >= numbers_.end) cursor_ = numbers_.restart;
    Position at = PositionOf(cursor_);
    // Must be taken before the search below moves at.bit.
    const std::uint64_t groupStart = cursor_ - at.bit;
    if (GetFreeCount(driver_.GetGroupDescriptor(at.group)) != 0) {
      LoadGroupBitmap(at);
      at.bit = findBit(bitmap_.bytes(), at.bit, at.groupSize, false);
      // With bits 10 to 99 free and most = 8 this gives 18, a run of 8. If the first search found
      // nothing, at.bit is groupSize, the range is empty and the walk goes on to the next group.
      const std::uint32_t end = findBit(bitmap_.bytes(), at.bit, at.bit + std::min(most, at.groupSize - at.bit), true);
      if (end > at.bit) {
        const Run run{groupStart + at.bit, end - at.bit};
        // Comes before the marking, so a check that throws leaves bitmap, counts and cursor as
        // they were.
        CheckRun(run);
        Mark(at, run.count, true);
        cursor_ = groupStart + end;
        return run;
      }
    }
    cursor_ = groupStart + at.groupSize;
  }
  throw FileCorrupt();  // the descriptors promised what the bitmaps don't have
}

void ExtfsObjectAllocator::FreeRun(std::uint64_t first, std::uint64_t count) {
  // Comparing count with what is left avoids first + count, which could overflow. Reserved numbers
  // in front of restart can't be freed.
  if (first < numbers_.restart || first > numbers_.end || count > numbers_.end - first) throw FileCorrupt();
  while (count > 0) {
    const Position at = PositionOf(first);
    // A run may cross groups: with first = 1 and 8192 per group, ten blocks from 8190 are freed as
    // 3 and then 7.
    const auto inGroup = static_cast<std::uint32_t>(std::min<std::uint64_t>(count, at.groupSize - at.bit));
    LoadGroupBitmap(at);
    if (findBit(bitmap_.bytes(), at.bit, at.bit + inGroup, false) != at.bit + inGroup) throw FileCorrupt();
    Mark(at, inGroup, false);
    first += inGroup;
    count -= inGroup;
  }
}

void ExtfsObjectAllocator::LoadGroupBitmap(const Position& position) {
  // bitmapGroup_ starts as 0, so the test of bitmap_ keeps group 0 from passing as loaded.
  if (bitmap_ && bitmapGroup_ == position.group) return;
  bitmap_ = ReadGroupBitmap(position.group);
  bitmapGroup_ = position.group;
  // Counts only the group's real bits, for those behind them are set as padding and would make the
  // free count too small.
  bitmapFree_ =
      position.groupSize - static_cast<std::uint32_t>(resizer::CountSetBits(bitmap_.bytes(), position.groupSize));
}

// Works on the held bitmap, so LoadGroupBitmap must have been called for the same group.
void ExtfsObjectAllocator::Mark(const Position& position, std::uint32_t count, bool isUsed) {
  setBits(bitmap_.change(WritePhase::allocation), position.bit, position.bit + count, isUsed);
  bitmapFree_ = isUsed ? bitmapFree_ - count : bitmapFree_ + count;
  auto descriptor = driver_.GetGroupDescriptorForChange(position.group);
  UpdateGroupCounts(descriptor, bitmapFree_, isUsed ? position.bit + count : 0);
}

bool ExtfsObjectAllocator::IsUninitialised(std::uint32_t group, GroupDescriptor::Flag flag) const {
  // Without group checksums the flags are ignored and the bitmap is read as it stands.
  return driver_.HasGroupChecksums() && driver_.GetGroupDescriptor(group).flags.value() & flag;
}

// ---- Blocks

ExtfsBlockAllocator::ExtfsBlockAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver, {driver.layout().blocksPerGroup, driver.layout().firstDataBlock,
                                    driver.layout().firstDataBlock, driver.layout().blockCount}) {}

std::uint64_t ExtfsBlockAllocator::GetFreeCount() const { return driver_.freeBlocks(); }

BlockRef ExtfsBlockAllocator::ReadGroupBitmap(std::uint32_t group) {
  if (!IsUninitialised(group, GroupDescriptor::blocksUninitialised)) {
    return driver_.GetBlock(driver_.GetBlockBitmapLocation(group));
  }
  BlockRef bitmap = driver_.NewBlock(driver_.GetBlockBitmapLocation(group));
  BuildUninitBlockBitmap(group, bitmap.change(WritePhase::data));
  // If the flag stayed, a later load would build the bitmap anew and forget what had been
  // allocated in it.
  driver_.GetGroupDescriptorForChange(group).clear(GroupDescriptor::blocksUninitialised);
  return bitmap;
}

/// With flexible groups the bitmaps and tables of any group may lie in this one.
void ExtfsBlockAllocator::BuildUninitBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap) {
  // Only used bits are set below, so the bitmap must come in filled with zeros.
  const std::uint64_t start = driver_.layout().groupStart(group), length = driver_.layout().groupLength(group);
  setBits(bitmap, length, 8 * bitmap.size(), true);
  for (const Ext::MetadataAreas::Area& area : driver_.GetMetadataAreas().meeting(start, length)) {
    // Areas are cut to the group. If it starts at 8193, an area from 8000 up to 8200 sets bits 0
    // to 6.
    setBits(bitmap, std::max(area.first, start) - start, std::min(area.end - start, length), true);
  }
}

void ExtfsBlockAllocator::UpdateGroupCounts(GroupDescriptor& group, std::uint32_t free, std::uint32_t) const {
  group.setFreeBlocks(free);
}

void ExtfsBlockAllocator::CheckRun(const Run& run) { driver_.CheckFileBlocks(run.first, run.count); }

// ---- Inodes

ExtfsInodeAllocator::ExtfsInodeAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver, {driver.layout().inodesPerGroup, 0, driver.superblock().firstOrdinaryInode() - 1,
                                    driver.layout().inodeCount}) {}

std::uint64_t ExtfsInodeAllocator::GetFreeCount() const { return driver_.freeInodes(); }

std::uint32_t ExtfsInodeAllocator::AllocateObject(std::uint32_t kind) {
  // Indexes count from 0 and inode numbers from 1, so inode 11 has index 10.
  const auto index = static_cast<std::uint32_t>(AllocateRun(1).first);
  if (kind == EntryKind::directory) CountDirectory(index, +1);
  return index;
}

// Freeing an inode doesn't touch this count, so whoever removes a directory must call this with
// -1. The cast then wraps, and the sum comes out one lower.
void ExtfsInodeAllocator::CountDirectory(std::uint32_t index, int change) {
  auto descriptor = driver_.GetGroupDescriptorForChange(index / driver_.layout().inodesPerGroup);
  descriptor.setDirectories(descriptor.directories() + static_cast<std::uint32_t>(change));
}

BlockRef ExtfsInodeAllocator::ReadGroupBitmap(std::uint32_t group) {
  if (!IsUninitialised(group, GroupDescriptor::inodesUninitialised)) {
    return driver_.GetBlock(driver_.GetInodeBitmapLocation(group));
  }
  const std::uint32_t inodes = driver_.layout().inodesPerGroup;
  BlockRef bitmap = driver_.NewBlock(driver_.GetInodeBitmapLocation(group));
  // The bits behind the last inode are marked as used, so the bitmap's tail never looks free.
  setBits(bitmap.change(WritePhase::data), inodes, 8 * bitmap.bytes().size(), true);
  auto descriptor = driver_.GetGroupDescriptorForChange(group);
  descriptor.clear(GroupDescriptor::inodesUninitialised);
  // None of the group's inodes has been used yet; UpdateGroupCounts lowers this with the first
  // allocation.
  descriptor.setUnusedInodes(inodes);
  return bitmap;
}

void ExtfsInodeAllocator::UpdateGroupCounts(GroupDescriptor& group, std::uint32_t free, std::uint32_t usedUpTo) const {
  group.setFreeInodes(free);
  if (!driver_.HasGroupChecksums()) return;
  // Counts the inodes at the table's end that were never used, and so only falls. Of 2048, using
  // up to bit 12 leaves 2036; a later run that ends at bit 5, or a freeing with usedUpTo = 0,
  // doesn't raise it.
  group.setUnusedInodes(std::min(group.unusedInodes(), driver_.layout().inodesPerGroup - usedUpTo));
}

}  // namespace extfs
