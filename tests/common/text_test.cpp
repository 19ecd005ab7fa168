/*
 * Checks text on its way between UTF-8, UTF-16 and the old code pages, and GUIDs in their written
 * form. What cannot be converted does not stop the rest from coming through. The OEM code page
 * stays set for later tests, so a test that changes it sets it back.
 */
#include "common/text.h"

#include <gtest/gtest.h>

#include "common/guid.h"

namespace Common {
namespace {

TEST(Text, ConvertsUtf8) {
  WString wide;
  EXPECT_TRUE(utf8ToWide(wide, "a\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80"));
  EXPECT_EQ(wide, u"aü€😀");
  EXPECT_EQ(toUtf8(wide), "aü€😀");
  // A cut-off sequence and a surrogate written in UTF-8 make the result false, yet the a and z
  // around them arrive.
  EXPECT_FALSE(utf8ToWide(wide, "a\xC3(\xED\xA0\x80z"));
  EXPECT_EQ(wide.front(), u'a');
  EXPECT_EQ(wide.back(), u'z');
  EXPECT_TRUE(utf8ToWide(wide, "ab\0cd", 5));
  EXPECT_EQ(wide, u"ab");

  std::string narrow;
  const char16_t half[] = {u'a', 0xD83D, u'b', 0};
  EXPECT_FALSE(wideToUtf8(narrow, half));
  EXPECT_EQ(narrow, "a?b");
}

TEST(Text, ConvertsOldCodePages) {
  std::string oem;
  EXPECT_TRUE(wideToOem(oem, u"Bü\0x", 4));
  EXPECT_EQ(oem, "B\x81");
  // A character that the page lacks becomes a question mark, and unlike broken UTF-16 this counts
  // as success.
  EXPECT_TRUE(wideToOem(oem, u"a漢", 2));
  EXPECT_EQ(oem, "a?");
  WString wide;
  EXPECT_TRUE(oemToWide(wide, "DATEN\x9A\0\0\0", 11));
  EXPECT_EQ(wide, u"DATENÜ");
  EXPECT_TRUE(oemToWide(wide, "", 0));
  EXPECT_EQ(wide, u"");

  // Language and country decide, not the character set behind the dot: ru_RU.KOI8-R still gives
  // 866.
  const std::pair<const char*, unsigned> pages[] = {{"C.UTF-8", 437},    {"en_US.UTF-8", 437}, {"en_GB", 850},
                                                    {"de_DE@euro", 850}, {"pl", 852},          {"ru_RU.KOI8-R", 866},
                                                    {"zh_TW", 950},      {"zh_CN.UTF-8", 936}, {"", 437}};
  for (const auto& [locale, page] : pages) EXPECT_EQ(oemCodePageOf(locale), page) << locale;
  setOemCodePage(932);
  EXPECT_TRUE(oemToWide(wide, "\x93\x8C\x8B\x9E", 4));
  EXPECT_EQ(wide, u"\u6771\u4EAC");
  setOemCodePage(437);
}

TEST(Text, ChangesCaseUnitByUnit) {
  // The ß stays, as its capital form SS would take two units.
  WString text = u"straße ǆ 😀 é";
  toUpper(text);
  EXPECT_EQ(text, u"STRAßE Ǆ 😀 É");
  toLower(text);
  EXPECT_EQ(text, u"straße ǆ 😀 é");
}

TEST(Guid, ReadsAndWritesItsText) {
  Guid guid;
  EXPECT_TRUE(Guid::fromString(guid, "c12a7328-f81f-11d2-ba4b-00a0c93ec93b and more"));
  EXPECT_EQ(guid.toString(), "C12A7328-F81F-11D2-BA4B-00A0C93EC93B");
  EXPECT_EQ(reinterpret_cast<const unsigned char*>(&guid)[0], 0x28);

  const Guid kept = guid;
  for (const char* text :
       {static_cast<const char*>(nullptr), "", "C12A7328-F81F-11D2-BA4B-00A0C93EC9", "C12A7328-F81F"}) {
    EXPECT_FALSE(Guid::fromString(guid, text));
    EXPECT_EQ(guid, kept);
  }
  Guid random;
  EXPECT_TRUE(Guid::createRandom(random));
  // Place 14 holds the version, 4 for random, and place 19 the variant, whose top bits 10 leave 8,
  // 9, A or B.
  EXPECT_EQ(random.toString()[14], '4');
  EXPECT_NE(std::string("89AB").find(random.toString()[19]), std::string::npos);
}

}  // namespace
}  // namespace Common
