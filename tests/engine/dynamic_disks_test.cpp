// Dynamic disks, through core_tool: those that Windows made, and ours, judged by ldmtool.
#include <gmock/gmock.h>

#include <array>
#include <map>

#include "support/disk_image.h"
#include "support/foreign_files.h"
#include "support/temporary_folder.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

/// What the tool prints.
std::string tool(const std::string& disks, const std::string& commands, const std::string& faults = {}) {
  // Each call runs a new process, so what one call leaves for the next has to be on the disk
  // images. The commands reach the shell as the format of printf, in single quotes: callers write
  // "\\n" for a line break, and a command must hold neither a quote nor a percent sign. The
  // variables are set for the tool alone, and its stderr is dropped, so tests see just its
  // standard output.
  return outputOf("printf '" + commands + "' | SALVADEX_DISKS=" + disks + " SALVADEX_FAULTS='" + faults +
                  "' " CORE_TOOL " 2>/dev/null");
}

// md5sum prints 32 hexadecimal digits before the name of the file.
std::string sumOf(const std::string& path) { return outputOf("md5sum " + path).substr(0, 32); }

// The description is the text that "list" prints after the GUID: kind, sectors, state, and then
// each piece as disk:first sector:sectors. In "spanned 129024 healthy 1:128:96256 2:65664:32768"
// the pieces add up, 96256 + 32768 = 129024.
struct Volume {
  const char *guid, *description, *sum;
};
// The GUIDs differ only in their first eight digits; with these 28 characters they have the full
// 36.
const std::string groupTail = "-fbfd-11e1-8cf9-52540061f5db";
// The sizes follow from the pieces: the mirror of two pieces of 32768 holds 32768 sectors, the
// stripes over two such pieces 65536, and the RAID 5 over three also 65536, because one piece's
// worth goes to parity.
const Volume volumes[] = {
    {"06495a8d", "spanned 129024 healthy 1:128:96256 2:65664:32768", "60c12e50f4d18e7dd494aa4e0fcd3883"},
    {"06495a9c", "striped 65536 healthy 3:128:32768 4:65664:32768", "5cb9a32d5e1c919b2493508ad8c91aec"},
    {"06495aab", "mirrored 32768 healthy 5:128:32768 6:65664:32768", "14c044da2d5b626e7bb5fc765aa1f85a"},
    {"06495ac0", "raid5 65536 healthy 7:128:32768 8:65664:32768 9:65664:32768", "9e1e2ef42293fd0b944edfb19bdb9064"},
    {"06495ac6", "spanned 190464 healthy 7:32896:63488 3:32896:63488 5:32896:63488",
     "80f349d602b538e5a65bfe7a99f59462"}};

class WindowsGroup : public testing::Test {
 protected:
  void SetUp() override {
    const auto sample = findSample("dynamic/windows-2008r2.tar.xz");
    if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no dynamic disks";
    ASSERT_EQ(outputOf("tar -xSf " + sample->string() + " -C " + folder.path()), "");
    // The order of the names gives the disks their numbers: spanned-1 is disk 1, mirrored-1 is
    // disk 5 and raid5-3 is disk 9. The pieces in the table of volumes count on it.
    for (const char* name : {"spanned-1", "spanned-2", "striped-1", "striped-2", "mirrored-1", "mirrored-2", "raid5-1",
                             "raid5-2", "raid5-3"}) {
      // The output of find ends with a line break, which has to go before the path can stand in a
      // list.
      std::string path = outputOf("find " + folder.path() + " -name '*" + name + ".img'");
      path.pop_back();
      images.push_back(path);
    }
  }

  // Joins the paths with colons. Places count from 1, so the default 0 leaves out nothing. Without
  // a disk, those behind it move up: disks(5) has mirrored-2 in place 5.
  std::string disks(std::size_t without = 0) const {
    std::string list;
    for (std::size_t place = 1; place <= images.size(); ++place) {
      if (place != without) list += (list.empty() ? "" : ":") + images[place - 1];
    }
    return list;
  }
  // Gives the sum of what the command wrote, or the tool's answer if that was anything but "ok",
  // so that a failed comparison shows the tool's own message instead of a sum of an old file.
  std::string sumThrough(const char* command, const Volume& volume, const std::string& given,
                         const std::string& faults = {}) const {
    const std::string file = folder / "volume";
    const std::string answer =
        tool(given, std::string(command) + ' ' + volume.guid + groupTail + ' ' + file + "\\n", faults);
    return answer == "ok\n" ? sumOf(file) : answer;
  }

