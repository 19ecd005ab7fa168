// Tells the form of a GRUB legacy by where its stage 1 finds the next stage.
#pragma once

#include "boot/grub/grub_loader.h"
#include "boot/grub/legacy/stage_locations.h"

namespace kel {

bool isStage2InEmbeddingArea(LegacyGrubProbe& probe);
/// Throws when it lies in no partition.
bool isStage2InFsBootArea(LegacyGrubProbe& probe);

// Both throw GrubError::unusable, with the cause.
LoaderPtr createLegacyGrubLoader(std::string_view stage1, const LayoutPtr& layout);
ActivatorPtr createLegacyGrubActivator(std::string_view stage1, const LayoutPtr& layout);

}  // namespace kel
