// A partition as the running system shows it.
#pragma once

#include "engine/local/local_failure.h"
#include "engine/model/vol_handler.h"
#include "platform/linux/voltrax.h"

/// Without a volume it only holds a partition's place: locking, unlocking and deleting succeed and do nothing.
class win_vol_handler final : public vol_handler {
 public:
  explicit win_vol_handler(std::uint32_t lockState, VxVolumeHandle volume = {});

  void* getNativeHandle() const override { return volume_.get(); }
  std::uint32_t getVolumeNumber() const override { return volume_ ? vxNumberOf(*volume_) : 0; }
  std::uint64_t getSectorCount() const override;

  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t firstSector, void* buffer,
                                       std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return volume_ ? vxSyncVolume(*volume_) : Common::Error(); }

  /// "/dev/sda1".
  [[nodiscard]] Common::Error getName(Common::WString& name) override;
  [[nodiscard]] Common::Error getPathName(Common::WString& path) override;
  /// As the system has it if the volume is mounted, else as its file system does.
  [[nodiscard]] Common::Error getLabel(Common::WString& label) override;
  [[nodiscard]] Common::Error getDriveLetter(std::uint8_t& letter) override;
  [[nodiscard]] Common::Error setDriveLetter(std::uint8_t letter, bool& restart) override;
  /// Fails when the partition is gone.
  [[nodiscard]] Common::Error getVolumeFlags(std::uint32_t& flags) override;
  /// Fails for a partition without a GUID of its own.
  [[nodiscard]] Common::Error getUniqueIdTail(Common::Guid& id) override;
  [[nodiscard]] Common::Error getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) override;
  [[nodiscard]] Common::Error getOpenedFiles(std::vector<OpenFiles>& files) override;
  [[nodiscard]] Common::Error getVolumeStat(std::uint64_t& stamp) override;

  [[nodiscard]] Common::Error lockVolumeMode1() override;
  [[nodiscard]] Common::Error lockVolumeMode2() override;
  [[nodiscard]] Common::Error unlockVolume() override;
  [[nodiscard]] Common::Error dismountVolume() override;
  [[nodiscard]] Common::Error unhideVolume() override;

  // The partition table is written before any of these.
  [[nodiscard]] Common::Error deleteVolume() override;
  [[nodiscard]] Common::Error extendVolume(std::uint64_t newCount) override;
  [[nodiscard]] Common::Error createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                                   std::uint8_t letter) override;

  /// False while anything else uses the volume.
  bool canSnapshot() const override;
  /// It takes over an ordinary lock.
  std::unique_ptr<Fdisk::SnapshotVolume> createSnapshotVolume() override;

 private:
  void takeSize();
  [[nodiscard]] Common::Error getInfo(VxVolumeInfo& info, LocalFailure closed, LocalFailure failed) const;

  VxVolumeHandle volume_;
};
