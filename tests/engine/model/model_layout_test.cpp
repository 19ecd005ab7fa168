/*
 * Checks how the model turns real partition tables into its list of holders, and how it goes back
 * to what was read while commands are queued. sfdisk writes the tables to image files, a scan
 * reads them, and edits then change the current layout. revertAllDiskLayouts brings back the saved
 * layout; restoreIdCounters has to go with it so that a replay hands out the same ids. The
 * fixture's two images are shared between tests and must not be written; a test that needs another
 * table makes its own image.
 */
#include <gtest/gtest.h>

#include "common/error_codes.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/partition_types.h"
#include "engine/model/user_holder_data.h"
#include "engine/model_support.h"
#include "support/disk_image.h"

namespace {

constexpr std::uint64_t mib = 2048;

/// Two primary partitions out of disk order, and an extended one with two logical ones.
class ModelLayout : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // Made once, before the first fixture object binds its references to them.
    images = std::make_unique<Images>();
    images->mbr.sfdisk(
        "label: dos\n"
        "1: start=40960, size=20480, type=83, bootable\n"
        "2: start=2048, size=20480, type=7\n"
        "3: start=81920, size=100000, type=5\n"
        "5: start=83968, size=20480, type=83\n"
        "6: start=106496, size=20480, type=82\n");
    images->gpt.sfdisk("label: gpt\n2: start=2048, size=20480\n5: start=40960, size=20480, name=\"Böse\"\n");
  }
  static void TearDownTestSuite() { images.reset(); }

  /// The flat list as text: M a table, P a partition with its number, f free.
  static std::string listOf(const stddisk& disk) {
    std::string text;
    for (const holder* item = disk.holders.head; item; item = item->link.next) {
      if (!text.empty()) text += ' ';
      text += item->isFreeSpace() ? "f" : item->isContainer() ? "M" : "P" + std::to_string(item->getNumber(0));
    }
    return text;
  }
  static std::vector<std::uint32_t> idsOf(const stddisk& disk) {
    std::vector<std::uint32_t> ids;
    for (const holder* item = disk.holders.head; item; item = item->link.next) {
      if (item->isPartition()) ids.push_back(item->getId());
    }
    return ids;
  }
  static holder* partition(const stddisk& disk, std::uint32_t number) {
    holder* item = disk.holders.head;
    while (item && item->getNumber(0) != number) item = item->link.next;
    return item;
  }

  // Only read here.
  struct Images {
    DiskImage mbr{200 * mib}, gpt{200 * mib};
  };
  static inline std::unique_ptr<Images> images;
  DiskImage& image = images->mbr;
  DiskImage& gptImage = images->gpt;
};

TEST_F(ModelLayout, ListsHoldersInDiskOrderWithTheSystemsNumbers) {
  TestModel model({&image, &gptImage});
  // P2 starts at 2048 and P1 at 40960, so disk order differs from slot order. Each logical
  // partition follows the table that describes it. Of the last two free areas one lies inside the
  // extended partition, up to 181920, and the other behind it.
  EXPECT_EQ(listOf(model.disk(1)), "M P2 f P1 f M P5 M P6 f f");
  // The protective MBR and the GPT stand in front, the backup table at the end, and the numbers
  // keep the gaps of the slots.
  EXPECT_EQ(listOf(model.disk(2)), "M M P2 f P5 f M");
  EXPECT_EQ(partition(model.disk(1), 6)->getDeviceName(), u"sda6");
  EXPECT_EQ(partition(model.disk(2), 5)->getName(), u"Böse");
  EXPECT_EQ(model.disk(1).getNumber(), 3u);
}

TEST_F(ModelLayout, NtldrCountsPrimaryPartitionsBySlotAndThenTheLogicalOnes) {
  DiskImage mixed(200 * mib);
  mixed.sfdisk(
      "label: dos\n1: start=81920, size=2048, type=7\n2: start=2048, size=20480, type=5\n"
      "4: start=40960, size=2048, type=7\n5: start=4096, size=2048, type=7\n");
  TestModel model({&mixed});
  // Slot 2 is the extended partition and is not counted, so slot 4 counts as 2 and the logical one
  // as 3, although it lies before the others on the disk.
  for (const auto& [number, counted] : {std::pair(1u, 1u), {4u, 2u}, {5u, 3u}}) {
    for (const unsigned scheme : {1, 2}) EXPECT_EQ(partition(model.disk(1), number)->getNumber(scheme), counted);
  }
}

TEST_F(ModelLayout, GivesLogicalPartitionsTheirTableAsExtent) {
  TestModel model({&image});
  std::uint64_t first = 0, count = 0;
  getHolderExtent(*partition(model.disk(1), 5), first, count);
  // From the table at 81920 to the partition's end at 104448.
  EXPECT_EQ(std::pair(first, first + count), std::pair(81920ul, 83968ul + 20480));
  getHolderExtent(*partition(model.disk(1), 2), first, count);
  EXPECT_EQ(std::pair(first, count), std::pair(2048ul, 20480ul));
}

