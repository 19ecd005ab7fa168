// Disks that lost partitions or their whole table: all come back with what was on them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "support/volume.h"

namespace {

/// What the tools made is lost by a command of the shell, in which "{}" stands for the disk.
struct LostDisk {
  // It becomes the last part of the test's name through INSTANTIATE_TEST_SUITE_P, so it has to be
  // unique in the table and made of letters and digits.
  const char* name;
  std::uint64_t mebibytes;
  std::uint32_t sectorSize;
  std::string table;                     // for sfdisk, or for parted where sfdisk doesn't know the sectors
  // The list has no name for an extended partition: LogicalPartitions makes partitions 1, 2, 5, 6,
  // 7 and 8, and its five names go to 1 and 5 to 8.
  std::vector<std::string> fileSystems;  // of the partitions by their numbers
  std::string loss;
};
void PrintTo(const LostDisk& made, std::ostream* out) { *out << made.name; }

// This empties the table but leaves the contents of the partitions where they are.
const std::string emptyTable = "sfdisk -q --delete {}";
// The 34 sectors are the MBR, the GPT's header and its 32 sectors of entries (128 entries of 128
// bytes). Without conv=notrunc, dd would cut the image off behind them.
const std::string noFirstSectors = "dd if=/dev/zero of={} bs=512 count=34 conv=notrunc status=none";
// The second GPT takes the last 33 sectors, 32 of entries and then the header. On a disk of 50 MiB
// the shell works out 102400 - 33 = 102367 as the first one to clear.
const std::string noLastSectors =
    "dd if=/dev/zero of={} bs=512 count=33 conv=notrunc status=none seek=$(($(stat -c %s {}) / 512 - 33))";

// Partitions 1 and 2 are followed by an extended one from 34816 up to 94208. Its logical
// partitions leave 2048 sectors free before each start, where their own tables lie, so clearing
// the MBR doesn't touch these.
const std::string mbr =
    "label: dos\n2048,16384,83\n18432,16384,7\n34816,59392,5\n36864,16384,4\n55296,10240,82\n67584,26624,83\n";

// OldCylinders counts in cylinders of 255 * 63 = 16065 sectors, with the first track of 63 left
// free. UnalignedNeighbours leaves no gap: 2048 + 16500 = 18548, where the next one starts.
const LostDisk lostDisks[] = {
    {"EmptiedMbr", 50, 512, mbr, {"ext4", "ntfs", "fat", "swap", "ext2"}, emptyTable},
    {"NoMbr", 50, 512, mbr, {"ext4", "ntfs", "fat", "swap", "ext2"}, noFirstSectors},
    {"LogicalPartitions",
     50,
     512,
     "label: dos\n2048,16384,83\n,,5\n20480,16384,83\n38912,16384,7\n57344,16384,83\n75776,16384,83\n",
     {"ext4", "ext3", "ntfs", "ext4", "ext2"},
     "sfdisk -q --delete {} 7 5"},
    {"OldCylinders",
     50,
     512,
     "label: dos\n63,16002,83\n16065,16065,7\n32130,64260,5\n32193,32067,83\n64323,16002,1\n",
     {"ext3", "ntfs", "ext2", "fat"},
     emptyTable},
    {"UnalignedNeighbours",
     50,
     512,
     "label: dos\n2048,16500,83\n18548,16000,83\n34548,16384,1\n50932,10240,82\n",
     {"ext4", "ext2", "fat", "swap"},
     emptyTable},

    {"EmptiedGpt",
     50,
     512,
     "label: gpt\n2048,16384\n18432,16384\n34816,16384\n51200,\n",
     {"ext4", "ntfs", "fat", "ext4"},
     emptyTable},
    {"NoGptOfFive",
     50,
     512,
     "label: gpt\n2048,16384\n18432,16384\n34816,16384\n51200,16384\n67584,\n",
     {"ext4", "ntfs", "fat", "ext4", "ext4"},
     noFirstSectors + " && " + noLastSectors},
    {"SecondGptLeft",
     50,
     512,
     "label: gpt\n2048,16384\n18433,16000\n34816,16385\n",
     {"ext4", "ntfs", "ext4"},
     noFirstSectors},

    {"LargeSectorsGpt",
     50,
     4096,
     "mklabel gpt mkpart a 256 4351 mkpart b 4352 8447 mkpart c 8448 12794",
     {"ext4", "ntfs", "fat"},
     "PARTED_SECTOR_SIZE=4096 parted -s {} rm 1 rm 2 rm 3"},
    {"LargeSectorsMbr",
     50,
     4096,
     "mklabel msdos mkpart primary 256 4351 mkpart extended 4352 12799 mkpart logical 4608 8447 "
     "mkpart logical 8704 12799",
     {"ext4", "ext4", "ntfs"},
     "PARTED_SECTOR_SIZE=4096 parted -s {} rm 5 rm 1"},
};

// NTFS and FAT note in their boot sector how many sectors lie before them, so the partition's
// start goes to their tools. The ext file systems get blocks of 4096 bytes, which suits both
// sector sizes.
void fill(const DiskImage& disk, const ListedPartition& partition, const std::string& fileSystem) {
  const std::string start = std::to_string(partition.first), sectorSize = std::to_string(disk.sectorSize());
  const std::string command = fileSystem == "ntfs"   ? "mkntfs -q -Q -F -H 255 -S 63 -s " + sectorSize + " -p " + start
                              : fileSystem == "fat"  ? "mkfs.fat -S " + sectorSize + " -h " + start
                              : fileSystem == "swap" ? "mkswap"
                                                     : "mkfs." + fileSystem + " -q -b 4096";
  // The file system is made in a volume of exactly the partition's length, 16384 * 512 bytes = 8
  // MiB for example, and only then put in its place on the disk.
  const Volume volume = makeVolume(command, partition.count * disk.sectorSize(), disk.sectorSize());
  disk.put(volume, partition.first);
}

/// Of an MBR's entries. In a GPT the same type stands for file systems of many kinds.
std::string typesOf(const DiskImage& disk) {
  // sed cuts the path off, so that a line begins with the partition's number. The test takes an
  // empty answer as the sign of a GPT.
  return outputOf("fdisk -b " + std::to_string(disk.sectorSize()) + " -lo Device,Id " + disk.path() +
                  " 2>/dev/null | sed -n 's/^[^ ]*disk\\([0-9]\\)/\\1/p'");
}

// One command can hold several "{}", as noLastSectors does. The path itself must not contain them,
// or the loop would not end.
std::string inShell(std::string command, const DiskImage& disk) {
  for (std::size_t place; (place = command.find("{}")) != command.npos;) command.replace(place, 2, disk.path());
  return command;
}

class LostDisks : public testing::TestWithParam<LostDisk> {};
INSTANTIATE_TEST_SUITE_P(Api, LostDisks, testing::ValuesIn(lostDisks),
                         [](const auto& disk) { return std::string(disk.param.name); });

}  // namespace

