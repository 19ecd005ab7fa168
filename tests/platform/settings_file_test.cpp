// The settings that the window keeps.

#include "platform/linux/settings_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/linux/state_folder.h"
#include "support/temporary_folder.h"

namespace {

TEST(Settings, ComeBackAsTheyWereWritten) {
  const TemporaryFolder folder;
  const std::string path = folder / "settings.ini";
  // Each text holds something that the file could mistake for its own syntax: outer spaces, signs,
  // line ends. 100%41 must come back as it is and not as 100A.
  const Common::WString texts[] = {u"",       u" a ",        u"a=b;c", u"[x]",
                                   u"100%41", u"one\r\ntwo", u";",     u"gr\u00FC\u00DF \U0001F4BE"};
  {
    SettingsFile settings(path);
    int number = 0;
    // The section and the keys contain brackets, a line end and equals signs themselves, so names
    // have to survive just as texts do.
    for (const auto& text : texts) settings.writeText("a] [b\n", "text=" + std::to_string(number++), text);
    settings.writeInt("0x2A", "DontShow", -1);
    settings.writeColor("SETTINGS", "colour", 0xFF9D4300);
    settings.writeInt("gone", "gone", 1);
    settings.remove("gone", "gone");
    // Changes stay in memory until write is called.
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(settings.write().ok());
  }
  // A new object, so everything below comes from the file.
  const SettingsFile settings(path);
  int number = 0;
  for (const auto& text : texts) {
    // The default differs from the empty text, which shows that an empty text is stored and not
    // just missing.
    EXPECT_EQ(settings.readText("a] [b\n", "text=" + std::to_string(number++), u"none"), text);
  }
  EXPECT_EQ(settings.readInt("0x2A", "DontShow"), -1);
  EXPECT_EQ(settings.readColor("SETTINGS", "colour", 0), 0xFF9D4300);
  EXPECT_EQ(settings.readText("gone", "gone", u"none"), u"none");
}

TEST(Settings, AreReadAsPeopleWriteThem) {
  const TemporaryFolder folder;
  // The line before any section belongs to the section with the empty name. The bracket that isn't
  // closed and the line without an equals sign are passed over, and the last line counts without a
  // line end.
  folder.put("settings.ini",
             "before = 1\r\n; comment\r\n[ SETTINGS\r\n[SETTINGS]\r\n HelpFile = /a b/c \r\nnonsense\r\n"
             "number = 12x\r\nbig = 99999999999\r\ncolour = #12\r\nbare = 50%\r\nlast=1");
  const SettingsFile settings(folder / "settings.ini");
  EXPECT_EQ(settings.readInt("", "before"), 1);
  EXPECT_EQ(settings.readText("SETTINGS", "HelpFile"), u"/a b/c");
  // A number must be one to its end and fit an int. Both 12x and 99999999999 give the default, and
  // so does a colour with too few digits.
  EXPECT_EQ(settings.readInt("SETTINGS", "number", 7), 7);
  EXPECT_EQ(settings.readInt("SETTINGS", "big", 7), 7);
  EXPECT_EQ(settings.readColor("SETTINGS", "colour", 7), 7u);
  EXPECT_EQ(settings.readText("SETTINGS", "bare"), u"50%");
  EXPECT_EQ(settings.readInt("SETTINGS", "last"), 1);
}

TEST(Settings, KeepTheOldFileWhenTheNewOneFails) {
  const TemporaryFolder folder;
  folder.put("settings.ini", "a=1\n");
  // A folder with this name stands in the way of the new file, so writing fails before the old one
  // is touched.
  std::filesystem::create_directory(folder / "settings.ini.new");
  SettingsFile settings(folder / "settings.ini");
  settings.writeInt("", "a", 2);
  EXPECT_TRUE(settings.write().failed());
  EXPECT_EQ(folder.contents("settings.ini"), "a=1\n");
  std::filesystem::remove(folder / "settings.ini.new");
  // The same object still has the change after the failure, so a second attempt writes it.
  EXPECT_TRUE(settings.write().ok());
  EXPECT_EQ(folder.contents("settings.ini"), "a=2\n");
}

TEST(Settings, LieWhereTheRightsOfTheProgramReach) {
  const TemporaryFolder folder;
  setenv("SALVADEX_STATE", (folder / "a/b").c_str(), 1);
  // Asking for the folder also creates it, with the missing folder above it.
  EXPECT_EQ(stateFolder(), folder / "a/b");
  struct stat status {};
  ASSERT_EQ(stat((folder / "a/b").c_str(), &status), 0);
  // The mask drops the bits for the kind of file, leaving the rights: nobody but the owner gets
  // in.
  EXPECT_EQ(status.st_mode & 07777, 0700u);

  unsetenv("SALVADEX_STATE");
  if (geteuid() != 0) GTEST_SKIP() << "changing the user takes root's rights";
  // User 65534 has to create the state folder in here.
  chmod(folder.path().c_str(), 0777);
  setenv("XDG_STATE_HOME", (folder / "state").c_str(), 1);
  ASSERT_EQ(seteuid(65534), 0);
  EXPECT_EQ(stateFolder(), folder / "state/salvadex");
  // Root's rights must be back before the temporary folder is removed at the end.
  ASSERT_EQ(seteuid(0), 0);
}

}  // namespace
