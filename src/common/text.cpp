/*
 * Converts between UTF-8, UTF-16 and plain bytes, and changes case unit by unit. The UTF
 * conversions carry on after a malformed place, so out holds the whole text even when the answer
 * is false.
 */
#include "common/text.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <cstring>

namespace Common {

WString wideDup(const char* text) {
  WString out;
  // Without the unsigned step, a byte such as 0xE9 could become 0xFFE9 where char is signed.
  for (; text && *text; ++text) out += static_cast<char16_t>(static_cast<unsigned char>(*text));
  return out;
}

std::string narrowDup(const char16_t* text) {
  std::string out;
  for (; text && *text; ++text) out += static_cast<char>(*text);
  return out;
}

bool utf8ToWide(WString& out, const char* text, std::size_t n) {
  out.clear();
  if (!text) return true;
  const std::size_t length = n == npos ? std::strlen(text) : strnlen(text, n);
  bool good = true;
  for (std::size_t i = 0; i < length;) {
    UChar32 c;
    U8_NEXT(text, i, length, c);
    if (c < 0) {
      good = false;
      out += u'?';
    } else if (U_IS_BMP(c)) {
      out += static_cast<char16_t>(c);
    } else {
      // Beyond the BMP a character takes two units: U+1F600 becomes D83D DE00.
      out += U16_LEAD(c);
      out += U16_TRAIL(c);
    }
  }
  return good;
}

bool wideToUtf8(std::string& out, const char16_t* text, std::size_t n) {
  out.clear();
  if (!text) return true;
  std::size_t length = 0;
  while (length < n && text[length]) ++length;
  bool good = true;
  for (std::size_t i = 0; i < length;) {
    UChar32 c;
    U16_NEXT(text, i, length, c);
    // U16_NEXT joins whole pairs, so a surrogate that is left stands alone.
    if (U_IS_SURROGATE(c)) {
      good = false;
      c = '?';
    }
    char bytes[U8_MAX_LENGTH];
    std::size_t count = 0;
    U8_APPEND_UNSAFE(bytes, count, c);
    out.append(bytes, count);
  }
  return good;
}

void toUpper(WString& text) {
  for (char16_t& unit : text) {
    const UChar32 upper = u_toupper(unit);
    // A unit can't hold a result beyond the BMP, so it stays as it was.
    if (U_IS_BMP(upper)) unit = static_cast<char16_t>(upper);
  }
}

void toLower(WString& text) {
  for (char16_t& unit : text) {
    const UChar32 lower = u_tolower(unit);
    if (U_IS_BMP(lower)) unit = static_cast<char16_t>(lower);
  }
}

}  // namespace Common
