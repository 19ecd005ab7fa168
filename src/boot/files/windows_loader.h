// Tells a loader of Windows that was overwritten or cut short from one that can be started.
#pragma once

#include "platform/windows/directory.h"

namespace kel {

// Both fail with BootError::loaderDamaged, also for a file that can't be read.
/// Such as bootmgfw.efi.
[[nodiscard]] Common::Error checkEfiLoader(i_dir& directory, const char16_t* path);
/// bootmgr or ntldr. They have no checksum, so only damage at their start shows.
[[nodiscard]] Common::Error checkBiosLoader(i_dir& directory, const char16_t* path);

}  // namespace kel
