// The settings that the window keeps.
#include "gui/frame/fxq_registry.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "common/error_codes.h"
#include "support/temporary_folder.h"

namespace {

// Takes settings from entries to an INI file and back. Written files are checked either by a
// second registry that reads them or byte for byte, so nothing kept in memory can hide a loss. The
// last test does without a file and feeds readLine from a buffer.
TEST(Settings, ComeBackAsTheyWereWritten) {
  const TemporaryFolder folder;
  const std::string path = folder / "settings.ini";
  const Common::WString texts[] = {u"",
                                   u" a ",
                                   u"a=b;c",
                                   u"[x]",
                                   u"100%41",
                                   u"one\r\ntwo",
                                   u";",
                                   u"gr\u00FC\u00DF \U0001F4BE",
                                   Common::WString(1000, u'x')};
  {
    FXQRegistry settings(u"Salvadex", u"Quorvex", path);
    int number = 0;
    // The section and the keys hold "]", "[", "=" and a line end themselves, so names have to
    // survive the file as well as the values.
    for (const auto& text : texts) settings.writeStringEntry("a] [b\n", "text=" + std::to_string(number++), text);
    settings.writeIntEntry("0x2A", "DontShow", -1);
    settings.writeColorEntry("SETTINGS", "colour", 0xFF9D4300);
    settings.writeIntEntry("gone", "gone", 1);
    settings.deleteEntry("gone", "gone");
    // Entries stay in memory until write() is called.
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(settings.write().ok());
  }
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  // Only the owner may read and write. The mask takes in the set-ID and sticky bits too.
  EXPECT_EQ(status.st_mode & 07777, 0600u);
  FXQRegistry settings(u"Salvadex", u"Quorvex", path);
  EXPECT_TRUE(settings.read());
  int number = 0;
  for (const auto& text : texts) {
    EXPECT_EQ(settings.readStringEntry("a] [b\n", "text=" + std::to_string(number++), u"none"), text);
  }
  EXPECT_EQ(settings.readIntEntry("0x2A", "DontShow"), -1);
  EXPECT_EQ(settings.readColorEntry("SETTINGS", "colour", 0), 0xFF9D4300);
  EXPECT_EQ(settings.readStringEntry("gone", "gone", u"none"), u"none");
}

TEST(Settings, AreReadAsPeopleWriteThem) {
  const TemporaryFolder folder;
  // The first line stands before any section and is found under "". The last has no line end, and
  // the heading before the real one isn't closed.
  folder.put("settings.ini",
             "before = 1\r\n; comment\r\n[ SETTINGS\r\n[SETTINGS]\r\n HelpFile = /a b/c \r\nnonsense\r\n"
             "number = 12x\r\nbig = 99999999999\r\ncolour = #12\r\nbare = 50%\r\nlast=1");
  FXQRegistry settings(u"Salvadex", u"Quorvex", folder / "settings.ini");
  EXPECT_TRUE(settings.read());
  EXPECT_EQ(settings.readIntEntry("", "before"), 1);
  EXPECT_EQ(settings.readStringEntry("SETTINGS", "HelpFile"), u"/a b/c");
  // A number that is followed by a letter or doesn't fit gives the default, not the 12 or a cut
  // value.
  EXPECT_EQ(settings.readIntEntry("SETTINGS", "number", 7), 7);
  EXPECT_EQ(settings.readIntEntry("SETTINGS", "big", 7), 7);
  EXPECT_EQ(settings.readColorEntry("SETTINGS", "colour", 7), 7u);
  EXPECT_EQ(settings.readStringEntry("SETTINGS", "bare"), u"50%");
  EXPECT_EQ(settings.readIntEntry("SETTINGS", "last"), 1);
}

TEST(Settings, KeepTheOldFileWhenTheNewOneFails) {
  const TemporaryFolder folder;
  folder.put("settings.ini", "a=1\n");
  // A directory can't be opened for writing, so this name being taken makes the write fail, even
  // for root.
  std::filesystem::create_directory(folder / "settings.ini.new");
  FXQRegistry settings(u"Salvadex", u"Quorvex", folder / "settings.ini");
  EXPECT_TRUE(settings.read());
  settings.writeIntEntry("", "a", 2);
  EXPECT_TRUE(settings.write().failed());
  EXPECT_EQ(folder.contents("settings.ini"), "a=1\n");
  std::filesystem::remove(folder / "settings.ini.new");
  // The failed write has kept the change, so the same object can simply try again.
  EXPECT_TRUE(settings.write().ok());
  EXPECT_EQ(folder.contents("settings.ini"), "a=2\r\n");
}

TEST(Settings, ComeLineByLine) {
  FXQRegistry registry(u"Salvadex", u"Quorvex", "");
  const auto expectLines = [&](const std::string& bytes, const std::vector<std::string>& lines) {
    const auto stream = makeBufferFile(bytes.data(), bytes.size());
    // Room for three letters and the closing null, so "abcde" comes as "abc" and "de".
    char line[4];
    for (const std::string& expected : lines) {
      EXPECT_TRUE(registry.readLine(line, sizeof line, *stream));
      EXPECT_EQ(line, expected);
    }
    EXPECT_FALSE(registry.readLine(line, sizeof line, *stream));
    EXPECT_EQ(stream->error().code(), Common::ErrorCode::fileEnd);
  };
  expectLines("ab\r\ncd", {"ab", "cd"});
  expectLines("\nabcde\n", {"", "abc", "de"});
  // "abc" fills the buffer before its line end is reached, and that gives an empty piece of its
  // own.
  expectLines("abc\nd", {"abc", "", "d"});
  expectLines("", {});
}

}  // namespace
