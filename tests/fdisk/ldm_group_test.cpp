// Groups of dynamic disks: read, changed and stored. ldmtool judges what was written, Windows made what is read.
#include <gmock/gmock.h>

#include <random>

#include "fdisk/core_errors.h"
#include "fdisk/ldm/group/store.h"
#include "support/disk_group.h"
#include "support/foreign_files.h"
#include "support/temporary_folder.h"
#include "support/user_mode_linux.h"

namespace {

using namespace Fdisk::Ldm;
using Fdisk::LdmVolType;
using testing::HasSubstr;

// Returns a reference into group.records, so the group must outlive it and its records must not
// change meanwhile. A missing name throws, which fails the test with that name instead of going on
// with nothing.
const Vblk& volumeNamed(const LdmDiskGroup& group, const std::string& name) {
  for (const Vblk& record : group.records) {
    if (record.kind() == VblkKind::Volume && record.name == name) return record;
  }
  throw std::runtime_error("no " + name);
}

// The same seed gives the same bytes, and a shorter pattern is the beginning of a longer one. A
// test can thus compare a volume that was cut with the first part of what was written.
std::vector<std::byte> patternOf(std::uint64_t sectors, unsigned seed) {
  std::vector<std::byte> bytes(sectors * sectorSize);
  std::minstd_rand random(seed);
  for (std::byte& byte : bytes) byte = static_cast<std::byte>(random() >> 8);
  return bytes;
}

/// The requests for these disks, by their ids.
SpaceRequests on(const LdmDiskGroup& group, const std::vector<std::uint32_t>& disks, std::uint64_t size = 0) {
  // Keeps the order of the ids. Each id must be of a disk in the group, as the result of
  // findDiskById is used unchecked. A size of 0 names no share for the disk.
  SpaceRequests space;
  for (const std::uint32_t id : disks) space.push_back({.diskRid = group.findDiskById(id)->diskRid, .size = size});
  return space;
}

// Changes the group in memory only; storeDatabase has to follow before a disk knows of the volume.
// Failure is noted as an expectation and the test goes on.
std::uint64_t create(LdmDiskGroup& group, LdmVolType type, std::uint64_t size,
                     const std::vector<std::uint32_t>& disks) {
  // Only a spanned volume is told how much to take from each disk: 3000 sectors on two disks are
  // 1500 each. The division drops a remainder, so the size should be a multiple of the number of
  // disks.
  const std::uint64_t share = type == LdmVolType::Spanned ? size / disks.size() : 0;
  std::uint64_t rid = 0;
  const VolumeRequest request{.type = type, .size = size, .space = on(group, disks, share)};
  EXPECT_EQ(CreateVolume(group, request, rid).code(), 0u);
  return rid;
}

/// What each copy of a mirror or the parity of a RAID-5 volume says of the volume's data is the same.
bool isRedundant(const DynamicDisks& disks, const LdmDiskGroup& group, const Vblk& volume) {
  const std::uint64_t size = volume.as<VolumeFields>()->VolSize;
  const std::vector<std::byte> all = VolumeOfGroup(group, volume, disks.sectors()).read(0, size);
  // Each disk of the volume is left out once, and the rest has to give the same bytes as all disks
  // together. A mirror then has to be read from its other copy, and RAID-5 has to be computed from
  // the remaining columns.
  for (const Fdisk::LdmExtentEntry& extent : group.GetVolumeLayout(volume)) {
    Fdisk::DM::SectorDisks others = disks.sectors();
    others.erase(extent.diskId);
    // An empty read counts as a failure. Without this check a volume that can't be read at all
    // would pass, as two empty results are equal.
    if (all.empty() || VolumeOfGroup(group, volume, others).read(0, size) != all) return false;
  }
  return true;
}

/// ldmtool refuses every group with mirrored stripes, or with a column in two pieces.
bool isKnownToJudge(const LdmDiskGroup& group, const Vblk& volume) {
  const LdmVolType type = group.volumeTypeOf(volume);
  std::set<std::uint32_t> columns;
  // The insertion fails for a column already seen, so a second extent of column 0 makes this
  // false. Three RAID-5 extents in columns 0, 1 and 2 are all new and pass.
  const auto isOnePiece = [&](const Fdisk::LdmExtentEntry& extent) { return columns.insert(extent.column).second; };
  if (type != LdmVolType::Striped && !hasParity(type)) return type != LdmVolType::MirroredStripes;
  return std::ranges::all_of(group.GetVolumeLayout(volume), isOnePiece);
}

// Nine disks of a group that Windows made, copied afresh for each test, so that a test may write
// to them. Without the sample archive the tests are skipped.
class WindowsGroup : public testing::Test {
 protected:
  void SetUp() override {
    const auto sample = findSample("dynamic/windows-2008r2.tar.xz");
    if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no dynamic disks";
    const TemporaryFolder folder;
    ASSERT_EQ(outputOf("tar -xSf " + sample->string() + " -C " + folder.path()), "");
    // This order gives the disks their ids, on which the tests rely: 1 and 2 are spanned, 3 and 4
    // striped, 5 and 6 mirrored, 7 to 9 RAID-5.
    for (const char* name : {"spanned-1", "spanned-2", "striped-1", "striped-2", "mirrored-1", "mirrored-2", "raid5-1",
                             "raid5-2", "raid5-3"}) {
      // The argument holds a shell substitution, which finds the image at whatever depth the
      // archive has it. The folder is local to this method, so the disks have to be copies.
      disks_.addCopy("$(find " + folder.path() + " -name '*" + name + ".img')", 102400);
    }
  }

