/*
 * Runs the volume tool from a shell on images of volumes and disks, feeds it a file of commands
 * and compares what it prints. The exit code is appended as the last line: 1 after an error, 2 for
 * a volume that it doesn't take or a command that it doesn't know.
 */
#include <gmock/gmock.h>

#include "fsdrivers/fat_judges.h"

namespace {

class VolumeTool : public testing::Test {
 protected:
  /// What it printed, and its exit code. Blanks in the commands stand for tabs.
  std::string run(const std::string& arguments, std::string commands, const std::string& faults = "") {
    std::ranges::replace(commands, ' ', '\t');
    folder.put("commands", commands);
    return outputOf("(cd " + folder.path() + "; SALVADEX_FAULTS='" + faults + "' " VOLUME_TOOL " " + arguments +
                    " <commands 2>errors; echo $?)");
  }

  TemporaryFolder folder;
};

TEST_F(VolumeTool, RunsEachCommandAndGoesOnAfterErrors) {
  const Volume volume = makeVolume("mkfs.fat -a -F 12 -S 4096 -s 1 -R 1 -r 128 -n NAME", 1 << 20, 4096);
  folder.put("in", "abc");
  EXPECT_EQ(run(volume.path() + ",4096",
                "info\nmkdir /d\nput in /d/f\nwrite in /d/f 5\ntruncate /d/f 7\nmv /d/f /g\nls /\nget /g out\n"
                "map /g 0\nln /g /h\nsymlink /g /h\nrmdir /d\nrm /none\nsync\n"),
            "FAT16\t1048576\t1032192\tNAME\nok\nok\nok\nok\nok\nok\nd\t0\td\nf\t7\tg\nok\nok\n"
            "5\t1\nok\nerror 4000e\nerror 4000e\nok\nerror 40011\nok\n1\n");
  // The 3 bytes written at 5 leave a gap of two zeros and make 8 bytes, of which truncate keeps 7.
  EXPECT_EQ(folder.contents("out"), std::string("abc\0\0ab", 7));
  EXPECT_EQ(fatJudges.complaints(volume), "");

  folder.put("large", noise(2 << 20));
  EXPECT_EQ(run(volume.path() + ",4096", "put large /large\n"), "error 40004\n1\n");
  // rm itself still says ok; the failed writes show only in the exit code.
  EXPECT_EQ(run(volume.path() + ",4096", "rm /large\n", "write 2- fails"), "ok\n1\n");
  EXPECT_EQ(run(volume.path() + ",4096", "format\n"), "2\n");
  EXPECT_EQ(run(volume.path(), "info\n"), "2\n") << "the sectors are of another size";
}

TEST_F(VolumeTool, ChangesOnePartitionAndNothingElse) {
  DiskImage disk(20'000);
  disk.sfdisk("2048,4096\n6144,4096\n10240,4096\n");
  for (const std::uint64_t first : {2048, 6144, 10240}) disk.put(makeVolume("mkfs.fat", 2 << 20), first);
  // The second partition lies from 6144 * 512 = 3 MiB to 10240 * 512 = 5242880. tail counts bytes
  // from 1, so the sum covers what is before and behind it.
  const std::string outside = "(head -c 3M " + disk.path() + "; tail -c +5242881 " + disk.path() + ") | md5sum";
  const std::string before = outputOf(outside);
  folder.put("large", noise(3 << 20));
  EXPECT_EQ(run("-p 6144 " + disk.path(), "put large /large\ntruncate /large 4\n"), "error 40004\nok\n1\n");
  EXPECT_EQ(outputOf("mtype -i " + disk.path() + "@@3M ::large"), noise(4));
  EXPECT_EQ(outputOf(outside), before);
  EXPECT_EQ(run("-p 6145 " + disk.path(), "info\n"), "2\n");
  // These sectors count from the start of the disk, so of this partition only the first one can be
  // read.
  EXPECT_EQ(run("-p 6144 " + disk.path(), "ls /\n", "read at 6145-10239 fails"), "error 40001\n1\n");
}

}  // namespace
