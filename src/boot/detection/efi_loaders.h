// The loaders of installed systems on a partition that UEFI can start from.
#pragma once

#include "boot/views/views.h"

namespace kel {

struct EfiLoader {
  Common::WString path;    // as a firmware entry spells it
  Common::WString system;  // "Windows", or the folder's name
  Common::WString description;
};

/// One for each folder of \EFI but Boot, where any bootable stick has one. Linux's come first: they offer Windows too.
/// None unless the partition holds a FAT.
std::vector<EfiLoader> findEfiLoaders(partition_info& partition);

}  // namespace kel
