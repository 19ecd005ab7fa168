#include "boot/files/texts.h"

#include "common/number.h"

namespace kel {

using Common::WString;
using Common::WStringView;

static char toLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

WString widenBytes(std::string_view text) { return Common::wideDup(std::string(text).c_str()); }
std::string narrowBytes(WStringView text) { return Common::narrowDup(WString(text).c_str()); }

WString toWString(std::string_view text) {
  WString wide;
  for (const char c : text) wide += static_cast<unsigned char>(c);
  return wide;
}

WString formatUnsigned64(std::uint64_t value) { return Common::decimalText(value); }

std::string lowerCase(std::string_view text) {
  std::string lower(text);
  std::ranges::transform(lower, lower.begin(), toLower);
  return lower;
}

bool equalsIgnoreCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a.substr(0, a.find('\0')), b.substr(0, b.find('\0')), {}, toLower, toLower);
}

bool equalsIgnoreCaseWide(WStringView a, WStringView b) { return equalsIgnoreCase(narrowBytes(a), narrowBytes(b)); }

bool wstringEqualsNoCase(WStringView a, WStringView b) {
  WString first(a), second(b);
  Common::toUpper(first);
  Common::toUpper(second);
  return first == second;
}

std::int32_t findText(std::string_view buffer, std::string_view pattern) { return findTextFrom(buffer, pattern, 0); }

std::int32_t findTextFrom(std::string_view text, std::string_view pattern, std::uint32_t start) {
  if (start >= text.size() || text.size() <= pattern.size()) return -1;
  if (start == 0) text.remove_suffix(1);
  const std::size_t place = lowerCase(text).find(lowerCase(pattern), start);
  return place == std::string::npos ? -1 : static_cast<std::int32_t>(place);
}

std::string_view stripQuotes(std::string_view text, char quote) {
  const std::size_t first = text.find(quote);
  const std::size_t second = first == text.npos ? first : text.find(quote, first + 1);
  return second == text.npos ? text : text.substr(first + 1, second - first - 1);
}

}  // namespace kel
