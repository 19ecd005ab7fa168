// Gives every disk of a mapping a BIOS number, and those that start by UEFI the nodes of their partitions.
#pragma once

#include <utility>

#include "boot/linux_mapping/uefi_location.h"
#include "boot/views/views.h"

namespace RestoreAnywhere {

/// Each partition as it is now, and as the systems knew it. One that is known in several ways stands several times.
using PartitionPairs = std::vector<std::pair<kel::PartitionPtr, kel::PartitionPtr>>;

/// Whether it has an EFI system partition with a loader. The running computer's firmware says nothing of a visitor.
bool startsByUefi(const kel::disk_info& disk);

class DiskNumbersMapper {
 public:
  static std::shared_ptr<DiskNumbersMapper> create(const PartitionPairs& pairs);
  virtual ~DiskNumbersMapper() = default;

  /// `assigned`: the number is of our making. 0 for a disk of no pair, and the flag stays then.
  virtual std::uint32_t biosNumber(const kel::DiskPtr& disk, bool& assigned) const = 0;
  /// Of the snapshot's copy of a disk, as they were. Empty unless the disk starts by UEFI.
  virtual UefiLocationSet uefiPartitions(const kel::DiskPtr& disk) const = 0;
};

/// The node of each partition; empty when it has none.
UefiLocationSet collectUefiPartitions(const kel::disk_info& disk);

}  // namespace RestoreAnywhere
