// The text type of windows.
#include <gtest/gtest.h>

#include "platform/toolkit/fx_wstring.h"

namespace {

// The zero, the lone surrogate 0xD800 and the private-use unit 0xF805 show that length is carried
// along and nothing gets replaced on the way through QString or ICU.
TEST(WString, KeepsEveryUnitBothWays) {
  const Common::WString units = {u'a', 0, 0xD800, 0xF805, u'é'};
  const FXWString text = units;
  EXPECT_EQ(FXWString(text.toQString()), units);
  EXPECT_EQ(FXWString(icu::UnicodeString(text.data(), static_cast<int>(text.size()))), units);
  // The cast chooses the pointer constructor; null gives an empty text.
  EXPECT_EQ(FXWString(static_cast<const char16_t*>(nullptr)), u"");
}

// The results are exactly -1, 0 and 1. By code unit "B" (0x42) comes before "a" (0x61); without
// case it comes after.
TEST(WString, ComparesWithMinusOneZeroOne) {
  EXPECT_EQ(FXWString::compare(u"B", u"a"), -1);
  EXPECT_EQ(FXWString::caseCompare(u"B", u"a"), 1);
  EXPECT_EQ(FXWString::caseCompare(u"ÄRGER", u"ärger"), 0);
  EXPECT_EQ(FXWString::compare(u"ab", u"abcdef"), -1);
}

TEST(WString, IsCutIntoParts) {
  const FXWString text = u"&Next\tTo the next page\t";
  EXPECT_EQ(text.extractPart(0), u"&Next");
  EXPECT_EQ(text.extractPart(1), u"To the next page");
  // The empty part after the last tab and a part that doesn't exist look the same.
  EXPECT_EQ(text.extractPart(2), u"");
  EXPECT_EQ(text.extractPart(7), u"");
  EXPECT_EQ(FXWString(u"NAME,CHECK,").extractPart(1, u','), u"CHECK");
}

TEST(WString, ReadsNumbers) {
  // Values wrap at 32 bits: -3 becomes 4294967296 - 3, and 4294967297 keeps 1.
  const std::pair<const char16_t*, std::uint32_t> cases[] = {
      {u"20px", 20}, {u" 7", 7}, {u"-3", 4294967293}, {u"4294967297", 1}, {u"yes", 0}, {u"", 0}, {u"-", 0}};
  for (const auto& [text, value] : cases) EXPECT_EQ(FXWString(text).getUnsignedValue(), value) << value;
  EXPECT_EQ(FXDoubleVal(u" -1.5 GB"), -1.5);
  EXPECT_EQ(FXDoubleVal(u"12e"), 12);
  EXPECT_EQ(FXDoubleVal(u"none"), 0);
}

TEST(WString, FormatsLikePrintf) {
  EXPECT_EQ(FXWString::format(u"%d%%", 30u), u"30%");
  EXPECT_EQ(FXWString::format(u"0x%x %Xh", std::uint8_t{0x8E}, -1), u"0x8e FFFFFFFFh");
  EXPECT_EQ(FXWString::format(u"[%-4s|%4s|%.2s|%c]", u"ab", FXWString(u"é"), u"abc", u'x'), u"[ab  |   é|ab|x]");
  // 2.25 is exact in binary, so the tie rounds to the even digit: 2.2.
  EXPECT_EQ(FXWString::format(u"%08llu %.1f", std::uint64_t{42}, 2.25), u"00000042 2.2");
  EXPECT_EQ(FXWString::format(u"%s %d %k %", 5), u" 0 %k %") << "wrong and missing arguments, unknown letters";
}

}  // namespace
