// Texts that nobody may find in memory after their use.
#pragma once

#include <cstring>

#include "common/text.h"

namespace Common {

/// An ordinary assignment may be left out by the compiler, and leaves the old text where it was.
inline void wipe(WString& text) {
  explicit_bzero(text.data(), text.size() * sizeof(char16_t));
  text.clear();
}

}  // namespace Common
