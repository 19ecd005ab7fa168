// Whole disks as users lose them: made, used and damaged by ordinary tools, and afterwards just as they were.
#include <gtest/gtest.h>

#include <cstdlib>

#include "app/recovery/recovery_queue.h"
#include "app/recovery/undelete_class.h"
#include "engine/lu_api.h"
#include "support/volume.h"

namespace {

// `command` formats an image of `count` sectors, which is then put at sector `first` of the disk.
// Both numbers are in sectors of that disk, not in bytes.
struct Formatted {
  std::uint64_t first, count;
  std::string command;
};

struct LostDisk {
  const char* name;
  std::uint32_t sectorSize;
  std::uint64_t sectors;
  std::vector<Formatted> older;  // remains of an earlier time
  std::string table;             // parted's commands
  std::vector<Formatted> volumes;
  std::string damage;           // $disk stands for the image
  // Raises the expected number of finds, and exactly this many of them must have lost folders.
  std::size_t overwritten = 0;  // older ones that are found, too
};
void PrintTo(const LostDisk& made, std::ostream* out) { *out << made.name; }

class LostDisks : public testing::TestWithParam<LostDisk> {
 protected:
  void TearDown() override { shutdownEngineModel(); }
};

void format(const DiskImage& disk, const std::vector<Formatted>& volumes) {
  for (const auto& [first, count, command] : volumes) {
    disk.put(makeVolume(command, count * disk.sectorSize(), disk.sectorSize()), first);
  }
}

TEST_P(LostDisks, ComeBackAsTheyWere) {
  const LostDisk& lost = GetParam();
  DiskImage disk(lost.sectors, lost.sectorSize);
  format(disk, lost.older);
  disk.parted(lost.table);
  format(disk, lost.volumes);
  const std::vector<ListedPartition> before = listDataPartitions(disk);
  ASSERT_EQ(before.size(), lost.volumes.size());
  runTool("disk=" + disk.path() + "; " + lost.damage);
  // Counts MBR entries of type 0. The comma or line end after the zero keeps out GPT type ids that
  // begin with 0, and without a match grep still prints the 0 that stoul() needs.
  const std::string typeless = outputOf("sfdisk --dump " + disk.path() + " | grep -cE 'type=0(,|$)'");
  // A partition without its type is still listed but counts as lost. Where the types of 1, 5 and 6
  // are cleared, five listed minus three makes 2 left.
  const std::size_t left = listDataPartitions(disk).size() - std::stoul(typeless);

  setenv("SALVADEX_DISKS", (disk.path() + "," + std::to_string(lost.sectorSize)).c_str(), 1);
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks);
  lu_api_set(EngineCommand::openLocalComputer, 0);
  undelete_class search;
  search.regions = collectSearchRegions();
  for (const auto method : {undelete_class::complete, undelete_class::quick}) {
    // Both methods use the same object, so startSearch() has to drop the earlier finds. Those of
    // the quick search, which runs last, are the ones queued below.
    search.method = method;
    search.startSearch();
    while (search.searchStep()) {
    }
    EXPECT_EQ(search.finds.size(), before.size() - left + lost.overwritten) << method;
    const auto isOverwritten = [](const FoundPartition& find) { return find.hasLostFolders; };
    EXPECT_EQ(std::ranges::count_if(search.finds, isOverwritten), std::ptrdiff_t(lost.overwritten)) << method;
  }
  EXPECT_TRUE(queueChosenPartitions(search.finds));
  lu_api_set(EngineCommand::prepareCommit, 1);
  lu_api_commit(nullptr);
  // An overwritten find must not have been queued, or the list would have one partition too many.
  EXPECT_EQ(listDataPartitions(disk), before);
  EXPECT_EQ(complaintsAbout(disk), "");
}

// In sectors of 512 bytes. The disk with 4096-byte sectors has plain numbers instead, as 256 of
// its sectors make 1 MiB.
constexpr std::uint64_t MiB = 2048, cylinder = 16065;