  // Sums the volume as it can be read from the disks that are present now. After a disk was taken,
  // the sum is right only if its part was found in a mirror or computed from parity.
  std::string sumOf(const LdmDiskGroup& group, const Vblk& volume) const {
    const TemporaryFolder folder;
    std::ofstream file(folder / "volume", std::ios::binary);
    VolumeOfGroup sectors(group, volume, disks_.sectors());
    // Goes in pieces of 4096 sectors, the last one shorter: 10000 sectors are read as 4096, 4096
    // and 1808.
    for (std::uint64_t first = 0, size = volume.as<VolumeFields>()->VolSize; first < size; first += 4096) {
      const std::vector<std::byte> bytes = sectors.read(first, std::min<std::uint64_t>(4096, size - first));
      file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }
    // Has to come before md5sum runs, or the end of the data could still be in the stream's
    // buffer. Of the output, the first 32 characters are the sum in hexadecimal; the rest names
    // the input.
    file.close();
    return outputOf("md5sum < " + (folder / "volume")).substr(0, 32);
  }

  DynamicDisks disks_;
};

TEST_F(WindowsGroup, IsReadWhole) {
  const struct {
    std::string name;
    LdmVolType type;
    std::string sum;
  } volumes[] = {{"Volume1", LdmVolType::Spanned, "60c12e50f4d18e7dd494aa4e0fcd3883"},
                 {"Volume2", LdmVolType::Striped, "5cb9a32d5e1c919b2493508ad8c91aec"},
                 {"Volume3", LdmVolType::Mirrored, "14c044da2d5b626e7bb5fc765aa1f85a"},
                 {"Volume4", LdmVolType::Raid5, "9e1e2ef42293fd0b944edfb19bdb9064"},
                 {"Volume5", LdmVolType::Spanned, "80f349d602b538e5a65bfe7a99f59462"}};
  const LdmDiskGroup group = disks_.read();
  EXPECT_TRUE(group.isWhollyUnderstood);
  EXPECT_EQ(group.disks.size(), 9u);
  for (const auto& expected : volumes) {
    SCOPED_TRACE(expected.name);
    const Vblk& record = volumeNamed(group, expected.name);
    EXPECT_EQ(group.volumeTypeOf(record), expected.type);
    EXPECT_EQ(group.GetVolumeState(record), LdmVolumeState::Healthy);
    EXPECT_EQ(sumOf(group, record), expected.sum);
  }
  EXPECT_TRUE(isRedundant(disks_, group, volumeNamed(group, "Volume3")));
  EXPECT_TRUE(isRedundant(disks_, group, volumeNamed(group, "Volume4")));
  // Reading and judging a group must not write to it, not even to a disk whose volume was read
  // through other disks.
  for (const auto& image : disks_.images()) EXPECT_TRUE(image->writes().empty());
}

TEST_F(WindowsGroup, KnowsWhatAMissingDiskMeans) {
  disks_.take(6);  // half a mirror
  disks_.take(9);  // a column of RAID-5
  disks_.take(1);  // a part of a spanned volume
  const LdmDiskGroup group = disks_.read();
  // Volume5 lies on disks 3, 5 and 7 and Volume2 keeps its disks too, so both stay healthy.
  // Volume1 has no second copy of what was on disk 1. The other two lose one part each, which the
  // rest can replace.
  const std::map<std::string, LdmVolumeState> states = {{"Volume1", LdmVolumeState::Failed},
                                                        {"Volume2", LdmVolumeState::Healthy},
                                                        {"Volume3", LdmVolumeState::FailedRedundancy},
                                                        {"Volume4", LdmVolumeState::FailedRedundancy},
                                                        {"Volume5", LdmVolumeState::Healthy}};
  // A volume with a name that isn't in the map makes at() throw, so an unexpected volume fails the
  // test as well.
  for (const LdmVolume& volume : group.volumes()) EXPECT_EQ(volume.state, states.at(volume.name)) << volume.name;
  // These are the sums of the complete group, now reached without disk 6 and without disk 9.
  EXPECT_EQ(sumOf(group, volumeNamed(group, "Volume3")), "14c044da2d5b626e7bb5fc765aa1f85a");
  EXPECT_EQ(sumOf(group, volumeNamed(group, "Volume4")), "9e1e2ef42293fd0b944edfb19bdb9064");
  // Disks that were taken stay in the list as missing ones, as the remaining databases still have
  // their records. The count is therefore 9 and not 6.
  EXPECT_EQ(group.disks.size(), 9u);
  EXPECT_EQ(std::ranges::count(group.disks, LdmDiskType::Missing, &LdmDisk::diskType), 3);
}

TEST_F(WindowsGroup, LosesOnlyWhatIsDeleted) {
  LdmDiskGroup group = disks_.read();
  // A copy, as the deletions below change group.records. The records that are left at the end are
  // compared with it byte by byte.
  const Records before = group.records;
  for (const char* name : {"Volume1", "Volume2", "Volume4", "Volume5"}) {
    ASSERT_EQ(DeleteVolume(group, volumeNamed(group, name).rid).code(), 0u);
    // Each deletion is stored by itself, so every store after the first starts from a database
    // that this code wrote and not Windows.
    ASSERT_EQ(storeDatabase(group, disks_.sectors()).code(), 0u);
  }
  // Matches the whole list, brackets included, so a volume that ldmtool still sees besides Volume3
  // fails the test.
  EXPECT_THAT(disks_.ldmtool("show diskgroup " + group.dgGuid), HasSubstr("\"volumes\" : [\n    \"Volume3\"\n  ]"));
  const LdmDiskGroup read = disks_.read();
  EXPECT_EQ(sumOf(read, volumeNamed(read, "Volume3")), "14c044da2d5b626e7bb5fc765aa1f85a");
  for (const Vblk& record : read.records) {
    if (record.kind() == VblkKind::Disk) continue;  // has the number of the last store
    EXPECT_EQ(record.blocks, before.findRecordByRid(record.rid)->blocks) << record.name;
  }
}

TEST_F(WindowsGroup, TakesDisksBackWhoseVolumeWasDeletedWhileTheyWereAway) {
  // The disks on which each volume has a part. They overlap: disks 5 and 7 hold parts of Volume5
  // besides those of Volume3 and Volume4.
  const std::map<std::string, std::vector<std::uint32_t>> volumes = {
      {"Volume1", {1, 2}}, {"Volume3", {5, 6}}, {"Volume4", {7, 8, 9}}, {"Volume5", {3, 5, 7}}};
  for (const auto& [name, ids] : volumes) {
    SCOPED_TRACE(name);
    // Makes the present contents the state to which cutAfter(0) returns at the end of the round.
    // Every round therefore starts with all five volumes.
    for (const auto& image : disks_.images()) image->forgetWrites();
    for (const std::uint32_t id : ids) disks_.take(id);
    LdmDiskGroup group = disks_.read();
    ASSERT_EQ(DeleteVolume(group, volumeNamed(group, name).rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks_.sectors()).code(), 0u);
    for (const std::uint32_t id : ids) disks_.putBack(id);
    for (const std::uint32_t id : ids) {
      // Disks come back one at a time, and each store changes the databases. The group has to be
      // read anew before the next disk is looked up, or the change would start from an old state.
      group = disks_.read();
      ASSERT_EQ(reactivateStalledDisk(group, group.findDiskById(id)->diskRid).code(), 0u) << "disk " << id;
      ASSERT_EQ(storeDatabase(group, disks_.sectors()).code(), 0u);
    }
    group = disks_.read();
    EXPECT_EQ(std::ranges::count(group.disks, LdmDiskType::Dynamic, &LdmDisk::diskType), 9);
    // Checks the volumes that weren't deleted but shared the disks. With disks 5 and 6 away,
    // Volume5 lacks its part on disk 5 and has to work again afterwards. Lost redundancy is
    // allowed here, lost data isn't.
    for (const LdmVolume& volume : group.volumes()) EXPECT_NE(volume.state, LdmVolumeState::Failed) << volume.name;
    for (const auto& image : disks_.images()) image->cutAfter(0);
  }
}

TEST(DiskGroup, GetsVolumesOfEveryLayout) {
  // The sizes expected of layouts with stripes fit 128 sectors a column, rounded down to whole
  // rows. Three striped columns make rows of 384, so 1000 sectors give two rows, 768. RAID-5 on
  // three disks and mirrored stripes on four have two columns of data, rows of 256, and three rows
  // are 768 again.
  const struct {
    LdmVolType type;
    std::uint64_t asked;
    std::vector<std::uint32_t> disks;
    std::uint64_t size;
    std::string judged;  // ldmtool knows no mirrored stripes, and refuses a group with them
  } layouts[] = {{LdmVolType::Simple, 1000, {1}, 1000, "simple"},
                 {LdmVolType::Spanned, 3000, {1, 3}, 3000, "spanned"},
                 {LdmVolType::Striped, 1000, {1, 2, 3}, 768, "striped"},
                 {LdmVolType::Mirrored, 2000, {2, 4}, 2000, "mirrored"},
                 {LdmVolType::Raid5, 1000, {2, 3, 4}, 768, "RAID5"},
                 {LdmVolType::MirroredStripes, 1000, {1, 2, 3, 4}, 768, ""}};
  DynamicDisks disks;
  for (const bool isGpt : {false, true, false, true}) disks.add(isGpt);
  LdmDiskGroup group = disks.makeGroup();
  for (std::uint32_t id = 1; id <= 4; ++id) {  // what a new volume finds on its disks isn't blank
    const std::uint64_t first = group.findDiskById(id)->pubStart();
    // Each sector gets a seed of its own: disk 1 uses 10000 to 17999, disk 2 starts at 20000. No
    // two copies or columns agree by chance, so redundancy found below was made by the store.
    for (std::uint64_t i = 0; i < 8000; ++i) disks.image(id).setSector(first + i, patternOf(1, id * 10000 + i));
  }
  for (const auto& layout : layouts) {
    SCOPED_TRACE(static_cast<unsigned>(layout.type));
    const std::uint64_t rid = create(group, layout.type, layout.asked, layout.disks);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    // The next volume is made in the group as the disks tell it, so each round also checks that a
    // stored group can be changed further.
    group = disks.read();
    const Vblk& record = *group.records.findRecordByRid(rid);
    const LdmVolume volume = group.volumeOf(record);
    EXPECT_EQ(volume.volType, layout.type);
    EXPECT_EQ(volume.size, layout.size);
    EXPECT_EQ(volume.state, LdmVolumeState::Healthy);
    if (hasMirrors(layout.type) || hasParity(layout.type)) {
      EXPECT_TRUE(isRedundant(disks, group, record));
    }
    // Once the mirrored stripes are stored, ldmtool refuses the whole group, the earlier volumes
    // too. That layout has to stay the last of the list.
    if (layout.judged.empty()) continue;
    const std::string shown = disks.ldmtool("show volume " + group.dgGuid + " " + volume.name);
    EXPECT_THAT(shown, HasSubstr("\"type\" : \"" + layout.judged + "\""));
    EXPECT_THAT(shown, HasSubstr("\"size\" : " + std::to_string(layout.size) + ","));
  }
}

TEST(DiskGroup, IsReadByAKernelAsItWasWritten) {
  DynamicDisks disks;
  for (const bool isGpt : {false, true, false}) disks.add(isGpt);
  LdmDiskGroup group = disks.makeGroup();
  std::vector<std::uint64_t> volumes;
  for (const LdmVolType type : {LdmVolType::Spanned, LdmVolType::Striped, LdmVolType::Raid5}) {
    // 1536 fits all three layouts without rounding: 512 for each disk of the spanned volume, four
    // rows of 384 when striped, six rows of 256 with parity.
    volumes.push_back(create(group, type, 1536, {1, 2, 3}));
  }
  volumes.push_back(create(group, LdmVolType::Simple, 1000, {2}));
  // The last volume reaches its form by changes: 1000 sectors are grown to 1500 and then mirrored,
  // so the share for the copy is the new size.
  ASSERT_EQ(GrowVolume(group, volumes.back(), 1500, on(group, {2})).code(), 0u);
  ASSERT_EQ(AddMirror(group, volumes.back(), on(group, {1}, 1500)).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);

  std::vector<std::string> sums;  // as md5sum prints them
  const TemporaryFolder folder;
  for (const std::uint64_t rid : volumes) {
    const Vblk& record = *group.records.findRecordByRid(rid);
    // The rid as the seed gives each volume data of its own, so volumes that the kernel mixes up
    // are noticed.
    const std::vector<std::byte> data = patternOf(record.as<VolumeFields>()->VolSize, static_cast<unsigned>(rid));
    VolumeOfGroup(group, record, disks.sectors()).write(0, data);
    folder.put("data", {reinterpret_cast<const char*>(data.data()), data.size()});
    // Builds the whole line that md5sum prints: sum, two spaces, path. The newline at its end
    // keeps a longer name with the same beginning from matching.
    sums.push_back(outputOf("md5sum < " + (folder / "data")).substr(0, 32) + "  /dev/mapper/ldm_vol_" + group.dgName +
                   '_' + record.name + '\n');
  }
  std::vector<std::string> images;
  for (const auto& image : disks.images()) images.push_back(image->path());
  // The order of the images decides which becomes ubda, ubdb and ubdc. No udev runs in there, so
  // the device mapper library is told to make the nodes in /dev/mapper itself. What ldmtool prints
  // goes to /dev/null.
  const std::string mapped = runInUserModeLinux(
      "dm-mod md-mod xor raid6_pq async_tx async_xor async_pq async_memcpy async_raid6_recov libcrc32c raid456 raid1 "
      "dm-raid",
      images,
      "mount -t sysfs s /sys; mount -t tmpfs t /run; export DM_DISABLE_UDEV=1\n"
      "ldmtool -d /dev/ubda -d /dev/ubdb -d /dev/ubdc create all >/dev/null; md5sum /dev/mapper/ldm_vol_*");
  for (const std::string& sum : sums) EXPECT_THAT(mapped, HasSubstr(sum));
}

/// A change of the volume "Volume1", "Stripe1" or "Raid1" on disks of the five.
struct Change {
  std::string name;
  LdmVolType type;
  std::vector<std::uint32_t> disks;
  // Gets the group and the rid of the volume, which has 1536 sectors before. It changes the group
  // in memory; the caller stores it, which lets a test cut or fail that store.
  std::function<Common::Error(LdmDiskGroup&, std::uint64_t)> change;
  std::uint64_t size;  // afterwards
  LdmVolType typeAfter;
};

// The list is built on the first call and lives until the end, so references into it stay valid.
// CutStore knows its change by the index in this list, also while the tests are being registered.
const std::vector<Change>& changes() {
  static const std::vector<Change> all = {
      {"grow simple in place",
       LdmVolType::Simple,
       {1},
       [](LdmDiskGroup& group, std::uint64_t rid) { return GrowVolume(group, rid, 2500, on(group, {1})); },
       2500,
       LdmVolType::Simple},
      {"grow simple to another disk",
       LdmVolType::Simple,
       {1},
       [](LdmDiskGroup& group, std::uint64_t rid) { return GrowVolume(group, rid, 2500, on(group, {2})); },
       2500,
       LdmVolType::Spanned},
      {"grow striped",
       LdmVolType::Striped,
       {1, 2, 3},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // Growing rounds up to whole rows: 2500 sectors need 7 rows of 3 * 128 = 384, which are
         // 2688.
         return GrowVolume(group, rid, 2500, on(group, {1, 2, 3}));
       },
       2688,
       LdmVolType::Striped},
      {"grow RAID-5",
       LdmVolType::Raid5,
       {1, 2, 3},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // The disks are named in another order than the columns were made in, {1, 2, 3}. Two of
         // three columns hold data, so a row has 256 sectors and 2500 need ten rows, 2560.
         return GrowVolume(group, rid, 2500, on(group, {3, 2, 1}));
       },
       2560,
       LdmVolType::Raid5},
      {"grow mirrored stripes",
       LdmVolType::MirroredStripes,
       {1, 2, 3, 4},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         return GrowVolume(group, rid, 2500, on(group, {1, 2, 3, 4}));
       },
       2560,
       LdmVolType::MirroredStripes},
      {"grow mirror",
       LdmVolType::Mirrored,
       {1, 2},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // Both copies have to grow by 2500 - 1536 = 964 sectors, and 1000 on each disk are
         // enough. The plex number says which copy gets the room of which disk; it counts from 1.
         SpaceRequests space = on(group, {1, 2}, 1000);
         space[0].plexNumber = 1;
         space[1].plexNumber = 2;
         return GrowVolume(group, rid, 2500, space);
       },
       2500,
       LdmVolType::Mirrored},
      {"shrink spanned",
       LdmVolType::Spanned,
       {1, 2},
       [](LdmDiskGroup& group, std::uint64_t rid) { return ShrinkVolume(group, rid, 700); },
       700,
       LdmVolType::Simple},
      {"shrink RAID-5",
       LdmVolType::Raid5,
       {1, 2, 3},
       [](LdmDiskGroup& group, std::uint64_t rid) { return ShrinkVolume(group, rid, 700); },
       768,
       LdmVolType::Raid5},
      {"mirror simple",
       LdmVolType::Simple,
       {1},
       [](LdmDiskGroup& group, std::uint64_t rid) { return AddMirror(group, rid, on(group, {4}, 5000)); },
       1536,
       LdmVolType::Mirrored},
      {"mirror spanned over two disks",
       LdmVolType::Spanned,
       {1, 2},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // Neither share of 1000 holds the 1536 sectors, so the new copy has to be put together
         // from both disks.
         return AddMirror(group, rid, on(group, {4, 5}, 1000));
       },
       1536,
       LdmVolType::Mirrored},
      {"mirror striped",
       LdmVolType::Striped,
       {1, 2},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // A copy of a striped volume needs a disk for each column, here two, and no sizes are
         // given for them.
         return AddMirror(group, rid, on(group, {4, 5}));
       },
       1536,
       LdmVolType::MirroredStripes},
      {"remove mirror",
       LdmVolType::Mirrored,
       {1, 2},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         return RemoveMirror(group, rid, group.findPlexByNumber(*group.records.findRecordByRid(rid), 1)->rid);
       },
       1536,
       LdmVolType::Simple},
      {"replace column",
       LdmVolType::Raid5,
       {1, 2, 3},
       [](LdmDiskGroup& group, std::uint64_t rid) {
         // Columns count from 0, so the middle one moves to disk 4, which has no part of this
         // volume yet.
         return ReplaceRAID5Column(group, rid, 1, group.findDiskById(4)->diskRid);
       },
       1536,
       LdmVolType::Raid5},
  };
  return all;
}

