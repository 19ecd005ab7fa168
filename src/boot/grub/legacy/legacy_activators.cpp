/*
 * Installs GRUB Legacy again so that it takes its files from a given partition. The kinds differ
 * in where the boot sector leads: to a stage 1.5 in track 0 or in a boot area, to a stage 2 copied
 * into track 0, or to the stage 2 file itself. Each activation locates the target, makes the
 * image, retargets it and has install write it. mbr_, installed_ and delegate_ carry the outcome
 * on to the next activation, and delegate_ is replaced only after install has succeeded.
 */
#include "boot/grub/legacy/legacy_activators.h"

#include <algorithm>

#include "boot/grub/grub_messages.h"
#include "boot/grub/legacy/legacy_loaders.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/volume_predicates.h"
#include "resizer/fs_type.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

/// A file as it is shipped names /boot/grub. The installed copy knows better where /boot is a partition of its own.
void keepInstalledPath(StageImage& image, const std::string& installed, const PartitionPtr& partition) {
  // The installed path replaces the shipped one only if it exists on this partition. Otherwise the
  // image keeps its own, and room for another doesn't matter.
  if (holdsPath(partition, installed) && !setPathOfStage(image.load(), installed))
    throw grubError(Text::grubPrefixHasNoRoom, {installed});
}

}  // namespace

LegacyGrubActivator::Target LegacyGrubActivator::locate(const PartitionPtr& partition) const {
  PartitionPtr plain;
  throwOnFailure(plainPartitionOfVolume(partition, plain));
  const DiskPtr disk = layout_->diskOfPartition(plain);
  const std::int32_t index = grubPartitionIndex(*plain);
  constexpr std::int32_t wholeDisk = 0xFF;
  // The index has to fit into one byte, in which 0xFF stands for the whole disk: 0 to 254 are
  // accepted.
  if (!disk || index < 0 || index >= wholeDisk) throw grubError(Text::stageInNoPartition);
  return {disk, driveNumberOf(disk, layout_->disk()), static_cast<std::uint8_t>(index)};
}

// Two drive numbers go in: that of the target's disk and that of the disk on which the image
// itself lies. Callers must save only after this, or the disk gets an image with the old target
// and block list.
void LegacyGrubActivator::retarget(StageImage& image, const Target& target, bool keepDevicelessPath) const {
  retargetStageImage(image, target.drive, driveNumberOf(image.disk(), layout_->disk()), target.index,
                     keepDevicelessPath);
  image.writeBlockList();
}

StageImage LegacyGrubActivator::placeInTrack0(const DiskPtr& disk, const PartitionPtr& partition,
                                              const std::string& name) const {
  StageImage image = StageImage::placeInTrack0(disk, partition, name);
  // Sectors noted for one disk mean nothing on another, so there none counts as the loader's own.
  const DiskExtents own = samePartitionLocation(disk, delegate_->disk()) ? installed_ : DiskExtents();
  for (const DiskExtent& extent : image.extents()) {
    for (std::uint64_t sector = extent.first; sector < extent.end(); ++sector) {
      if (std::ranges::any_of(own, [&](const DiskExtent& each) { return each.holds(sector); })) continue;
      // A sector outside the old image may be in use by something else, so it has to be all zeros.
      // If the old image held sectors 1 to 20 and the new one takes 1 to 24, only 21 to 24 are
      // tested here.
      if (readDiskExtents(*disk, {{sector, 1}}).find_first_not_of('\0') != std::string::npos)
        throw grubError(Text::loaderFileHasNoRoom, {name, image.load().size()});
    }
  }
  return image;
}

// The boot sector is saved after the image, so it is never led to one whose writing has thrown.
// installed_ comes last: the next placeInTrack0 may then overwrite these sectors.
void LegacyGrubActivator::install(StageImage& image) {
  image.save();
  mbr_.setBootDrive(image.disk());
  mbr_.pointToImage(image);
  mbr_.save();
  installed_ = image.extents();
}

Stage1_5BaseActivator::Stage1_5BaseActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed)
    : LegacyGrubActivator(makeStage1_5Loader(*layout, installed), layout, std::move(mbr), installed),
      stage2Path_(stage2PathOf(installed.load())) {}

