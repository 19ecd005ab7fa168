// Labels, names and paths as they enter marked-up texts.
#include <gtest/gtest.h>

#include "common/escape_markup.h"

TEST(EscapeMarkup, LeavesNoMarkupAndNoSignsOfControl) {
  EXPECT_EQ(escapeMarkup(u"<a href=x>R&D</a>"), u"&#60;a href=x&#62;R&#38;D&#60;/a&#62;");
  EXPECT_EQ(escapeMarkup(u"a\nb\tc\x7F"
                         u"d\x85"
                         u"e\u2028f\u202Eg\u2066h\uF800i\uF805j"),
            u"a b c d e f g h i j");
  EXPECT_EQ(escapeMarkup(u"Été שלום 😀"), u"Été שלום 😀");
}