TEST_F(ModelLayout, RevertingBringsBackTheDisksWithTheSameIds) {
  TestModel model({&image, &gptImage});
  stddisk& disk = model.disk(1);
  const std::vector<std::uint32_t> ids = idsOf(disk);
  // The list is in disk order, but the ids follow the order of the table: partition 1 has 220,
  // partition 2 has 222.
  EXPECT_EQ(ids, (std::vector<std::uint32_t>{222, 220, 224, 226}));
  const std::string list = listOf(disk);
  saveIdCounters();

  std::uint32_t firstNewId = 0;
  for (int replay = 0; replay < 3; ++replay) {
    holder* stale = partition(disk, 1);
    const std::uint64_t serial = stale->serial;
    EXPECT_EQ(findLiveHolder(serial), stale);
    EXPECT_TRUE(areDiskLayoutsEqual(disk));
    ASSERT_TRUE(stale->removeSelf(0).ok());
    EXPECT_FALSE(areDiskLayoutsEqual(disk));
    const holder* made =
        createPartitionFromRequest(41000, 41000, 8000, disk, {.primary = true, .mbrType = 0x83}, false);
    ASSERT_TRUE(made);
    // Kept apart because the revert does away with the object. The serial then finds nothing,
    // while the id comes back in the next round.
    const std::uint64_t madeSerial = made->serial;
    if (replay == 0) firstNewId = made->getId();
    EXPECT_EQ(made->getId(), firstNewId) << "queued commands name it by this";

    revertAllDiskLayouts();
    restoreIdCounters();
    EXPECT_EQ(findLiveHolder(madeSerial), nullptr);
    EXPECT_EQ(idsOf(disk), ids);
    EXPECT_EQ(listOf(disk), list);
    EXPECT_TRUE(areDiskLayoutsEqual(disk));
  }
}

TEST_F(ModelLayout, CopiesShareVolumeAndUserData) {
  struct Data : user_holder_data {
    // A clone would be another object, so the comparison below shows that the pointer itself was
    // shared.
    boost::shared_ptr<user_holder_data> clone() const override { return boost::shared_ptr<user_holder_data>(new Data); }
  };
  TestModel model({&image});
  stddisk& disk = model.disk(1);
  const boost::shared_ptr<user_holder_data> data(new Data);
  const VolHandlerPtr volume(new vol_handler);
  partition(disk, 5)->setVolumeHandler(volume.get());
  setHolderUserData(*partition(disk, 5), data);
  saveAllDiskLayouts();
  partition(disk, 5)->setUserData({});
  revertAllDiskLayouts();
  EXPECT_EQ(partition(disk, 5)->getUserData(), data);
  EXPECT_EQ(partition(disk, 5)->volume, volume);
  EXPECT_EQ(volume->getHolderId(), partition(disk, 5)->getId());
}

TEST_F(ModelLayout, ThePlaceOfAPartitionInUseCountsAsFree) {
  TestModel model({&image});
  stddisk& disk = model.disk(1);
  holder* used = partition(disk, 1);
  const auto largestFree = [&] {
    std::uint64_t largest = 0;
    // Stops before the extended partition at 81920, so that only the space around the two
    // primaries counts.
    for (const holder* item = disk.holders.head; item && item->first < 81920; item = item->link.next) {
      if (item->isFreeSpace()) largest = std::max(largest, item->count);
    }
    return largest;
  };
  EXPECT_EQ(largestFree(), 81920u - 61440);
  used->setInUse(true);
  // The place of partition 1 joins the gaps on both sides: from 22528, where partition 2 ends, to
  // 81920.
  EXPECT_EQ(largestFree(), 81920u - 22528);
  EXPECT_EQ(findLiveHolder(used->serial), used);
  EXPECT_EQ(findHolderById(used->getId()), used);
  used->setInUse(false);
  EXPECT_EQ(largestFree(), 81920u - 61440);
}

TEST_F(ModelLayout, ANewDiskKeepsItsIdsApartFromThoseOfAReplay) {
  TestModel model({&image});
  saveIdCounters();
  const CreateRequest request{.primary = true, .mbrType = 0x83};
  const holder* queued = createPartitionFromRequest(62000, 62000, 8000, model.disk(1), request, false);
  ASSERT_TRUE(queued);
  const std::uint32_t queuedId = queued->getId();

  model.computer.media.push_back(&gptImage);
  model.computer.onDiskSetChanged();
  EXPECT_EQ(refreshChangedComputer(model.computer, 0), 0u);
  // Without rescanReadsTables, so the queued partition on the first disk is not lost to the table
  // on the medium.
  std::uint32_t flags = 0;
  ASSERT_TRUE(rescanComputer(model.computer, flags).ok());
  EXPECT_EQ(listOf(model.disk(2)), "M M P2 f P5 f M");
  EXPECT_EQ(findHolderById(queuedId), queued) << "what is queued stays";

  revertAllDiskLayouts();
  restoreIdCounters();
  EXPECT_EQ(createPartitionFromRequest(62000, 62000, 8000, model.disk(1), request, false)->getId(), queuedId);
  // The first scan gives even ids, such as 220 to 226; a disk that comes after saveIdCounters gets
  // odd ones, so the two cannot clash.
  for (const std::uint32_t id : idsOf(model.disk(2))) EXPECT_EQ(id % 2, 1u);
}

