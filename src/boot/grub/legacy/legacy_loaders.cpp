/*
 * Turns the image that stage 1 loads into the partition and the path of GRUB's menu, which the
 * base class keeps as configPartition_ and configPath_. A stage 1.5 leads there by way of the file
 * of stage 2, while a stage 2 names its menu in its own header. The makers wrap the constructors,
 * and makeLegacyLoaderFromImage first reads the image to choose among them.
 */
#include "boot/grub/legacy/legacy_loaders.h"

#include "boot/grub/grub_messages.h"
#include "boot/grub/volume_predicates.h"
#include "texts/grub.h"

namespace kel {
namespace {

void traceOutcome(const GrubLoader& loader, TextId found, TextId notFound) {
  traceText(loader.hasConfigPartition() ? found : notFound, {loader.disk(), loader.configPartition()});
}

}  // namespace

Stage1_5Loader::Stage1_5Loader(const GrubLayout& layout, StageImage image) : KnownGrubLoader(image.disk()) {
  const LocationWord location = stage2LocationOf(image.load());
  const std::string path = stage2PathOf(image.load());
  // A word that names the image's own drive, or a number that the layout doesn't know, leads to
  // the disk of the image itself.
  DiskPtr disk = isOwnDrive(location.drive) ? nullptr : layout.diskByBiosNumber(location.drive);
  if (!disk) disk = disk_;

  PartitionPtr partition = layout.partitionByIndex(disk, location.partition);
  if (partition) {
    // The partition may belong to another disk of the layout than the one it was looked up by, so
    // the disk is asked for again. fromFile needs the right one to count sectors.
    disk = layout.diskOfPartition(partition);
  } else {
    // The stored index is of no use then, so the partition is sought by the file that it should
    // hold.
    findPartitionByDiskAndFile(disk, path, partition);
  }
  if (partition && disk) {
    StageImage stage2 = StageImage::fromFile(firstSegmentOf(StageKind::stage2), disk, partition, path);
    configPartition_ = stage2.partition();
    configPath_ = stage2.configPath();
  }
  traceOutcome(*this, Text::stage15Found, Text::stage15WithoutStage2);
}

CustomStage1_5Loader::CustomStage1_5Loader(const StageImage& image) : KnownGrubLoader(image.disk()) {
  traceText(Text::customStageFound, {disk_});
}

EmbeddedStage2Loader::EmbeddedStage2Loader(const GrubLayout& layout, StageImage image)
    : KnownGrubLoader(image.disk(), nullptr, image.configPath()) {
  // Just the partition number is taken from this word. Its drive is ignored, and the image's own
  // disk is searched.
  const auto installedFor = fieldAt<LocationWord>(image.load(), installPartitionAt);
  volumeOfPartition(layout.partitionByIndex(disk_, installedFor.partition), configPartition_);
  traceOutcome(*this, Text::embeddedStage2Found, Text::embeddedStage2WithoutMenu);
}

// The first listed sector tells the partition. The path needs more than one sector, because
// configPath() loads the whole header: a lone sector of 512 bytes is shorter than the 0x270 = 624
// that load() demands, and would make it throw.
Stage2LinkedLoader::Stage2LinkedLoader(const GrubLayout& layout, StageImage image) : KnownGrubLoader(image.disk()) {
  if (!image.blockList().empty() && image.blockListIsConsistent())
    volumeOfPartition(layout.partitionAtSector(disk_, image.blockList().front().start.value()), configPartition_);
  // An activator knows only the first sector.
  if (countSectors(image.extents()) > 1) configPath_ = image.configPath();
  traceOutcome(*this, Text::linkedStage2Found, Text::linkedStage2WithoutMenu);
}

LoaderPtr makeStage1_5Loader(const GrubLayout& layout, StageImage image) {
  return std::make_shared<Stage1_5Loader>(layout, std::move(image));
}

LoaderPtr makeEmbeddedStage2Loader(const GrubLayout& layout, StageImage image) {
  return std::make_shared<EmbeddedStage2Loader>(layout, std::move(image));
}

LoaderPtr makeStage2LinkedLoader(const GrubLayout& layout, StageImage image) {
  return std::make_shared<Stage2LinkedLoader>(layout, std::move(image));
}

LoaderPtr makeActivatedGrubLoaderStub(StageImage image, PartitionPtr partition) {
  return std::make_shared<ActivatedGrubLoaderStub>(std::move(image), std::move(partition));
}

LoaderPtr makeLegacyLoaderFromImage(const GrubLayout& layout, StageImage image) {
  // load() keeps the bytes in the image, so the constructor that receives the moved image doesn't
  // read them again.
  const StageKind kind = kindOfStage(image.load());
  if (kind == StageKind::stage1_5) return makeStage1_5Loader(layout, std::move(image));
  if (kind == StageKind::stage2) return makeEmbeddedStage2Loader(layout, std::move(image));
  return std::make_shared<CustomStage1_5Loader>(image);
}

}  // namespace kel
