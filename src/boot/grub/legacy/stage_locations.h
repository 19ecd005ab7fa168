// The fields by which each stage of GRUB legacy finds the next, and their change. All failures are thrown.
#pragma once

#include "boot/grub/boot_sector.h"
#include "boot/grub/legacy/stage_image.h"
#include "common/catalogue.h"

namespace kel {

class LegacyGrubMbr : public GrubBootSector {
 public:
  using GrubBootSector::GrubBootSector;

  /// A number that names the disk already stays.
  void setBootDrive(const DiskPtr& disk);
  void pointToImage(const StageImage& image);
};

/// Where stage 1 says that the next stage is.
class LegacyGrubProbe {
 public:
  LegacyGrubProbe(std::string_view stage1, const GrubLayout& layout)
      : pointer_(pointerIn<StagePointer>(stage1)), layout_(layout) {}

  const StagePointer& pointer() const { return pointer_; }
  const DiskPtr& disk();
  const PartitionPtr& partition();

 private:
  const StagePointer pointer_;
  const GrubLayout& layout_;
  DiskPtr disk_;
  PartitionPtr partition_;
};

/// The text traces a change.
void setLocationWord(TextId pattern, LocationWord& word, std::uint8_t drive, std::uint8_t partition);

/// Makes the image name that partition. ownDrive: the number of the image's own disk.
void retargetStageImage(StageImage& image, std::uint8_t drive, std::uint8_t ownDrive, std::uint8_t partition,
                        bool keepDevicelessPath);

}  // namespace kel
