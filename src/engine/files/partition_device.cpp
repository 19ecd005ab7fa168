/*
 * Gives a file-system driver sector access to one partition, through the system's volume if there
 * is one and otherwise through the disk at the partition's offset. The disk is kept as a number
 * and looked up for each call, so a rescan may replace the object in between.
 */
#include "engine/files/partition_device.h"

#include "common/trace.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"
#include "fsdrivers/framework/errors.h"

using Common::Error;

vol_handler* systemVolumeOf(const holder& partition) {
  vol_handler* volume = partition.volume.get();
  return volume && volume->getNativeHandle() ? volume : nullptr;
}

PartitionDevice::PartitionDevice(const holder& partition)
    : diskNumber_(partition.getDisk()->getNumber()), first_(partition.first), volume_(systemVolumeOf(partition)) {
  // Sector size and end come from the volume if there is one, since that is what will be read.
  const Fdisk::SimpleDisk& medium = volume_ ? *volume_ : static_cast<smart_op_disk&>(*partition.getDisk());
  sectorSize_ = medium.sectorSize();
  lastSector_ = volume_ ? volume_->lastSector() : partition.count - 1;
  geometry_ = partition.getDisk()->geometry();
}

PartitionDevice::~PartitionDevice() {
  // Only a lock taken by this object is released.
  if (hasLocked_) traceText(3, volume_->unlockForDriver());
}

Error PartitionDevice::lock() {
  // Without a volume there is nothing the system could mount, so this succeeds at once.
  if (!volume_ || hasLocked_) return {};
  const Error error = volume_->lockForDriver();
  hasLocked_ = error.ok();
  return error;
}

stddisk* PartitionDevice::findDisk() const {
  const DiskModelGuard guard;
  return findDiskByNumber(diskNumber_);
}

Error PartitionDevice::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  // Written without first + count, which could overflow. With a last sector of 99, 10 sectors from
  // 90 pass and 11 are refused.
  if (first > lastSector_ || count > lastSector_ + 1 - first) return FileBadPosition();
  if (volume_) return volume_->transfer(operation, first, buffer, count);
  stddisk* disk = findDisk();
  return disk ? disk->transfer(operation, first_ + first, buffer, count) : FileNotReady();
}

Error PartitionDevice::sync() {
  if (volume_) return volume_->sync();
  stddisk* disk = findDisk();
  return disk ? disk->sync() : FileNotReady();
}

void PartitionDevice::reportChanged(std::uint64_t first, std::uint64_t count) {
  if (stddisk* disk = findDisk()) disk->reportChanged(first_ + first, count);
}