/// Five disks with an empty group. They are partitioned once; each scene leaves them as they were.
class DisksOfScenes {
 public:
  // Partitioning and the empty group come before forgetWrites, which makes them the state that
  // takeBack restores.
  DisksOfScenes() {
    for (const bool isGpt : {false, true, false, true, false}) disks.add(isGpt);
    group = disks.makeGroup();
    forgetWrites();
  }
  void forgetWrites() {
    for (const auto& image : disks.images()) image->forgetWrites();
  }
  // Undoes what was written since the last forgetWrites and then drops the notes of it, so that
  // the next scene counts from zero. The group needs no such step, as each scene changes a copy of
  // its own.
  void takeBack() {
    for (const auto& image : disks.images()) image->cutAfter(0);
    forgetWrites();
  }

  DynamicDisks disks;
  LdmDiskGroup group;
};

/// A volume to change, and others around it so that not all room is in one piece.
struct Scene {
  Scene(DisksOfScenes& place, const Change& change) : place(place), disks(place.disks), group(place.group) {
    // This mirror is made before the volume and the RAID-5 after it, so on disks that they share
    // the volume has a neighbour on both sides and often can't grow in place.
    create(group, LdmVolType::Mirrored, 300, {4, 5});
    volume = create(group, change.type, 1536, change.disks);
    other = create(group, LdmVolType::Raid5, 512, {3, 4, 5});
    EXPECT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    // The data goes in after the store, as storing a new volume may itself write to the volume's
    // room.
    VolumeOfGroup(group, *group.records.findRecordByRid(volume), disks.sectors()).write(0, data);
    VolumeOfGroup(group, *group.records.findRecordByRid(other), disks.sectors()).write(0, otherData);
  }
  // Runs also when a failed assertion leaves the test early, so the next scene finds the disks as
  // they should be.
  ~Scene() { place.takeBack(); }

