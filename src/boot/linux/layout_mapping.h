// Leads a loader's references to disks and partitions as they were to those that stand for them now.
#pragma once

#include "boot/grub/grub_layout.h"
#include "boot/linux_mapping/disk_numbers_mapper.h"

namespace RestoreAnywhere {

/// Each disk as it is now, and as the systems knew it.
using DiskPairs = std::vector<std::pair<kel::DiskPtr, kel::DiskPtr>>;

/// What is in no pair has kept its place, and stands for itself.
class LayoutMapping {
 public:
  static LayoutMapping build(DiskPairs disks, PartitionPairs partitions);

  /// Empty for one whose contents have gone to another disk.
  kel::DiskPtr oldDiskOf(const kel::DiskPtr& disk) const;
  /// Empty for one that has taken another's contents.
  kel::PartitionPtr currentPartitionOf(const kel::PartitionPtr& old) const;
  kel::DiskPtr currentDiskWithBiosNumber(std::uint8_t number, const kel::ComputerPtr& computer) const;

  // Whether it is only the former side of a pair.
  bool isMovedOldDisk(const kel::DiskPtr& disk) const;
  bool isOldPartition(const kel::PartitionPtr& partition) const;

 private:
  DiskPairs disks_;
  PartitionPairs partitions_;
};

/// Takes numbers and sectors as they were, and answers with partitions as they are.
class MappedLayout final : public kel::GrubLayout {
 public:
  /// The mapping must outlive it. Where the loader's partition is known by its contents, every number means that one.
  static kel::LayoutPtr create(const LayoutMapping& mapping, kel::DiskPtr disk, kel::SectorsPtr sectors,
                               kel::PartitionPtr meant = nullptr, kel::PartitionPtr former = nullptr);
  MappedLayout(const LayoutMapping& mapping, kel::LayoutPtr present, kel::PartitionPtr meant, kel::PartitionPtr former)
      : mapping_(mapping), present_(std::move(present)), meant_(std::move(meant)), former_(std::move(former)) {}

  Fdisk::SimpleDisk* simpleDisk() const override { return present_->simpleDisk(); }
  kel::DiskPtr disk() const override { return present_->disk(); }
  kel::PartitionPtr biosBootPartition() const override { return present_->biosBootPartition(); }

  kel::DiskPtr diskByBiosNumber(std::uint8_t number) const override;
  kel::PartitionPtr partitionAtSector(const kel::DiskPtr& disk, std::uint64_t sector) const override;
  kel::PartitionPtr partitionByIndex(const kel::DiskPtr& disk, std::uint32_t index) const override;
  kel::DiskPtr diskOfPartition(const kel::PartitionPtr& partition) const override { return partition->getDisk(); }
  bool hasLedTo(const kel::PartitionPtr& partition) const override;
  Common::Error partitionByLinuxName(const std::string& name, kel::PartitionPtr& partition) const override;

 private:
  const LayoutMapping& mapping_;
  const kel::LayoutPtr present_;
  const kel::PartitionPtr meant_, former_;
};

}  // namespace RestoreAnywhere
