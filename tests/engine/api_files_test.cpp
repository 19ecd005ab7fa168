// Files that the queue replaces on partitions.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "engine/api_support.h"
#include "engine/model_support.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

void write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
// A file that does not exist reads as an empty text, the same as an empty file.
std::string read(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

/// What each command left as the last error, the first one that isn't 0.
std::uint32_t queueReplacement(const char16_t* file, const char16_t* newFile, std::uint64_t sector = 2048) {
  std::uint32_t first = 0;
  // The second new name has no replaced file of its own in front of it and must not displace the
  // first, as the tests that end with the content of settings.new show. The commands go on after
  // an error.
  const std::pair<std::uint32_t, std::uint64_t> commands[] = {
      {Do::selectDisk, 3},
      {Do::selectHolderAtSector, sector},
      {Do::chooseReplacedFile, reinterpret_cast<std::uint64_t>(file)},
      {Do::chooseNewFile, reinterpret_cast<std::uint64_t>(newFile)},
      {Do::chooseNewFile, reinterpret_cast<std::uint64_t>(u"another")},
      {Do::replaceFiles, 0}};
  for (const auto& [command, argument] : commands) {
    lu_api_set(command, argument);
    if (!first) first = lastError().code();
  }
  return first;
}

TEST(ApiFiles, AreReplacedInOneStep) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: gpt\n2048,40960\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  const MountedFolder folder(device.partition(1));
  runTool("mkdir " + folder.path() + "/boot");
  const std::string old = folder.path() + "/boot/settings", made = folder.path() + "/settings.new";
  write(old, "old");
  write(made, "new");
  const Recovery recovery(device.path());
  lu_api_set(Do::setTrialMode, 0);
  EXPECT_EQ(queueReplacement(u"boot/settings", u"settings.new"), 0u);
  EXPECT_EQ(Recovery::summary().size(), 1u);
  EXPECT_EQ(read(old), "old");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(read(old), "new");
  EXPECT_FALSE(std::ifstream(made).is_open());

  lu_api_set(Do::setTrialMode, 0);
  // Queuing a missing file succeeds; the error comes when the commit needs the file.
  EXPECT_EQ(queueReplacement(u"boot/settings", u"missing"), 0u);
  EXPECT_EQ(Recovery::commit().code(), EngineError::filesNotReplaced);
  EXPECT_EQ(read(old), "new") << "without a new file the old one stays";
}

TEST(ApiFiles, AreReplacedOnAPartitionThatIsNotMounted) {
  const TemporaryFolder files;
  files.put("boot/settings", "old");
  // Lies beside the replaced file and must come through untouched, whatever names the engine uses
  // on the way.
  files.put("boot/settings.old0", "somebody's");
  files.put("settings.new", "new");
  // The target folder is appended after the quoted script, so sh receives it as $0 and debugfs
  // dumps the whole tree into it. The braces stand for the volume's path.
  const std::string dumpExt = "sh -c 'debugfs -R \"rdump / $0\" {}' ";
  const struct {
    std::string make, read, check;
    bool needsRoot = false;
  } cases[] = {
      {"v={} && mkfs.fat $v && mcopy -s -i $v " + files / "*" + " ::", "mcopy -s -i {} :: ", "fsck.fat -n"},
      {"mkfs.ext3 -q -d " + files.path(), dumpExt, "e2fsck -fn"},
      {"mkfs.ext4 -q -d " + files.path(), dumpExt, "e2fsck -fn", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.make);
    // Leaves out just the ext4 case, so FAT and ext3 are still tested without loop devices.
    if (c.needsRoot && !LoopDevice::isPossible()) continue;
    const Volume volume = makeVolume(c.make, 20 << 20);
    DiskImage image(131072);
    image.sfdisk("label: gpt\n2048,40960\n");
    image.put(volume, 2048);
    // Queuing must not touch the image, so this sum is compared again before the commit.
    const std::string before = runTool("md5sum " + image.path());
    const Recovery recovery(image.path());
    lu_api_set(Do::setTrialMode, 0);
    EXPECT_EQ(queueReplacement(u"\\boot\\settings", u"settings.new"), 0u);
    EXPECT_EQ(Recovery::summary().size(), 1u);
    EXPECT_EQ(runTool("md5sum " + image.path()), before);
    EXPECT_EQ(Recovery::commit().code(), 0u);

    lu_api_set(Do::setTrialMode, 0);
    EXPECT_EQ(queueReplacement(u"boot/settings", u"missing"), 0u);
    EXPECT_EQ(Recovery::commit().code(), EngineError::filesNotReplaced);

    // Cuts the partition out of the image for the checking tools: it starts at 2048 sectors, which
    // are 1 MiB, hence skip=1, and its 40960 sectors are 20 MiB.
    volume.run("dd if=" + image.path() + " of={} bs=1M skip=1 count=20");
    volume.run(c.check);
    const TemporaryFolder found;
    volume.run(c.read + found.path());
    // grep prints the path and content of each line, so one text shows that the new content is in
    // place, that settings.new is gone and that the failed second commit did no damage.
    EXPECT_EQ(runTool("cd " + found.path() + " && grep -r '' | sort"),
              "boot/settings.old0:somebody's\nboot/settings:new\n");
  }
}