// parted takes inclusive ends, so 63 to 80324 is 80262 sectors, the same as 5 * cylinder - 63.
// Each volume has to match its mkpart in this way. conv=notrunc keeps dd from cutting the image
// short, and 40 blocks of 512 bytes stop before sector 63, where the oldest volume begins.
const LostDisk lostDisks[] = {
    {"AnOldDiskWithoutItsFirstSector",
     512,
     60 * cylinder,
     {},
     "mklabel msdos mkpart primary 63 80324 mkpart primary 80325 112454 mkpart extended 112455 963899 "
     "mkpart logical 112518 128519 mkpart logical 128583 208844 mkpart logical 208908 337364 "
     "mkpart logical 337428 369494 mkpart logical 369558 449819 mkpart logical 449883 578339",
     {{63, 5 * cylinder - 63, "mkntfs -q -Q -F -p 63 -H 255 -S 63"},
      {5 * cylinder, 2 * cylinder, "mke2fs -q -t ext2"},
      {112518, cylinder - 63, "mkfs.fat -F 12"},
      {128583, 80262, "mkfs.fat -F 16"},
      {208908, 128457, "mkfs.fat -F 32 -s 1"},
      {337428, 32067, "mkswap"},
      {369558, 80262, "mke2fs -q -t ext3"},
      {449883, 128457, "mkreiserfs -q -f -f"}},
     "dd if=/dev/zero of=$disk count=1 conv=notrunc"},
    {"PartitionsThatLostTheirTypes",
     512,
     110 * MiB,
     {},
     "mklabel msdos mkpart primary 2048 43007 mkpart primary 43008 83967 mkpart extended 83968 225279 "
     "mkpart logical 86016 126975 mkpart logical 129024 169983 mkpart logical 172032 212991",
     {{MiB, 20 * MiB, "mke2fs -q -t ext4"},
      {21 * MiB, 20 * MiB, "mkfs.fat -F 16"},
      {42 * MiB, 20 * MiB, "mke2fs -q -t ext4"},
      {63 * MiB, 20 * MiB, "mkfs.fat -F 16"},
      {84 * MiB, 20 * MiB, "mke2fs -q -t ext4"}},
     "for lost in 1 5 6; do sfdisk -q --part-type $disk $lost 0; done"},
    {"LargeSectorsWithPartitionsRemoved",
     4096,
     400 * 256,
     {},
     "mklabel gpt mkpart a 256 76799 mkpart b 76800 84479 mkpart c 84480 87039 mkpart d 87040 94719",
     {{256, 76544, "mkfs.fat -S 4096 -F 32 -s 1"},
      {76800, 7680, "mkntfs -q -Q -F -s 4096 -p 76800 -H 255 -S 63"},
      {84480, 2560, "mkswap"},
      {87040, 7680, "mke2fs -q -t ext4 -b 4096"}},
     "PARTED_SECTOR_SIZE=4096 parted -s $disk rm 1 rm 2 rm 4"},
    {"RemainsUnderNewerOnesAndNoTable",
     512,
     600 * MiB,
     {{63, 300 * MiB, "mkfs.exfat"}, {301 * MiB, 100 * MiB, "mke2fs -q -t ext3"}, {401 * MiB, 60 * MiB, "mkswap"}},
     "mklabel gpt mkpart a 2048 206847 mkpart b 616448 718847 mkpart c 821248 1024000",
     {{MiB, 100 * MiB, "mkfs.fat -F 32"},
      {301 * MiB, 50 * MiB, "mkfs.exfat"},
      {401 * MiB, 202753, "mkreiserfs -q -f -f"}},
     "yes | dd of=$disk count=40 iflag=fullblock conv=notrunc",
     1},
};
// Googletest accepts only letters, digits and underscores here, so the `name` of a disk can't have
// spaces.
INSTANTIATE_TEST_SUITE_P(Made, LostDisks, testing::ValuesIn(lostDisks),
                         [](const auto& disk) { return disk.param.name; });

}  // namespace
