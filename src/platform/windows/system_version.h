// Which release of Windows callers are to take the running system for.
#pragma once

#include <utility>

#include "platform/windows/layer.h"

namespace Windows {

inline bool isVersionOrLater(std::uint32_t major, std::uint32_t minor) {
  const SystemVersion version = LayerNT::instance().systemVersion();
  return std::pair(version.major, version.minor) >= std::pair(major, minor);
}

inline bool isWindows8OrLater() { return isVersionOrLater(6, 2); }
inline bool isWindows81OrLater() { return isVersionOrLater(6, 3); }

}  // namespace Windows
