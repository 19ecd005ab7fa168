// Dynamic disks that the Virtual Disk Service changes for the program.
#include <gmock/gmock.h>

#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/vds/client.h"
#include "support/disk_service.h"

namespace {

using namespace Fdisk::Vds;
using namespace Fdisk::ErrorCode;
using Fdisk::LdmVolType;
using Fdisk::Ldm::LdmDiskGroup;
using testing::ElementsAre;
using testing::HasSubstr;

// Second arguments for chooseLdmWay. With a permitted request on Windows' own group the first
// leads to the service and the second to Unavailable, while 0 and 0x40 in the last test lead to
// OwnDatabase.
constexpr std::uint32_t windowsServer = 0x3EE, windowsWithoutService = 0x16;

// Three dynamic disks in one group, with the fake service and the client working on the same
// DynamicDisks. Members are built in the order of their declaration, so disks_ has to stay in
// front of service_ and client_.
class DiskService : public testing::Test {
 protected:
  // client_ is built before this body runs, so it is handed computer_ and numbers_ while both are
  // still empty; they get their contents only here.
  DiskService() {
    for (std::uint32_t id = 1; id <= 3; ++id) {
      disks_.add();
      numbers_[id] = id + 10;  // one more than Windows counts
    }
    disks_.makeGroup();
    // Reads the group from the sectors, so it has to follow makeGroup.
    computer_ = Fdisk::Ldm::startLdm(disks_.sectors());
  }
  // Looked up at each call: once a test inserts another group at the front, this returns that one.
  LdmDiskGroup& group() { return computer_.groups.front(); }
  Fdisk::Ldm::VolumeRequest request(LdmVolType type, std::uint64_t sectorsEach) {
    Fdisk::Ldm::VolumeRequest asked{.type = type};
    // A simple volume lies on disk 1 alone, the other types on all three. The size counts for each
    // disk: 500 for a spanned volume asks for 3 * 500 = 1500 sectors.
    for (std::uint32_t id = 1; id <= (type == LdmVolType::Simple ? 1 : 3); ++id) {
      asked.space.push_back({.diskRid = group().findDiskById(id)->diskRid, .size = sectorsEach});
    }
    return asked;
  }

