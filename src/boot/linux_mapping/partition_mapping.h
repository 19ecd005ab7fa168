// Answers, for a name that a partition had, the partition that stands for it now.
#pragma once

#include "boot/linux_mapping/disk_numbers_mapper.h"
#include "boot/linux_mapping/partition_info.h"

namespace RestoreAnywhere {

/// Making and asking it writes nothing. Every answer is of a partition as it is now; empty when none fits. Of several,
/// it is the first on the disk of that PartitionInfo::diskId, else the first.
class PartitionMapping {
 public:
  static std::shared_ptr<PartitionMapping> create(const PartitionPairs& pairs);
  virtual ~PartitionMapping() = default;

  /// With "/dev/", and as the running system named it.
  virtual PartitionInfoPtr findByDevice(const std::string& device) const = 0;
  virtual PartitionInfoPtr findByLocation(const Location& location) const = 0;
  virtual PartitionInfoPtr findByLabel(const std::string& label, const Common::WString& diskId) const = 0;
  virtual PartitionInfoPtr findByUuid(const std::string& uuid, const Common::WString& diskId) const = 0;
  /// By the GUID that its GPT entry had.
  virtual PartitionInfoPtr findByPartitionGuid(const Common::Guid& guid, const Common::WString& diskId) const = 0;
  /// By the part that it plays: "/", "/boot", "/home", "/var", "/usr" or "/boot/efi".
  virtual PartitionInfoPtr findByMountPoint(const std::string& point, const Common::WString& diskId) const = 0;
  virtual std::vector<PartitionInfoPtr> swapPartitions() const = 0;

  /// Also of one that is in no pair, whose location is empty.
  virtual PartitionInfoPtr infoOf(const kel::PartitionPtr& present) const = 0;
};

Location locationOfPartition(const kel::PartitionPtr& partition, const DiskNumbersMapper& mapper);

}  // namespace RestoreAnywhere
