/*
 * Checks numbers on their way to text and back. The formatters write into the caller's buffer and
 * return the length, and the parsers return whether the whole text was a number. The parsing cases
 * run as narrow and as wide text with the same expectations.
 */
#include "common/number.h"

#include <gtest/gtest.h>

#include "common/text.h"

namespace Common {
namespace {

TEST(Number, FormatsFields) {
  const auto decimal = [](std::uint32_t value, unsigned flags) {
    char text[12] = "...........";
    // The bar marks the returned length and the dots what was not written: with
    // fillFieldWithBlanks, 42 gives length 2, blanks up to the tenth place and a dot left in the
    // eleventh.
    text[formatUInt32(text, value, flags & ~endWithNul)] = '|';
    return std::string(text, 11);
  };
  EXPECT_EQ(decimal(0, 0), "0|.........");
  EXPECT_EQ(decimal(4294967295, 0), "4294967295|");
  EXPECT_EQ(decimal(42, blanksForLeadingZeros), "        42|");
  EXPECT_EQ(decimal(42, fillFieldWithBlanks), "42|       .");

  const auto hex = [](std::uint16_t value, unsigned flags) {
    char16_t text[8];
    const unsigned length = formatHex16(text, value, flags | endWithNul);
    EXPECT_EQ(text[length], u'\0');
    return toUtf8(text);
  };
  EXPECT_EQ(hex(0xAB, 0), "00AB");
  EXPECT_EQ(hex(0xAB, hexPrefix), "0x00AB");
  EXPECT_EQ(hex(0xAB, hexPrefix | upperCaseHexMark), "0X00AB");
  EXPECT_EQ(hex(0xAB, assemblerHexForm), "000ABh");

  // Room for the twenty digits of the highest number and the NUL.
  char16_t wide[21];
  formatUInt64(wide, ~std::uint64_t{0}, endWithNul);
  EXPECT_EQ(toUtf8(wide), "18446744073709551615");
  formatHex64(wide, 0x123456789ABCDEF, endWithNul);
  EXPECT_EQ(toUtf8(wide), "0123456789ABCDEF");
}

TEST(Number, Parses) {
  // Tells an output that was not written from one set to 0. Empty text leaves it alone, blanks set
  // it to 0, and 12a leaves the 12 before the fault. A digit that would overflow is dropped:
  // 18446744073709551616 leaves 1844674407370955161.
  constexpr std::uint64_t untouched = 99;
  const struct {
    const char* text;
    unsigned radix;
    bool good;
    std::uint64_t value;
  } cases[] = {
      {"", 10, false, untouched},
      {nullptr, 10, false, untouched},
      {"   ", 10, false, 0},
      {"  42  ", 10, true, 42},
      {"4 2", 10, false, 4},
      {"12a", 10, false, 12},
      {"-1", 10, false, 0},
      {"0x1F", 10, true, 31},
      {"00X1f", 10, true, 31},
      {"x1F", 10, false, 0},
      {"0x", 10, false, 0},
      {"1Fh ", 10, true, 31},
      {"h", 10, false, 0},
      {"1F", 16, true, 31},
      {"0x1F", 16, false, 0},
      {"18446744073709551615", 10, true, ~std::uint64_t{0}},
      {"18446744073709551616", 10, false, 1844674407370955161},
      {"777", 8, true, 511},
  };
  for (const auto& test : cases) {
    std::uint64_t value = untouched;
    EXPECT_EQ(parseNumber(value, test.text, test.radix), test.good) << test.text;
    EXPECT_EQ(value, test.value) << test.text;
    value = untouched;
    EXPECT_EQ(parseNumberW(value, test.text ? wideDup(test.text).c_str() : nullptr, test.radix), test.good);
    EXPECT_EQ(value, test.value);
  }
}

}  // namespace
}  // namespace Common
