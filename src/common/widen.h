// Wide copies of texts that may be null.
#pragma once

#include "common/text.h"

namespace Common {

/// Each byte becomes the unit of the same value.
inline WString widenString(const char* text) { return wideDup(text); }
inline WString widenWString(const char16_t* text) { return text ? text : u""; }

}  // namespace Common
