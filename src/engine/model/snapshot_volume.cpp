/*
 * Keeps the volume's size, geometry and place from the time of construction, and reports to the
 * hooks by them.
 */
#include "engine/model/snapshot_volume.h"

#include "engine/model/notify.h"

// The volume may have got another place by the time that a failure is reported.
real_snapshot_volume::real_snapshot_volume(VolHandlerPtr volume, std::uint32_t state)
    : holderId(volume->getHolderId()),
      volume_(std::move(volume)),
      state_(state),
      first_(volume_->first),
      diskId_(volume_->diskId) {
  sectorSize_ = volume_->sectorSize();
  lastSector_ = volume_->lastSector();
  geometry_ = volume_->geometry();
}

real_snapshot_volume::~real_snapshot_volume() {
  // The end goes out under holderId, whichever id announce() was given, and only after an
  // announcement.
  if (isAnnounced_) notifySnapshotEvent(holderId, this, 0);
}

void real_snapshot_volume::announce(std::uint32_t id) {
  isAnnounced_ = true;
  notifySnapshotEvent(id, this, 1);
}

std::uint32_t real_snapshot_volume::askAboutFailure(std::uint64_t sector, std::uint64_t count,
                                                    const Common::Error& failure) const {
  // The hook gets a sector of the disk: with first_ 2048, sector 10 of the volume becomes 2058.
  return callErrorCallBackHook(diskId_, static_cast<std::uint32_t>(IoOp::Read), first_ + sector,
                               static_cast<std::uint32_t>(count), failure);
}
