// The road of a recovery, from the start of the engine to the partitions that are back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "engine/model/model.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// Fills a partition of the image with a file system made by its own tool; "{}" in the command stands for the volume.
void fill(const DiskImage& disk, const ListedPartition& partition, const std::string& command) {
  disk.put(makeVolume(command, partition.count * disk.sectorSize(), disk.sectorSize()), partition.first);
}

class ApiRoad : public testing::Test {
 protected:
  // The list follows the script: entry 2 is the extended partition, 83968 to 165887, which gets no
  // file system of its own. The two logical ones lie within it.
  ApiRoad() {
    image.sfdisk("label: dos\n2048,40960,83\n43008,40960,7\n83968,81920,5\n86016,30720,83\n118784,30720,c\n");
    const std::vector<ListedPartition> all = listPartitions(image);
    fill(image, all[0], "mkfs.ext4 -q -L first");
    // The start and the geometry are given because mkntfs works on a separate file and can't learn
    // them from a disk.
    fill(image, all[1], "mkntfs -q -Q -F -p 43008 -H 255 -S 63");
    fill(image, all[3], "mkfs.ext2 -q");
    fill(image, all[4], "mkfs.fat -F 32 -s 1 -h 2048");
  }
  DiskImage image{200 * 2048};
};

TEST_F(ApiRoad, EachStepLeavesTheStateForTheNext) {
  const std::vector<ListedPartition> whole = listPartitions(image);
  // Just the entries go; the file systems stay in their sectors, which is what the search depends
  // on. The full list was taken before, to compare the repaired table with.
  runTool("sfdisk -q --delete " + image.path() + " 5 2");
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks);
  EXPECT_EQ(lu_api_get(Ask::computer), 0u) << "the disks are read when the user wants to";

  // This starts the engine a second time and then opens the computer, which the start above left
  // closed.
  Recovery recovery(image.path());
  EXPECT_TRUE(lastError().ok());
  EXPECT_NE(lu_api_get(Ask::computer), 0u);
  EXPECT_TRUE(lu_api_get(Ask::trialMode));

  const std::vector<Find> finds = Recovery::search();
  ASSERT_THAT(finds, testing::ElementsAre(Find{3, 43008, 40960, 10, true}, Find{3, 86016, 30720, 6, false}));
  // A search tries its candidates in trial mode and ends its operation, so nothing of it is
  // queued.
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  EXPECT_TRUE(Recovery::test(finds[0]).ok());

  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  // The journal holds the six commands that queue sends while trial mode is off, from beginStep to
  // setStart.
  EXPECT_EQ(lu_api_get(Ask::journalLength), 6u);
  // The first find now occupies its own sectors in the model, so it can't be placed there again,
  // while the second still fits.
  EXPECT_EQ(Recovery::test(finds[0]).code(), EngineError::doesNotFit);
  EXPECT_TRUE(Recovery::test(finds[1]).ok());
  EXPECT_TRUE(Recovery::queue(finds[1]).ok());
  const std::uint64_t id = lu_api_get(Ask::holderId);

  // Taking back the last step frees the second find's sectors but keeps the first find, so it can
  // be tested and queued once more.
  EXPECT_TRUE(Recovery::takeBack().ok());
  EXPECT_TRUE(Recovery::test(finds[1]).ok());
  EXPECT_TRUE(Recovery::queue(finds[1]).ok());
  EXPECT_EQ(lu_api_get(Ask::holderId), id) << "every replay gives a partition the same number";
  // Two steps of six commands: the one taken back has left nothing behind.
  EXPECT_EQ(lu_api_get(Ask::journalLength), 12u);

  const std::string name = image.path().substr(image.path().rfind('/') + 1);
  // The names end in 2 and 5, the numbers that the partitions had before they were deleted.
  EXPECT_THAT(Recovery::summary(),
              testing::ElementsAre("135 " + name + "2 43008 40960", "135 " + name + "5 86016 30720"));
  image.forgetWrites();
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(listPartitions(image), whole);
  EXPECT_EQ(complaintsAbout(image), "");
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  EXPECT_FALSE(getLocalComputer()->hasCoreComputer()) << "the other model of the disks isn't needed";

  // The selection is made anew, so the answers below describe the partition in the model after the
  // commit.
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderAtSector, 43008);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 10u);
  EXPECT_TRUE(lu_api_get(Ask::isPrimary));
  EXPECT_FALSE(lu_api_get(Ask::restartRequired));
}

}  // namespace
