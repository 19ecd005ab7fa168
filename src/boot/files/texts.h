// The 8-bit texts of boot files: comparing, searching, and the way to wide text and back.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/text.h"

namespace kel {

/// A unit for each byte and a byte for each unit, up to the first NUL.
Common::WString widenBytes(std::string_view text);
std::string narrowBytes(Common::WStringView text);
/// The same, NULs included.
Common::WString toWString(std::string_view text);
Common::WString formatUnsigned64(std::uint64_t value);

/// Only ASCII letters change.
std::string lowerCase(std::string_view text);

// Up to the first NUL, without regard to the case of ASCII letters.
bool equalsIgnoreCase(std::string_view a, std::string_view b);
bool equalsIgnoreCaseWide(Common::WStringView a, Common::WStringView b);
/// As Windows compares names.
bool wstringEqualsNoCase(Common::WStringView a, Common::WStringView b);

inline bool bufferContainsString(std::string_view buffer, std::string_view pattern) {
  return buffer.find(pattern) != std::string_view::npos;
}

// Both ignore case, and answer the place or -1.
/// Finds only what at least one more byte follows.
std::int32_t findText(std::string_view buffer, std::string_view pattern);
/// Finds the pattern at the very end too, unless the search starts at 0.
std::int32_t findTextFrom(std::string_view text, std::string_view pattern, std::uint32_t start);

/// What stands between the first two quotes; all of it when there are fewer.
std::string_view stripQuotes(std::string_view text, char quote);

}  // namespace kel
