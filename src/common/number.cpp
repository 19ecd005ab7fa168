/*
 * Writes numbers into fields of fixed width and reads them back. The public formatters only choose
 * radix and width for formatNumber, and both parsers share parse, so narrow and wide text follow
 * the same rules. Nothing here checks the caller's buffer, which has to hold the field, the marks
 * and the NUL that the flags ask for.
 */
#include "common/number.h"

#include <algorithm>
#include <limits>
#include <string_view>

namespace Common {
namespace {

/// A field of width digits. Only hexadecimal numbers keep their leading zeros.
template <class Unit>
unsigned formatNumber(Unit* out, std::uint64_t value, unsigned radix, unsigned width, unsigned flags) {
  const bool isHex = radix == 16;
  const auto letter = [&](char small) {
    return static_cast<Unit>(flags & upperCaseHexMark ? small - 'a' + 'A' : small);
  };
  Unit* next = out;
  // Blanks the field first, so what the number leaves free stays blank: 42 in a field of 10 is
  // "42" and eight blanks, and the answer is still 2.
  if (flags & fillFieldWithBlanks) std::fill_n(out, width, Unit{' '});
  if (isHex && (flags & (hexPrefix | assemblerHexForm))) *next++ = '0';
  if (isHex && (flags & hexPrefix)) *next++ = letter('x');

  // The largest 64-bit value has 20 decimal digits, the widest field in use.
  Unit digits[20];
  for (unsigned i = width; i-- != 0; value /= radix) digits[i] = static_cast<Unit>("0123456789ABCDEF"[value % radix]);
  // The last digit is left out of the search, so 0 keeps one "0".
  Unit* firstDigit = std::find_if(digits, digits + width - 1, [](Unit digit) { return digit != '0'; });
  if (flags & blanksForLeadingZeros) {
    std::fill(digits, firstDigit, Unit{' '});
    // The blanks now count as digits and are copied too, which puts the number at the right: eight
    // blanks, then "42".
    firstDigit = digits;
  }
  next = std::copy(isHex ? digits : firstDigit, digits + width, next);

  if (isHex && (flags & assemblerHexForm)) *next++ = letter('h');
  if (flags & endWithNul) *next = 0;
  return static_cast<unsigned>(next - out);
}

template <class Unit>
unsigned digitValue(Unit digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'z') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'Z') return digit - 'A' + 10;
  // Larger than any radix, so the one comparison in parse also refuses signs that are no digits.
  return std::numeric_limits<unsigned>::max();
}

template <class Unit>
bool parse(std::uint64_t& out, const Unit* begin, unsigned radix) {
  std::basic_string_view<Unit> text = begin ? begin : std::basic_string_view<Unit>();
  if (text.empty()) return false;
  out = 0;
  // In a text of blanks the search answers npos, which min turns into the whole length.
  text.remove_prefix(std::min(text.find_first_not_of(Unit{' '}), text.size()));
  text = text.substr(0, text.find_last_not_of(Unit{' '}) + 1);

  // Only radix 10 lets the text choose hexadecimal: "1Fh" and "0x1F" both give 1 * 16 + 15 = 31.
  if (radix == 10 && !text.empty()) {
    const std::size_t zeros = std::min(text.find_first_not_of(Unit{'0'}), text.size());
    if ((text.back() | 0x20) == 'h') {
      radix = 16;
      text.remove_suffix(1);
    } else if (zeros != 0 && zeros < text.size() && (text[zeros] | 0x20) == 'x') {
      radix = 16;
      text.remove_prefix(zeros + 1);
    }
  }
  for (const Unit unit : text) {
    const unsigned digit = digitValue(unit);
    // Tests before multiplying, since the product could wrap. After 1844674407370955161 a 5 still
    // fits, but a 6 lowers the limit to 1844674407370955160 and is refused.
    if (digit >= radix || out > (std::numeric_limits<std::uint64_t>::max() - digit) / radix) return false;
    out = out * radix + digit;
  }
  // A mark without digits, such as "0x" or "h", ends up here with nothing left.
  return !text.empty();
}

}  // namespace

unsigned formatUInt32(char* out, std::uint32_t value, unsigned flags) {
  return formatNumber(out, value, 10, 10, flags);
}
unsigned formatUInt32W(char16_t* out, std::uint32_t value, unsigned flags) {
  return formatNumber(out, value, 10, 10, flags);
}
unsigned formatUInt64(char16_t* out, std::uint64_t value, unsigned flags) {
  return formatNumber(out, value, 10, 20, flags);
}
unsigned formatUInt64A(char* out, std::uint64_t value, unsigned flags) {
  return formatNumber(out, value, 10, 20, flags);
}
unsigned formatHex16(char16_t* out, std::uint16_t value, unsigned flags) {
  return formatNumber(out, value, 16, 4, flags);
}
unsigned formatHex32(char16_t* out, std::uint32_t value, unsigned flags) {
  return formatNumber(out, value, 16, 8, flags);
}
unsigned formatHex64(char16_t* out, std::uint64_t value, unsigned flags) {
  return formatNumber(out, value, 16, 16, flags);
}
unsigned formatHex32Narrow(char* out, std::uint32_t value, unsigned flags) {
  return formatNumber(out, value, 16, 8, flags);
}

std::u16string decimalText(std::uint64_t value) {
  char16_t digits[20];
  // The string copies the digits only after formatUInt64 has filled them in and answered their
  // count, so no NUL is needed.
  return {digits, formatUInt64(digits, value, 0)};
}

bool parseNumber(std::uint64_t& out, const char* text, unsigned radix) { return parse(out, text, radix); }
bool parseNumberW(std::uint64_t& out, const char16_t* text, unsigned radix) { return parse(out, text, radix); }

}  // namespace Common
