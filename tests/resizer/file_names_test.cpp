/*
 * Checks the table that maps UTF-16 units to upper case and the recognition of system files that
 * must stay in place.
 */
#include <gtest/gtest.h>

#include <array>

#include "resizer/framework/unmovable_files.h"
#include "resizer/framework/upcase_table.h"

namespace {

TEST(UpcaseTable, MapsLowerCaseAlone) {
  static std::array<char16_t, resizer::upcaseTableSize> table;
  resizer::BuildUpcaseTable(table);
  // Besides letters with a partner, the text holds units that stay as they are, and the highest
  // one to test the table's end.
  std::u16string text = u"az{äÿĀāıžяςｚ\uFFFF";
  for (char16_t& unit : text) unit = table[unit];
  EXPECT_EQ(text, u"AZ{ÄŸĀĀıŽЯΣＺ\uFFFF");
}

TEST(UnmovableFiles, AreKnownByNameAndFolder) {
  EXPECT_TRUE(resizer::IsUnmovableSystemFileW(u"pagefile.sys", true));
  EXPECT_FALSE(resizer::IsUnmovableSystemFileW(u"pagefile.sys", false));
  EXPECT_TRUE(resizer::IsUnmovableSystemFileW(u"Win386.swp", false));
  EXPECT_FALSE(resizer::IsUnmovableSystemFileW(u"\u0150AGEFILE.SYS", true));  // its low byte is a P
}

}  // namespace
