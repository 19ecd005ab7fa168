/*
 * Serves a volume's sectors either from a range of one disk or from a composite disk that
 * createVolume builds from a record. disk_ points to the one in use and is null before creation
 * and after deleteVolume, which makes transfers fail. The extents are kept apart from it, because
 * they name the places on the group's real disks. A mutex guards the change of disk against
 * running transfers.
 */
#include "engine/bridge/hooked_vol_handler.h"

#include <algorithm>

#include "engine/emulated/cbt_snapshot_volume.h"
#include "engine/emulated/emulated_computer.h"
#include "engine/model/holders.h"
#include "engine/model/model.h"
#include "fdisk/core_errors.h"

using Common::Error;

static constexpr std::uint32_t noDiskAttached = 0x1000E1;

HookedVolHandler::HookedVolHandler(bool isReadOnly) : vol_handler(volumeLockWrite), isReadOnly_(isReadOnly) {
  geometry_.lastHead = 254;
}

HookedVolHandler::~HookedVolHandler() = default;

Error HookedVolHandler::transfer(IoOp operation, std::uint64_t firstSector, void* buffer, std::uint64_t count) {
  // Held for the whole transfer, so that deleteVolume can't destroy the composite disk under it.
  const std::scoped_lock guard(mutex_);
  if (!disk_) return Common::ErrorRecord::create(noDiskAttached);
  // Subtracting avoids the overflow that firstSector + count could have, and the first test keeps
  // the difference above zero. With a last sector of 999, 10 sectors from 990 pass and 11 don't.
  if (firstSector > lastSector_ || count > lastSector_ + 1 - firstSector) {
    return Fdisk::coreError(Fdisk::ErrorCode::outsideWindow);
  }
  if (operation == IoOp::Write && !isWritable()) return Common::ErrorRecord::create(Common::ErrorCode::portionRefused);
  // Counted before the disk answers, so a write that fails there changes the stamp too, while a
  // refused one doesn't.
  writes_ += operation == IoOp::Write;
  return disk_->transfer(operation, first + firstSector, buffer, count);
}

Error HookedVolHandler::sync() {
  const std::scoped_lock guard(mutex_);
  return disk_ ? disk_->sync() : Error();
}

Error HookedVolHandler::getVolumeFlags(std::uint32_t& flags) {
  constexpr std::uint32_t isOurs = 4;
  flags = isOurs;
  return {};
}

Error HookedVolHandler::getUniqueIdTail(Common::Guid& id) {
  id = guid_;
  return {};
}

Error HookedVolHandler::setVolumeGuid(const Common::Guid& id) {
  guid_ = id;
  return {};
}

Error HookedVolHandler::getVolumeStat(std::uint64_t& stamp) {
  const std::scoped_lock guard(mutex_);
  stamp = writes_;
  return {};
}

// The kind is layoutDynamic even for a volume that is a single range of one disk.
Error HookedVolHandler::getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) {
  extents = extents_;
  kind = layoutDynamic;
  return {};
}

// Only checks and holds nothing. An extent whose disk the engine can't find doesn't count as used.
Error HookedVolHandler::lockVolumeMode1() {
  const bool isUsed = std::ranges::any_of(extents_, [](const VolumeExtent& extent) {
    stddisk* disk = findDiskByNumber(extent.diskId);
    if (!disk) return false;
    return disk->isHeldAsWhole() || std::ranges::any_of(disk->usedAndLost, [&](const VolumeExtent& used) {
             return rangesOverlap(used.first, used.count, extent.first, extent.count);
           });
  });
  return isUsed ? Fdisk::coreError(Fdisk::ErrorCode::volumeInUse) : Error();
}

Error HookedVolHandler::deleteVolume() {
  const std::scoped_lock guard(mutex_);
  // Cleared first, as it may point to the composite disk destroyed next.
  disk_ = nullptr;
  composite_.reset();
  return {};
}

Error HookedVolHandler::createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                             std::uint8_t) {
  const std::scoped_lock guard(mutex_);
  disk_ = &disk;
  // For the composite disk, the extents that createVolume took from the record must stay; its own
  // range says nothing about the real disks.
  if (&disk != composite_.get()) extents_ = {{disk.getNumber(), 0, firstSector, count}};
  return {};
}

Error HookedVolHandler::createVolume(lu_computer&, const Common::Guid&, const Fdisk::Old::VolumeRecord* record) {
  using Fdisk::Old::VolumeRecord;
  if (!record) return Common::ErrorRecord::create(noDiskAttached);
  std::vector<VolumeExtent> extents;
  bool lacksDisk = false;
  for (const VolumeRecord::Plex& plex : record->plexes) {
    for (const VolumeRecord::Member& member : plex.members) {
      // One unusable member makes the whole volume read-only. It still gives an extent unless its
      // disk is missing.
      lacksDisk |= !member.isUsable;
      if (member.disk != VolumeRecord::missingDisk) extents.push_back({member.disk, 0, member.first, member.count});
    }
  }
  {
    // The block ends the lock before the last call, because createVolumeOnExtent takes the same
    // mutex, which isn't recursive.
    const std::scoped_lock guard(mutex_);
    composite_ = CompositeVolumeFactory::DMStdDisk::create(CompositeVolumeFactory::createSpec(*record),
                                                           record->volumeSize, Fdisk::DM::sectorSize);
    extents_ = std::move(extents);
    lacksDisk_ = lacksDisk;
    guid_ = record->volumeGuid;
  }
  return createVolumeOnRange(*composite_, 0, record->volumeSize, noLetter);
}

// The disk of the first extent decides for the whole volume.
static EmulationSource* sourceOf(const std::vector<VolumeExtent>& extents) {
  const stddisk* disk = extents.empty() ? nullptr : findDiskByNumber(extents.front().diskId);
  return disk && disk->getComputer() ? getEmulationSource(*disk->getComputer()) : nullptr;
}

bool HookedVolHandler::canSnapshot() const { return disk_ && sourceOf(extents_); }

std::unique_ptr<Fdisk::SnapshotVolume> HookedVolHandler::createSnapshotVolume() {
  if (!canSnapshot()) return nullptr;
  auto snapshot = createCBTSnapshotVolume(*sourceOf(extents_), *disk_, first, lastSector());
  // disk_ may be the composite disk that this handler owns, so the snapshot holds on to the
  // handler.
  snapshot->volume = VolHandlerPtr(this);
  return snapshot;
}
