// Files that a system or the firmware reaches by their sectors: swap and hibernation files, and their kin.
#pragma once

#include <string_view>

namespace resizer {

/// The name is in upper case, with its dot.
bool IsUnmovableSystemFile(std::string_view name, bool isInRoot);
/// The name is in any case.
bool IsUnmovableSystemFileW(std::u16string_view name, bool isInRoot);

}  // namespace resizer