  /// What of the data is still there; the volume may have been cut.
  bool holdsData() const {
    // Reads the group from the disks and not from the scene's own copy, which is already changed.
    // The answer is therefore right for a store that was cut in the middle as well.
    const LdmDiskGroup read = disks.read();
    const auto holds = [&](std::uint64_t rid, const std::vector<std::byte>& expected) {
      const Vblk* record = read.records.findRecordByRid(rid);
      if (!record) return false;
      // Compares only what both have: 700 sectors after a cut to 700, and the old 1536 after
      // growing, as nothing was written to the new end.
      const std::uint64_t size = std::min(record->as<VolumeFields>()->VolSize, expected.size() / sectorSize);
      const std::vector<std::byte> found = VolumeOfGroup(read, *record, disks.sectors()).read(0, size);
      // Without the check for an empty read, a volume that can't be read would count as unharmed.
      return !found.empty() && std::ranges::equal(found, std::span(expected).first(found.size()));
    };
    return read.isWhollyUnderstood && holds(volume, data) && holds(other, otherData);
  }

  DisksOfScenes& place;
  DynamicDisks& disks;
  LdmDiskGroup group;
  std::uint64_t volume, other;
  // Different seeds, so that the data of one volume can't pass for that of the other.
  std::vector<std::byte> data = patternOf(1536, 1), otherData = patternOf(512, 2);
};

