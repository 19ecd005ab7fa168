// A volume of the running system as it was at one moment.
#pragma once

#include "engine/local/snapshot_group.h"
#include "engine/model/vol_handler.h"
#include "fdisk/change_block_tracker.h"
#include "fdisk/snapshot_volume.h"

enum SnapshotControl : std::uint32_t {
  snapshotMustHold = 0x1,  // fails when the volume can be neither frozen nor locked
  snapshotCreates = 0x2,   // freezes the whole group
  snapshotAnnounces = 0x10,
  snapshotReadsLocked = 0x20,  // a locked volume needs no snapshot
  snapshotOnlySets = 0x1000
};

class win_snapshot_volume final : public Fdisk::SnapshotVolume, public Fdisk::ChangeBlockTracker {
 public:
  enum State : std::uint32_t {
    readOnce = 0x40,  // whoever reads keeps the data, so nothing is saved for a second time
    ignoresErrors = 0x08000000,
    isMember = 0x10000000,  // to be frozen; once it is, only if its old contents are saved by the group
    ownsLock = 0x20000000,
    locked = 0x40000000,
    hasBitmap = 0x80000000
  };

  win_snapshot_volume(VolHandlerPtr handler, VxVolumeHandle volume, std::uint32_t state);
  ~win_snapshot_volume() override;

  /// Reads only. Fails for what was overwritten and could not be saved.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  /// SnapshotControl, and holdsForReader.
  [[nodiscard]] Common::Error control(std::uint32_t flags) override;
  [[nodiscard]] Common::Error setBitmap(std::uint64_t origin, std::uint64_t sectorsPerCluster, std::uint64_t clusters,
                                        const std::byte* bits) override;
  [[nodiscard]] Common::Error nextPendingRead(Fdisk::SnapshotVolume*& volume, std::uint64_t& sector) override;
  [[nodiscard]] Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) override;
  [[nodiscard]] Common::Error getVolumeStat(std::uint64_t& stamp) override;
  bool isLocked() const override { return has(locked) && !has(isMember); }
  bool isSnapshotMember() const { return has(isMember); }
  std::uint64_t getClusterSize() const { return clusterSize_; }

  /// Both are frozen at the same moment then. False when that can't be.
  bool joinGroup(win_snapshot_volume* other);
  [[nodiscard]] Common::Error adoptSnapshot(VxSnapshotHandle snapshot);
  VxSnapshotHandle getSnapshotHandle() const { return group_ ? group_->snapshot : nullptr; }
  /// By their holders' numbers.
  [[nodiscard]] Common::Error getGroupMembers(std::map<std::uint32_t, win_snapshot_volume*>& members) const;
  /// No device shows the frozen volume here.
  [[nodiscard]] Common::Error getDeviceName(Common::WString& name) const;

  // Changes aren't noted.
  const char* getTrackingId() override { return nullptr; }
  [[nodiscard]] Common::Error getChangedExtents(const char* baseline, Fdisk::SectorExtent range,
                                                std::vector<Fdisk::SectorExtent>& changed) override;

  const std::uint32_t holderId;

 private:
  friend class SnapshotGroup;
  struct Region {
    std::uint64_t count;
    std::uint64_t offset;  // in the store
  };

  bool has(State bit) const { return (state_ & bit) != 0; }
  SnapshotGroup& getOrCreateGroup();
  Common::WString displayName() const;
  /// At least one sector, unless it fails.
  Common::Error readSome(std::uint64_t first, void* buffer, std::uint64_t count, std::uint64_t& done);
  Common::Error readSaved(std::uint64_t first, void* buffer, std::uint64_t& count, bool& isSaved);

  const VolHandlerPtr volume_;
  const VxVolumeHandle native_;
  std::uint32_t state_;
  std::shared_ptr<SnapshotGroup> group_;
  std::uint64_t clusterSize_ = 1;
  bool isFrozen_ = false;                  // part of the library's snapshot
  std::map<std::uint64_t, Region> saved_;  // by first sector, apart from each other
};
