// What the methods of the Storage Management provider answer when they didn't do their work.
#pragma once

#include <cstdint>

#include "common/text.h"

namespace Fdisk::StorageSpaces::Wmi {

/// Answers the program's own code, and the text if asked. A value that isn't known stands at the end of its text.
std::uint32_t lookupMethodReturnCode(std::int32_t returnValue, Common::WString* text = nullptr);

}  // namespace Fdisk::StorageSpaces::Wmi
