// Wide and narrow texts. Wide text is UTF-16 everywhere in the program.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Common {

using WString = std::u16string;
using WStringView = std::u16string_view;

inline constexpr std::size_t npos = static_cast<std::size_t>(-1);

/// Each byte becomes the unit of the same value; null gives an empty text.
WString wideDup(const char* text);
/// The low byte of each unit; null gives an empty text.
std::string narrowDup(const char16_t* text);

/// Both stop at a NUL or after n units. A malformed place becomes "?" and the answer false.
bool utf8ToWide(WString& out, const char* text, std::size_t n = npos);
bool wideToUtf8(std::string& out, const char16_t* text, std::size_t n = npos);

inline WString fromUtf8(std::string_view text) {
  WString out;
  utf8ToWide(out, text.data(), text.size());
  return out;
}
inline std::string toUtf8(WStringView text) {
  std::string out;
  wideToUtf8(out, text.data(), text.size());
  return out;
}

/// The code page that old systems used for names and labels, such as 437 or 850.
void setOemCodePage(unsigned codePage);
/// That of Windows in the language of a locale, such as "de_DE.UTF-8".
unsigned oemCodePageOf(std::string_view locale);
/// Both stop at a NUL or after n units.
bool wideToOem(std::string& out, const char16_t* text, std::size_t n);
bool oemToWide(WString& out, const char* text, std::size_t n);

/// One unit to one unit, so that lengths and places stay.
void toUpper(WString& text);
void toLower(WString& text);

}  // namespace Common