  DynamicDisks disks_;
  std::map<std::uint32_t, std::uint32_t> numbers_;
  Fdisk::Ldm::LdmComputer computer_;
  FakeDiskService service_{disks_};
  VdsClient client_{computer_, disks_.sectors(), numbers_};
};

TEST_F(DiskService, ChangesVolumes) {
  ASSERT_EQ(client_.initVds(), LdmWay::Vds);
  const struct {
    LdmVolType type;
    std::uint64_t each;
    std::string judged;
  } volumes[] = {{LdmVolType::Simple, 1000, "simple"},
                 {LdmVolType::Spanned, 500, "spanned"},
                 {LdmVolType::Striped, 512, "striped"},
                 {LdmVolType::Mirrored, 300, "mirrored"},
                 {LdmVolType::Raid5, 256, "RAID5"}};
  for (const auto& expected : volumes) {
    SCOPED_TRACE(expected.judged);
    std::uint64_t rid = 0;
    ASSERT_EQ(client_.VdsCreateVolume(group(), request(expected.type, expected.each), rid).code(), 0u);
    // The new record must be in memory before the scan. Its luid is kept because the volume is
    // looked up by it once the group has been read again.
    const std::uint32_t luid = group().records.findRecordByRid(rid)->luid;
    Fdisk::Ldm::scanDiskGroup(group(), disks_.sectors());
    ASSERT_TRUE(group().findVolumeByLuid(luid)) << "callers know it by that";
    const std::string name = group().findVolumeByLuid(luid)->name;
    EXPECT_THAT(disks_.ldmtool("show volume " + group().dgGuid + " " + name), HasSubstr(expected.judged));

    const LdmWayRequest change{.windowsWayAllowed = true, .group = &group(), .volumeRid = rid};
    EXPECT_EQ(client_.chooseLdmWay(change, windowsServer), LdmWay::Vds);
    // A bare letter has to reach the service as a root, "K:\", and a folder as it stands; the
    // check behind the loop compares both.
    EXPECT_EQ(client_.addVdsAccessPath(group(), rid, "K").code(), 0u);
    EXPECT_EQ(client_.addVdsAccessPath(group(), rid, "C:\\mounted").code(), 0u);
    group().isWhollyUnderstood = expected.type != LdmVolType::Simple;  // Windows knows more of it then
    EXPECT_EQ(client_.deleteVdsVolume(group(), rid).code(), 0u);
    // The deletion must show in the records in memory and in those read afresh from the disks.
    EXPECT_EQ(group().records.findRecordByRid(rid), nullptr);
    EXPECT_EQ(disks_.read().records.findRecordByRid(rid), nullptr);
  }
  // Keeps the two paths of the first volume; those of later rounds would make ElementsAre fail.
  service_.paths.resize(2);
  EXPECT_THAT(service_.paths, ElementsAre("K:\\", "C:\\mounted"));
}

TEST_F(DiskService, MovesDisks) {
  ASSERT_EQ(client_.initVds(), LdmWay::Vds);
  EXPECT_EQ(client_.moveDiskToNewPack(*group().findDiskById(2)).code(), 0u);
  service_.wantsRestart = true;
  // The wish for a restart comes back as a code of its own, yet the move counts as made: the
  // service has noted two.
  EXPECT_EQ(client_.moveDiskToGroupPack(group(), *group().findDiskById(3)).code(), windowsNeedsRestart);
  ASSERT_EQ(service_.moved.size(), 2u);
  EXPECT_EQ(service_.moved.front(), "2 to n");
}

TEST_F(DiskService, TellsGroupsApartWhoseNamesBeginAlike) {
  ASSERT_EQ(client_.initVds(), LdmWay::Vds);
  const Id pack = client_.bindingOf(group());
  const std::string packsName = group().dgName.substr(0, 5);  // Windows cuts it
  LdmDiskGroup longer = group();
  longer.groupNumber = 2;  // the GUID can be the same
  group().dgName = packsName;
  // The copy with the uncut name goes first, so taking the first name that begins like the pack's
  // would bind the wrong group. From here on group() is the copy, hence the indexes below.
  computer_.groups.insert(computer_.groups.begin(), longer);
  EXPECT_EQ(client_.bindVds().code(), 0u);
  EXPECT_EQ(client_.bindingOf(computer_.groups[0]), Id());
  EXPECT_EQ(client_.bindingOf(computer_.groups[1]), pack);
}

TEST_F(DiskService, TellsItsFailures) {
  std::uint64_t rid = 0;
  // Without initVds there is no context yet, and each call has its own code for that.
  EXPECT_EQ(client_.bindVds().code(), vdsNoContext);
  EXPECT_EQ(client_.moveDiskToNewPack(group().disks.front()).code(), vdsNewPackWithoutContext);
  service_.isInstalled = false;
  EXPECT_EQ(client_.initVds(), LdmWay::OwnDatabase);
  EXPECT_EQ(vdsStartCount, 0u);
  service_.isInstalled = true;
  service_.hasProvider = false;
  EXPECT_EQ(client_.initVds(), LdmWay::OwnDatabase);
  EXPECT_EQ(client_.bindVds().code(), vdsNoService);
  // vdsStartCount is no member of the fixture, so it is set back by hand before the service is
  // started anew.
  releaseVdsContext();
  vdsStartCount = 0;
  service_.hasProvider = true;
  ASSERT_EQ(client_.initVds(), LdmWay::Vds);

  EXPECT_EQ(client_.VdsCreateVolume(group(), request(LdmVolType::MirroredStripes, 100), rid).code(), ldmWayRefused);
  EXPECT_EQ(client_.VdsCreateVolume(group(), request(LdmVolType::Raid5, 1), rid).code(), vdsCreateFailed);
  ASSERT_EQ(client_.VdsCreateVolume(group(), request(LdmVolType::Simple, 100), rid).code(), 0u);
  // From here on the service fails each change. The volume made above must keep its record, and an
  // unknown rid still gets its own code instead of vdsDeleteFailed.
  service_.resultOfChanges = -5;
  EXPECT_EQ(client_.deleteVdsVolume(group(), rid).code(), vdsDeleteFailed);
  EXPECT_NE(group().records.findRecordByRid(rid), nullptr);
  EXPECT_EQ(client_.addVdsAccessPath(group(), rid, "K").code(), vdsAccessPathFailed);
  EXPECT_EQ(client_.moveDiskToNewPack(group().disks.front()).code(), vdsCreatePackFailed);
  EXPECT_EQ(client_.deleteVdsVolume(group(), 4711).code(), vdsNoVolumeToDelete);
}

TEST_F(DiskService, IsOnlyAskedForWindowsOwnGroup) {
  const LdmDiskGroup foreign;
  const LdmWayRequest change{.windowsWayAllowed = true, .group = &group()}, forbidden{.group = &group()};
  EXPECT_EQ(client_.chooseLdmWay(change, 0), LdmWay::OwnDatabase);
  EXPECT_EQ(client_.chooseLdmWay(change, 0x40), LdmWay::OwnDatabase);
  // A group that isn't Windows' own needs no permission, as the program writes its database
  // itself.
  EXPECT_EQ(client_.chooseLdmWay({.group = &foreign}, windowsServer), LdmWay::OwnDatabase);
  EXPECT_EQ(client_.chooseLdmWay({}, windowsServer), LdmWay::OwnDatabase);
  EXPECT_EQ(client_.chooseLdmWay(forbidden, windowsServer), LdmWay::Refused);
  // One group of Windows' own is enough to refuse, even as the other group and with permission
  // given.
  EXPECT_EQ(client_.chooseLdmWay({.windowsWayAllowed = true, .group = &foreign, .otherGroup = &group()}, windowsServer),
            LdmWay::Refused);
  EXPECT_EQ(client_.chooseLdmWay(change, windowsWithoutService), LdmWay::Unavailable);
  // None of the answers so far may have started the service; the next one is the first that needs
  // it.
  EXPECT_EQ(vdsStartCount, 0u);
  EXPECT_EQ(client_.chooseLdmWay(change, windowsServer), LdmWay::Vds);
  const LdmWayRequest unknown{.windowsWayAllowed = true, .group = &group(), .volumeRid = 4711};
  EXPECT_THROW(client_.chooseLdmWay(unknown, windowsServer), Fdisk::Ldm::Error);
}

}  // namespace
