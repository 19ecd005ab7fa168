// The version of a Linux kernel, read from its image.
#pragma once

#include <string>

#include "common/file_object.h"

namespace RestoreAnywhere {

/// Such as "2.6.18-92.el5". Empty for a file that is no kernel of the x86, "Unknown" for one that doesn't tell. A name
/// with "xen" in it is asked in place of the file. Throws the file's errors.
std::string readKernelVersion(ri_file& image, const std::string& name);
/// From the number before its first dot on.
std::string kernelVersionFromName(const std::string& name);

/// By three numbers with dots between them. False when either text doesn't begin so.
bool versionAtLeast(const std::string& version, const std::string& reference);
/// Whether it is known to be too old to find its root by a UUID.
bool isOldKernel(const std::string& version);

}  // namespace RestoreAnywhere