  const TemporaryFolder folder;
  std::vector<std::string> images;
};

}  // namespace

TEST_F(WindowsGroup, ReadsAsItsOwnSystemReadsIt) {
  // The two patterns reach files one and two folders deep; md5sum's complaints about folders are
  // dropped. The sum is taken before any dump, as reading must leave the images as they were.
  const std::string before = outputOf("md5sum " + folder.path() + "/*/* " + folder.path() + "/* 2>/dev/null");
  const std::string listed = tool(disks(), "list\\n");
  for (const Volume& volume : volumes) {
    SCOPED_TRACE(volume.guid);
    // The parentheses make a std::string first, since two plain character pointers can't be added.
    EXPECT_THAT(listed, HasSubstr("volume " + (volume.guid + groupTail) + ' ' + volume.description + '\n'));
    EXPECT_EQ(sumThrough("dump", volume, disks()), volume.sum);
    EXPECT_EQ(sumThrough("hdump", volume, disks()), volume.sum);
  }
  EXPECT_THAT(listed, testing::AllOf(HasSubstr("disk 1 mbr dynamic\n"), HasSubstr("disk 2 gpt dynamic\n")));
  // The dumped file lies in the same folder and would otherwise be in the second sum but not in
  // the first.
  std::remove((folder / "volume").c_str());
  EXPECT_EQ(outputOf("md5sum " + folder.path() + "/*/* " + folder.path() + "/* 2>/dev/null"), before);
}

TEST_F(WindowsGroup, RedundantVolumesOutliveAnyOneOfTheirDisks) {
  // The numbers of the disks are those of the whole list, and each first sector is that of the
  // piece in the volume's description.
  const struct {
    const Volume& volume;
    std::map<std::size_t, unsigned> members;  // with the first sectors of their pieces
  } cases[] = {{volumes[2], {{5, 128}, {6, 65664}}}, {volumes[3], {{7, 128}, {8, 65664}, {9, 65664}}}};
  for (const auto& c : cases) {
    for (const auto& [member, first] : c.members) {
      SCOPED_TRACE(member);
      EXPECT_EQ(sumThrough("dump", c.volume, disks(member)), c.volume.sum);
      EXPECT_EQ(sumThrough("hdump", c.volume, disks(member)), c.volume.sum);
      // The damage lies inside the piece of 32768 sectors: for disk 5 it is 137-32828 of
      // 128-32895. The disk is there and the ends of its piece can be read, so the data must come
      // from the other disks in the middle of a dump.
      const std::string badSectors = "disk " + std::to_string(member) + " read at " + std::to_string(first + 9) + '-' +
                                     std::to_string(first + 32700) + " fails";
      EXPECT_EQ(sumThrough("dump", c.volume, disks(), badSectors), c.volume.sum);
      EXPECT_EQ(sumThrough("hdump", c.volume, disks(), badSectors), c.volume.sum);
    }
  }
  // A piece whose disk is missing is listed with disk 0 and first sector 0, but keeps its length.
  EXPECT_THAT(tool(disks(5), "list\\n"), ContainsRegex("volume 06495aab[^ ]* mirrored 32768 degraded .*0:0:32768"));
  // A spanned volume has no second copy of anything, so one lost disk fails it as a whole.
  EXPECT_THAT(tool(disks(1), "list\\n"), ContainsRegex("volume 06495a8d[^ ]* spanned 129024 failed"));
}

/// Disks that the tool makes dynamic, and a file that fills volumes.
class OwnGroup : public testing::Test {
 protected:
  // Both are in sectors. A volume of 20480 has 10 MiB, and several of them fit on a disk.
  static constexpr std::uint64_t sectors = 100000, volumeSize = 20480;

