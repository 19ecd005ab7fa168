// Makes the maker's boot loader start again after its partition has moved, or was put back. Its files come with their
// image; only the sectors by which the boot code finds them have changed.
#pragma once

#include "boot/maker_loader/image_activator.h"

namespace LoaderActivator {

/// Whether the computer still has a loader that starts. The mode is one of PlacementMode, or 2.
bool isLoaderActivated(const kel::ComputerPtr& computer, std::uint32_t mode);

/// Reports what fails. With checkActivated the loader must be in place already.
[[nodiscard]] Common::Error RecoverActivation(const kel::ComputerPtr& computer, i_dir& loaderFolder,
                                              std::unique_ptr<rio_file> imageFile,
                                              std::unique_ptr<ActivationProgress> progress, std::uint32_t mode,
                                              bool checkActivated);

}  // namespace LoaderActivator
