// The handler of a dynamic volume: its sectors are those of the disks of its group, put together here and not by the
// system.
#pragma once

#include <mutex>

#include "engine/bridge/composite_volume.h"
#include "engine/model/vol_handler.h"

class HookedVolHandler final : public vol_handler {
 public:
  explicit HookedVolHandler(bool isReadOnly = false);
  ~HookedVolHandler() override;

  /// Itself while it has a disk: that makes the model lock it.
  void* getNativeHandle() const override { return disk_ ? const_cast<HookedVolHandler*>(this) : nullptr; }
  std::uint64_t getSectorCount() const override { return disk_ ? lastSector_ + 1 : 0; }

  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t firstSector, void* buffer,
                                       std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;

  [[nodiscard]] Common::Error getVolumeFlags(std::uint32_t& flags) override;
  [[nodiscard]] Common::Error getUniqueIdTail(Common::Guid& id) override;
  [[nodiscard]] Common::Error setVolumeGuid(const Common::Guid& id) override;
  /// Counts the writes that have passed through it.
  [[nodiscard]] Common::Error getVolumeStat(std::uint64_t& stamp) override;
  bool isWritable() const override { return !isReadOnly_ && !lacksDisk_; }
  [[nodiscard]] Common::Error getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) override;

  /// Refused while the running system uses any of the volume's pieces.
  [[nodiscard]] Common::Error lockVolumeMode1() override;
  [[nodiscard]] Common::Error lockVolumeMode2() override { return lockVolumeMode1(); }
  [[nodiscard]] Common::Error dismountVolume() override { return {}; }
  /// Lets go of the disks. The volume stays on them.
  [[nodiscard]] Common::Error deleteVolume() override;
  [[nodiscard]] Common::Error createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                                   std::uint8_t letter) override;
  [[nodiscard]] Common::Error createVolume(lu_computer& computer, const Common::Guid& id,
                                           const Fdisk::Old::VolumeRecord* record) override;

  /// On emulated computers.
  bool canSnapshot() const override;
  std::unique_ptr<Fdisk::SnapshotVolume> createSnapshotVolume() override;

 private:
  mutable std::mutex mutex_;
  stddisk* disk_ = nullptr;
  std::unique_ptr<CompositeVolumeFactory::DMStdDisk> composite_;
  std::vector<VolumeExtent> extents_;
  Common::Guid guid_;
  std::uint64_t writes_ = 0;
  const bool isReadOnly_;
  bool lacksDisk_ = false;
};
