// The boot programs, started by a BIOS from volumes that the real tools made and filled.
#include "resizer/boot_programs/boot_programs.h"

#include <gmock/gmock.h>

#include "resizer/driver.h"
#include "resizer/recognition.h"
#include "support/machine.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using namespace resizer;
using testing::HasSubstr;

/// In both scripts $v is the volume and $loader the stand-in. They leave it behind many names, and in many pieces.
std::string fat(const std::string& options, const std::string& loader = "bootmgr") {
  // The deletion takes the names ending in 2, 4, 6 or 8, which are 40 of the 100 small files, and
  // so opens gaps for the loader copied afterwards. The hidden sector count of 2048 has to equal
  // the sector at which the tests later put the volume.
  return "mkfs.fat -h 2048 " + options +
         " $v && mkdir small && for i in $(seq 100 199); do head -c 1000 /dev/zero > small/$i; done &&"
         " mcopy -i $v small/* :: && mdel -i $v '::1?[2468]' && mcopy -i $v $loader ::" +
         loader;
}

// ntfs-3g stays in the background, and kill -0 ends the wait if it dies before the mount appears.
// The filling runs in a subshell, so that its cd doesn't keep the mount busy, and its result is
// kept until after umount, which therefore runs even when the filling fails.
std::string ntfs(const std::string& options, const std::string& filling) {
  return "mkntfs -FQ -p 2048 -H 255 -S 63 " + options +
         " $v && mkdir m && { ntfs-3g -o no_detach,compression $v m & }" +
         " && until mountpoint -q m; do kill -0 $! || exit; sleep 0.05; done && (cd m && " + filling +
         "); result=$?; umount m; wait; [ $result = 0 ]";
}

// The 1,201 empty files include a shorter name and longer ones that begin like the loader's, and
// BootMgr differs in case, so only a whole comparison that ignores case finds it.
const std::string crowded =
    "touch $(seq -f a%g 400) $(seq -f BOOTMGR%g 400) $(seq -f ü%g 400) bootmg && cp $loader BootMgr";
/// In the gaps of a full volume, where its runs need several records.
const std::string scattered =
    "head -c 2000k /dev/zero | split -b 1k -a 4 -d && touch bootmgr && seq -f a-second-name-%g 30 | xargs -n1 ln "
    "bootmgr"
    " && ! cat /dev/zero > ballast && rm x*[02468] && dd if=$loader of=bootmgr";

struct Case {
  std::string name, script;
  std::span<const std::uint8_t> image;
  std::string said = "BOOTMGR started from sector 00000800";
  std::size_t loaderSize = 400 << 10;
};

// NtfsScattered ends with a grep, so that its script fails unless the loader really got an
// attribute list. The 512 bytes of NtfsResident fit into the file record. NtfsCompressed marks the
// root folder before the copy, because a new file inherits the compression from its folder.
const Case cases[] = {
    {"Fat12", fat("-F 12 -s 32"), fat16BootImage},
    {"Fat16", fat("-F 16 -s 2"), fat16BootImage},
    {"Fat32", fat("-F 32 -s 1"), fat32BootImage},
    {"Fat32Empty", "mkfs.fat -h 2048 -F 32 $v", fat32BootImage, "No BOOTMGR"},
    {"Fat12OwnLoader", fat("-F 12 -s 32", "trellick.sys"), ownLoaderBootImage(false, 0)},
    {"Fat16OwnLoader", fat("-F 16 -s 2", "trellick.sys"), ownLoaderBootImage(false, 1)},
    {"Fat32OwnLoader", fat("-F 32 -s 1", "trellick.sys"), ownLoaderBootImage(true, 2)},
    {"NtfsCrowded", ntfs("", crowded), ntfsBootImage},
    {"NtfsLargeClusters", ntfs("-c 65536", crowded), ntfsBootImage},
    {"NtfsScattered", ntfs("-c 512", scattered) + " && ntfsinfo -F bootmgr $v | grep ATTRIBUTE_LIST", ntfsBootImage},
    {"NtfsResident", ntfs("", "cp $loader bootmgr"), ntfsBootImage, "BOOTMGR started", 512},
    {"NtfsEmpty", ntfs("", "true"), ntfsBootImage, "BOOTMGR is missing"},
    {"NtfsCompressed", ntfs("", "setfattr -n system.ntfs_attrib_be -v 0x00000810 . && cp $loader bootmgr"),
     ntfsBootImage, "BOOTMGR is compressed"},
};

