// From a partition of the model to its files.
#include "engine/files/open_partition.h"

#include <gmock/gmock.h>

#include "engine/api_support.h"
#include "engine/model/holders.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "engine/model/stddisk.h"
#include "engine/model/table_holders.h"
#include "fsdrivers/framework/partition_image.h"
#include "platform/windows/directory_requests.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

using namespace Common::ErrorCode;
using Mode = FileSystemMountHandler::Mode;
namespace Do = EngineCommand;

// In bytes the partition starts at 2048 * 512 = 1 MiB and is 20 MiB long. The table below, the
// "@@1M" of mtools and the offset 1048576 repeat these numbers and must change with them.
constexpr std::uint64_t start = 2048, sectors = 40960;
const std::string table = "label: gpt\n2048,40960\n";

// Also moves the engine's selection to that partition, which some callers rely on and others must
// undo.
std::uint32_t idAt(std::uint64_t sector) {
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderAtSector, sector);
  return static_cast<std::uint32_t>(lu_api_get(EngineQuery::holderId));
}

struct Opened {
  // The default id is worked out at each call, so opening without an id selects the partition at
  // start as well.
  explicit Opened(Mode mode, std::uint32_t id = idAt(start))
      : root(FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, id, mode, why)) {}

  template <class Request>
  Request ask() {
    Request request;
    root->control(request);
    return request;
  }
  // Gives 0 on success. If no file could be created, the reason is taken from the folder instead.
  // The file is closed on return.
  std::uint32_t put(const char16_t* name) {
    const auto file = root->create(name);
    if (file) file->writeAll("contents", 8);
    return (file ? file->error() : root->error()).code();
  }
  bool has(const char16_t* name) { return root->findByName(name) != nullptr; }

  // Must be declared before root: members are initialized in this order, and opening root writes
  // its error here.
  Common::Error why;
  std::unique_ptr<rio_dir> root;
};

TEST(OpenPartition, SharesOneDriverUntilACommitRetiresIt) {
  DiskImage disk(131072);
  disk.sfdisk(table + "43008,2048\n");
  disk.put(makeVolume("mkfs.fat", sectors * 512), start);
  const Recovery recovery(disk.path());
  // Three ways to fail: an id that stands for nothing, a partition without a file system, and a
  // volume that the system has not mounted.
  EXPECT_EQ(Opened(Mode::any, 0).why.code(), fileNotFound);
  EXPECT_EQ(Opened(Mode::any, idAt(43008)).why.code(), fileNotSupported);
  EXPECT_EQ(Opened(Mode::systemOnly).why.code(), EngineError::notMounted);

  Opened first(Mode::any), second(Mode::ownDrivers);
  const auto open = first.root->create(u"open");
  open->writeAll("unflushed", 9);
  // The data was never flushed, so the second root can see the file only if both use one driver.
  EXPECT_TRUE(second.has(u"open"));
  EXPECT_EQ(second.ask<HolderRequest>().holderId, idAt(start));

  lu_api_set(Do::setTrialMode, 0);
  ASSERT_EQ(Recovery::commit().code(), 0u);
  EXPECT_EQ(runTool("mtype -i " + disk.path() + "@@1M ::open"), "unflushed");
  // The commit has written the open file out and retired the driver. Old roots and files now
  // refuse to work, and only a new opening gets through.
  EXPECT_EQ(first.put(u"late"), fileNotReady);
  open->writeAll("late", 4);
  EXPECT_EQ(open->error().code(), fileNotReady);
  EXPECT_TRUE(Opened(Mode::any).has(u"open"));
}

TEST(OpenPartition, WritesItsChangesBeforeTheEngineEnds) {
  DiskImage disk(131072);
  disk.sfdisk(table);
  disk.put(makeVolume("mkfs.fat", sectors * 512), start);
  // Optional, so that the engine can end while the opened partition is still alive.
  std::optional<Recovery> recovery(disk.path());
  Opened opened(Mode::any);
  ASSERT_EQ(opened.put(u"file"), 0u);
  recovery.reset();
  EXPECT_EQ(runTool("mtype -i " + disk.path() + "@@1M ::file"), "contents");
  EXPECT_EQ(opened.put(u"late"), fileNotReady);
}

TEST(OpenPartition, ReadsAQueuedFindInPlaceButNothingThatIsStillToBeMade) {
  DiskImage disk(131072);
  disk.sfdisk("label: dos\n");
  const Volume lost = makeVolume("mkfs.fat", sectors * 512);
  lost.run("mmd -i {} ::found");
  // The table stays empty: the file system lies on the disk without an entry, for the search to
  // find.
  disk.put(lost, start);
  const Recovery recovery(disk.path());
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 1u);
  ASSERT_EQ(Recovery::queue(finds[0]).code(), 0u);
  // The find is only queued, but its contents are already in their place on the disk.
  EXPECT_TRUE(Opened(Mode::any).has(u"found"));
  ASSERT_EQ(Recovery::commit().code(), 0u);

  lu_api_set(Do::setTrialMode, 0);
  // Called just to select the partition for the copy.
  idAt(start);
  lu_api_set(Do::convertToCopy, 0);
  lu_api_set(Do::endOperation, 0);
  ASSERT_EQ(Recovery::summary().size(), 1u);
  // The planned partition has no contents on the disk yet, so there is nothing to open.
  EXPECT_EQ(Opened(Mode::any).why.code(), fileNotReady);
}

