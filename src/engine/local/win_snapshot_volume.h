// A volume of the running system as it was at one moment.
#pragma once

#include "engine/local/snapshot_group.h"
#include "engine/model/snapshot_volume.h"

class win_snapshot_volume final : public real_snapshot_volume {
 public:
  enum State : std::uint32_t {
    readOnce = 0x40,  // nothing is saved for a second time
    ignoresErrors = 0x08000000,
    isMember = 0x10000000,  // to be frozen; once it is, only if its old contents are saved by the group
    locked = 0x40000000,
    hasBitmap = 0x80000000
  };

  /// The volume is the snapshot's own: its lock ends with it, and not when the handler's does.
  win_snapshot_volume(VolHandlerPtr handler, VxVolumeHandle volume, std::uint32_t state);
  ~win_snapshot_volume() override;

  /// Reads only. Fails for what was overwritten and could not be saved.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error control(std::uint32_t flags) override;
  [[nodiscard]] Common::Error setBitmap(std::uint64_t origin, std::uint64_t sectorsPerCluster, std::uint64_t clusters,
                                        const std::byte* bits) override;
  [[nodiscard]] Common::Error nextPendingRead(Fdisk::SnapshotVolume*& volume, std::uint64_t& sector) override;
  [[nodiscard]] Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) override;
  [[nodiscard]] Common::Error getVolumeStat(std::uint64_t& stamp) override;
  bool isLocked() const override { return has(locked) && !has(isMember); }
  bool isSnapshotMember() const override { return has(isMember); }
  std::uint64_t getClusterSize() const override { return clusterSize_; }
  [[nodiscard]] Common::Error allocateBuffer(std::unique_ptr<Fdisk::AlignedBuffer>& buffer,
                                             std::uint64_t size) override;

  const void* getGroupToken() const override;
  bool joinGroup(Fdisk::SnapshotVolume* other) override;
  [[nodiscard]] Common::Error adoptSnapshot(VxSnapshotHandle snapshot) override;
  VxSnapshotHandle getSnapshotHandle() const override { return group_ ? group_->snapshot : nullptr; }
  [[nodiscard]] Common::Error getGroupMembers(std::map<std::uint32_t, SnapshotVolume*>& members) const override;
  /// No device shows the frozen volume here.
  [[nodiscard]] Common::Error getDeviceName(Common::WString& name) const override;

  // Changes aren't noted.
  const char* getTrackingId() override { return nullptr; }
  [[nodiscard]] Common::Error getChangedExtents(const char* baseline, Fdisk::SectorExtent range,
                                                std::vector<Fdisk::SectorExtent>& changed) override;

 private:
  friend class SnapshotGroup;
  struct Region {
    std::uint64_t count;
    std::uint64_t offset;  // in the store
  };

  bool has(State bit) const { return (state_ & bit) != 0; }
  SnapshotGroup& getOrCreateGroup();
  Common::WString displayName() const;
  /// At least one sector, unless it fails. Unreadable: by the disk, in this very place.
  Common::Error readSome(std::uint64_t first, void* buffer, std::uint64_t count, std::uint64_t& done,
                         bool& isUnreadable);
  Common::Error readSaved(std::uint64_t first, void* buffer, std::uint64_t& count, bool& isSaved);

  const VxVolumeHandle native_;
  std::shared_ptr<SnapshotGroup> group_;
  std::uint64_t clusterSize_ = 1;
  bool isFrozen_ = false;                  // part of the library's snapshot
  std::map<std::uint64_t, Region> saved_;  // by first sector, apart from each other
};