std::string startFrom(DiskImage& disk) {
  // The sector is read first and only as many bytes as the program has are replaced, since the
  // partition table that sfdisk wrote stands further back in the same sector.
  std::vector<std::byte> first = disk.sector(0);
  std::ranges::copy(std::as_bytes(mbrBootProgram), first.begin());
  disk.setSector(0, first);
  return startByBios(disk, "sector [0-9A-F]{8}|damaged|No BOOTMGR|Disk error|to restart|floppy|No bootable device");
}

class BootProgramInGuest : public testing::TestWithParam<Case> {};

TEST_P(BootProgramInGuest, StartsTheLoaderOrSaysWhyNot) {
  const Case& tried = GetParam();
  if (tried.name.starts_with("Ntfs") && geteuid() != 0) GTEST_SKIP() << "filling NTFS takes a mount";
  const TemporaryFolder folder;
  const std::string loader = folder / "loader";
  makeBootmgrStandIn(loader, tried.loaderSize);
  Volume volume("cd $(dirname " + loader + ") && v={} && loader=" + loader + " && " + tried.script, 40 << 20, 512);
  std::vector<std::byte> area(4096);
  ASSERT_TRUE(volume.io(IoOp::Read, 0, area.data(), 8).ok());
  putBootImage(tried.image, area);
  ASSERT_TRUE(volume.io(IoOp::Write, 0, area.data(), 8).ok());

  DiskImage disk(42 * 2048);
  // The first partition isn't active, so a program that simply took the first entry would fail.
  // The second has 81,920 sectors of 512 bytes, exactly the 40 MiB of the volume.
  disk.sfdisk("label: dos\n64,64,83\n2048,81920,7,*");
  disk.put(volume, 2048);
  EXPECT_THAT(startFrom(disk), HasSubstr(tried.said));
}

INSTANTIATE_TEST_SUITE_P(, BootProgramInGuest, testing::ValuesIn(cases),
                         [](const auto& tried) { return tried.param.name; });

GenericPartitionInfo partitionOf(DiskImage& disk) {
  return {.drive = &disk, .sectorSize = 512, .start = 2048, .size = 81920, .candidates = allTypes};
}

TEST(FatVolumeInGuest, LeavesTheStartToOthersWhenItIsNewAndStartsWindowsAfterAConversion) {
  const TemporaryFolder folder;
  makeBootmgrStandIn(folder / "loader");
  const DestinationOptions fat16{.type = FSType::fat16}, fat32{.type = FSType::fat32, .sectorsPerBlock = 1};
  for (const auto& [from, to] : {std::pair(fat16, fat32), {fat32, fat16}}) {
    DiskImage disk(42 * 2048);
    disk.sfdisk("label: dos\n64,64,83\n2048,81920,7,*");
    GenericPartitionInfo place = partitionOf(disk);
    ASSERT_TRUE(FormatDestination(place, from).ok());
    EXPECT_THAT(startFrom(disk), HasSubstr("No bootable device"));

    runTool("mcopy -i " + disk.path() + "@@1M " + folder / "loader" + " ::bootmgr");
    std::vector<std::byte> first = disk.sector(2048);
    putBootImage(from.type == FSType::fat32 ? fat32BootImage : fat16BootImage, first);
    disk.setSector(2048, first);
    // Source and destination are the same place, so this converts the volume where it stands, and
    // the loader has to survive that.
    bool changed = false;
    ASSERT_TRUE(CopyPartition(place, partitionOf(disk), to, changed).ok());
    EXPECT_THAT(startFrom(disk), HasSubstr("BOOTMGR started from sector 00000800"));
  }
}

TEST(MbrProgramInGuest, SaysWhatIsMissing) {
  // The first table has no active partition. The second has one, but nothing was written into it,
  // so its first sector holds no boot program.
  for (const auto& [table, said] : {std::pair("2048,2048,7", "MBR Error 1"), {"2048,2048,7,*", "MBR Error 3"}}) {
    DiskImage disk(4096);
    disk.sfdisk(std::string("label: dos\n") + table);
    EXPECT_THAT(startFrom(disk), HasSubstr(said));
  }
}

}  // namespace