TEST_P(LostDisks, ComeBackWhole) {
  const LostDisk& lost = GetParam();
  // 50 MiB are 102400 sectors of 512 bytes or 12800 of 4096.
  DiskImage image((lost.mebibytes << 20) / lost.sectorSize, lost.sectorSize);
  lost.sectorSize == 512 ? image.sfdisk(lost.table) : image.parted(lost.table);
  const std::vector<ListedPartition> whole = listDataPartitions(image);
  const std::string types = typesOf(image);
  // The loop below uses one index for both lists.
  ASSERT_EQ(whole.size(), lost.fileSystems.size());
  for (std::size_t i = 0; i < whole.size(); ++i) fill(image, whole[i], lost.fileSystems[i]);
  // The copy has to be taken after the partitions are filled and before the loss, as the contents
  // are compared with it at the end.
  runTool("cp --sparse=always " + image.path() + " " + image.path() + ".whole");
  outputOf(inShell(lost.loss, image));
  // If the command had failed to lose anything, the rest would prove nothing.
  ASSERT_NE(listDataPartitions(image), whole);

  const Recovery recovery(image.path() + "," + std::to_string(lost.sectorSize));
  // The last two come back in a commit of their own. But an MBR, once written, has no room for five.
  for (const std::size_t later : whole.size() == 5 && types.empty() ? std::vector{0} : std::vector{2, 0}) {
    // Each round searches anew, because the commit before it has changed the disk.
    const std::vector<Find> finds = Recovery::search();
    // Both numbers are unsigned, so with fewer finds the subtraction below would wrap around.
    ASSERT_GE(finds.size(), later);
    // Five finds are queued as three and then two. If there are just two, the first round queues
    // none and its commit has nothing to do.
    for (std::size_t i = 0; i < finds.size() - later; ++i) EXPECT_TRUE(Recovery::queue(finds[i]).ok()) << finds[i];
    EXPECT_EQ(Recovery::summary().size(), finds.size() - later);
    EXPECT_EQ(Common::toUtf8(Recovery::commit().describe()), "");
  }

  EXPECT_EQ(listDataPartitions(image), whole);
  EXPECT_EQ(typesOf(image), types);
  EXPECT_EQ(complaintsAbout(image), "");
  for (const ListedPartition& partition : whole) {
    // cmp counts in bytes and skips as many in both files: a start at sector 2048 gives 1048576.
    // It prints nothing if they are equal.
    const std::string skip = std::to_string(partition.first * lost.sectorSize);
    EXPECT_EQ(outputOf("cmp -i " + skip + " -n " + std::to_string(partition.count * lost.sectorSize) + " " +
                       image.path() + " " + image.path() + ".whole"),
              "");
  }
  runTool("rm " + image.path() + ".whole");
}