/// Holds of all clusters only the second, and keeps each sector a million further on.
class ImageOfOneFile : public PartitionImage {
 public:
  explicit ImageOfOneFile(Volume& volume) : volume_(volume) {
    sectorSize_ = volume.sectorSize();
    lastSector_ = volume.lastSector();
  }
  // Reads at the volume's own sectors. The shift in translate affects only the location that is
  // reported.
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return volume_.io(operation, first, buffer, count);
  }
  const std::uint8_t* bitmap() const override { return &bits_; }
  // Counted in bits, one for each cluster; the bitmap itself is a single byte.
  std::uint64_t bitmapSize() const override { return 8; }
  std::uint64_t translate(std::uint64_t sector) const override { return sector + 1'000'000; }

 private:
  Volume& volume_;
  // Bit 0, the first cluster, is missing and bit 1, the second, is present.
  const std::uint8_t bits_ = 0b10;
};

struct ArchivedPartition : BasePartitionHolder {
  // The 8192 sectors match the 4 MiB volume of the test. The archive is only referred to and must
  // outlive the holder.
  ArchivedPartition(stddisk* onDisk, Volume& archive)
      : BasePartitionHolder(onDisk, 0, 8192, 0, nullptr), kept(archive) {}
  std::unique_ptr<Fdisk::SimpleDisk> makePartitionImage() override { return std::make_unique<ImageOfOneFile>(kept); }
  Volume& kept;
};

TEST(OpenPartition, ReadsAPartitionThroughItsImage) {
  const Volume disk = makeVolume("mkfs.fat", sectors * 512);
  // One reserved sector, two FATs of 32 sectors and 32 root entries in 2 sectors make 1 + 64 + 2 =
  // 67.
  Volume volume = makeVolume("mkfs.fat -a -F 16 -s 1 -R 1 -r 32", 4 << 20);  // the clusters begin at sector 67
  // The order counts: "out" gets the first cluster, which the image lacks, and "in" the second.
  for (const std::string name : {"out", "in"}) volume.run("echo text | mcopy -i {} - ::" + name);
  const Recovery recovery(disk.path());
  stddisk* const model = nextDisk(nullptr);
  auto& layout = dynamic_cast<RawMetaHolder&>(*model->getRootHolder());
  auto real = std::exchange(layout.partition, std::make_unique<ArchivedPartition>(model, volume));
  Opened opened(Mode::any, layout.partition->getId());
  layout.partition = std::move(real);

  ASSERT_EQ(opened.why.code(), 0u);
  EXPECT_FALSE(opened.has(u"out"));
  EXPECT_EQ(opened.put(u"new"), fileWriteProtected);
  const i_dir::Iter entry = opened.root->findByName(u"in");
  DataLocationRequest location;
  location.entry = entry.get();
  opened.root->control(location);
  // The second cluster is at sector 68, and translate adds 1,000,000.
  EXPECT_EQ(location.sector, 1'000'068u);
}

TEST(OpenPartition, UsesTheSystemsMountAndKeepsTheSystemFromMountingBesideADriver) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, table);
  // Without metadata checksums the engine's own driver can write to the volume.
  runTool("mkfs.ext4 -q -O ^metadata_csum,uninit_bg " + device.partition(1));
  const Recovery recovery(device.path());
  {
    Opened own(Mode::any);
    ASSERT_EQ(own.put(u"ours"), 0u);
    holder& partition = *findHolderById(idAt(start));
    EXPECT_TRUE(partition.lockVolume(volumeLockOrdinary, true));
    EXPECT_TRUE(partition.unlockVolume(volumeLockOrdinary).ok());
    // The engine may lock the volume beside its own driver, but a mount by the system must fail
    // until this block ends and closes the driver.
    EXPECT_THROW(MountedFolder(device.partition(1)), std::runtime_error) << "the driver still writes to it";
  }
  const MountedFolder folder(device.partition(1));
  EXPECT_EQ(runTool("cat " + folder.path() + "/ours"), "contents");
  // Once the system has it mounted, the engine's own drivers are refused, and Mode::any goes
  // through the mounted folder.
  EXPECT_FALSE(Opened(Mode::ownDrivers).root);
  Opened mounted(Mode::any);
  EXPECT_EQ(Common::toUtf8(mounted.root->path()), folder.path() + "/");

  const std::uint32_t id = idAt(start);
  // idAt has just selected the partition. Clearing that shows that the reference to the file alone
  // brings the selection back.
  lu_api_set(Do::selectHolder, 0);
  const auto file = mounted.root->openRead(u"ours");
  // The cast to file_object comes first, since the address of that base may differ from the
  // address of the whole file.
  lu_api_set(Do::selectHolderByReference, reinterpret_cast<std::uint64_t>(static_cast<file_object*>(file.get())));
  EXPECT_EQ(lu_api_get(EngineQuery::holderId), id);
}

