// A Linux that comes back from a backup, but not to the places that its files name.
#include <gmock/gmock.h>

#include "boot/grub/linux_disk.h"
#include "engine/backup_support.h"
#include "engine/marked_partitions.h"

namespace {

namespace Do = EngineCommand;

constexpr std::uint64_t targetDisk = 3;

/// Root, home and swap, by their numbers on the disk with that signature.
std::string fstabFor(const std::string& signature, unsigned root, unsigned home, unsigned swap) {
  return "/dev/sda" + std::to_string(root) + " / ext4 errors=remount-ro 0 1\nPARTUUID=" + signature + "-0" +
         std::to_string(home) + " /home ext4 defaults 0 2\n/dev/sda" + std::to_string(swap) + " none swap sw 0 0\n";
}
std::string menuFor(unsigned root) {
  const std::string number = std::to_string(root);
  return "menuentry 'Testix' {\n\tset root='hd0,msdos" + number + "'\n\tlinux /boot/vmlinuz root=/dev/sda" + number +
         " ro\n}\n";
}

struct RestoredLinux : testing::Test {
  RestoredLinux() {
    lost.fillExt(1, "/",
                 rootFiles(fstabFor("0000600d", 1, 2, 3), "Testix 1") +
                     Files{{"boot/vmlinuz", "kernel"}, {"boot/grub/grub.cfg", menuFor(1)}},
                 "ext4 -O ^metadata_csum,^64bit");
    lost.fillExt(2, "/home");
    lost.fillSwap(3);

    const Recovery engine(lost.path());
    lu_api_set(Do::selectDisk, 3);
    lu_api_set(Do::setDiskLevel, 2);
    auto* builder = static_cast<BackupImageBuilder*>(new ImageBuilder(backup));
    lu_api_set(Do::commitBackup, reinterpret_cast<std::uint64_t>(builder));
    EXPECT_EQ(lastError().describe(), u"");
  }

  /// The number of its only disk.
  std::uint64_t openArchive() {
    auto* archive = static_cast<ArchiveIndex*>(new ImageArchive(backup));
    lu_api_set(Do::openArchive, reinterpret_cast<std::uint64_t>(archive));
    lu_api_set(Do::selectDisk, 0);
    lu_api_set(Do::nextDisk, 0);
    return lu_api_get(EngineQuery::disk);
  }

  static kel::BootReport commit() {
    lu_api_set(Do::prepareCommit, 1);
    kel::BootReport report = lu_api_bootRestore();
    EXPECT_EQ(lastError().describe(), u"");
    return report;
  }

  static std::string readFrom(const DiskImage& disk, std::uint64_t start, const std::string& file) {
    return outputOf("{ debugfs -R 'cat " + file + "' '" + disk.path() + "?offset=" + std::to_string(start * 512) +
                    "' 2>/dev/null; }");
  }

  LinuxDisk lost{"label: dos\nlabel-id: 0x600d\n,8M\n,4M\n,2M,S\n"};
  Backup backup;
};

TEST_F(RestoredLinux, FollowsItsPartitionsToOtherPlaces) {
  DiskImage disk(48 * 2048);
  disk.sfdisk("label: dos\nlabel-id: 0xbeef\n,4M,7\n");
  const Recovery engine(disk.path());
  const std::uint64_t archived = openArchive();
  std::uint64_t next = 10240;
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
  const kel::BootReport report = commit();
  EXPECT_THAT(RecoveryOutcome::lines(report.troubles), testing::IsEmpty());
  EXPECT_THAT(RecoveryOutcome::lines(report.changes),
              testing::ElementsAre(testing::StartsWith("Testix 1: the start menu"),
                                   testing::StartsWith("Testix 1: /etc/fstab")));
  const std::vector<ListedPartition> listed = listPartitions(disk);
  ASSERT_EQ(listed.size(), 4u);
  EXPECT_EQ(readFrom(disk, listed[2].first, "etc/fstab"), fstabFor("0000beef", 3, 2, 4));
  EXPECT_EQ(readFrom(disk, listed[2].first, "boot/grub/grub.cfg"), menuFor(3));
}

TEST_F(RestoredLinux, FollowsItsDisksNewSignature) {
  DiskImage disk(48 * 2048);
  const Recovery engine(disk.path());
  const std::uint64_t archived = openArchive();
  EXPECT_EQ(queueStep({{Do::selectDisk, targetDisk}, {Do::copyDiskWithNewSignature, archived}}).describe(), u"");
  commit();
  const std::string signature = outputOf("sfdisk --disk-id " + disk.path()).substr(2, 8);
  EXPECT_NE(signature, "0000600d");
  EXPECT_EQ(readFrom(disk, lost.was(1).start, "etc/fstab"), fstabFor(signature, 1, 2, 3));
  EXPECT_EQ(readFrom(disk, lost.was(1).start, "boot/grub/grub.cfg"), menuFor(1));
}

}  // namespace
