#include "boot/detection/partition_set.h"

#include "boot/detection/partition_helper.h"
#include "boot/files/texts.h"
#include "boot/linux_files/partition_name.h"
#include "boot/views/errors.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"

namespace kel {

void PartitionSet::addDisks(const IteratorPtr<disk_info>& disks) {
  for (DiskPtr& disk : all(disks)) addDisk(std::move(disk));
}

std::vector<PartitionPtr> PartitionSet::getLinuxRoots() {
  flushPendingDisks();
  return linuxRoots_;
}

std::vector<PartitionPtr> PartitionSet::getSwapPartitions() {
  flushPendingDisks();
  return swapPartitions_;
}

PartitionPtr PartitionSet::findByIdentifier(const PartitionId& identifier) {
  flushPendingDisks();
  return findFiled(identifier);
}

PartitionPtr PartitionSet::findByPartUuid(const std::string& uuid) { return find(byPartUuid_, lowerCase(uuid)); }

PartitionPtr PartitionSet::findByDeviceName(const std::string& name) {
  for (const std::string folder : {"mapper", "mpath"}) {
    if (bufferContainsString(name, folder) && name.size() > folder.size() + 1)
      return find(byName_, name.substr(folder.size() + 1));
  }
  return find(byName_, name);
}

PartitionPtr PartitionSet::find(const ByText& partitions, const std::string& key) {
  flushPendingDisks();
  const auto found = partitions.find(key);
  return key.empty() || found == partitions.end() ? nullptr : found->second;
}

PartitionPtr PartitionSet::findFiled(const PartitionId& identifier) const {
  return findFirst(iterate(partitions_),
                   [&](const PartitionPtr& each) { return partitionHasIdentifier(each, identifier); });
}

void PartitionSet::flushPendingDisks() {
  for (const DiskPtr& disk : std::exchange(pendingDisks_, {})) {
    for (const PartitionPtr& partition : all(disk->getPartitions())) filePartition(partition);
  }
}

void PartitionSet::filePartition(const PartitionPtr& partition) {
  if (findFiled(partition->getIdentifier())) return;
  partitions_.push_back(partition);
  PartitionHelper helper(partition);
  if (helper.isLinuxRoot()) linuxRoots_.push_back(partition);
  if (helper.isSwap()) swapPartitions_.push_back(partition);
  byName_.emplace(helper.getKernelDeviceName(), partition);
  byPartUuid_.emplace(RestoreAnywhere::partUuidOf(*partition), partition);
  try {
    byLabel_.emplace(Common::toUtf8(helper.getLabel()), partition);
    byUuid_.emplace(helper.getUuid(), partition);
  } catch (const Common::Error& error) {
    if (error.code() != DetectionError::unsupported) traceFailure(error);
  }
}

}  // namespace kel
