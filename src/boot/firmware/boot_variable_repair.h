// Makes the firmware's entries follow partitions that a commit changed, and removes those of partitions that it
// deleted.
#pragma once

#include <set>

#include "boot/boot_errors.h"
#include "boot/repair/correspondence.h"
#include "platform/uefi/boot_entry.h"

namespace kel {

/// Touches only entries of disks that belongsToFirmware, and never one that leads to a partition as it is.
class BootVariableRepair {
 public:
  explicit BootVariableRepair(const RestoreContext& context) : context_(context) {}

  /// Before any repair adds an entry: only those noted here are ever deleted.
  [[nodiscard]] Common::Error recordBootOptionNumbers();
  /// Goes on after a failure, and answers the first.
  [[nodiscard]] Common::Error fixBootVariablesOfChangedPartitions();
  bool hasChanged() const { return hasChanged_; }

  /// For a partition of the snapshot that is gone.
  [[nodiscard]] Common::Error removeBootEntriesOfPartition(const PartitionPtr& former);
  /// The entries keep their texts, their files and their places in the order.
  [[nodiscard]] Common::Error retargetBootEntriesOfPartition(const PartitionPtr& live);

 private:
  [[nodiscard]] Common::Error findDeadEntries(const partition_info& former, const DiskPtr& liveDisk,
                                              std::vector<Uefi::BootEntryPtr>& entries) const;
  [[nodiscard]] Common::Error retargetEntry(Uefi::BootEntry& entry, const PartitionPtr& live,
                                            const Uefi::LoadOptions& place);
  [[nodiscard]] Common::Error deleteEntry(Uefi::BootEntry& entry);

  const RestoreContext& context_;
  std::set<std::uint16_t> bootOptionNumbers_;
  bool hasChanged_ = false;
};

}  // namespace kel