TEST_F(ModelLayout, ADiskThatWasChangedIsReadAgainWhenNothingIsQueued) {
  DiskImage changing(200 * mib);
  changing.sfdisk(
      "label: dos\n3: start=81920, size=100000, type=5\n5: start=83968, size=20480\n6: start=106496, size=20480\n");
  TestModel model({&changing});
  const std::uint32_t id = partition(model.disk(1), 6)->getId();
  changing.sfdisk("label: dos\n3: start=81920, size=100000, type=5\n5: start=106496, size=20480, type=82\n");
  std::uint32_t flags = rescanReadsTables;
  ASSERT_TRUE(rescanComputer(model.computer, flags).ok());
  // The flag alone rereads nothing: the disk must first be reported through onDiskChanged and
  // refreshChangedComputer.
  EXPECT_NE(listOf(model.disk(1)), "M f M f P5 f f") << "nobody said that it changed";

  model.computer.onDiskChanged(1);
  refreshChangedComputer(model.computer, 0);
  flags = 0;
  ASSERT_TRUE(rescanComputer(model.computer, flags).ok());
  EXPECT_TRUE(partition(model.disk(1), 6)) << "commands may be queued";
  flags = rescanReadsTables;
  ASSERT_TRUE(rescanComputer(model.computer, flags).ok());
  EXPECT_FALSE(partition(model.disk(1), 6));
  // Partition 6 lay at 106496, where 5 lies now; the id follows the place and not the number.
  EXPECT_EQ(partition(model.disk(1), 5)->getId(), id) << "it is the same partition";
  EXPECT_TRUE(areDiskLayoutsEqual(model.disk(1)));
}

TEST_F(ModelLayout, OnlyNewPartitionsGetTheTypesForWhatLiesFarBehind) {
  DiskImage large(20 * 1024 * mib);
  large.sfdisk("label: dos\n1: start=31457280, size=204800, type=b\n");
  TestModel model({&large});
  stddisk& disk = model.disk(1);
  // One at 1 MiB and one at 16 GiB. The existing one lies at 15 GiB, also beyond the 1024
  // cylinders that addresses in the MBR reach, but keeps 0x0B because it is not new.
  for (const std::uint64_t start : {2048, 33554432}) {
    ASSERT_TRUE(createPartitionFromRequest(start, start, 204800, disk, {.primary = true, .mbrType = 0x0B}, false));
  }
  EXPECT_TRUE(updateLbaPartitionTypes(model.computer, nullptr, false).ok());
  std::vector<std::uint8_t> types;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isPartition()) types.push_back(item->getTypeByte());
  }
  EXPECT_EQ(types, (std::vector<std::uint8_t>{0x0B, 0x0B, 0x0C}));
}

TEST_F(ModelLayout, AVolumeThatComesWhileCommandsAreQueuedIsThereAtOnceAndAfterAReplay) {
  TestModel model({&image});
  stddisk& disk = model.disk(1);
  const VolHandlerPtr volume(new vol_handler);
  model.computer.onRefreshVolumes = [&] {
    // Looks in the layout as read and not in the current list, so the rescan has to carry the
    // volume over to the current partition.
    HolderEnumerator walk(disk, walkOnly, &disk.getLayout(layoutAsRead));
    while (walk.next() && walk.current()->getNumber(0) != 5) {
    }
    walk.current()->setVolumeHandler(volume.get());
  };
  std::uint32_t flags = 0;
  ASSERT_TRUE(rescanComputer(model.computer, flags).ok());
  EXPECT_EQ(partition(disk, 5)->volume, volume);
  revertAllDiskLayouts();
  EXPECT_EQ(partition(disk, 5)->volume, volume);
}

TEST_F(ModelLayout, ADiskThatIsGoneIsReported) {
  TestModel model({&image, &gptImage});
  model.disk(2).isGone = true;
  model.computer.media[1] = nullptr;
  model.computer.onDiskSetChanged();
  // Answers 2 for the second disk, where 0 in the tests above meant that none was gone.
  EXPECT_EQ(refreshChangedComputer(model.computer, 0), 2u);
  EXPECT_EQ(model.disk(2).getStateWord() & diskIsGone, diskIsGone);
  EXPECT_EQ(model.disk(1).getStateWord() & diskIsGone, 0u);
  // Being gone only sets a bit in the state; the disk stays in the model until it is removed.
  EXPECT_TRUE(model.computer.removeDisk(model.disk(2)));
  EXPECT_EQ(nextDisk(&model.disk(1)), nullptr);
}

}  // namespace
