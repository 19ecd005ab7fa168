// What the build makes of the files in texts/.
#include <gmock/gmock.h>

#include "support/disk_image.h"
#include "support/temporary_folder.h"

namespace {

using testing::HasSubstr;

// make writes both files and runs the tool on them in the test's own folder; a test then judges
// what was printed or the headers left under include/texts/.
class MakeCatalogue : public testing::Test {
 protected:
  /// What it complains of.
  std::string make(const std::string& one, const std::string& other) {
    folder.put("one.txt", one);
    folder.put("other.txt", other);
    // Errors join the normal output, and a failing exit adds the word failed, so an empty string
    // means that the tool succeeded and printed nothing.
    return outputOf("cd " + folder.path() + " && " MAKE_CATALOGUE " . one.txt other.txt 2>&1 || echo failed");
  }

  TemporaryFolder folder;
};

TEST_F(MakeCatalogue, RefusesWhatStandsTwiceOrIsNoLine) {
  const std::pair<std::string, std::string> cases[] = {
      {"-\tfirst\tAgain\n", "another text has this name: one.txt:1"},
      {"7\tsecond\tAgain\n", "another text has this number"},
      {"8\tNo name\n", "a line is"},
      {"8\tSecond\tText\n", "a name is written likeThis"},
      {"3976\tsecond\tText\n", "a number below 3976"},
  };
  for (const auto& [line, complaint] : cases) {
    EXPECT_THAT(make("7\tfirst\tText\n", line), testing::AllOf(HasSubstr(complaint), HasSubstr("failed")));
  }
}

TEST_F(MakeCatalogue, ANewTextLeavesOtherHeadersAlone) {
  ASSERT_EQ(make("", "-\tsecond\tText\n"), "");
  const std::string header = folder / "include/texts/other.h";
  const auto longAgo = std::filesystem::last_write_time(header) - std::chrono::hours(1);
  // Set an hour back, the time would show even a rewrite with the same bytes.
  std::filesystem::last_write_time(header, longAgo);
  // The name second stays and only its words change, so other.h has to stay untouched, while one.h
  // gains a name.
  ASSERT_EQ(make("-\tfirst\tNew\n", "-\tsecond\tIn other words\n"), "");
  EXPECT_EQ(std::filesystem::last_write_time(header), longAgo);
  EXPECT_THAT(folder.contents("include/texts/one.h"), HasSubstr("TextId first"));
}

}  // namespace
