// Where new dynamic volumes go when nobody says so, and which of them Windows would make.
#include <gmock/gmock.h>

#include "fdisk/ldm/group/allocation.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/ldm/group/create_check.h"

namespace {

using namespace Fdisk::Ldm;
using Fdisk::LdmVolType;

/// Disks with the RIDs 1, 2 and so on, and as much free space.
LdmDiskGroup groupOf(const std::vector<std::uint64_t>& freeSpaces) {
  // The position in the list becomes both the id and the RID, and the one free extent of a disk
  // starts at sector 100. The expected disks in the tests below are therefore positions counted
  // from 1.
  LdmDiskGroup group;
  group.isRootDg = true;
  for (const std::uint64_t free : freeSpaces) {
    LdmDisk& disk = group.disks.emplace_back();
    // The size is read after the new disk has been appended, so the first one gets 1 and not 0.
    disk.id = static_cast<std::uint32_t>(group.disks.size());
    disk.diskRid = disk.id;
    disk.diskType = LdmDiskType::Dynamic;
    disk.partitionalArea = {{100, free}};
  }
  return group;
}

TEST(FreeExtents, AreCutAndChosen) {
  // The extent covers sectors 100 to 1099. Cutting 300 to 399 leaves 200 sectors at 100 and 700 at
  // 400, and cutting 600 to 699 splits the latter into 200 at 400 and 400 at 700.
  Extents free = {{100, 1000}};
  CutRegion(free, 300, 100);
  CutRegion(free, 600, 100);
  // A region behind the last extent changes nothing.
  CutRegion(free, 2000, 5);
  EXPECT_EQ(free, (Extents{{100, 200}, {400, 200}, {700, 400}}));
  // Without a window, 150 gets the first extent that is large enough, and 1000, which fits
  // nowhere, gets the largest. A window clips what is found: 800 with 100 gives just that part of
  // the last extent. A window of length 0 has no end, so from 500 the rest of the second extent is
  // found. The window at 610 lies wholly in a gap and finds an empty extent.
  const struct {
    std::uint64_t size;
    Extent window, found;
  } searches[] = {{150, {}, {100, 200}},        {300, {}, {700, 400}},      {1000, {}, {700, 400}},
                  {50, {800, 100}, {800, 100}}, {50, {500, 0}, {500, 100}}, {50, {610, 50}, {}},
                  {50, {0, 0}, {100, 200}}};
  for (const auto& search : searches) {
    EXPECT_EQ(findFreeExtent(free, search.size, search.window), search.found) << search.size;
  }
  // Start and length together exceed 64 bits here. The cut has to reach to the end all the same
  // and leave only sectors 100 to 149.
  CutRegion(free, 150, ~std::uint64_t{0});
  EXPECT_EQ(free, (Extents{{100, 50}}));
}

TEST(Allocation, ChoosesDisks) {
  using Chosen = std::vector<std::tuple<std::uint64_t, std::uint64_t, std::uint32_t, std::uint32_t>>;  // plex, column
  const struct {
    LdmVolType type;
    std::vector<std::uint64_t> free;
    std::uint64_t size;
    // With 4, a simple volume of 20 goes to the disk with 50 free, and with bestFit to the one
    // with 30, which leaves the least over. With spread, 10 sectors on three disks become 4, 3 and
    // 3.
    std::uint32_t strategy;
    Chosen chosen;
  } requests[] = {
      {LdmVolType::Simple, {10, 50, 30}, 20, 4, {{2, 20, 0, 0}}},
      {LdmVolType::Simple, {10, 50, 30}, 20, bestFit, {{3, 20, 0, 0}}},
      {LdmVolType::Simple, {10, 50, 30}, 60, 4, {}},
      {LdmVolType::Spanned, {60, 30, 80}, 100, 4, {{1, 20, 0, 0}, {3, 80, 0, 0}}},
      {LdmVolType::Spanned, {60, 30, 80}, 100, bestFit, {{2, 20, 0, 0}, {3, 80, 0, 0}}},
      {LdmVolType::Spanned, {60, 30, 80}, 70, 4, {{1, 0, 0, 0}, {3, 70, 0, 0}}},
      {LdmVolType::Spanned, {100, 100, 100}, 10, spread, {{1, 4, 0, 0}, {2, 3, 0, 0}, {3, 3, 0, 0}}},
      {LdmVolType::Spanned, {100}, 10, 4, {}},
      {LdmVolType::Striped, {100, 100, 10}, 150, 4, {{1, 80, 0, 0}, {2, 80, 0, 1}}},
      {LdmVolType::Striped, {100, 90, 100}, 48, spread, {{1, 16, 0, 0}, {2, 16, 0, 1}, {3, 16, 0, 2}}},
      {LdmVolType::Mirrored, {90, 100, 80}, 70, bestFit, {{1, 70, 0, 0}, {3, 70, 1, 0}}},
      {LdmVolType::Mirrored, {100, 10}, 70, 4, {}},
      {LdmVolType::Raid5, {100, 100, 100, 100}, 64, 4, {{1, 32, 0, 0}, {2, 32, 0, 1}, {3, 32, 0, 2}}},
      {LdmVolType::MirroredStripes,
       {100, 10, 100, 100, 100},
       64,
       4,
       {{1, 32, 0, 0}, {3, 32, 0, 1}, {4, 32, 1, 0}, {5, 32, 1, 1}}},
  };
  for (const auto& expected : requests) {
    const LdmDiskGroup group = groupOf(expected.free);
    // Columns are rounded up to whole stripes of 16: 150 on two disks is 75 for each and becomes
    // 80. RAID-5 gives one column's worth to parity, so 64 on three disks takes 32 from each.
    VolumeRequest request{.type = expected.type, .size = expected.size, .stripeSize = 16};
    const Common::Error error = allocateSpaceRequests(group, request, expected.strategy);
    Chosen chosen;
    for (const SpaceRequest& part : request.space) {
      chosen.emplace_back(part.diskRid, part.size, part.plexNumber, part.column);
    }
    EXPECT_EQ(chosen, expected.chosen) << static_cast<unsigned>(expected.type) << " of " << expected.size;
    // An empty row means that the request can't be placed. It must then fail with this code and
    // leave no half-filled list of disks behind.
    EXPECT_EQ(error.code(), expected.chosen.empty() ? Fdisk::ErrorCode::ldmNoSuitableDisks : 0u);
  }
  SpaceCandidates one = {{1, 100}};
  // Zero columns is a valid answer and differs from std::nullopt, which the next call gets because
  // it wants two columns from a single candidate.
  EXPECT_EQ(chooseStripeColumns(one, 50, 16, {0, 1}, 0), 0u) << "no column is needed";
  EXPECT_EQ(chooseStripeColumns(one, 50, 16, {2, 2}, 0), std::nullopt);
}

TEST(CreateCheck, KnowsWhatWindowsMakes) {
  using namespace Fdisk::ErrorCode;
  // The rows whose flags lack 0x20 keep sizes such as 4097, while with the server flags it is
  // rounded down to a multiple of 2048, and 2047 becomes 0.
  constexpr std::uint32_t server = 0x3EE, client = 0xED, withoutService = 0x2D & ~0x20u;
  const struct {
    LdmVolType type;
    std::uint64_t size;
    std::uint32_t disks, flags, code;
    // The size is rounded before the disks are judged, so it changes even if the request is
    // refused: 1000 on one disk ends as 896, which is 7 times 128. On three disks it is 768, two
    // rows of 3 times 128.
    std::uint64_t sizeAfter;
  } requests[] = {
      {LdmVolType::Simple, 2047, 1, server, ldmSizeZero, 0},
      {LdmVolType::Simple, 4097, 1, server, 0, 4096},
      {LdmVolType::Simple, 4097, 1, withoutService, 0, 4097},
      {LdmVolType::Simple, 4096, 0, server, ldmNoDisks, 4096},
      {LdmVolType::Simple, 4096, 1, 0, ldmNotSupported, 4096},
      {LdmVolType::Simple, 4096, 1, 0x40, ldmGptNotSupported, 4096},
      {LdmVolType::Striped, 1000, 3, withoutService, 0, 768},
      {LdmVolType::Striped, 1000, 1, withoutService, ldmStripedOnOneDisk, 896},
      {LdmVolType::Mirrored, 4096, 3, server, ldmMirrorOnManyDisks, 4096},
      {LdmVolType::Raid5, 1000, 3, 0x3EE & ~0x20u, ldmRaid5Size, 1000},
      {LdmVolType::Raid5, 4096, 3, client, ldmNoRaid5OnClient, 4096},
      {LdmVolType::MirroredStripes, 4096, 4, server, ldmTypeNotSupported, 4096},
  };
  LdmDiskGroup group = groupOf({1, 1, 1, 1});
  // Requests take their disks from RID 1 upwards, so whichever names a disk at all includes this
  // GPT one.
  group.disks.front().isGpt = true;
  for (const auto& expected : requests) {
    VolumeRequest request{.type = expected.type, .size = expected.size};
    for (std::uint32_t rid = 1; rid <= expected.disks; ++rid) request.space.push_back({.diskRid = rid});
    EXPECT_EQ(checkCreateRequest(group, request, expected.flags, true).code(), expected.code) << expected.size;
    EXPECT_EQ(request.size, expected.sizeAfter);
  }
  group.isRootDg = false;
  VolumeRequest request{.size = 4096, .space = {{.diskRid = 1}}};
  EXPECT_EQ(checkCreateRequest(group, request, server, true).code(), ldmNotRootGroup);
}

}  // namespace
