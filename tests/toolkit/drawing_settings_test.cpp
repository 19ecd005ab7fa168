// The settings of windows do without a file.
#include <gtest/gtest.h>

#include "platform/toolkit/fx_settings.h"

namespace {

TEST(Settings, LastAsLongAsTheProgramWithoutAFile) {
  FXRegistry registry(u"Salvadex", u"Quorvex");
  registry.writeIntEntry("SETTINGS", "DontShow", 1);
  EXPECT_EQ(registry.readIntEntry("SETTINGS", "DontShow"), 1);
  EXPECT_TRUE(registry.write().failed());
}

}  // namespace
