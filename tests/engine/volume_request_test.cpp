// Which disks of a group give how much room to a new dynamic volume.
#include "engine/bridge/volume_request.h"

#include <gtest/gtest.h>

#include "engine/bridge/create_dynamic_volume.h"
#include "engine/bridge/volume_holders.h"
#include "engine/bridge/volume_record.h"
#include "engine/model/holders.h"
#include "engine/model_support.h"
#include "fdisk/core/driver.h"
#include "fdisk/ldm/records.h"

using namespace Fdisk::Old;
using Fdisk::LdmOpRequest;
using Fdisk::LdmVolType;

TEST(VolumeRequest, TakesTheWantedDisksOrThoseWithRoom) {
  // Both are true, so that !exact and !partial can name the opposite in the table.
  constexpr bool exact = true, partial = true;
  // Room is handed out in units of 2048. In the first case 5000 becomes 4096, which disk 1 with
  // its 3000 can't hold, so disk 2 gives it although disk 1 was wanted. The spanned 5000 becomes 3
  // * 2048 = 6144: disk 3 gives 2048 and disk 1 the other 4096.
  const struct {
    const char* what;
    LdmVolType layout;
    std::uint64_t size;
    DiskSet preferred;
    FreeSpace free;
    bool isExact, mayBePartial;
    std::deque<LdmOpRequest> requests;  // none: there is no room
    // This need not be the sum of the requests: RAID-5 spends one disk's share on parity, so three
    // times 2048 give 4096, and the halves of a mirror count once. Stripes do add up: 6000 on two
    // disks is 3000 each, made 4096, thus 8192.
    std::uint64_t volumeSize;
  } cases[] = {
      {"rounded", LdmVolType::Simple, 5000, {1}, {{1, 3000}, {2, 8000}}, !exact, partial, {{2, 4096}}, 4096},
      {"as wanted, not the largest",
       LdmVolType::Simple,
       4096,
       {2},
       {{2, 8000}, {5, 9000}},
       !exact,
       partial,
       {{2, 4096}},
       4096},
      {"what there is", LdmVolType::Simple, 10000, {}, {{1, 100}, {3, 9000}}, exact, partial, {{3, 8192}}, 8192},
      {"never nothing", LdmVolType::Simple, 10000, {}, {{1, 1000}}, exact, partial, {}, 0},
      {"no disks", LdmVolType::Simple, 10000, {}, {}, !exact, partial, {}, 0},
      {"in pieces",
       LdmVolType::Spanned,
       5000,
       {},
       {{1, 10000}, {3, 3000}},
       !exact,
       partial,
       {{3, 2048}, {1, 4096}},
       6144},
      {"of nothing", LdmVolType::Spanned, 0, {}, {{1, 5000}}, !exact, partial, {}, 0},
      {"in too few", LdmVolType::Spanned, 50000, {}, {{1, 5000}}, !exact, !partial, {}, 0},
      {"in as many as there are", LdmVolType::Spanned, 50000, {}, {{1, 5000}}, !exact, partial, {{1, 4096}}, 4096},
      {"striped",
       LdmVolType::Striped,
       6000,
       {1, 2, 3},
       {{1, 2048}, {2, 9000}, {3, 2048}},
       !exact,
       partial,
       {{1, 2048}, {2, 2048}, {3, 2048}},
       6144},
      {"fewer stripes",
       LdmVolType::Striped,
       6000,
       {1, 2, 3},
       {{1, 5000}, {2, 5000}, {3, 1000}},
       !exact,
       partial,
       {{1, 4096}, {2, 4096}},
       8192},
      {"RAID-5",
       LdmVolType::Raid5,
       4000,
       {1, 2, 3},
       {{1, 2048}, {2, 2048}, {3, 2048}},
       !exact,
       partial,
       {{1, 2048}, {2, 2048}, {3, 2048}},
       4096},
      {"RAID-5 on two disks", LdmVolType::Raid5, 4000, {1, 2}, {{1, 9000}, {2, 9000}}, !exact, partial, {}, 0},
      {"mirrored",
       LdmVolType::Mirrored,
       2048,
       {4, 9},
       {{4, 5000}, {7, 5000}},
       !exact,
       partial,
       {{4, 2048, 0}, {7, 2048, 1}},
       2048},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    resizer::PartitionDescriptor wanted;
    wanted.layout = c.layout;
    wanted.plexes.emplace_back();
    // The wanted disks are passed as pieces of the only plex, which stays without pieces if there
    // is no preference.
    for (const std::uint32_t disk : c.preferred) wanted.plexes[0].pieces.push_back({0, 1, disk});
    const std::unique_ptr<Request> request = makeRequest(wanted, c.free, c.size, c.isExact, c.mayBePartial);
    ASSERT_TRUE(request);
    EXPECT_EQ(request->build().code(), c.requests.empty() ? noRoomForVolume : 0);
    if (c.requests.empty()) continue;
    EXPECT_EQ(request->requests(), c.requests);
    EXPECT_EQ(request->volumeSize(), c.volumeSize);
  }
}

