// One value of MountedDevices, bound to the partition that it names.
#pragma once

#include "boot/views/finders.h"
#include "platform/windows/registry.h"

namespace kel {

/// Must not outlive its value.
class DosDeviceKeyProcessor {
 public:
  virtual ~DosDeviceKeyProcessor() = default;

  /// A clone has the signature and the GUIDs of its original: the disk of the Windows itself is asked first.
  virtual PartitionPtr findPartition(const ComputerSlice& slice, const DiskPtr& ownDisk = {}) const = 0;
  virtual bool names(const partition_info& partition) const = 0;
  /// Answers whether the value had to be written. Throws when the hive doesn't take it.
  virtual bool writePartition(const partition_info& partition) = 0;
};
using DosDeviceProcessorPtr = std::unique_ptr<DosDeviceKeyProcessor>;

// With what the value holds; null when it isn't of that form.
DosDeviceProcessorPtr makeNtSignatureProcessor(Fdisk::RegValue& value);
DosDeviceProcessorPtr makeGuidProcessor(Fdisk::RegValue& value);
DosDeviceProcessorPtr makeDosDeviceProcessor(Fdisk::RegValue& value);

// These name no partition yet, whatever the value holds.
DosDeviceProcessorPtr newNtSignatureProcessor(Fdisk::RegValue& value);
DosDeviceProcessorPtr newGuidProcessor(Fdisk::RegValue& value);
/// Of the form in which Windows names such a partition.
DosDeviceProcessorPtr makeProcessorForPartition(const partition_info& partition, Fdisk::RegValue& value);

}  // namespace kel