TEST(ApiFiles, AreReplacedWhereTheQueueMovesThem) {
  const TemporaryFolder files, found;
  files.put("settings", "old");
  files.put("settings.new", "new");
  DiskImage image(131072);
  image.sfdisk("label: gpt\n2048,40960\n");
  image.put(makeVolume("v={} && mkfs.fat $v && mcopy -i $v " + files / "*" + " ::", 20 << 20), 2048);
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectHolderId, 220);
  lu_api_set(Do::changePartitionKeepType, 0);
  lu_api_set(Do::setStart, 65536);
  // The partition has to be looked for where the queue puts it, though on the disk it is still at
  // 2048. 65536 * 512 is 32 MiB, where mcopy reads it after the commit.
  EXPECT_EQ(queueReplacement(u"settings", u"settings.new", 65536), 0u);
  EXPECT_EQ(Recovery::summary().size(), 2u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  runTool("mcopy -i " + image.path() + "@@32M :: " + found.path());
  EXPECT_EQ(runTool("cd " + found.path() + " && grep -r '' | sort"), "settings:new\n");
}

struct SystemVolume : vol_handler {
  void* getNativeHandle() const override { return const_cast<SystemVolume*>(this); }
  std::uint32_t getVolumeNumber() const override { return 1; }
  Common::Error lockVolumeMode1() override { return {}; }
};

/// It runs from its only partition.
struct SystemComputer : ModelComputer {
  // Every path is on volume 1, the number that SystemVolume answers, and so its partition counts
  // as the system's.
  Common::Error getVolumeNumberOfPath(const char16_t*, std::uint32_t& volume) override {
    volume = 1;
    return {};
  }
  bool refreshVolumes() override {
    for (holder* item = firstDisk->holders.head; item; item = item->link.next) {
      // A partition that already has a volume keeps it, so repeated refreshes create no second
      // handler.
      if (item->isPartition() && !item->volume) item->setVolumeHandler(new SystemVolume);
    }
    return false;
  }
};

TEST(ApiFiles, LockTheVolumeThatTheSystemRunsFrom) {
  DiskImage image(8192);
  image.sfdisk("label: dos\n2048,2048,83\n");
  // In force just while the Recovery is built and then emptied, so that later tests do not get
  // this computer.
  setLocalComputerFactory([&] {
    auto computer = std::make_unique<SystemComputer>();
    computer->media = {&image};
    return computer;
  });
  const Recovery recovery("");
  setLocalComputerFactory({});
  lu_api_set(Do::setTrialMode, 0);
  queueReplacement(u"a", u"b");
  lu_api_set(Do::selectHolderId, 220);
  EXPECT_EQ(lu_api_get(EngineQuery::volumeLockState), 0u);
  // Queuing alone does not lock the volume; the lock shows once the summary has been asked for.
  Recovery::summary();
  lu_api_set(Do::selectHolderId, 220);
  EXPECT_EQ(lu_api_get(EngineQuery::volumeLockState), volumeLockWrite);
}

TEST(ApiFiles, TakeAFileSystem) {
  DiskImage image(131072);
  image.sfdisk("label: gpt\n2048,40960\n");
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  queueReplacement(u"a", u"b");
  // No file system was made in the partition, so the replacement leaves nothing in the summary,
  // and preparing the commit reports the failure.
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  lu_api_set(Do::prepareCommit, 1);
  EXPECT_EQ(lastError().code(), EngineError::filesNotReplaced);
}

}  // namespace
