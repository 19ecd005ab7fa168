// A volume of an emulated computer, whose source knows what was written to its disks.
#pragma once

#include "engine/emulated/composite_volume_mapper.h"
#include "engine/model/vol_handler_ptr.h"
#include "fdisk/snapshot_volume.h"

/// Nobody writes to an emulated disk meanwhile, so it reads the disk itself.
class CBTSnapshotVolume final : public Fdisk::SnapshotVolume, public Fdisk::ChangeBlockTracker {
 public:
  CBTSnapshotVolume(EmulationSource& source, stddisk& disk, std::uint64_t start, std::uint64_t lastSector);

  /// Reads only.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error readExactly(std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error control(std::uint32_t) override { return {}; }
  [[nodiscard]] Common::Error setBitmap(std::uint64_t, std::uint64_t, std::uint64_t, const std::byte*) override {
    return {};
  }
  [[nodiscard]] Common::Error nextPendingRead(Fdisk::SnapshotVolume*& volume, std::uint64_t& sector) override;
  [[nodiscard]] Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) override;
  [[nodiscard]] Common::Error getVolumeStat(std::uint64_t& stamp) override;
  bool isLocked() const override { return true; }
  const void* getGroupToken() const override { return &source_; }

  const char* getTrackingId() override;
  /// In sectors of the volume.
  [[nodiscard]] Common::Error getChangedExtents(const char* baseline, Fdisk::SectorExtent range,
                                                std::vector<Fdisk::SectorExtent>& changed) override;

  VolHandlerPtr volume;  // null unless it has the disk

 private:
  EmulationSource& source_;
  stddisk& disk_;
  const std::uint64_t start_;
  std::string trackingId_;
  std::unique_ptr<CompositeVolumeMapper> mapper_;  // for a volume in several pieces
};

/// The source and the disk must outlive it.
std::unique_ptr<CBTSnapshotVolume> createCBTSnapshotVolume(EmulationSource& source, stddisk& disk, std::uint64_t start,
                                                           std::uint64_t lastSector);