// The logical partitions leave one sector between them for a table: 38912 before the second, 78126
// before the third.
TEST(LostDisksTogether, APartitionComesBackFromUnderItsNeighboursTable) {
  DiskImage image(131072);
  image.parted(
      "mklabel msdos mkpart extended 2048 130000 mkpart logical 4096 38911 mkpart logical 38913 78125 "
      "mkpart logical 78127 117187");
  const std::vector<ListedPartition> whole = listDataPartitions(image);
  fill(image, whole.at(1), "ext4");
  image.parted("rm 6");  // puts the next partition's table on a round sector, over the end of this one
  const Recovery recovery(image.path());
  const std::vector<Find> finds = Recovery::search();
  // The other partitions still have their entries, and only the lost one was given a file system.
  ASSERT_EQ(finds.size(), 1u);
  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(listDataPartitions(image), whole);
  EXPECT_EQ(complaintsAbout(image), "");
}

// Partition 3 stays unformatted, so the search can't find it by its content. It returns only if
// the whole table is restored from the second copy.
TEST(LostDisksTogether, OneFindBringsBackAGptWithoutItsFirstCopy) {
  for (const char* lost : {"header", "entries"}) {
    SCOPED_TRACE(lost);
    DiskImage image(131072);
    image.sfdisk(
        "label: gpt\n2: start=2048, size=16384, name=\"Fotos\", attrs=\"RequiredPartition\"\n"
        "3: start=18432, size=16384, name=\"of an unknown file system\"\n7: start=34816, size=16000, type=swap\n");
    const std::vector<ListedPartition> partitions = listDataPartitions(image);
    fill(image, partitions[0], "ext4");
    fill(image, partitions[2], "swap");
    // The lines with "start=" are those of the partitions, with their numbers, types, GUIDs, names
    // and attributes.
    const std::string dump = "sfdisk --dump " + image.path() + " | grep start=", before = outputOf(dump);
    // Sector 1 is the header. Sector 2 holds the first four entries, so it takes 2 and 3 away but
    // leaves 7, and the header's checksum of the entries no longer fits.
    image.setSector(*lost == 'h' ? 1 : 2, std::vector<std::byte>(512));

    const Recovery recovery(image.path());
    const std::vector<Find> finds = Recovery::search();
    ASSERT_EQ(finds.size(), 2u);
    EXPECT_EQ(finds[1].length, 16000u);
    EXPECT_TRUE(Recovery::queue(finds[0]).ok());
    EXPECT_TRUE(Recovery::commit().ok());
    EXPECT_EQ(outputOf(dump), before) << "the others come back with it";
    EXPECT_THAT(outputOf("sgdisk -v " + image.path()), testing::HasSubstr("No problems found"));
  }
}

TEST(LostDisksTogether, ACopyOnASmallerDiskKeepsAllThatFits) {
  DiskImage image(131072);
  const std::string size = "truncate -s 90M " + image.path(), back = "truncate -s 64M " + image.path();
  // 64 MiB end at sector 131072. Cutting the image back removes the second GPT and partition 3,
  // which starts at 133120, while the first GPT still describes a disk of 90 MiB.
  outputOf(size + " && sgdisk -n 1:2048:+8M -n 2:20480:+8M -n 3:133120:+1M " + image.path() + " && " + back);
  fill(image, {1, 2048, 16384}, "ext4");
  const Recovery recovery(image.path());
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 1u);
  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  EXPECT_TRUE(Recovery::commit().ok());
  // Partition 2 was never formatted and comes back from its entry in the table. The third is
  // dropped because it lies beyond the end.
  EXPECT_EQ(listDataPartitions(image), (std::vector<ListedPartition>{{1, 2048, 16384}, {2, 20480, 16384}}));
  EXPECT_EQ(complaintsAbout(image), "");
}
