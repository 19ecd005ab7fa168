// Ties GRUB's numbers for disks and partitions to the views, for one installation of it.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// In place of a drive number: the disk that the BIOS has started from.
inline constexpr std::uint8_t startingDrive = 0xFF;
/// The disk that starts is the first, whichever has started us.
inline bool isOwnDrive(std::uint8_t drive) { return drive == startingDrive || drive == firstBiosDisk; }

class GrubLayout;
using LayoutPtr = std::shared_ptr<GrubLayout>;
using SectorsPtr = std::shared_ptr<Fdisk::SimpleDisk>;

/// What isn't found is empty. The disks that it finds are PartitionedIODiskInfos.
class GrubLayout {
 public:
  static LayoutPtr createRegular(DiskPtr disk, SectorsPtr sectors);
  static LayoutPtr createBiosGpt(DiskPtr disk, SectorsPtr sectors, PartitionPtr biosBootPartition);
  /// Of the kind that the disk calls for.
  static LayoutPtr create(const DiskPtr& disk, SectorsPtr sectors);
  virtual ~GrubLayout() = default;

  /// Its sector 0 is GRUB's boot sector: the sectors of the disk, or of one of its partitions.
  virtual Fdisk::SimpleDisk* simpleDisk() const = 0;
  virtual DiskPtr disk() const = 0;
  virtual PartitionPtr biosBootPartition() const = 0;

  virtual DiskPtr diskByBiosNumber(std::uint8_t number) const = 0;
  virtual PartitionPtr partitionAtSector(const DiskPtr& disk, std::uint64_t sector) const = 0;
  /// From 0.
  virtual PartitionPtr partitionByIndex(const DiskPtr& disk, std::uint32_t index) const = 0;
  virtual DiskPtr diskOfPartition(const PartitionPtr& partition) const = 0;
  /// Whether the loader has taken its files from there until now.
  virtual bool hasLedTo(const PartitionPtr& /*partition*/) const { return false; }
  /// Without "/dev/".
  virtual Common::Error partitionByLinuxName(const std::string& name, PartitionPtr& partition) const = 0;
};

class RegularGrubLayout : public GrubLayout {
 public:
  RegularGrubLayout(DiskPtr disk, SectorsPtr sectors) : disk_(std::move(disk)), sectors_(std::move(sectors)) {}

  Fdisk::SimpleDisk* simpleDisk() const override { return sectors_.get(); }
  DiskPtr disk() const override { return disk_; }
  PartitionPtr biosBootPartition() const override { return nullptr; }

  DiskPtr diskByBiosNumber(std::uint8_t number) const override;
  PartitionPtr partitionAtSector(const DiskPtr& disk, std::uint64_t sector) const override;
  PartitionPtr partitionByIndex(const DiskPtr& disk, std::uint32_t index) const override;
  DiskPtr diskOfPartition(const PartitionPtr& partition) const override;
  Common::Error partitionByLinuxName(const std::string& name, PartitionPtr& partition) const override;

 private:
  const DiskPtr disk_;
  const SectorsPtr sectors_;
};

class BiosGptGrubLayout final : public RegularGrubLayout {
 public:
  BiosGptGrubLayout(DiskPtr disk, SectorsPtr sectors, PartitionPtr biosBootPartition)
      : RegularGrubLayout(std::move(disk), std::move(sectors)), biosBootPartition_(std::move(biosBootPartition)) {}

  PartitionPtr biosBootPartition() const override { return biosBootPartition_; }

 private:
  const PartitionPtr biosBootPartition_;
};

/// The first of the disk.
PartitionPtr findBiosBootPartition(const disk_info& disk);

/// The number that a disk has while the other one starts the computer. That one is the first then, whatever has started
/// us; where the BIOS's own numbers don't agree with that, or are unknown, the others follow in their order, those that
/// may be unplugged last.
std::uint8_t driveNumberOf(const DiskPtr& disk, const DiskPtr& starting);

}  // namespace kel