TEST(SingleMemberMirror, HasEachHalfInOnePiece) {
  const TestModel model;
  disk_easy_vol group(nullptr, "group", "", layoutDynamic);
  // One piece in each half is not enough: mirrored stripes with the same pieces don't count,
  // because of their type.
  const struct {
    LdmVolType type;
    std::vector<std::size_t> pieces;  // of the plexes
    bool isOne;
  } cases[] = {{LdmVolType::Mirrored, {1, 1}, true},
               {LdmVolType::Mirrored, {1, 2}, false},
               {LdmVolType::MirroredStripes, {1, 1}, false},
               {LdmVolType::Simple, {1}, false}};
  for (const auto& c : cases) {
    resizer::PartitionDescriptor descriptor;
    descriptor.volumeType = c.type;
    for (const std::size_t count : c.pieces) descriptor.plexes.emplace_back().pieces.resize(count);
    const LdmHolder volume(&group, {}, 1, descriptor, nullptr, {});
    // Starts out as the wrong answer, so the function has to write the right one for the check to
    // pass.
    bool answer = !c.isOne;
    EXPECT_TRUE(isSingleMemberMirror(&volume, answer).ok());
    EXPECT_EQ(answer, c.isOne);
  }
  bool answer = true;
  EXPECT_EQ(isSingleMemberMirror(nullptr, answer).code(), 0x100159u);
}

TEST(PlannedVolume, GivesItsRoomBackWhereItTookIt) {
  const TestModel model;
  disk_easy_vol group(nullptr, "group", "", layoutDynamic);
  // 30720 doesn't fit into the first extent of 20480 but does into the second of 40000. The volume
  // to imitate lies at 100000, outside both, so room given back there would show. After the
  // removal the two extents have to be as before.
  const std::vector<VolumeExtent> free = {{1, 0, 2048, 20480}, {1, 0, 50000, 40000}};
  holderListAppend(group.holders, std::make_unique<LdmFreeSpace>(&group, Common::Guid(), free));
  const LdmHolder like(&group, {{1, 0, 100000, 30720}}, 30720, {}, nullptr, {});
  Common::Error reason;
  holder* planned = createDynamicVolume(false, like, {}, 30720, group, reason);
  ASSERT_TRUE(planned);
  ASSERT_TRUE(planned->removeSelf(0).ok());
  EXPECT_TRUE(sameExtentSet(group.holders.head->getExtents(), free));
}

TEST(VolumeMember, IsFoundByItsDisksIdentityAndOfSeveralByItsNumber) {
  MemoryDisk medium(64);
  const TestModel model({&medium, &medium, &medium, &medium});
  // Disks 2 and 3 share the identity 7, and there the noted number decides. Otherwise the identity
  // comes first: 8 leads to disk 4 though number 1 was noted, and 9 finds nothing although disk 1
  // exists.
  const std::uint64_t identities[] = {0, 7, 7, 8};
  for (std::uint32_t i = 0; i < 4; ++i) model.disk(i + 1).identity = identities[i];
  const struct {
    std::uint32_t noted;  // by the disk's number, with the identity
    std::uint64_t identity;
    std::uint32_t found;  // 0: none
  } cases[] = {{1, 0, 1}, {2, 7, 2}, {3, 7, 3}, {1, 8, 4}, {1, 9, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.found);
    const VolumeRecord::Member member{.disk = model.disk(c.noted).getNumber(), .identity = c.identity};
    EXPECT_EQ(findDiskOf(member), c.found ? &model.disk(c.found) : nullptr);
    VolumeRecord request;
    request.plexes.push_back({.members = {member}});
    // Unpacking has to fail for exactly those records whose member has no disk, rather than leave
    // the member out.
    EXPECT_EQ(Fdisk::resultOf([&] { unpackVolumeRecord(request); }).failed(), c.found == 0);
  }
}
