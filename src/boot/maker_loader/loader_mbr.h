// The record in a master boot record that says where the maker's loader begins.
#pragma once

#include "boot/views/views.h"
#include "fdisk/format/mbr.h"

namespace LoaderActivator {

/// Sector 0, from one of the two ways to read a disk.
class LoaderMbrRecord {
 public:
  LoaderMbrRecord() = default;
  explicit LoaderMbrRecord(kel::DiskPtr disk) : disk_(std::move(disk)) {}

  /// The sectors aren't owned.
  void setSectorDevice(Fdisk::SimpleDisk* sectors);
  /// Throws ActivationError::mbrNotRead.
  void read();
  /// Throws ActivationError::foreignMbr unless the record leads to a loader. By its flag it may also say that the
  /// loader is gone.
  void checkLoaderMbr(bool acceptByFlag) const;
  /// Also of a record that leads nowhere any more. Without one, the program in the sector isn't the loader's.
  bool isThere() const { return sector_.isSigned() && sector_.hiddenTypes.isValid(); }

  std::uint32_t loaderSector() const { return sector_.hiddenTypes.loaderSector.value(); }
  std::uint8_t biosDrive() const { return sector_.hiddenTypes.drive; }
  /// Whether its bytes add up to 0.
  bool isSumIntact() const;

 private:
  Fdisk::SimpleDisk* sectors_ = nullptr;
  kel::DiskPtr disk_;
  Fdisk::Format::MbrSector sector_{};
};

/// The first 512 bytes.
Common::Error readMbrSector(Fdisk::SimpleDisk& sectors, Fdisk::Format::MbrSector& out);
Common::Error readMbrSector(kel::disk_info& disk, Fdisk::Format::MbrSector& out);

// Linux knows no BIOS number of most disks. Without one, the disk with a loader's record is the first: it names itself.

/// The disk from which the BIOS starts, or else `fallback`. Throws ActivationError::bootDiskMissing.
kel::DiskPtr findBootDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& fallback = nullptr);
/// The disk that the boot disk's record means. Throws.
kel::DiskPtr findDiskOfDrive(const kel::ComputerPtr& computer, const kel::DiskPtr& bootDisk, std::uint8_t drive);

struct LoaderBootPlace {
  kel::PartitionPtr partition;
  std::uint32_t partitionStart = 0;
  std::uint32_t bootSectorOffset = 0;  // from there
};
/// Where the first BIOS disk's record leads. Throws.
LoaderBootPlace findLoaderBootPartition(const kel::ComputerPtr& computer);

}  // namespace LoaderActivator
