// Collects partitions with their disks and computers, and shows these as if there were no others.
#pragma once

#include "boot/views/views.h"

namespace RestoreAnywhere {

/// Its views keep it alive, and see what is collected after they were made. They drop a label that is set.
class PartitionsDispatcher {
 public:
  static std::shared_ptr<PartitionsDispatcher> create();
  virtual ~PartitionsDispatcher() = default;

  /// One without a disk or a computer is left out.
  virtual void dispatchPartition(const kel::PartitionPtr& partition) = 0;
  /// Without its partitions.
  virtual void dispatchDisk(const kel::DiskPtr& disk) = 0;
  /// All disks of the collected computers, with all their partitions.
  virtual void dispatchRemainingDisks() = 0;
  /// The same without disks that have no partition.
  virtual void dispatchRemainingPartitions() = 0;
  virtual kel::IteratorPtr<kel::computer_info> computers() = 0;
};

}  // namespace RestoreAnywhere
