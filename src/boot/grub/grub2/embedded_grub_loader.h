// GRUB 2 as a BIOS starts it: a boot sector, and a core image behind the MBR or in the BIOS boot partition.
#pragma once

#include "boot/grub/grub2/core_image.h"
#include "boot/grub/grub_loader.h"

namespace kel {

/// Where the boot sector says that the core image is.
class EmbeddedGrubProbe {
 public:
  /// Throws when that is on no disk that we have.
  EmbeddedGrubProbe(std::string_view bootSector, LayoutPtr layout);

  const DiskPtr& disk() const { return disk_; }
  bool isCoreImageInEmbeddingArea() const;
  /// Throws when it is elsewhere.
  EmbeddedCoreImage readImage() const;

 private:
  std::string bootSector_;
  LayoutPtr layout_;
  DiskPtr disk_;
};

/// The sectors of the disk that are kept for a core image. Empty when there are none.
DiskExtent findCoreImageArea(const GrubLayout& layout, const DiskPtr& disk);

/// The partition that the device names by its number, which GRUB 2 counts from 1. "(,2)" is on the own disk.
PartitionPtr findNumberedPartition(const std::string& device, const GrubLayout& layout, const DiskPtr& ownDisk);

class EmbeddedGrubLoader final : public KnownGrubLoader {
 public:
  /// Throws GrubError::menuMissing when the partition that the image names has no menu, or can't be read. To install a
  /// loader again, the latter needs no proof.
  EmbeddedGrubLoader(const GrubLayout& layout, const EmbeddedCoreImage& image, bool isInstalling = false);
};

LoaderPtr makeEmbeddedGrubLoader(const GrubLayout& layout, const EmbeddedCoreImage& image);
/// Throws what makes it unusable.
LoaderPtr createEmbeddedGrubLoader(std::string_view bootSector, const LayoutPtr& layout);

}  // namespace kel
