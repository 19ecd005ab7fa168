// What the commit does about a resize that doesn't go the plain way.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/marked_partitions.h"
#include "engine/model/notify.h"
#include "engine/model_support.h"
#include "engine/open_volume.h"
#include "resizer/errors.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

constexpr std::uint64_t first = 8192, length = 16384;

TEST(ApiShiftedStart, IsWhereTheEntryAndTheNextOperationFindTheVolume) {
  // The second round puts the same volume inside an extended partition that starts at 2048, so the
  // outcome is checked for primary and logical entries alike.
  for (const bool isLogical : {false, true}) {
    DiskImage disk(81920);
    disk.sfdisk(std::string("label: dos\n") + (isLogical ? "2048,,5\n" : "") + "8192,16384,83\n");
    disk.put(makeVolume("mkntfs -qQF -c 4096", length * 512), first);
    const Recovery engine(disk.path());
    const std::uint64_t id = partitionAt(first);
    // Off the clusters of the volume, which it overlaps.
    const Commands move = {
        {Do::selectHolderId, id}, {Do::changePartition, 0}, {Do::setAlignmentSectors, 1}, {Do::setStart, 10'001}};
    EXPECT_EQ(queueStep(move).describe(), u"");
    // The queued step leaves its partition selected, so these are the planned bounds, before
    // anything is written.
    const std::uint64_t planned = lu_api_get(EngineQuery::firstSector),
                        end = planned + lu_api_get(EngineQuery::sectorCount);
    // Clusters are 8 sectors long. Sector 10001 lies 1809 after the old start, which is no
    // multiple of 8; the next boundary is 8192 + 227 * 8 = 10008, where the commit puts the
    // volume.
    EXPECT_LT(planned, 10'008u);
    // The copy is queued by the planned start, while the volume begins later by the time the copy
    // is carried out. Both entries are checked below, so a copy made from the planned sector would
    // be noticed.
    const Commands copy = {
        {Do::selectHolderAtSector, planned}, {Do::copyPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 40'960}};
    EXPECT_EQ(queueStep(copy).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");

    const std::vector<MarkedPartition> entries = listMarked(disk.path());
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].first, 10'008u);
    // The shift is taken from the length: the end stays where it was planned.
    EXPECT_EQ(entries[0].first + entries[0].count, end);
    // The table's own start and length decide what is cut out, so ntfsresize fails if an entry and
    // its volume disagree. With -i it only reads.
    for (const MarkedPartition& entry : entries) {
      const Volume volume(entry.count * 512);
      EXPECT_NO_THROW(volume.run("dd status=none skip=" + std::to_string(entry.first) +
                                 " count=" + std::to_string(entry.count) + " if=" + disk.path() + " of={}"));
      EXPECT_NO_THROW(volume.run("ntfsresize -f -i"));
    }
  }
}

TEST(ApiGrowth, EndsWithAPrimaryPartitionIfItCantBecomeALogicalOne) {
  const Volume volume = makeVolume("mkfs.fat", 8192 * 512);
  bool hasFailed = true;
  // Write faults are set from the first write onwards, one later in each round, until a commit
  // gets through. The disk is built anew each time, so every place where the conversion can break
  // off starts from the same state.
  for (int write = 1; hasFailed; ++write) {
    SCOPED_TRACE(write);
    DiskImage disk(81920);
    // The name x4 puts the partition in slot 4 of the table, which the check below recognises if
    // it stays primary.
    disk.sfdisk("label: dos\nx4 : start=8192, size=8192, type=6\n");
    disk.put(volume, first);
    const Recovery engine(disk.path(), "write " + std::to_string(write) + "- fails");
    const Commands growth = {{Do::selectHolderAtSector, first}, {Do::changePartition, 0},  {Do::setPrimary, 0},
                             {Do::setAlignmentSectors, 1},      {Do::setStart, first - 1}, {Do::setLength, 40001}};
    EXPECT_EQ(queueStep(growth).describe(), u"");
    hasFailed = Recovery::commit().failed();
    const std::vector<MarkedPartition> entries = listMarked(disk.path());
    ASSERT_EQ(entries.size(), 1u);
    // Logical partitions are numbered from 5, so 5 means that the conversion is complete. After a
    // failure the single entry must still be the primary one in slot 4: never none, and never two.
    EXPECT_EQ(entries[0].number, hasFailed ? 4u : 5u);
  }
}

TEST(ApiResizedFat, IsNotCutToALengthThatItOnlyHasByCalculation) {
  // The start is 65536 + 63, away from any round boundary, and alignment is set to 1 sector below
  // to keep it there.
  constexpr std::uint64_t odd = 65599;
  DiskImage disk(163840);
  disk.sfdisk("label: dos\n65599,16384,6\n");
  const Volume small = makeVolume("mkfs.fat -s 2", length * 512);
  // The numbers make 588,895 bytes, which fill 576 clusters of 1024 bytes, so there is data that
  // has to survive the change of cluster size.
  small.run("v={}; seq 100000 | mcopy -i $v - ::file");  // where its clusters lie decides where the new ones begin
  disk.put(small, odd);
  const Recovery engine(disk.path());
  const Commands::value_type select{Do::selectHolderAtSector, odd}, change{Do::changePartition, 0};
  const Commands enlarge = {
      select, change, {Do::setSectorsPerBlock, 16}, {Do::setAlignmentSectors, 1}, {Do::setLength, 32'174}};
  EXPECT_EQ(queueStep(enlarge).describe(), u"");
  // This length is queued against the enlarged volume as planned, before the first step has shown
  // how long it really becomes.
  EXPECT_EQ(queueStep({select, change, {Do::setFileSystem, 0}, {Do::setLength, 30'804}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  const std::vector<ListedPartition> after = listPartitions(disk);
  ASSERT_EQ(after.size(), 1u);
  // The length is taken from the table after the commit, not from the steps, so fsck sees exactly
  // what the partition holds.
  const Volume volume(after[0].count * 512);
  EXPECT_NO_THROW(volume.run("dd status=none skip=65599 count=" + std::to_string(after[0].count) +
                             " if=" + disk.path() + " of={}"));
  EXPECT_NO_THROW(volume.run("fsck.fat -n"));
}

/// Without its boot sector a volume passes for mere sectors.
TEST(ApiDamagedStart, EndsWhatTheUserCancelsAndWhatWouldCostTheOriginal) {
  constexpr std::uint32_t canceled = resizer::ErrorCode::canceled, readFailed = resizer::ErrorCode::readFailed;
  const std::string before = "1:8192,16384=? 2:65536,8192=?";
  // Each row names the unreadable sector, the new start and length, the user's answer, and the
  // partitions and error expected. Row 4 moves the volume to 10240, which overlaps its old place
  // up to 24575, so ignoring the error isn't enough there and all stays as it was. In the last row
  // the sector lies at the target, so the cancel comes after the move and stops just the next
  // operation.
  const struct {
    std::uint64_t damaged, start, wanted;
    std::uint32_t answer;
    std::string result;
    std::uint32_t told;
  } cases[] = {
      {first, first, 2 * length, errorAbort, before, canceled},
      {first, first, 2 * length, errorIgnore, "1:8192,32768=?", 0},
      {first, 40960, length, errorAbort, before, canceled},
      {first, 40960, length, errorIgnore, "1:40960,16384=?", readFailed},
      {first, first + 2048, length, errorIgnore, before, readFailed},
      // Looked at once the volume is there.
      {40960, 40960, length, errorAbort, "1:40960,16384=? 2:65536,8192=?", canceled},
  };
  const Volume volume = makeVolume("mkntfs -qQF", length * 512);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    DiskImage disk(81920);
    disk.sfdisk("label: dos\n8192,16384,7\n65536,8192,83\n");
    disk.put(volume, first);
    const std::string at = std::to_string(c.damaged);
    const Recovery engine(disk.path(), "read at " + at + "-" + at + " fails");
    const Commands change = {{Do::selectHolderAtSector, first},
                             {Do::changePartition, 0},
                             {Do::setLength, c.wanted},
                             {Do::setStart, c.start}};
    // Deleting the second partition shows whether the queue went on: "2:" is missing from a result
    // where it did.
    const Commands next = {{Do::selectHolderAtSector, 65536}, {Do::deletePartition, 0}};
    for (const Commands& step : {change, next}) EXPECT_EQ(queueStep(step).describe(), u"");
    // The hook can't capture the row, so its answer passes through a static.
    static std::uint32_t answer;
    answer = c.answer;
    setErrorCallBackHook(
        [](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t, const Common::Error&) { return answer; });
    const Common::Error end = Recovery::commit();
    EXPECT_EQ(describeMarks(disk.path()), c.result);
    EXPECT_EQ(end.find(c.told).code(), c.told) << Common::toUtf8(end.describe());
    // The old sectors are read straight from the image, where the fault doesn't apply. They must
    // hold a whole NTFS volume in all rows, also where the partition has moved away.
    const Volume original(length * 512);
    original.run("dd status=none skip=8192 count=16384 if=" + disk.path() + " of={}");
    EXPECT_NO_THROW(original.run("ntfsresize -f -i"));
    if (c.told == canceled) {
      EXPECT_EQ(queueStep(next).describe(), u"");
      EXPECT_EQ(Recovery::commit().describe(), u"") << "a cancel lasts for one commit";
    }
    setErrorCallBackHook(nullptr);
  }
}

struct BusyVolume : OpenVolume {
  BusyVolume() : OpenVolume(true) {}
  Common::Error extendVolume(std::uint64_t count) override {
    // A refusal returns before the size is noted, so grownTo stays 0 both when the call fails and
    // when it never comes.
    if (refuses) return Common::ErrorRecord::createSystemStatus(5);
    grownTo = count;
    return {};
  }
  bool refuses = false;
  std::uint64_t grownTo = 0;
};

TEST(ApiMountedNtfs, GrowsOnlyWhereTheSystemDoesIt) {
  const struct {
    bool systemCan, refuses;
    std::uint64_t start, wanted, result;
  } cases[] = {{true, false, first, 2 * length, 2 * length},
               {true, true, first, 2 * length, length},
               {false, false, first, 2 * length, length},
               {true, false, first, length - 2048, length},
               {true, false, first - 2048, 2 * length, length}};
  const Volume volume = makeVolume("mkntfs -qQF", length * 512);
  setVolumeLockFailedHook([](std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&, const Common::Error&) {
    return std::uint32_t{lockIsSkipped};
  });
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    DiskImage disk(81920);
    disk.sfdisk("label: dos\n8192,16384,7\n");
    disk.put(volume, first);
    // The sum starts at byte 513, after the sector with the partition table. It must not change in
    // any row, since growing the file system is left to extendVolume.
    const auto digest = [&] { return outputOf("tail -c +513 " + disk.path() + " | cksum"); };
    const std::string before = digest();
    const VolHandlerPtr mounted(new BusyVolume);
    auto& busy = static_cast<BusyVolume&>(*mounted);
    busy.refuses = c.refuses;
    auto engine = std::make_unique<ModelEngine>(std::vector<Fdisk::SimpleDisk*>{&disk}, mounted,
                                                c.systemCan ? std::uint32_t{growsMountedNtfs} : 0);
    const Commands grow = {{Do::selectHolderAtSector, first},
                           {Do::changePartition, 0},
                           {Do::setLength, c.wanted},
                           {Do::setStart, c.start}};
    EXPECT_EQ(queueStep(grow).describe(), u"");
    EXPECT_EQ(Recovery::commit().ok(), c.result == c.wanted);
    // The engine ends before the disk is looked at. The handler is still held here, so busy can be
    // read afterwards.
    engine.reset();

    EXPECT_EQ(describeMarks(disk.path()), "1:8192," + std::to_string(c.result) + "=?");
    EXPECT_EQ(busy.grownTo, c.result == c.wanted ? c.wanted : 0);
    EXPECT_EQ(digest(), before);
  }
  setVolumeLockFailedHook(nullptr);
}

}  // namespace