TEST(DiskGroup, KeepsTheDataOfAVolumeThatChanges) {
  DisksOfScenes disks;
  for (const Change& change : changes()) {
    SCOPED_TRACE(change.name);
    Scene scene(disks, change);
    ASSERT_EQ(change.change(scene.group, scene.volume).code(), 0u);
    ASSERT_EQ(storeDatabase(scene.group, scene.disks.sectors()).code(), 0u);
    EXPECT_TRUE(scene.holdsData());

    const LdmDiskGroup read = scene.disks.read();
    const Vblk& record = *read.records.findRecordByRid(scene.volume);
    const LdmVolume volume = read.volumeOf(record);
    EXPECT_EQ(volume.size, change.size);
    EXPECT_EQ(volume.volType, change.typeAfter);
    EXPECT_EQ(volume.state, LdmVolumeState::Healthy);
    if (hasMirrors(volume.volType) || hasParity(volume.volType)) {
      EXPECT_TRUE(isRedundant(scene.disks, read, record));
    }
    if (!isKnownToJudge(read, record)) continue;
    EXPECT_THAT(scene.disks.ldmtool("show volume " + read.dgGuid + " " + volume.name),
                HasSubstr("\"size\" : " + std::to_string(change.size) + ","));
  }
}

/// Notes in which order the disks of a group are written.
class OrderedDisk : public Fdisk::SimpleDisk {
 public:
  // Takes over the size of the image, as callers ask this object for it. The vector is shared by
  // all disks of a store; that is what gives one order across them.
  OrderedDisk(DiskImage& image, std::vector<DiskImage*>& order) : image_(image), order_(order) {
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // One call may be noted by the image as several writes, or as none when it reads. The image is
    // added to the order once for each new note.
    const std::size_t before = image_.writes().size();
    const Common::Error error = image_.io(operation, first, buffer, count);
    order_.insert(order_.end(), image_.writes().size() - before, &image_);
    return error;
  }

 private:
  DiskImage& image_;
  std::vector<DiskImage*>& order_;
};

