// Tells whether two views are of the same thing, and finds the first partition or disk with a given mark.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// The disks of one pit of a computer; all its disks without a pit.
struct ComputerSlice {
  ComputerPtr computer;
  PitId pit;

  IteratorPtr<disk_info> getDisks() const { return computer ? computer->getDisksFiltered(pit) : nullptr; }
};
/// The disk's computer, at the disk's point in time.
inline ComputerSlice sliceOf(const disk_info& disk) { return {disk.getComputer(), disk.getPitIdentifier()}; }

// All false where a view or an identifier is empty.
bool samePartition(const PartitionPtr& a, const PartitionPtr& b);
bool sameComputer(const ComputerPtr& a, const ComputerPtr& b);
/// Whether both are the same disk.
bool samePartitionLocation(const DiskPtr& a, const DiskPtr& b);
bool areOnSameDisk(const PartitionPtr& a, const PartitionPtr& b);
bool partitionHasIdentifier(const PartitionPtr& partition, const PartitionId& identifier);
bool computerHasIdentifier(const ComputerPtr& computer, const ComputerId& identifier);
bool diskHasIdentifier(const DiskPtr& disk, const DiskId& identifier);
bool diskMatchesPit(const PitId& pit, const DiskPtr& disk);
bool diskInPitList(const std::vector<PitId>& pits, const DiskPtr& disk);
bool computerInIdentifierList(const ComputerPtr& computer, const std::vector<ComputerId>& identifiers);

PartitionPtr findPartitionOnDisk(const DiskPtr& disk, const PartitionId& identifier);
PartitionPtr findPartitionOnComputer(const ComputerPtr& computer, const PartitionId& identifier);
PartitionPtr findPartitionsInWorkspace(const WorkspacePtr& workspace, const PartitionId& identifier);
DiskPtr findDiskOnComputer(const ComputerPtr& computer, const DiskId& identifier);
DiskPtr findDiskInWorkspace(const WorkspacePtr& workspace, const DiskId& identifier);
PartitionPtr findPartitionOnDiskBySerial(const DiskPtr& disk, const std::string& serial);
PartitionPtr findPartitionBySerial(const ComputerPtr& computer, const std::string& serial);
DiskPtr findDiskWithNumber(const ComputerSlice& slice, std::uint32_t number);
/// In numbering scheme 0.
PartitionPtr findPartitionWithNumber(const DiskPtr& disk, std::uint32_t number);

/// The partitions that pending operations made from that one.
std::vector<PartitionPtr> collectPartitionsByOrigin(const DiskPtr& disk, const PartitionId& origin);
std::vector<PartitionPtr> collectComputerPartitionsByOrigin(const ComputerPtr& computer, const PartitionId& origin);

// These fail with DetectionError::noMatch and leave the view empty.
/// A GUID of zeros finds nothing.
Common::Error findPartitionByGuid(const ComputerSlice& slice, const Common::Guid& guid, PartitionPtr& partition);
Common::Error findDiskByBiosNumber(const ComputerSlice& slice, std::uint32_t biosNumber, DiskPtr& disk);
Common::Error findDiskBySignature(const ComputerSlice& slice, std::uint32_t signature, DiskPtr& disk);
/// A GUID of zeros finds a disk that has none.
Common::Error findDiskByGuid(const ComputerSlice& slice, const Common::Guid& guid, DiskPtr& disk);

}  // namespace kel
