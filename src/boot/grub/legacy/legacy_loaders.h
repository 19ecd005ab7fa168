// The forms in which GRUB legacy is installed, by what its stage 1 loads. Their constructors throw when an image can't
// be read; a partition that isn't found only leaves them without a menu.
#pragma once

#include "boot/grub/grub_loader.h"
#include "boot/grub/legacy/stage_image.h"

namespace kel {

/// A small image that knows one file system, and loads the file "stage2".
class Stage1_5Loader final : public KnownGrubLoader {
 public:
  Stage1_5Loader(const GrubLayout& layout, StageImage image);
};

/// An image that we don't know.
class CustomStage1_5Loader final : public KnownGrubLoader {
 public:
  explicit CustomStage1_5Loader(const StageImage& image);
};

/// A copy of stage 2 behind the MBR.
class EmbeddedStage2Loader final : public KnownGrubLoader {
 public:
  EmbeddedStage2Loader(const GrubLayout& layout, StageImage image);
};

/// The file "stage2" itself, by its sectors.
class Stage2LinkedLoader final : public KnownGrubLoader {
 public:
  Stage2LinkedLoader(const GrubLayout& layout, StageImage image);
};

/// Such a file that has just been installed for the partition.
class ActivatedGrubLoaderStub final : public KnownGrubLoader {
 public:
  ActivatedGrubLoaderStub(StageImage image, PartitionPtr partition)
      : KnownGrubLoader(image.disk(), std::move(partition), image.configPath()) {}
};

LoaderPtr makeStage1_5Loader(const GrubLayout& layout, StageImage image);
LoaderPtr makeEmbeddedStage2Loader(const GrubLayout& layout, StageImage image);
LoaderPtr makeStage2LinkedLoader(const GrubLayout& layout, StageImage image);
LoaderPtr makeActivatedGrubLoaderStub(StageImage image, PartitionPtr partition);
/// For an image behind the MBR, by its kind.
LoaderPtr makeLegacyLoaderFromImage(const GrubLayout& layout, StageImage image);

}  // namespace kel
