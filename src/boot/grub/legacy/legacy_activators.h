// Install each form of GRUB legacy again from the files of a partition. They change all in memory first, and write the
// later stages before those that lead to them.
#pragma once

#include "boot/grub/grub_loader.h"
#include "boot/grub/legacy/stage_locations.h"

namespace kel {

class LegacyGrubActivator : public DelegatedGrubActivator {
 protected:
  LegacyGrubActivator(LoaderPtr delegate, LayoutPtr layout, LegacyGrubMbr mbr, const StageImage& installed)
      : DelegatedGrubActivator(std::move(delegate)),
        layout_(std::move(layout)),
        mbr_(std::move(mbr)),
        installed_(installed.extents()) {}

  /// Where a partition's sectors begin, as the stages name it.
  struct Target {
    DiskPtr disk;
    std::uint8_t drive, index;
  };
  Target locate(const PartitionPtr& partition) const;
  void retarget(StageImage& image, const Target& target, bool keepDevicelessPath) const;
  /// Throws where the file would take a sector that is neither empty nor the installed image's.
  StageImage placeInTrack0(const DiskPtr& disk, const PartitionPtr& partition, const std::string& name) const;
  /// Writes the image, then the boot sector that loads it.
  void install(StageImage& image);
  /// For what has just been written, whatever our layout makes of old numbers.
  LayoutPtr presentLayout() const { return GrubLayout::createRegular(layout_->disk(), nullptr); }

  const LayoutPtr layout_;
  LegacyGrubMbr mbr_;
  DiskExtents installed_;  // on the delegate's disk
};

class Stage1_5BaseActivator : public LegacyGrubActivator {
 public:
  Stage1_5BaseActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed);

  /// Throws its failure.
  Common::Error activate(const PartitionPtr& partition) override;
  virtual StageImage createStageImage(const DiskPtr& disk, const PartitionPtr& partition) const = 0;

 private:
  const std::string stage2Path_;
};

/// Stage 1.5 lies behind the MBR.
class Track0Stage1_5Activator final : public Stage1_5BaseActivator {
 public:
  using Stage1_5BaseActivator::Stage1_5BaseActivator;
  StageImage createStageImage(const DiskPtr& disk, const PartitionPtr& partition) const override;
};

/// Stage 1.5 lies behind the partition's boot sector.
class FsBootBlockStage1_5Activator final : public Stage1_5BaseActivator {
 public:
  using Stage1_5BaseActivator::Stage1_5BaseActivator;
  StageImage createStageImage(const DiskPtr& disk, const PartitionPtr& partition) const override;
};

class EmbeddedStage2Activator final : public LegacyGrubActivator {
 public:
  EmbeddedStage2Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed);

  /// Throws its failure.
  Common::Error activate(const PartitionPtr& partition) override;
};

class Stage2LinkedActivator final : public LegacyGrubActivator {
 public:
  Stage2LinkedActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed);

  /// Returns its failure.
  Common::Error activate(const PartitionPtr& partition) override;
};

/// The file of the stage 1.5 that reads this resizer::FSType.
std::string stage1_5FileName(std::uint32_t fileSystem);

ActivatorPtr makeTrack0Stage1_5Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image);
ActivatorPtr makeFsBootBlockStage1_5Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image);
ActivatorPtr makeEmbeddedStage2Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image);
ActivatorPtr makeStage2LinkedActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image);
/// For an image behind the MBR, by its kind. Throws for one that we don't know.
ActivatorPtr makeLegacyActivatorFromImage(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image);

}  // namespace kel
