// Each kind of volume in partitions that begin and end on any sector, as old tools and the ends of disks leave them.
#include <gtest/gtest.h>

#include "resizing/work_disk.h"

namespace {

namespace Do = EngineCommand;

/// The volume is $v, and $s its size of sectors.
struct Kind {
  // The type is the partition's type byte in hex, as WorkDisk::add takes it.
  std::string name, type;
  std::uint64_t size;
  std::string make;
  std::string judge;  // fails unless the volume is sound, and prints what it holds
};
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

// The FAT volumes get clusters of 4096 bytes on any disk: $((4096 / s)) is 8 sectors of 512 bytes
// or 1 of 4096. The 290 MiB then hold about 74,000 clusters, above the 65,524 that FAT16 can have,
// so the larger size is what makes that volume real FAT32.
const Kind kinds[] = {
    {"Fat16", "6", 40 * MiB, "mkfs.fat -F 16 -S $s -s $((4096 / s)) $v; mcopy -i $v $f ::file",
     "fsck.fat -n $v >/dev/null; mtype -i $v ::file | cksum"},
    {"Fat32", "c", 290 * MiB, "mkfs.fat -F 32 -S $s -s $((4096 / s)) $v; mcopy -i $v $f ::file",
     "fsck.fat -n $v >/dev/null; mtype -i $v ::file | cksum"},
    {"Ntfs", "7", 40 * MiB, "mkntfs -qQF -s $s -c 4096 $v 2>&1; ntfscp -f $v $f file",
     "ntfsresize -f -i $v >/dev/null; ntfscat -f $v file | cksum"},
    {"Ext4", "83", 40 * MiB, "mke2fs -qF -t ext4 -b 4096 -O ^metadata_csum $v; debugfs -w -R \"write $f file\" $v 2>&1",
     "e2fsck -fn $v >/dev/null 2>&1; debugfs -R 'cat file' $v 2>/dev/null | cksum"},
    {"ReiserFs", "83", 40 * MiB, "mkreiserfs -qff -l label $v 2>&1",
     "reiserfsck --check -yq $v 2>&1 | grep 'No corruptions'; blkid -p -o value -s LABEL $v"},
    {"Swap", "82", 40 * MiB, "mkswap -L label $v", "blkid -p -o value -s LABEL $v"}};

// With set -e the first failing command ends the script, though a pipeline counts by its last
// command alone. The file $f is made anew for each call, with the same numbers in it, and goes
// away even after a failure.
std::string onVolume(const Volume& volume, const std::string& commands) {
  return volume.run("set -e; export MTOOLS_SKIP_CHECK=1; v={}; s=" + std::to_string(volume.sectorSize()) +
                    "; f=$(mktemp); trap 'rm $f' EXIT; seq 99999 >$f; " + commands);
}

struct Disk {
  std::string name;
  std::uint32_t sectorSize;
  std::uint64_t shift;  // of the partitions behind the borders of 1 MiB, in bytes
};
const Disk disks[] = {
    {"OffItsBorders", 512, 77 * 512}, {"WithLargeSectors", 4096, 0}, {"OffItsBordersWithLargeSectors", 4096, 5 * 4096}};

using KindAndDisk = std::tuple<Kind, Disk>;
const auto byName = [](const auto& test) { return get<0>(test.param).name + get<1>(test.param).name; };

class Borders : public testing::TestWithParam<KindAndDisk> {};
INSTANTIATE_TEST_SUITE_P(, Borders, testing::Combine(testing::ValuesIn(kinds), testing::ValuesIn(disks)), byName);

TEST_P(Borders, CostNoVolumeMoreThanAMebibyte) {
  const Kind& kind = get<0>(GetParam());
  const auto& [name, sectorSize, shift] = get<1>(GetParam());
  // The tripled shift puts the end off the borders too: with 77 sectors, a volume of 40 MiB begins
  // 77 sectors behind a border and ends 308 behind one. The copy at far lies beyond the reach of
  // the partition grown by 10 MiB.
  const std::uint64_t first = 4 * MiB + shift, before = kind.size + 3 * shift, far = 2 * kind.size + 20 * MiB + shift;
  const Volume volume(before, sectorSize);
  onVolume(volume, kind.make);
  const std::string contents = onVolume(volume, kind.judge);
  WorkDisk disk(far + kind.size + 20 * MiB, sectorSize);
  disk.add(volume, first, kind.type);

  // A start may slip to an earlier border by less than 1 MiB, but not to a later one.
  const auto expectAt = [&](std::size_t number, std::uint64_t start, std::uint64_t least, std::uint64_t most) {
    const Place now = disk.partitions().at(number);
    EXPECT_LE(now.start, start);
    EXPECT_GT(now.start + MiB, start);
    EXPECT_GE(now.size, least);
    EXPECT_LE(now.size, most);
    EXPECT_EQ(onVolume(*disk.cutOut(now.start), kind.judge), contents);
  };
  ASSERT_DONE(disk.resize(first, before - 3 * MiB));
  expectAt(0, first, before - 3 * MiB, before - 2 * MiB);
  ASSERT_DONE(disk.resize(first, before + 9 * MiB));
  expectAt(0, first, before + 9 * MiB, before + 10 * MiB);
  ASSERT_DONE(disk.copy(first, {far, before}));
  expectAt(1, far, before, before + MiB);
  // Five MiB further up, the new place overlaps the old one.
  ASSERT_DONE(disk.move(first, {9 * MiB + shift, before}));
  expectAt(0, 9 * MiB + shift, before, before + MiB);
  // The move may have begun earlier than asked, so the true start is read back to select the
  // partition by.
  const std::uint64_t moved = disk.partitions()[0].start;
  // The engine counts in sectors, the disk in bytes. A limit it names itself has to be met
  // exactly, so least and most are the same.
  for (const std::uint32_t limit : {EngineQuery::minimumSize, EngineQuery::maximumSize}) {
    const Commands selected = {{Do::selectHolderAtSector, moved / sectorSize}, {Do::changePartition, 0}};
    const std::uint64_t length = disk.ask(selected, limit) * sectorSize;
    ASSERT_DONE(disk.resize(moved, length));
    expectAt(0, moved, length, length);
  }
}

}  // namespace