TEST(OpenPartition, ChangesTodaysExt4ThroughAMountOfItsOwn) {
  SKIP_WITHOUT_LOOP_DEVICES();
  DiskImage image(131072);
  image.sfdisk(table);
  const LoopDevice device(64 << 20, table);
  // The same steps run on a plain image file and on a block device.
  for (const std::string& disk : {image.path(), device.path()}) {
    SCOPED_TRACE(disk);
    const std::string volume = "'" + disk + "?offset=1048576'";
    runTool("mkfs.ext4 -q -F -O metadata_csum_seed -E offset=1048576 " + disk + " 20M");
    const Recovery recovery(disk);
    Opened looking(Mode::any);
    // The driver can read this volume but not change it, and it must give a reason in words.
    EXPECT_EQ(looking.put(u"file"), fileWriteProtected);
    EXPECT_NE(looking.root->error().describe(), u"");

    // Declared outside the block so that it outlives the root it came from.
    std::unique_ptr<rio_file> last;
    {
      Opened changing(Mode::forChanges);
      ASSERT_EQ(changing.why.code(), 0u);
      // Opening for changes has replaced the driver, so the earlier root is retired.
      EXPECT_EQ(looking.put(u"file"), fileNotReady);
      EXPECT_EQ(changing.put(u"file"), 0u);
      EXPECT_EQ(changing.ask<FileSystemNameRequest>().name, u"ext4");
      changing.root->createLink(u"way out", u"/etc/passwd");
      // A link with an absolute target would lead out of the volume into the running system, so it
      // must not be followed.
      EXPECT_FALSE(changing.root->openRead(u"way out"));
      last = changing.root->openDir(u"lost+found")->create(u"last");
    }
    EXPECT_TRUE(Opened(Mode::any).has(u"file")) << "one open file keeps the mount";
    // While the mount is held, neither a driver of the engine's own nor closing all partitions may
    // succeed.
    EXPECT_EQ(Opened(Mode::ownDrivers).why.code(), fileSharing);
    EXPECT_EQ(closeAllPartitions().code(), fileSharing);
    last.reset();

    EXPECT_TRUE(Opened(Mode::ownDrivers).has(u"file"));
    // With the last file closed, no loop device is left over the disk, and the journal below needs
    // no recovery: the volume was unmounted properly.
    EXPECT_EQ(runTool("losetup -j " + disk), "");
    EXPECT_THAT(runTool("dumpe2fs -h " + volume), testing::Not(testing::HasSubstr("needs_recovery")));
    runTool("e2fsck -fn " + volume);
  }
}

TEST(OpenPartition, NeverMountsForChangesWhatWasNotShutDownAndLacksMarks) {
  SKIP_WITHOUT_LOOP_DEVICES();
  // Both volumes lack a journal and are marked as not cleanly unmounted. In the second case the
  // inode of lost+found is also marked free though it is in use. Each can be opened, but only the
  // first can be written to.
  for (const std::string lost : {"", "freei lost+found\n"}) {
    DiskImage disk(131072);
    disk.sfdisk(table);
    const Volume volume = makeVolume("mkfs.ext4 -q -O ^has_journal", sectors * 512);
    volume.run("printf '" + lost + "ssv state 0\n' | debugfs -w {}");
    disk.put(volume, start);
    const Recovery recovery(disk.path());
    Opened opened(Mode::forChanges);
    ASSERT_EQ(opened.why.code(), 0u);
    EXPECT_EQ(opened.put(u"file"), lost.empty() ? 0 : fileWriteProtected);
  }
}

TEST(OpenPartition, NeverMountsWhatTheSystemUsesUnderAnotherShape) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: dos\n2048,80000\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  const MountedFolder folder(device.partition(1));
  // Written at 20 MiB, which is sector 40960, in the middle of the mounted partition that spans
  // sectors 2048 to 82047.
  makeVolume("mkfs.ext4 -q", 10 << 20).run("dd if={} of=" + device.path() + " bs=1M seek=20 conv=fsync");
  // The kernel is not told, so it goes on using the old partition while the table on the disk
  // shows only the new one inside it.
  runTool("echo 40960,20480 | sfdisk -q --force --no-reread --no-tell-kernel " + device.path());
  const Recovery recovery(device.path());
  EXPECT_EQ(Opened(Mode::any, idAt(40960)).why.code(), 0u);
  // Reading the inner partition is allowed, but a mount for changes would write under the one that
  // the system has in use.
  EXPECT_FALSE(Opened(Mode::forChanges, idAt(40960)).root);
}

}  // namespace
