#include "engine/model/snapshot_volume.h"

#include "common/error_codes.h"
#include "engine/model/notify.h"

real_snapshot_volume::real_snapshot_volume(VolHandlerPtr volume, std::uint32_t state)
    : volume_(std::move(volume)), state_(state) {
  if (!volume_) return;
  sectorSize_ = volume_->sectorSize();
  lastSector_ = volume_->lastSector();
  geometry_ = volume_->geometry();
  first = volume_->first;
  diskId = volume_->diskId;
  holderId = volume_->getHolderId();
}

real_snapshot_volume::~real_snapshot_volume() {
  if (announced_) notifySnapshotEvent(holderId, this, 0);
}

Common::Error real_snapshot_volume::setVssParameters(const BackupSettings&) {
  return Common::ErrorRecord::create(Common::ErrorCode::operationNotSupported);
}

void real_snapshot_volume::announce() {
  announced_ = true;
  notifySnapshotEvent(holderId, this, 1);
}
