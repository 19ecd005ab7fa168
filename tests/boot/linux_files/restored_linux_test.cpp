// A Linux that comes back from a backup, but not to the places that its files name.
#include <gmock/gmock.h>

#include "boot/grub/linux_disk.h"
#include "boot/linux_files/partition_name.h"
#include "engine/backup_support.h"
#include "engine/marked_partitions.h"

namespace {

namespace Do = EngineCommand;

constexpr std::uint64_t targetDisk = 3;

/// Its root, home and swap area.
struct System {
  const MadePartition &root, &home, &swap;

  // Root and swap are named by device, home by PARTUUID, so one file shows both a change of number
  // and a change of identity. The same function writes the file to be backed up and the one
  // expected after the commit.
  std::string fstab() const {
    return "/dev/sda" + std::to_string(root.number) +
           " / ext4 errors=remount-ro 0 1\nPARTUUID=" + RestoreAnywhere::partUuidOf(home) +
           " /home ext4 defaults 0 2\n/dev/sda" + std::to_string(swap.number) + " none swap sw 0 0\n";
  }
  std::string menu() const {
    const std::string number = std::to_string(root.number);
    return "menuentry 'Testix' {\n\tset root='hd0," +
           std::string(root.disk->scheme == kel::Scheme::gpt ? "gpt" : "msdos") + number +
           "'\n\tlinux /boot/vmlinuz root=/dev/sda" + number + " ro\n}\n";
  }
};

struct RestoredLinux : testing::TestWithParam<const char*> {
  RestoredLinux() {
    const System system{lost.was(1), lost.was(2), lost.was(3)};
    lost.fillExt(1, "/",
                 rootFiles(system.fstab(), "Testix 1") +
                     Files{{"boot/vmlinuz", "kernel"}, {"boot/grub/grub.cfg", system.menu()}},
                 "ext4 -O ^metadata_csum,^64bit");
    lost.fillExt(2, "/home");
    lost.fillSwap(3);

    backUp(lost.path(), backup);
  }

  // Runs what was queued, then the boot repair, and checks that neither leaves an error or
  // trouble. The answer is the list of changes, for the test to compare.
  static std::vector<std::string> commit() {
    lu_api_set(Do::prepareCommit, 1);
    const kel::BootReport report = lu_api_bootRestore();
    EXPECT_EQ(lastError().describe(), u"");
    EXPECT_THAT(RecoveryOutcome::lines(report.troubles), testing::IsEmpty());
    return RecoveryOutcome::lines(report.changes);
  }

  /// By the numbers that its partitions have now.
  static void expectFollowed(DiskImage& disk, unsigned root, unsigned home, unsigned swap) {
    // The views are made anew from the disk, so the expected texts carry the numbers and
    // identities that the commit really wrote.
    MadeWorkspace views;
    const auto now = views.add()->add(disk);
    const auto partition = [&](unsigned number) -> const MadePartition& {
      return static_cast<const MadePartition&>(*now->findPartitionByNumber(0, number));
    };
    const System system{partition(root), partition(home), partition(swap)};
    // debugfs reads the file system inside the image, at the root's start in bytes. Its messages
    // are dropped, so that only the file's contents are compared.
    const auto read = [&](const std::string& file) {
      return outputOf("{ debugfs -R 'cat " + file + "' '" + disk.path() +
                      "?offset=" + std::to_string(system.root.start * 512) + "' 2>/dev/null; }");
    };
    // The repair leaves its change id in fstab, which the expected text doesn't have. The menu is
    // compared as it is.
    EXPECT_EQ(withoutMark(read("etc/fstab")), system.fstab());
    EXPECT_EQ(read("boot/grub/grub.cfg"), system.menu());
  }

  // Root, home and swap are partitions 1, 2 and 3. As a member initializer this runs before the
  // constructor's body, which fills the partitions and then backs them up.
  LinuxDisk lost{GetParam() + std::string("\n,8M\n,4M\n,2M,S\n")};
  Backup backup;
};
INSTANTIATE_TEST_SUITE_P(, RestoredLinux, testing::Values("label: dos", "label: gpt"),
                         [](const auto& label) { return std::string(label.index ? "Gpt" : "Mbr"); });

TEST_P(RestoredLinux, FollowsItsPartitionsToOtherPlaces) {
  DiskImage disk(48 * 2048);
  disk.sfdisk(GetParam() + std::string("\n,4M\n"));
  const Recovery engine(disk.path());
  const std::uint64_t archived = openArchive(backup);
  // The 4M partition made above starts at sector 2048 and takes 8192 sectors, so this is the first
  // one behind it.
  std::uint64_t next = 10240;
  // Home goes first and gets number 2, behind the partition already there; root becomes 3 and swap
  // 4. Each archived partition is found by its old start, and next moves on by its length, so that
  // they lie side by side.
  for (const unsigned number : {2, 1, 3}) {
    const std::uint64_t partition = partitionAt(lost.was(number).start, archived);
    EXPECT_EQ(queueStep({{Do::selectHolderId, partition},
                         {Do::copyPartition, 0},
                         {Do::setFileSystem, 0},  // all sectors as they are
                         {Do::setOperationDisk, targetDisk},
                         {Do::setStart, next},
                         {Do::setLength, lost.was(number).count}})
                  .describe(),
              u"");
    next += lost.was(number).count;
  }
  EXPECT_THAT(commit(), testing::ElementsAre(testing::StartsWith("Testix 1: the start menu"),
                                             testing::StartsWith("Testix 1: /etc/fstab")));
  expectFollowed(disk, 3, 2, 4);
}

// The numbers stay the same, so the menu still fits and must not be reported. Only home's PARTUUID
// changes with the disk, and with it fstab.
TEST_P(RestoredLinux, FollowsItsDisksNewIdentity) {
  DiskImage disk(48 * 2048);
  const Recovery engine(disk.path());
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, targetDisk}, {Do::copyDiskWithNewSignature, archived}}).describe(), u"");
  EXPECT_THAT(commit(), testing::ElementsAre(testing::StartsWith("Testix 1: /etc/fstab")));
  expectFollowed(disk, 1, 2, 3);
}

}  // namespace