class CutStore : public testing::TestWithParam<std::size_t> {};

TEST_P(CutStore, KeepsTheDataAfterEachWrite) {
  DisksOfScenes place;
  const Change& change = changes()[GetParam()];
  SCOPED_TRACE(change.name);
  Scene scene(place, change);
  ASSERT_EQ(change.change(scene.group, scene.volume).code(), 0u);
  std::map<DiskImage*, std::size_t> done;
  std::vector<DiskImage*> order;
  std::vector<std::unique_ptr<OrderedDisk>> ordered;
  Fdisk::DM::SectorDisks disks;
  for (const auto& [id, sectors] : scene.disks.sectors()) {
    DiskImage& image = scene.disks.image(id);
    // The scene has written to the image already. Its own store and data end here, and the store
    // under test begins with this index.
    done[&image] = image.writes().size();
    disks[id] = ordered.emplace_back(std::make_unique<OrderedDisk>(image, order)).get();
  }
  ASSERT_EQ(storeDatabase(scene.group, disks).code(), 0u);

  // Brings all images back to the moment before the store. The notes of the later writes are kept,
  // and the loop below replays them.
  for (const auto& [image, writes] : done) image->cutAfter(writes);
  std::size_t bad = 0;
  // Replays the store one write at a time over all disks. With the order A, B, A and counts of 4
  // and 2, it sets A's write 4, B's write 2, then A's write 5. The data is checked before the
  // first write, at every 97th, and after each of the last 150 steps.
  for (std::size_t writes = 0; writes <= order.size(); ++writes) {
    if (writes > 0) {
      DiskImage& image = *order[writes - 1];
      const DiskImage::Write& write = image.writes()[done[&image]++];
      image.setSector(write.sector, write.after);
    }
    // Most writes fill new room, and one is like another.
    if (writes % 97 == 0 || writes + 150 > order.size()) bad += !scene.holdsData();
  }
  EXPECT_EQ(bad, 0u) << "of " << order.size();
}
INSTANTIATE_TEST_SUITE_P(Changes, CutStore, testing::Range(std::size_t{0}, changes().size()));

TEST(DiskGroup, IsRefusedByOthersForNoMoreThanAMomentOfAStore) {
  DynamicDisks disks;
  disks.add();
  LdmDiskGroup group = disks.makeGroup();
  // Leaves only the writes of the store below, so that a count of 0 is the empty group that
  // makeGroup stored.
  disks.image(1).forgetWrites();
  create(group, LdmVolType::Simple, 500, {1});
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const std::vector<DiskImage::Write>& writes = disks.image(1).writes();
  const DatabaseHeads& heads = group.findDiskById(1)->heads;
  for (std::size_t count = 0; count <= writes.size(); ++count) {
    disks.image(1).cutAfter(count);
    const bool isRead = disks.ldmtool("scan").find(group.dgGuid) != std::string::npos;
    // Its VMDB counts the records. They come right before it, a sector each.
    const std::uint64_t last = count == 0 ? 0 : writes[count - 1].sector;
    // The first sector of the area is the VMDB itself and isn't excused. With a start of 100 and a
    // size of 50, a last write to 101 to 149 may leave the group unreadable for ldmtool, one to
    // 100 may not.
    const bool isRecord = last > heads.vblkAreaStart && last < heads.vblkAreaStart + heads.vblkAreaSize;
    EXPECT_TRUE(isRead || isRecord) << count << " of " << writes.size();
  }
}

TEST(DiskGroup, GoesOnAfterAStoreThatWasCut) {
  DisksOfScenes place;
  // It gives room up, which what comes next gets.
  const Change& change = *std::ranges::find(changes(), "remove mirror", &Change::name);
  // Lets the store fail after 0 writes, then after 1, and so on, until one round has enough to
  // finish. The 1 only lets the loop begin.
  for (int writes = 0, failures = 1; failures != 0; ++writes) {
    SCOPED_TRACE(writes);
    Scene scene(place, change);
    // One allowance for all disks together, so the failure can fall on any of them. Below zero it
    // tells that a write was refused, which storeDatabase has to report.
    int left = writes;
    std::vector<std::unique_ptr<FailingDisk>> failing;
    Fdisk::DM::SectorDisks disks;
    for (const auto& [id, sectors] : scene.disks.sectors()) {
      disks[id] = failing.emplace_back(std::make_unique<FailingDisk>(scene.disks.image(id), left)).get();
    }
    ASSERT_EQ(change.change(scene.group, scene.volume).code(), 0u);
    failures = storeDatabase(scene.group, disks).failed();
    if (left < 0) {
      EXPECT_NE(failures, 0) << "a write's failure was hidden";
    }

    // Goes on like a program that is started again: the group comes from the disks, which now take
    // writes, and not from the change that was cut.
    LdmDiskGroup group = scene.disks.read();
    const std::uint64_t rid = create(group, LdmVolType::Mirrored, 200, {3, 1});
    ASSERT_EQ(storeDatabase(group, scene.disks.sectors()).code(), 0u);
    EXPECT_TRUE(scene.holdsData());
    const LdmDiskGroup read = scene.disks.read();
    for (const LdmVolume& volume : read.volumes()) EXPECT_EQ(volume.state, LdmVolumeState::Healthy) << volume.name;
    EXPECT_NE(read.records.findRecordByRid(rid), nullptr);
  }
}

TEST(DiskGroup, ChangesNoVolumeWhoseDiskNobodyKnows) {
  DynamicDisks disks;
  for (int i = 0; i < 2; ++i) disks.add();
  LdmDiskGroup group = disks.makeGroup();
  const std::uint64_t rid = create(group, LdmVolType::Simple, 500, {1});
  // Walks over a copy, as add() changes the records of the group during the loop. Afterwards every
  // subdisk names a disk that the group doesn't have.
  for (Vblk record : Records(group.records)) {
    if (auto* subdisk = record.as<SubdiskFields>()) subdisk->DiskRID = Rid(9999);
    group.records.add(std::move(record));
  }
  EXPECT_TRUE(AddMirror(group, rid, {{group.findDiskById(2)->diskRid, 500}}).failed());
}

