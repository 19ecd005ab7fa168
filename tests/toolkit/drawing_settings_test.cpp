// The settings of windows reach their file, and do without one.
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "platform/toolkit/fx_settings.h"

namespace {

TEST(Settings, LastInTheirFile) {
  const QTemporaryDir folder;
  const std::string path = folder.filePath("settings.ini").toStdString();
  {
    FXRegistry registry(u"Salvadex", u"Quorvex", SettingsFile(path));
    registry.writeIntEntry("SETTINGS", "DontShow", 1);
    registry.writeStringEntry("SETTINGS", "ColOrd", u"NAME,DETAILS,");
    registry.writeColorEntry("SETTINGS", "COLOR_PRIMARY", 0xFF00CCFF);
    EXPECT_TRUE(registry.write().ok());
  }
  const FXRegistry registry(u"Salvadex", u"Quorvex", SettingsFile(path));
  EXPECT_EQ(registry.readIntEntry("SETTINGS", "DontShow"), 1);
  EXPECT_EQ(registry.readStringEntry("SETTINGS", "ColOrd"), u"NAME,DETAILS,");
  EXPECT_EQ(registry.readColorEntry("SETTINGS", "COLOR_PRIMARY"), 0xFF00CCFF);
}

TEST(Settings, LastAsLongAsTheProgramWithoutAFile) {
  FXRegistry registry(u"Salvadex", u"Quorvex");
  registry.writeIntEntry("SETTINGS", "DontShow", 1);
  EXPECT_EQ(registry.readIntEntry("SETTINGS", "DontShow"), 1);
  EXPECT_TRUE(registry.write().failed());
}

}  // namespace