Error Stage1_5BaseActivator::activate(const PartitionPtr& partition) {
  traceMessage2(Text::stage15Activating, disk(), partition);
  const Target target = locate(partition);
  StageImage stage1_5 = createStageImage(target.disk, partition);
  keepInstalledPath(stage1_5, stage2Path_, partition);
  // Has to follow keepInstalledPath, which may change the path that stage 1.5 loads: this must be
  // the same file.
  StageImage stage2 =
      StageImage::fromFile(firstSegmentOf(StageKind::stage2), target.disk, partition, stage2PathOf(stage1_5.load()));
  retarget(stage1_5, target, false);
  retarget(stage2, target, true);
  // Written before install, so that the boot sector stays as it was if this throws.
  stage2.save();
  install(stage1_5);
  delegate_ = makeStage1_5Loader(*presentLayout(), std::move(stage1_5));
  return {};
}

StageImage Track0Stage1_5Activator::createStageImage(const DiskPtr& disk, const PartitionPtr& partition) const {
  return placeInTrack0(disk, partition, stage1_5FileName(partition->getFileSystemType()));
}

StageImage FsBootBlockStage1_5Activator::createStageImage(const DiskPtr& disk, const PartitionPtr& partition) const {
  return StageImage::placeInBootArea(disk, partition, stage1_5FileName(partition->getFileSystemType()));
}

EmbeddedStage2Activator::EmbeddedStage2Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed)
    : LegacyGrubActivator(makeEmbeddedStage2Loader(*layout, installed), layout, std::move(mbr), installed) {}

Error EmbeddedStage2Activator::activate(const PartitionPtr& partition) {
  traceMessage2(Text::stage2Activating, disk(), partition);
  const Target target = locate(partition);
  StageImage image = placeInTrack0(target.disk, partition, stage2FileName());
  // configPath() has no leading slash, but the path in the image starts from the root.
  keepInstalledPath(image, '/' + configPath(), partition);
  retarget(image, target, false);
  install(image);
  delegate_ = makeEmbeddedStage2Loader(*presentLayout(), std::move(image));
  return {};
}

Stage2LinkedActivator::Stage2LinkedActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage installed)
    : LegacyGrubActivator(makeStage2LinkedLoader(*layout, installed), layout, std::move(mbr), installed) {}

// The image stays in its file, so no sectors outside the partitions need to be free. Failures are
// returned with their cause, while the other kinds throw them; if one comes before the last
// assignment, delegate_ is still the former loader.
Error Stage2LinkedActivator::activate(const PartitionPtr& partition) {
  traceMessage2(Text::stage2Activating, disk(), partition);
  try {
    const Target target = locate(partition);
    StageImage image =
        StageImage::fromFile(firstSegmentOf(StageKind::stage2), target.disk, partition, stage2FileName());
    retarget(image, target, false);
    install(image);
    delegate_ = makeActivatedGrubLoaderStub(std::move(image), partition);
    return {};
  } catch (const Error& error) {
    return grubError(Text::stage2NotActivated, {disk(), partition}).setCause(error);
  }
}

std::string stage1_5FileName(std::uint32_t fileSystem) {
  using namespace resizer::FSType;
  switch (fileSystem) {
    case reiser4:
    case reiserFs:
      return "reiserfs_stage1_5";
    case jfs:
      return "jfs_stage1_5";
    case ext2:
    case ext3:
    case ext4:
      return "e2fs_stage1_5";
    case xfs:
      return "xfs_stage1_5";
    case fat16:
    case fat32:
    case exFat:
      return "fat_stage1_5";
    default:
      return "invalid filesystem";
  }
}

ActivatorPtr makeTrack0Stage1_5Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image) {
  return std::make_shared<Track0Stage1_5Activator>(layout, std::move(mbr), std::move(image));
}

ActivatorPtr makeFsBootBlockStage1_5Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image) {
  return std::make_shared<FsBootBlockStage1_5Activator>(layout, std::move(mbr), std::move(image));
}

ActivatorPtr makeEmbeddedStage2Activator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image) {
  return std::make_shared<EmbeddedStage2Activator>(layout, std::move(mbr), std::move(image));
}

ActivatorPtr makeStage2LinkedActivator(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image) {
  return std::make_shared<Stage2LinkedActivator>(layout, std::move(mbr), std::move(image));
}

ActivatorPtr makeLegacyActivatorFromImage(const LayoutPtr& layout, LegacyGrubMbr mbr, StageImage image) {
  // Has to be read before the image is moved away. A stage 1.5 is taken here to belong in track 0;
  // the activator for a boot area comes only from its own function.
  const StageKind kind = kindOfStage(image.load());
  if (kind == StageKind::stage1_5) return makeTrack0Stage1_5Activator(layout, std::move(mbr), std::move(image));
  if (kind == StageKind::stage2) return makeEmbeddedStage2Activator(layout, std::move(mbr), std::move(image));
  throw grubError(Text::stageImageUnusable);
}

}  // namespace kel