  // Odd disks get an MBR and even ones a GPT, so that volumes over neighbouring disks span both
  // styles. The checks are EXPECT because a constructor can't return early from an ASSERT.
  OwnGroup() {
    std::string commands;
    for (unsigned place = 1; place <= disks.size(); ++place) {
      list += (place == 1 ? "" : ":") + disks[place - 1].path();
      commands += "label " + std::to_string(place) + (place % 2 ? " mbr" : " gpt") + "\\n";
      commands += "convert " + std::to_string(place) + "\\ncommit\\n";
    }
    EXPECT_THAT(run(commands), testing::Not(HasSubstr("error")));
    outputOf("head -c " + std::to_string(volumeSize * 512) + " /dev/urandom > " + data);
  }

  std::string run(const std::string& commands) const { return tool(list, commands); }
  // cmp prints nothing when the files agree. The limit lets a grown volume pass: of 30720 sectors
  // only the first 20480 are compared.
  bool isData(const std::string& file) const {
    return outputOf("cmp -n " + std::to_string(volumeSize * 512) + ' ' + data + ' ' + (folder / file)).empty();
  }

  const TemporaryFolder folder;
  // Has to stay below the folder, which its initializer uses.
  const std::string data = folder / "data";
  std::array<DiskImage, 4> disks{DiskImage(sectors), DiskImage(sectors), DiskImage(sectors), DiskImage(sectors)};
  std::string list;
};

TEST_F(OwnGroup, KeepsWhatItsVolumesHoldThroughEveryChange) {
  // The first command of a walk is complete in itself. Later ones get the volume's GUID between
  // command and arguments. The last field is how the volume's line must go on after the GUID.
  struct Step {
    const char *command, *arguments, *after;
  };
  // A walk covers one volume from its creation on, and each step starts from the result of the one
  // before. Growing onto disk 2 turns the simple volume into a spanned one, shrinking turns it
  // back, and mirroring a striped one gives raid10. The replacement "1 4" puts disk 4 in the
  // second piece's place, so the next step names the disks as 1 4 3.
  const std::vector<Step> walks[] = {
      {{"create simple 20480 1", "", "simple 20480 healthy 1:"},
       {"grow", "30720 2", "spanned 30720 healthy 1:"},
       {"shrink", "20480", "simple 20480 healthy 1:"},
       {"mirror", "3", "mirrored 20480 healthy 1:"},
       {"unmirror", "1", "simple 20480 healthy 3:"}},
      {{"create raid5 20480 1 2 3", "", "raid5 20480 healthy 1:"},
       {"replace", "1 4", "raid5 20480 healthy 1:"},
       {"grow", "40960 1 4 3", "raid5 40960 healthy 1:"}},
      {{"create striped 20480 2 4", "", "striped 20480 healthy 2:"}, {"mirror", "1 3", "raid10 20480 healthy 2:"}},
  };
  for (const auto& steps : walks) {
    std::string volume;  // its GUID
    for (const Step& step : steps) {
      SCOPED_TRACE(step.command);
      std::string command = step.command;
      // The answer to a creation is "volume " and the GUID, 36 characters from the seventh on. The
      // step that is then checked is the filling, so that every later step has data to keep.
      if (volume.empty()) {
        const std::string made = run(command + "\\n");
        ASSERT_THAT(made, testing::StartsWith("volume "));
        volume = made.substr(7, 36);
        command = "fill " + volume + ' ' + data;
      } else {
        command += ' ' + volume + ' ' + step.arguments;
      }
      // The change, the list and both dumps go to one process, so the volume is read back by the
      // engine that has just changed it.
      const std::string answer = run(command + "\\nlist\\ndump " + volume + ' ' + (folder / "1") + "\\nhdump " +
                                     volume + ' ' + (folder / "2") + "\\n");
      EXPECT_THAT(answer, testing::AllOf(testing::StartsWith("ok\n"), testing::Not(HasSubstr("error")),
                                         HasSubstr("volume " + volume + ' ' + step.after)));
      EXPECT_TRUE(isData("1") && isData("2"));
    }
    // The engine's own way, as the user's queue goes it.
    EXPECT_EQ(run("remove " + volume + "\\ncommit\\n"), "ok\nok\n");
    // The disks serve all the walks, so each has to give its space back.
    EXPECT_THAT(run("list\\n"), testing::Not(HasSubstr("volume ")));
  }
  // A disk leaves the group alone and keeps its style: 1 and 2 become basic while 3 stays dynamic.
  EXPECT_THAT(run("basic 1\\nbasic 2\\nlist\\n"),
              testing::AllOf(HasSubstr("disk 1 mbr basic\n"), HasSubstr("disk 2 gpt basic\n"),
                             HasSubstr("disk 3 mbr dynamic\n")));
}

