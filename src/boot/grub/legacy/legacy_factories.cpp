/*
 * Classifies a GRUB legacy by the sector that its stage 1 points to, then hands the stage image to
 * the matching maker. Both factories take the same path: a probe turns the pointer into a disk,
 * findNextStage picks the place, and the place decides how the image is read and who gets it. A
 * Common::Error on the way becomes the cause of one error that names the layout's disk.
 */
#include "boot/grub/legacy/legacy_factories.h"

#include "boot/grub/grub_messages.h"
#include "boot/grub/legacy/legacy_activators.h"
#include "boot/grub/legacy/legacy_loaders.h"
#include "texts/grub.h"

namespace kel {
namespace {

enum class Place { track0, bootArea, file };

// The embedding area is tried first because the second test asks for a partition, and the probe
// throws where the sector lies in none.
Place findNextStage(LegacyGrubProbe& probe) {
  if (probe.pointer().drive < firstBiosDisk) throw grubError(Text::stageDriveIsNoDisk);
  if (isStage2InEmbeddingArea(probe)) return Place::track0;
  return isStage2InFsBootArea(probe) ? Place::bootArea : Place::file;
}

}  // namespace

bool isStage2InEmbeddingArea(LegacyGrubProbe& probe) {
  return embeddingArea(*probe.disk()).holds(probe.pointer().sector.value());
}

// ReiserFS with 512-byte sectors has 65536 / 512 = 128 of them here, so the partition's sector 127
// is boot area and sector 128 belongs to a file. Other file systems may give an empty extent.
bool isStage2InFsBootArea(LegacyGrubProbe& probe) {
  const partition_info& partition = *probe.partition();
  return DiskExtent{partition.getStartSector(), fsBootAreaSectors(partition)}.holds(probe.pointer().sector.value());
}

LoaderPtr createLegacyGrubLoader(std::string_view stage1, const LayoutPtr& layout) {
  try {
    LegacyGrubProbe probe(stage1, *layout);
    const Place place = findNextStage(probe);
    traceText(place == Place::file ? Text::stageIsFile : Text::stageIsEmbedded, {});
    // The sectors come from the file system here, not from the list on the disk. Stage 1 still
    // gives the segment.
    if (place == Place::file) {
      return makeStage2LinkedLoader(*layout, StageImage::fromFile(probe.pointer().segment.value(), probe.disk(),
                                                                  probe.partition(), stage2FileName()));
    }
    const auto make = place == Place::track0 ? makeLegacyLoaderFromImage : makeStage1_5Loader;
    return make(*layout, StageImage::readFromDisk(stage1, probe.disk()));
  } catch (const Common::Error& error) {
    throw grubError(Text::legacyGrubUnusable, {layout->disk()}).setCause(error);
  }
}

ActivatorPtr createLegacyGrubActivator(std::string_view stage1, const LayoutPtr& layout) {
  try {
    LegacyGrubProbe probe(stage1, *layout);
    const Place place = findNextStage(probe);
    const LegacyGrubMbr mbr(layout, std::string(stage1));
    if (place == Place::file)
      return makeStage2LinkedActivator(layout, mbr, StageImage::fromStage1Sector(stage1, probe.disk()));
    const auto make = place == Place::track0 ? makeLegacyActivatorFromImage : makeFsBootBlockStage1_5Activator;
    return make(layout, mbr, StageImage::readFromDisk(stage1, probe.disk()));
  } catch (const Common::Error& error) {
    throw grubError(Text::legacyGrubUnusable, {layout->disk()}).setCause(error);
  }
}

}  // namespace kel
