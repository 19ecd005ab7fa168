// Finds a partition by where it lies or by what it holds, and goes from a volume to its plain partition and back.
#pragma once

#include "boot/views/finders.h"

namespace kel {

class VolumePredicate {
 public:
  virtual ~VolumePredicate() = default;
  virtual bool matches(const PartitionPtr& partition) const = 0;
};

/// A volume with an extent that begins there, but not the plain partition itself.
class VolumeByLocationPredicate final : public VolumePredicate {
 public:
  explicit VolumeByLocationPredicate(LocationPtr extent) : extent_(std::move(extent)) {}
  bool matches(const PartitionPtr& partition) const override;

 private:
  LocationPtr extent_;
};

class VolumeByDiskSectorPredicate final : public VolumePredicate {
 public:
  VolumeByDiskSectorPredicate(DiskPtr disk, std::uint64_t sector) : disk_(std::move(disk)), sector_(sector) {}
  bool matches(const PartitionPtr& partition) const override;

 private:
  DiskPtr disk_;
  std::uint64_t sector_;
};

/// One with an extent on the disk, and with the file in a folder of GRUB.
class VolumeByDiskAndFilePredicate final : public VolumePredicate {
 public:
  VolumeByDiskAndFilePredicate(DiskPtr disk, std::string name) : disk_(std::move(disk)), name_(std::move(name)) {}
  bool matches(const PartitionPtr& partition) const override;

 private:
  DiskPtr disk_;
  std::string name_;
};

bool isPlainPartitionAt(const partition_info& partition, const volume_location& extent);

// The first that fits. These fail with a DetectionError, and leave it empty then.
Common::Error findPartitionWhere(const ComputerSlice& slice, const VolumePredicate& predicate, PartitionPtr& found);
Common::Error findVolumeByLocation(const ComputerSlice& slice, const LocationPtr& extent, PartitionPtr& found);
Common::Error findPartitionByDiskSector(const DiskPtr& disk, std::uint64_t sector, PartitionPtr& found);
Common::Error findPartitionByDiskAndFile(const DiskPtr& disk, const std::string& name, PartitionPtr& found);

/// The volume whose file system holds the contents of a member; of any other partition, itself.
Common::Error volumeOfPartition(const PartitionPtr& partition, PartitionPtr& volume);
/// The partition in which a volume begins, on the disk that the BIOS comes to first.
Common::Error plainPartitionOfVolume(const PartitionPtr& volume, PartitionPtr& partition);

}  // namespace kel
