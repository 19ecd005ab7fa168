// Settings and their file.
#include <gtest/gtest.h>

#include "platform/toolkit/fx_settings.h"

namespace {

TEST(Settings, SurviveTheirFile) {
  const FXWString texts[] = {u"", u" a = b ", u"line\r\nline\\n", u"[x]", u"Grüße 💾", u"\\5c"};
  FXSettings settings;
  settings.writeIntEntry("SETTINGS", "number", -5);
  settings.writeColorEntry("SETTINGS", "COLOR_PRIMARY", 0xFF00CCFF);
  for (const FXWString& text : texts) {
    settings.writeStringEntry("odd]section[", Common::toUtf8(text) + "=;", text);
    settings.writeStringEntry("odd]section[", "#" + Common::toUtf8(text), text);
  }

  FXSettings again;
  again.parse(settings.print());
  EXPECT_EQ(again.print(), settings.print());
  EXPECT_EQ(again.readIntEntry("SETTINGS", "number"), -5);
  EXPECT_EQ(again.readColorEntry("SETTINGS", "COLOR_PRIMARY"), 0xFF00CCFF);
  for (const FXWString& text : texts) {
    EXPECT_EQ(again.readStringEntry("odd]section[", Common::toUtf8(text) + "=;", u"?"), text);
    EXPECT_EQ(again.readStringEntry("odd]section[", "#" + Common::toUtf8(text), u"?"), text);
  }
}

TEST(Settings, GiveTheDefaultForWhatIsNoValue) {
  FXSettings settings;
  settings.parse("[S]\r\nnumber = 12x\r\ncolor=#12345\nlarge=99999999999\nnonsense\n[broken\nlast=1\nlast = 2");
  EXPECT_EQ(settings.readIntEntry("S", "number", 7), 7);
  EXPECT_EQ(settings.readIntEntry("S", "large", 7), 7);
  EXPECT_EQ(settings.readIntEntry("S", "last"), 2);
  EXPECT_EQ(settings.readColorEntry("S", "color", 5), 5u);
  EXPECT_EQ(settings.readStringEntry("S", "number"), u"12x");
  EXPECT_EQ(settings.readStringEntry("T", "number", u"none"), u"none");
}

}  // namespace
