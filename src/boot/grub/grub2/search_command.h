// The few commands by which an installer leads GRUB 2 to its real menu, wherever that partition may be.
#pragma once

#include "boot/grub/grub_loader.h"

namespace kel::Grub2 {

/// The partition that "search.fs_uuid" or "search --fs-uuid" finds. Of clones, that on the loader's disk.
PartitionPtr findSearchedPartition(std::string_view commands, const DiskPtr& loadersDisk);

/// For a loader whose menu only searches for a partition and loads the menu there, one with that menu. Any other is the
/// answer itself.
LoaderPtr followMenuStub(const LoaderPtr& loader);

}  // namespace kel::Grub2
