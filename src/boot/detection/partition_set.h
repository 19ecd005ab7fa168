// Partitions by the names that a Linux has for them. Of several with one name, the first keeps it.
#pragma once

#include <map>

#include "boot/views/views.h"

namespace kel {

class PartitionSet {
 public:
  static std::shared_ptr<PartitionSet> create() { return std::make_shared<PartitionSet>(); }

  void addPartition(const PartitionPtr& partition) { filePartition(partition); }
  // Disks are read at the next question.
  void addDisks(const IteratorPtr<disk_info>& disks);
  void addDisk(DiskPtr disk) { pendingDisks_.push_back(std::move(disk)); }

  std::vector<PartitionPtr> getLinuxRoots();
  std::vector<PartitionPtr> getSwapPartitions();

  // Empty when there is none.
  PartitionPtr findByIdentifier(const PartitionId& identifier);
  PartitionPtr findByLabel(const std::string& label) { return find(byLabel_, label); }
  PartitionPtr findByUuid(const std::string& uuid) { return find(byUuid_, uuid); }
  /// The GUID of a GPT entry, or the signature of an MBR and a number, as in "1a2b3c4d-05".
  PartitionPtr findByPartUuid(const std::string& uuid);
  /// Without "/dev/".
  PartitionPtr findByDeviceName(const std::string& name);

 private:
  using ByText = std::map<std::string, PartitionPtr>;

  PartitionPtr find(const ByText& partitions, const std::string& key);
  PartitionPtr findFiled(const PartitionId& identifier) const;
  void flushPendingDisks();
  void filePartition(const PartitionPtr& partition);

  std::vector<DiskPtr> pendingDisks_;
  std::vector<PartitionPtr> partitions_, linuxRoots_, swapPartitions_;
  ByText byLabel_, byUuid_, byPartUuid_, byName_;
};
using PartitionSetPtr = std::shared_ptr<PartitionSet>;

}  // namespace kel
