/*
 * Offers a range of a disk's sectors as a disk of its own, until close() cuts the connection and
 * later calls answer "not ready".
 */
#include "fsdrivers/framework/volume_device.h"

#include "fsdrivers/framework/errors.h"

VolumeDevice::VolumeDevice(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count)
    : disk_(&disk), first_(first), count_(count) {
  sectorSize_ = disk.sectorSize();
  lastSector_ = count - 1;
  geometry_ = disk.geometry();
}

Common::Error VolumeDevice::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (!disk_) return FileNotReady();
  if (!holds(first, count)) return FileCorrupt();
  // Set before the write, since one that fails may still have changed some sectors.
  if (operation == IoOp::Write) wasWritten_ = true;
  return disk_->io(operation, first_ + first, buffer, count);
}

Common::Error VolumeDevice::sync() { return disk_ ? disk_->sync() : FileNotReady(); }

void VolumeDevice::close() {
  // Cleared first, so a second close() reports nothing.
  Fdisk::SimpleDisk* disk = std::exchange(disk_, nullptr);
  if (disk && wasWritten_) disk->reportChanged(first_, count_);
}
