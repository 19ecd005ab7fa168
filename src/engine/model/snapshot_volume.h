// A frozen view of a volume that the running system has, too.
#pragma once

#include "engine/model/vol_handler.h"
#include "fdisk/change_block_tracker.h"
#include "fdisk/snapshot_volume.h"

class real_snapshot_volume : public Fdisk::SnapshotVolume, public Fdisk::ChangeBlockTracker {
 public:
  real_snapshot_volume(VolHandlerPtr volume, std::uint32_t state);
  ~real_snapshot_volume() override;

  const std::uint32_t holderId;

 protected:
  /// Tells the snapshot hook, which then hears of the end as well.
  void announce(std::uint32_t id);
  /// What the error hook answers to a place that can't be read.
  std::uint32_t askAboutFailure(std::uint64_t sector, std::uint64_t count, const Common::Error& failure) const;

  const VolHandlerPtr volume_;
  std::uint32_t state_;

 private:
  const std::uint64_t first_;
  const std::uint32_t diskId_;
  bool isAnnounced_ = false;
};
