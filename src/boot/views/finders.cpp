/*
 * Finds computers, disks and partitions in the tree of views, by identifier, number, serial
 * number, signature or GUID. Searches over a wider range are built from the narrower ones: a
 * workspace asks its computers, a computer its disks, a disk its partitions, and the first hit
 * ends the walk. A null parent counts as one without children, so these searches give null for it.
 * The functions that return an error also write their result through a reference, null if nothing
 * fits.
 */
#include "boot/views/finders.h"

#include <algorithm>

#include "boot/views/errors.h"

namespace kel {

namespace {

// These helpers turn a null parent into a null iterator, which findFirst and all take as one
// without elements. So the searches below need no null checks of their own.
IteratorPtr<partition_info> partitionsOn(const DiskPtr& disk) { return disk ? disk->getPartitions() : nullptr; }
IteratorPtr<disk_info> disksOf(const ComputerPtr& computer) { return computer ? computer->getDisks() : nullptr; }
IteratorPtr<computer_info> computersOf(const WorkspacePtr& workspace) {
  return workspace ? workspace->getComputers() : nullptr;
}

/// What the search finds in the first element in which it finds anything.
template <class T, class Search>
auto findInside(const IteratorPtr<T>& iterator, Search search) {
  // The call inside decltype is never run and only gives the type of the result. The search hands
  // its hit out through this variable, because findFirst itself returns the outer element, such as
  // the disk and not the partition on it. It stays null if every search comes back empty.
  decltype(search(nullptr)) found;
  findFirst(iterator, [&](const std::shared_ptr<T>& element) { return (found = search(element)) != nullptr; });
  return found;
}

Common::Error failUnless(bool isFound, Common::Site site = {}) {
  return isFound ? Common::Error() : Common::ErrorRecord::create(DetectionError::noMatch, site);
}

}  // namespace

// The second pointer is checked here and the first in partitionHasIdentifier. Two nulls are
// therefore not the same partition.
bool samePartition(const PartitionPtr& a, const PartitionPtr& b) {
  return b && partitionHasIdentifier(a, b->getIdentifier());
}

bool sameComputer(const ComputerPtr& a, const ComputerPtr& b) {
  return b && computerHasIdentifier(a, b->getIdentifier());
}

// Despite its name it compares the identifiers of two disks, and no position on them.
bool samePartitionLocation(const DiskPtr& a, const DiskPtr& b) { return b && diskHasIdentifier(a, b->getIdentifier()); }

bool areOnSameDisk(const PartitionPtr& a, const PartitionPtr& b) {
  return a && b && samePartitionLocation(a->getDisk(), b->getDisk());
}

bool partitionHasIdentifier(const PartitionPtr& partition, const PartitionId& identifier) {
  return partition && sameIdentifier(partition->getIdentifier(), identifier);
}

bool computerHasIdentifier(const ComputerPtr& computer, const ComputerId& identifier) {
  return computer && sameIdentifier(computer->getIdentifier(), identifier);
}

bool diskHasIdentifier(const DiskPtr& disk, const DiskId& identifier) {
  return disk && sameIdentifier(disk->getIdentifier(), identifier);
}

bool diskMatchesPit(const PitId& pit, const DiskPtr& disk) {
  return disk && sameIdentifier(disk->getPitIdentifier(), pit);
}

// An empty list matches no disk, unlike the empty filter of DiskSliceIterator, which lets all
// through.
bool diskInPitList(const std::vector<PitId>& pits, const DiskPtr& disk) {
  return std::ranges::any_of(pits, [&](const PitId& pit) { return diskMatchesPit(pit, disk); });
}

bool computerInIdentifierList(const ComputerPtr& computer, const std::vector<ComputerId>& identifiers) {
  return std::ranges::any_of(identifiers, [&](const ComputerId& id) { return computerHasIdentifier(computer, id); });
}

PartitionPtr findPartitionOnDisk(const DiskPtr& disk, const PartitionId& identifier) {
  return findFirst(partitionsOn(disk),
                   [&](const PartitionPtr& each) { return partitionHasIdentifier(each, identifier); });
}

PartitionPtr findPartitionOnComputer(const ComputerPtr& computer, const PartitionId& identifier) {
  return findInside(disksOf(computer), [&](const DiskPtr& disk) { return findPartitionOnDisk(disk, identifier); });
}

PartitionPtr findPartitionsInWorkspace(const WorkspacePtr& workspace, const PartitionId& identifier) {
  return findInside(computersOf(workspace),
                    [&](const ComputerPtr& computer) { return findPartitionOnComputer(computer, identifier); });
}

DiskPtr findDiskOnComputer(const ComputerPtr& computer, const DiskId& identifier) {
  return findFirst(disksOf(computer), [&](const DiskPtr& each) { return diskHasIdentifier(each, identifier); });
}

DiskPtr findDiskInWorkspace(const WorkspacePtr& workspace, const DiskId& identifier) {
  return findInside(computersOf(workspace),
                    [&](const ComputerPtr& computer) { return findDiskOnComputer(computer, identifier); });
}

// If several partitions share a serial number, as a copy and its original do, the first in the
// disk's order is returned.
PartitionPtr findPartitionOnDiskBySerial(const DiskPtr& disk, const std::string& serial) {
  return findFirst(partitionsOn(disk), [&](const PartitionPtr& each) { return each->getSerialNumber() == serial; });
}

PartitionPtr findPartitionBySerial(const ComputerPtr& computer, const std::string& serial) {
  return findInside(disksOf(computer), [&](const DiskPtr& disk) { return findPartitionOnDiskBySerial(disk, serial); });
}

DiskPtr findDiskWithNumber(const ComputerSlice& slice, std::uint32_t number) {
  return findFirst(slice.getDisks(), [&](const DiskPtr& each) { return each->getNumber() == number; });
}

PartitionPtr findPartitionWithNumber(const DiskPtr& disk, std::uint32_t number) {
  return findFirst(partitionsOn(disk), [&](const PartitionPtr& each) { return each->getNumber(0) == number; });
}

std::vector<PartitionPtr> collectPartitionsByOrigin(const DiskPtr& disk, const PartitionId& origin) {
  std::vector<PartitionPtr> partitions = all(partitionsOn(disk));
  // An origin can have several partitions, so all that match are kept, in the disk's order.
  std::erase_if(partitions,
                [&](const PartitionPtr& each) { return !sameIdentifier(each->getOriginIdentifier(), origin); });
  return partitions;
}

std::vector<PartitionPtr> collectComputerPartitionsByOrigin(const ComputerPtr& computer, const PartitionId& origin) {
  std::vector<PartitionPtr> partitions;
  for (const DiskPtr& disk : all(disksOf(computer))) {
    // The inner list is a temporary that lives as long as the loop, so its pointers can be moved
    // out of it.
    for (PartitionPtr& each : collectPartitionsByOrigin(disk, origin)) partitions.push_back(std::move(each));
  }
  return partitions;
}

Common::Error findPartitionByGuid(const ComputerSlice& slice, const Common::Guid& guid, PartitionPtr& partition) {
  // A zero GUID matches nothing. Otherwise it would find the first partition that has no GUID of
  // its own and reports zero.
  const auto hasGuid = [&](const PartitionPtr& each) { return !guid.isZero() && each->getPartitionGuid() == guid; };
  partition = findInside(slice.getDisks(), [&](const DiskPtr& disk) { return findFirst(partitionsOn(disk), hasGuid); });
  return failUnless(partition != nullptr);
}

Common::Error findDiskByBiosNumber(const ComputerSlice& slice, std::uint32_t biosNumber, DiskPtr& disk) {
  disk = findFirst(slice.getDisks(), [&](const DiskPtr& each) { return each->getBiosNumber() == biosNumber; });
  return failUnless(disk != nullptr);
}

// Copied disks can share a signature. The first one in the slice is returned then, and the caller
// isn't told of the others.
Common::Error findDiskBySignature(const ComputerSlice& slice, std::uint32_t signature, DiskPtr& disk) {
  disk = findFirst(slice.getDisks(), [&](const DiskPtr& each) { return each->getEngineValue261() == signature; });
  return failUnless(disk != nullptr);
}

Common::Error findDiskByGuid(const ComputerSlice& slice, const Common::Guid& guid, DiskPtr& disk) {
  disk = findFirst(slice.getDisks(), [&](const DiskPtr& each) { return each->getDiskGuid() == guid; });
  return failUnless(disk != nullptr);
}

}  // namespace kel