TEST(DiskGroup, DoesntTrustADiskThatWasAway) {
  DynamicDisks disks;
  for (int i = 0; i < 4; ++i) disks.add(i % 2 == 1);
  LdmDiskGroup group = disks.makeGroup();
  // All three volumes have a part on disk 1, which is taken below. The deleted one lies on it
  // alone.
  const std::uint64_t mirror = create(group, LdmVolType::Mirrored, 1000, {1, 2});
  const std::uint64_t raid = create(group, LdmVolType::Raid5, 1024, {1, 3, 4});
  const std::uint64_t deleted = create(group, LdmVolType::Simple, 500, {1});
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);

  disks.take(1);
  group = disks.read();
  ASSERT_EQ(DeleteVolume(group, deleted).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const std::vector<std::byte> data = patternOf(1000, 3);
  for (const std::uint64_t rid : {mirror, raid}) {
    // The write throws, but the disks that are present do get the data: it is read back after disk
    // 1 returns. For the mirror it is the whole volume, for RAID-5 the first 1000 of 1024 sectors.
    VolumeOfGroup volume(group, *group.records.findRecordByRid(rid), disks.sectors());
    EXPECT_THROW(volume.write(0, data), std::runtime_error) << "a part of it doesn't get the data";
  }

  disks.putBack(1);
  group = disks.read();
  // Disk 1 comes back with an older database that still has this volume. The newer one on the
  // other disks has to win.
  EXPECT_EQ(group.records.findRecordByRid(deleted), nullptr);
  for (const std::uint64_t rid : {mirror, raid}) {
    const Vblk& record = *group.records.findRecordByRid(rid);
    // The disk is there again, but its part lacks what was written meanwhile. Until the volume is
    // reactivated, reads have to use the other copy or the parity.
    EXPECT_EQ(group.GetVolumeState(record), LdmVolumeState::FailedRedundancy);
    EXPECT_EQ(VolumeOfGroup(group, record, disks.sectors()).read(0, 1000), data);
    ASSERT_EQ(ReactivateVolume(group, rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    group = disks.read();
    // Looks the record up once more, as the assignment to group ended the life of what record
    // referred to.
    EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(rid)), LdmVolumeState::Healthy);
    EXPECT_TRUE(isRedundant(disks, group, *group.records.findRecordByRid(rid)));
  }
}

TEST(DiskGroup, IsLeftAloneWhereItIsntUnderstood) {
  DynamicDisks disks;
  disks.add();
  disks.add();
  LdmDiskGroup group = disks.makeGroup();
  const std::uint64_t rid = create(group, LdmVolType::Simple, 500, {1});
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);

  // Somebody else stores the group meanwhile.
  LdmDiskGroup stale = disks.read(), other = stale;
  ASSERT_EQ(DeleteVolume(other, rid).code(), 0u);
  ASSERT_EQ(storeDatabase(other, disks.sectors()).code(), 0u);
  ASSERT_EQ(ShrinkVolume(stale, rid, 100).code(), 0u);
  EXPECT_EQ(checkUnchanged(stale, disks.sectors()).code(), Fdisk::ErrorCode::tablesChanged);
  EXPECT_EQ(storeDatabase(stale, disks.sectors()).code(), Fdisk::ErrorCode::tablesChanged);

  // A record of a later version. On one disk alone it's damage, and the others are whole.
  const LdmDisk& disk = other.disks.front();
  // The area begins with the VMDB, so the first record is one sector further.
  const std::uint64_t place = disk.heads.vblkAreaStart + 1;
  std::vector<std::byte> sector = disks.image(disk.id).sector(place);
  sector[sizeof(VblkHeader) + 3] = std::byte{0x94};
  disks.image(disk.id).setSector(place, sector);
  EXPECT_TRUE(disks.read().isWhollyUnderstood);
  // With the same sector on every disk, no whole copy of the database is left, and the group must
  // count as not understood. Both making a volume and storing are then refused.
  for (const LdmDisk& member : other.disks) disks.image(member.id).setSector(member.heads.vblkAreaStart + 1, sector);
  group = disks.read();
  EXPECT_FALSE(group.isWhollyUnderstood);
  std::uint64_t made = 0;
  const VolumeRequest request{.size = 100, .space = {{.diskRid = group.disks.front().diskRid}}};
  EXPECT_EQ(CreateVolume(group, request, made).code(), Fdisk::ErrorCode::ldmGroupNotUnderstood);
  EXPECT_EQ(storeDatabase(group, disks.sectors()).code(), Fdisk::ErrorCode::ldmGroupNotUnderstood);
}

