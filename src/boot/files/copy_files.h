// Copies of boot files. One that fails leaves what was there before, and never half a file under its name.
#pragma once

#include "boot/boot_errors.h"
#include "platform/windows/directory.h"

namespace kel {

/// All of the source, in place of the directory's file of that name if there is one.
[[nodiscard]] Common::Error copyFileInto(ri_file& source, rio_dir& directory, const char16_t* name);
[[nodiscard]] Common::Error copyFileInto(i_dir& from, const char16_t* source, rio_dir& directory, const char16_t* name);

/// Makes it where it is missing. Null when that fails.
std::unique_ptr<rio_dir> openOrMakeSubdirectory(rio_dir& directory, const char16_t* name);

/// Files and folders; links are passed over, and so is the top folder's file of the given name. Stops at the first
/// failure.
Repair copyTreeInto(i_dir& from, rio_dir& to, Common::WStringView leftOut = {});

}  // namespace kel

/// The same, and says whether the failure was a cancel. No flag has a meaning: any is refused.
[[nodiscard]] Common::Error copyDirectoryTree(i_dir& from, rio_dir& to, unsigned flags, bool& cancelled);
