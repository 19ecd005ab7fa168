// Disks that lost partitions or their whole table: all come back with what was on them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "support/volume.h"

namespace {

/// What the tools made is lost by a command of the shell, in which "{}" stands for the disk.
struct LostDisk {
  const char* name;
  std::uint64_t mebibytes;
  std::uint32_t sectorSize;
  std::string table;                     // for sfdisk, or for parted where sfdisk doesn't know the sectors
  std::vector<std::string> fileSystems;  // of the partitions by their numbers
  std::string loss;
};

const std::string emptyTable = "sfdisk -q --delete {}";
const std::string noFirstSectors = "dd if=/dev/zero of={} bs=512 count=34 conv=notrunc status=none";
const std::string noLastSectors =
    "dd if=/dev/zero of={} bs=512 count=33 conv=notrunc status=none seek=$(($(stat -c %s {}) / 512 - 33))";

const LostDisk lostDisks[] = {
    {"EmptiedMbr",
     200,
     512,
     "label: dos\n2048,40960,83\n43008,40960,7\n83968,122880,5\n86016,40960,c\n129024,30720,82\n161792,20480,83\n",
     {"ext4", "ntfs", "fat32", "swap", "ext2"},
     emptyTable},
    {"LogicalPartitions",
     200,
     512,
     "label: dos\n2048,40960,83\n,,5\n45056,40960,83\n88064,40960,7\n131072,40960,83\n174080,40960,83\n",
     {"ext4", "ext3", "ntfs", "ext4", "ext2"},
     "sfdisk -q --delete {} 7 5"},
    {"EmptiedGpt",
     200,
     512,
     "label: gpt\n2048,40960\n43008,40960\n83968,40960\n124928,\n",
     {"ext4", "ntfs", "fat32", "ext4"},
     emptyTable},
    {"OldCylinders",
     200,
     512,
     "label: dos\n63,80262,83\n80325,80325,7\n160650,160650,5\n160713,64197,83\n224973,80262,b\n",
     {"ext3", "ntfs", "ext2", "fat32"},
     emptyTable},
    {"UnalignedNeighbours",
     200,
     512,
     "label: dos\n2048,41100,83\n43148,40096,83\n83244,40960,c\n124204,40000,82\n",
     {"ext4", "ext2", "fat32", "swap"},
     emptyTable},
    {"NoMbr",
     200,
     512,
     "label: dos\n2048,40960,83\n43008,40960,7\n83968,122880,5\n86016,40960,c\n129024,30720,82\n161792,20480,83\n",
     {"ext4", "ntfs", "fat32", "swap", "ext2"},
     noFirstSectors},
    {"NoGpt",
     200,
     512,
     "label: gpt\n2048,40960\n43008,40960\n83968,40960\n124928,40960\n165888,\n",
     {"ext4", "ntfs", "fat32", "ext4", "ext4"},
     noFirstSectors + " && " + noLastSectors},
    {"SecondGptLeft",
     200,
     512,
     "label: gpt\n2048,40960\n43009,40000\n83968,40961\n",
     {"ext4", "ntfs", "ext4"},
     noFirstSectors},
    {"LargeSectorsGpt",
     300,
     4096,
     "mklabel gpt mkpart a 256 20735 mkpart b 20736 40959 mkpart c 40960 76794",
     {"ext4", "ntfs", "fat32"},
     "PARTED_SECTOR_SIZE=4096 parted -s {} rm 1 rm 2 rm 3"},
    {"LargeSectorsMbr",
     300,
     4096,
     "mklabel msdos mkpart primary 256 20735 mkpart extended 20736 76799 mkpart logical 20992 40959 "
     "mkpart logical 41216 76799",
     {"ext4", "ext4", "ntfs"},
     "PARTED_SECTOR_SIZE=4096 parted -s {} rm 5 rm 1"},
};

void fill(const DiskImage& disk, const ListedPartition& partition, const std::string& fileSystem) {
  const std::string start = std::to_string(partition.first), sectorSize = std::to_string(disk.sectorSize());
  const std::string command = fileSystem == "ntfs"    ? "mkntfs -q -Q -F -H 255 -S 63 -s " + sectorSize + " -p " + start
                              : fileSystem == "fat32" ? "mkfs.fat -F 32 -s 1 -S " + sectorSize + " -h " + start
                              : fileSystem == "swap"  ? "mkswap"
                                                      : "mkfs." + fileSystem + " -q -b 4096";
  const Volume volume = makeVolume(command, partition.count * disk.sectorSize(), disk.sectorSize());
  runTool("dd if=" + volume.path() + " of=" + disk.path() + " bs=1M oflag=seek_bytes seek=" +
          std::to_string(partition.first * disk.sectorSize()) + " conv=sparse,notrunc status=none");
}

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
  DiskImage image((lost.mebibytes << 20) / lost.sectorSize, lost.sectorSize);
  lost.sectorSize == 512 ? image.sfdisk(lost.table) : image.parted(lost.table);
  const std::vector<ListedPartition> whole = listDataPartitions(image);
  ASSERT_EQ(whole.size(), lost.fileSystems.size());
  for (std::size_t i = 0; i < whole.size(); ++i) fill(image, whole[i], lost.fileSystems[i]);
  runTool("cp --sparse=always " + image.path() + " " + image.path() + ".whole");
  outputOf(inShell(lost.loss, image));
  ASSERT_NE(listDataPartitions(image), whole);

  const Recovery recovery(image.path() + "," + std::to_string(lost.sectorSize));
  const std::vector<Find> finds = Recovery::search();
  for (const Find& find : finds) EXPECT_TRUE(Recovery::queue(find).ok()) << find;
  EXPECT_EQ(Recovery::summary().size(), finds.size());
  EXPECT_TRUE(Recovery::commit().ok());

  EXPECT_EQ(listDataPartitions(image), whole);
  EXPECT_EQ(complaintsAbout(image), "");
  for (const ListedPartition& partition : whole) {
    const std::string skip = std::to_string(partition.first * lost.sectorSize);
    EXPECT_EQ(outputOf("cmp -i " + skip + " -n " + std::to_string(partition.count * lost.sectorSize) + " " +
                       image.path() + " " + image.path() + ".whole"),
              "");
  }
  runTool("rm " + image.path() + ".whole");
}
