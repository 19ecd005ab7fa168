/*
 * Translates between disks and partitions as the systems knew them and those that stand for them
 * now. LayoutMapping searches its pairs of current and old in both directions. MappedLayout builds
 * on it: a number, sector or name from a loader is first resolved on the old disk, and the
 * partition found there is then led to its current one. Doing it the other way round would read
 * old numbers against a table that has changed.
 */
#include "boot/linux/layout_mapping.h"

#include "boot/boot_errors.h"
#include "boot/views/errors.h"
#include "boot/views/finders.h"

namespace RestoreAnywhere {
namespace {

using kel::DiskPtr, kel::PartitionPtr;

template <class View>
using Pairs = std::vector<std::pair<View, View>>;

// Views are compared by identifier. Null matches nothing, so a lookup with a null view ends in
// null.
template <class View>
bool isSame(const View& a, const View& b) {
  return a && b && kel::sameIdentifier(a->getIdentifier(), b->getIdentifier());
}

template <class View>
View findOldOf(const Pairs<View>& pairs, const View& view) {
  for (const auto& [current, old] : pairs) {
    if (isSame(current, view)) return old;
  }
  return nullptr;
}

/// Beside a copy of it, one that is still there stands for itself.
template <class View>
View findCurrentOf(const Pairs<View>& pairs, const View& view) {
  View found;
  for (const auto& [current, old] : pairs) {
    // Take the pairs (B, A) and (A, A) and look for A: B is found first, then A replaces it. In
    // the other order A is found first, and B can't replace it.
    if (isSame(old, view) && (!found || isSame(current, view))) found = current;
  }
  return found;
}

}  // namespace

LayoutMapping LayoutMapping::build(DiskPairs disks, PartitionPairs partitions) {
  LayoutMapping mapping;
  mapping.disks_ = std::move(disks);
  mapping.partitions_ = std::move(partitions);
  return mapping;
}

DiskPtr LayoutMapping::oldDiskOf(const DiskPtr& disk) const {
  if (DiskPtr old = findOldOf(disks_, disk)) return old;
  // With the single pair (B, A), B gives A, A gives null, and an unpaired C gives itself.
  return isMovedOldDisk(disk) ? nullptr : disk;
}

PartitionPtr LayoutMapping::currentPartitionOf(const PartitionPtr& old) const {
  if (PartitionPtr current = findCurrentOf(partitions_, old)) return current;
  // With the single pair (P, Q), Q leads to P, while P has no successor: its place now holds what
  // was in Q.
  return findOldOf(partitions_, old) ? nullptr : old;
}

DiskPtr LayoutMapping::currentDiskWithBiosNumber(std::uint8_t number, const kel::ComputerPtr& computer) const {
  for (const auto& [current, old] : disks_) {
    // Two computers can each have a disk with the same BIOS number, so the number counts only
    // together with the old disk's computer.
    if (old->getBiosNumber() == number && kel::sameComputer(old->getComputer(), computer)) return current;
  }
  return nullptr;
}

bool LayoutMapping::isMovedOldDisk(const DiskPtr& disk) const {
  return !findOldOf(disks_, disk) && findCurrentOf(disks_, disk);
}

bool LayoutMapping::isOldPartition(const PartitionPtr& partition) const {
  return !findOldOf(partitions_, partition) && findCurrentOf(partitions_, partition);
}

kel::LayoutPtr MappedLayout::create(const LayoutMapping& mapping, DiskPtr disk, kel::SectorsPtr sectors,
                                    PartitionPtr meant, PartitionPtr former) {
  return std::make_shared<MappedLayout>(mapping, GrubLayout::create(disk, std::move(sectors)), std::move(meant),
                                        std::move(former));
}

DiskPtr MappedLayout::diskByBiosNumber(std::uint8_t number) const {
  if (kel::isOwnDrive(number)) return disk();
  const DiskPtr old = mapping_.oldDiskOf(disk());
  // The number belongs to the old order, so it is sought among the old disks of the same computer.
  // Without an old disk there is no such order, and the answer is null.
  return old && number > kel::firstBiosDisk ? mapping_.currentDiskWithBiosNumber(number, old->getComputer()) : nullptr;
}

PartitionPtr MappedLayout::partitionAtSector(const DiskPtr& disk, std::uint64_t sector) const {
  const DiskPtr oldDisk = mapping_.oldDiskOf(disk);
  if (!oldDisk) return nullptr;
  // One that was put back lies where it lay before it was lost.
  const PartitionPtr old = oldDisk->findPartitionContaining(sector);
  // An old partition without a current one gives null. Only a sector outside the old partitions is
  // looked up in the present layout.
  return old ? mapping_.currentPartitionOf(old) : present_->partitionAtSector(disk, sector);
}

PartitionPtr MappedLayout::partitionByIndex(const DiskPtr& disk, std::uint32_t index) const {
  if (meant_) return meant_;
  const DiskPtr oldDisk = mapping_.oldDiskOf(disk);
  // The index counts from 0 and partition numbers from 1: index 4 asks for number 5.
  return mapping_.currentPartitionOf(oldDisk ? oldDisk->findPartitionByNumber(0, index + 1) : nullptr);
}

bool MappedLayout::hasLedTo(const PartitionPtr& partition) const { return kel::samePartition(partition, former_); }

Common::Error MappedLayout::partitionByLinuxName(const std::string& name, PartitionPtr& partition) const {
  partition = nullptr;
  const DiskPtr oldDisk = mapping_.oldDiskOf(disk());
  if (!oldDisk) return Common::ErrorRecord::create(kel::BootError::bootPartitionUnusable);
  PartitionPtr old;
  // A plain layout of the old disk reads the name as the system meant it. If its partition has no
  // current one, the answer is notFound, and the caller's partition stays null as on the other
  // failures.
  if (Common::Error error = createRegular(oldDisk, nullptr)->partitionByLinuxName(name, old); error.failed())
    return error;
  partition = mapping_.currentPartitionOf(old);
  return partition ? Common::Error() : Common::ErrorRecord::create(kel::DetectionError::notFound);
}

}  // namespace RestoreAnywhere
