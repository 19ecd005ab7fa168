// Installs the core image of a partition's GRUB 2 again, with a prefix that names that partition.
#pragma once

#include "boot/grub/boot_sector.h"
#include "boot/grub/grub2/embedded_grub_loader.h"

namespace kel {

class EmbeddedGrubMbr : public GrubBootSector {
 public:
  using GrubBootSector::GrubBootSector;

  void setBootDrive(const DiskPtr& disk);
  void pointToImage(const EmbeddedCoreImage& image);
};

class EmbeddedGrubActivator final : public DelegatedGrubActivator {
 public:
  EmbeddedGrubActivator(LayoutPtr layout, EmbeddedGrubMbr mbr, EmbeddedCoreImage installed);

  /// Throws its failure. All that can be refused is refused before the first write.
  Common::Error activate(const PartitionPtr& target) override;

 private:
  DiskExtents findRoom(const DiskPtr& disk) const;
  EmbeddedCoreImage takeImageFor(const PartitionPtr& target, const DiskPtr& disk, const std::string& prefix);

  const LayoutPtr layout_;
  EmbeddedGrubMbr mbr_;
  EmbeddedCoreImage installed_;
};

ActivatorPtr makeEmbeddedGrubActivator(LayoutPtr layout, EmbeddedGrubMbr mbr, EmbeddedCoreImage installed);
/// Throws what makes the loader unusable.
ActivatorPtr createEmbeddedGrubActivator(std::string_view bootSector, const LayoutPtr& layout);

/// The partition's "core.img", placed at the start of these sectors.
EmbeddedCoreImage readCoreImageFile(const DiskPtr& disk, const PartitionPtr& partition, const DiskExtents& room,
                                    const std::string& prefix);
/// Such as "/boot/grub".
std::string findGrubDirectory(const PartitionPtr& partition);
/// Keeps the folder and the spelling of the old prefix, as far as they fit the partition.
void setBootLocation(Grub2::BootInformation& information, const PartitionPtr& partition, const std::string& oldPrefix);

}  // namespace kel