TEST_F(OwnGroup, SaysWhenADiskKeepsNothing) {
  const std::string volume = run("create simple 20480 3\\n").substr(7, 36);
  // The fault holds for the one process of each change. All three changes name the same volume, so
  // a failed one mustn't have altered it.
  for (const std::string& change : {"delete " + volume, "shrink " + volume + " 1000", "grow " + volume + " 30000 3"}) {
    EXPECT_THAT(tool(list, change + "\\n", "write 1- lost"), HasSubstr("error 0x")) << change;
  }
}

TEST_F(OwnGroup, GivesUpTheHalfOfAMirrorThatIsMissing) {
  const std::string mirror = run("create mirrored 20480 1 2\\n").substr(7, 36);
  // Leaves out the second disk, which holds the other half of the mirror.
  const std::string others = disks[0].path() + ":" + disks[2].path() + ":" + disks[3].path();
  EXPECT_THAT(tool(others, "unmirror " + mirror + " 0\\nlist\\n"),
              testing::AllOf(testing::StartsWith("ok\n"), HasSubstr(mirror + " simple 20480 healthy 1:")));
  // The returning disk took no part in the change, and its own database still describes a mirror.
  // The newer state of the others has to win.
  EXPECT_THAT(run("list\\n"), HasSubstr(mirror + " simple 20480 healthy 1:")) << "the disk is back";
}

TEST_F(OwnGroup, LosesAClearedDiskButNothingThatOthersHold) {
  // Gives the GUID of the new volume, or the whole answer if it is shorter than "volume " and a
  // GUID, 7 + 36 = 43 characters and the line break.
  const auto make = [&](const std::string& command) {
    const std::string made = run(command + "\\n");
    EXPECT_THAT(made, testing::StartsWith("volume "));
    return made.size() > 43 ? made.substr(7, 36) : made;
  };
  // The layout decides what each loss costs. Disk 1 holds half of the mirror and the whole simple
  // volume, but nothing of the RAID 5; disk 2 holds the other half and the first piece of the RAID
  // 5.
  const std::string mirror = make("create mirrored 20480 1 2"), raid = make("create raid5 20480 2 3 4");
  const std::string simple = make("create simple 5000 1");
  ASSERT_EQ(run("fill " + mirror + ' ' + data + "\\nfill " + raid + ' ' + data + "\\n"), "ok\nok\n");
  // Runs the change and reads the volume back in one process, and expects its data to be whole.
  const auto after = [&](const std::string& command, const std::string& volume) {
    const std::string answer = run(command + "\\nlist\\ndump " + volume + ' ' + (folder / "1") + "\\n");
    EXPECT_THAT(answer, testing::Not(HasSubstr("error")));
    EXPECT_TRUE(isData("1"));
    return answer;
  };
  const std::string withoutFirst = after("clear 1", mirror);
  EXPECT_THAT(withoutFirst, HasSubstr("disk 1 none basic\n"));
  EXPECT_THAT(withoutFirst, HasSubstr(mirror + " simple 20480 healthy 2:"));
  EXPECT_THAT(withoutFirst, testing::Not(HasSubstr(simple)));

  // A new label also costs the disk its place in the group. The first piece becomes 0:0:10240,
  // half of 20480 because two of three pieces hold data.
  EXPECT_THAT(after("label 2 mbr", raid), HasSubstr(raid + " raid5 20480 degraded 0:0:10240 3:"));
  EXPECT_THAT(run("fill " + raid + ' ' + data + "\\n"), HasSubstr("error"))
      << "nothing would note what the lost disk misses";
  // Disk 1 was cleared above, so it needs a label and the conversion before it can take the lost
  // piece, number 0.
  EXPECT_THAT(after("label 1 gpt\\nconvert 1\\ncommit\\nreplace " + raid + " 0 1", raid),
              HasSubstr(raid + " raid5 20480 healthy 1:"));
}