TEST(DiskGroup, KeepsAColumnOfADiskThatLeaves) {
  DynamicDisks disks;
  for (int i = 0; i < 4; ++i) disks.add();
  LdmDiskGroup group = disks.makeGroup();
  const std::uint64_t raid = create(group, LdmVolType::Raid5, 1024, {1, 2, 3});
  const std::uint64_t mirror = create(group, LdmVolType::Mirrored, 500, {1, 4});
  const std::uint64_t simple = create(group, LdmVolType::Simple, 500, {1});
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);

  const std::uint64_t diskRid = group.findDiskById(1)->diskRid;
  // The plain removal refuses a disk that still has parts of volumes. removeDisk deals with them
  // first: the RAID-5 volume goes on without a column, the mirror keeps its copy on disk 4, and
  // the simple volume is deleted.
  EXPECT_EQ(removeDiskFromGroup(group, diskRid).code(), Fdisk::ErrorCode::ldmDiskNotEmpty);
  ASSERT_EQ(removeDisk(group, diskRid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(1);
  group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(raid)), LdmVolumeState::FailedRedundancy);
  EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(mirror)), LdmVolumeState::Healthy);
  EXPECT_EQ(group.records.findRecordByRid(simple), nullptr);
  // Disk 1 was named first for the RAID-5 volume, so its column is 0. The contents on disk 4 have
  // to be computed from the two other columns.
  ASSERT_EQ(ReplaceRAID5Column(group, raid, 0, group.findDiskById(4)->diskRid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  EXPECT_TRUE(isRedundant(disks, group, *group.records.findRecordByRid(raid)));
}

TEST(DiskGroup, RefusesWhatWouldLoseData) {
  DynamicDisks disks;
  for (int i = 0; i < 5; ++i) disks.add();
  LdmDiskGroup group = disks.makeGroup();
  const auto diskRid = [&](std::uint32_t id) { return group.findDiskById(id)->diskRid; };
  const std::uint64_t mirror = create(group, LdmVolType::Mirrored, 1000, {1, 2});
  const std::uint64_t raid = create(group, LdmVolType::Raid5, 1024, {1, 2, 3});
  const std::uint64_t striped = create(group, LdmVolType::Striped, 1024, {4, 5});
  // The mirror should grow by 100 sectors only, but the share asked of each disk is far more than
  // it has. That is refused and not quietly reduced.
  SpaceRequests tooMuch = on(group, {1, 2}, 100'000'000);
  for (std::uint32_t plex = 0; plex < 2; ++plex) tooMuch[plex].plexNumber = plex + 1;
  EXPECT_EQ(GrowVolume(group, mirror, 1100, tooMuch).code(), Fdisk::ErrorCode::ldmNotEnoughSpace);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(2);
  group = disks.read();

  // Finds the rid of the copy on a disk by way of its plex number. The volume is looked up at each
  // call, as the group changes between the calls.
  const auto plexOn = [&](std::uint32_t id) {
    const Vblk& volume = *group.records.findRecordByRid(mirror);
    return group.findPlexByNumber(volume, group.plexNumberOnDisk(volume, diskRid(id)))->rid;
  };
  using namespace Fdisk::ErrorCode;
  // Counted before the refusals and compared after them: a change that is refused must leave no
  // records behind.
  const std::size_t records = group.records.size();
  const std::uint32_t missing = group.disks.back().id;
  ASSERT_EQ(group.disks.back().diskType, LdmDiskType::Missing);
  // With disk 2 away, the copy on disk 1 is the only one that can be read. The last line of the
  // test shows that the missing copy may go.
  EXPECT_EQ(RemoveMirror(group, mirror, plexOn(1)).code(), ldmVolumeFailed);
  EXPECT_EQ(ReplaceRAID5Column(group, raid, 0, diskRid(4)).code(), ldmVolumeFailed) << "column 1 is lost already";
  // Disk 3 has a column of this volume already. Two columns on one disk would both be lost with
  // it.
  EXPECT_EQ(ReplaceRAID5Column(group, raid, 1, diskRid(3)).code(), ldmNoSuchDisk);
  EXPECT_EQ(ReplaceRAID5Column(group, raid, 1, diskRid(missing)).code(), ldmDiskMissing);
  EXPECT_EQ(AddMirror(group, raid, on(group, {4}, 1024)).code(), ldmWrongVolumeType);
  EXPECT_EQ(AddMirror(group, mirror, on(group, {1}, 1000)).code(), ldmNoSuchDisk);
  // The volume has two columns and only one disk is offered, so its stripes can't be mirrored.
  // Growing it on one disk fails for the same reason.
  EXPECT_EQ(AddMirror(group, striped, on(group, {1})).code(), ldmBadParameter);
  EXPECT_EQ(GrowVolume(group, striped, 100'000'000, on(group, {4, 5})).code(), ldmNotEnoughSpace);
  EXPECT_EQ(GrowVolume(group, striped, 2000, on(group, {4})).code(), ldmBadParameter);
  EXPECT_EQ(GrowVolume(group, raid, 2000, on(group, {1, missing, 3})).code(), ldmDiskMissing);
  // The size is the one that the volume has already, which is no shrinking.
  EXPECT_EQ(ShrinkVolume(group, raid, 1024).code(), ldmBadParameter);
  EXPECT_EQ(group.records.size(), records);

  // Makes a volume whose plex has no subdisk left, as a damaged group could have. The changes have
  // to refuse it and not look for a first extent that isn't there.
  const std::uint64_t empty = create(group, LdmVolType::Simple, 500, {4});
  const Vblk& plex = *group.records.childrenOf(*group.records.findRecordByRid(empty)).front();
  group.records.deleteRecordByRid(group.records.childrenOf(plex).front()->rid);
  EXPECT_EQ(ShrinkVolume(group, empty, 100).code(), ldmWrongVolumeType);
  EXPECT_EQ(GrowVolume(group, empty, 1000, on(group, {4})).code(), ldmWrongVolumeType);
  EXPECT_EQ(AddMirror(group, empty, on(group, {5}, 500)).code(), ldmWrongVolumeType);
  EXPECT_EQ(RemoveMirror(group, mirror, plexOn(missing)).code(), 0u);
}

TEST(DynamicDisk, IsNoneAnyMoreWithTheImageOfAnotherDisk) {
  DynamicDisks disks;
  const std::uint32_t id = disks.add(true, 65536);
  disks.makeGroup();
  // A smaller image with an ordinary partition table is put over the start of the dynamic disk.
  // Everything from sector 16384 on stays, so remains of the larger disk are still at its end.
  DiskImage image(16384);
  image.sfdisk("label: gpt\n2048,1000");
  DiskImage& disk = disks.image(id);
  disk.put(image, 0);
  // Sectors 1 and 16383 are the GPT header of the smaller image and its backup. With both blank,
  // nothing but the rest of the image and the old remains can decide, and the disk must still
  // count as basic.
  for (const std::uint64_t lost : {1, 16383}) disk.setSector(lost, std::vector<std::byte>(sectorSize));
  EXPECT_EQ(detectDiskStyle(id, disk).diskType, LdmDiskType::Basic);
}

}  // namespace
