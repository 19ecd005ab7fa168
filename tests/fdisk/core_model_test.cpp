// The partitioning core's values, layers, locks and operations.
#include <gmock/gmock.h>

#include "core_support.h"
#include "fdisk/core/chs.h"
#include "support/memory_disk.h"

using namespace Fdisk;
using testing::ElementsAre;

namespace {

const auto codeOf = CoreBench::reasonOf;

/// Has one volume on the disks 1 and 3, in a group with disk 2.
class GroupDriver : public DiskGroupDriver {
 public:
  Common::Error ProcessDisks(const PortionMap&, const PortionMap&) override {
    const LdmLocation::SubDisks pieces = {{0, {3}}, {1, {1}}, {2, {3}}};
    addPortion(layer_, PSPortion(id(), std::make_unique<LdmLocation>(pieces, nullptr, false, false), false));
    return {};
  }
  const PortionMap& GetLayer() const override { return layer_; }
  DiskGroups GetDiskGroups() override { return {{7, {3, 2, 1}}, {8, {4}}}; }
  Created CreatePortion(const Parameters&) override { return {}; }
  Common::Error DeletePortion(const Parameters&) override { return coreError(ErrorCode::badArgument); }
  Common::Error ChangePortion(const Parameters&) override { return {}; }
  Common::Error Commit() override { return {}; }

 private:
  PortionMap layer_;
};

}  // namespace

TEST(CoreModel, NamedValuesKeepTheirTypes) {
  Parameters values;
  values.set(Keys::diskId, 7);
  // The second part of the key makes the value fixed: setting it again below fails with 0x100801.
  values.set(NamedVars::Key{"Fixed", 1}, true);
  Parameters copy = values;
  // The name is that of Keys::diskId but the value has another type, so reading it by the key
  // fails instead of converting. The original keeps its 7, as the copy is independent.
  copy.set("DiskID", 8u);
  EXPECT_EQ(values.get(Keys::diskId), 7u);
  EXPECT_EQ(values.getOr(Keys::size, 5), 5u);
  EXPECT_EQ(values.set("Fixed", false).code(), 0x100801u);
  EXPECT_EQ(codeOf([&] { copy.get(Keys::diskId); }), 0x100802u);
  EXPECT_EQ(codeOf([&] { copy.get(Keys::size); }), 0x100803u);
  EXPECT_EQ(codeOf([&] { copy.getRequired(Keys::size); }), 0x101C03u);
  EXPECT_FALSE(resultOf([&] { copy.get(Keys::size); }).describe().empty());
  EXPECT_THROW(copy.erase(copy.end()), std::out_of_range);
}

TEST(CoreModel, ViewsKeepToTheirSectorsAndTheirMode) {
  MemoryDisk disk(200);
  ContiguousDisk window(disk, 50, 100);
  std::array<std::byte, 1024> bytes{std::byte{9}};
  const auto code = [&](SimpleDisk&& view, IoOp operation, std::uint64_t first, std::uint64_t count) {
    return view.io(operation, first, bytes.data(), count).code();
  };
  // The window covers sectors 50 to 149 of the disk, so its sector 99 is the disk's 149, and two
  // sectors from there reach past the end. With ~0 and 2 the sum wraps round to 1, which a mere
  // comparison of first + count with 100 would let through.
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 0), IoOp::Write, 99, 1), 0u);
  EXPECT_EQ(disk.sector(149)[0], std::byte{9});
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 0), IoOp::Read, 99, 2), ErrorCode::outsideWindow);
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 0), IoOp::Read, ~0ull, 2), ErrorCode::outsideWindow);
  // Mode 0 reads and writes, 1 only reads, 2 refuses even without a disk, and 3 is no valid mode
  // and gets a code of its own.
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 1), IoOp::Read, 0, 1), 0u);
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 1), IoOp::Write, 0, 1), 0x100403u);
  EXPECT_EQ(code(SimpleDiskRestricted(nullptr, 2), IoOp::Read, 0, 1), 0x100403u);
  EXPECT_EQ(code(SimpleDiskRestricted(&window, 3), IoOp::Read, 0, 1), 0x100401u);
  EXPECT_EQ(code(ContiguousDisk(disk, 5, 0), IoOp::Read, 0, 1), ErrorCode::outsideWindow);
}

TEST(CoreModel, SectorsMoveToTheBordersOfTracksAndCylinders) {
  constexpr std::uint64_t fails = ~0ull, cylinder = 16065;
  // A track has 63 sectors and 254 is the last head, so a cylinder has 63 * 255 = 16065. A row
  // lists the results of modes 0 to 14 in order, with fails where the function returns false. From
  // 100, mode 4 leads on to the next track at 126 and mode 7 back to the previous track's end at
  // 62.
  const Geometry geometry{63, 254, 1000};
  const std::pair<std::uint64_t, std::array<std::uint64_t, 15>> cases[] = {
      {0, {cylinder, 0, 0, fails, 63, 0, 16064, fails, fails, cylinder, 63, fails, 1, fails, fails}},
      {100, {cylinder, 0, cylinder, fails, 126, 126, 16064, 62, fails, 16165, 163, 37, 101, 0, fails}},
      {32129,
       {32130, cylinder, 32130, 32129, 32130, 32130, 32129, 32129, 16064, 48194, 32192, 32066, 32130, cylinder, fails}},
  };
  for (const auto& [from, results] : cases) {
    for (std::uint32_t mode = 0; mode < results.size(); ++mode) {
      std::uint64_t sector = from;
      EXPECT_EQ(Chs::alignSector(Chs::Mode{mode}, sector, geometry) ? sector : fails, results[mode])
          << from << " by mode " << mode;
    }
  }
  EXPECT_EQ(Chs::aligned(Chs::Mode::nextCylinderStart, 1000 * cylinder, geometry), 1000 * cylinder);
  // Sector 1000 lies in the track from 945 to 1007; the track end before it is 15 * 63 - 1 = 944.
  EXPECT_EQ(Chs::alignToTrackEnd(AdvancedLocus(63, 254, 1000)), 944u);
  std::uint32_t word = 0x80;
  // Sector 64 is sector 2 of head 1 on cylinder 0, as sectors count from 1 in a track of 63. The
  // lowest byte, 0x80, is kept. The second call changes nothing and gives false.
  EXPECT_TRUE(Mbr::encodeChs(word, 64, MemoryDisk(100)));
  EXPECT_EQ(word, 0x00020180u);
  EXPECT_FALSE(Mbr::encodeChs(word, 64, MemoryDisk(100)));
}

TEST(CoreModel, LayersPassOnWhatNoDriverClaims) {
  MemoryDisk labelled(1000), blank(1000), unreadable(1000);
  unreadable.unreadable = {0};
  CoreBench core({&labelled, &blank, &unreadable});
  ASSERT_EQ(core.label(Scheme::mbr), 0u);
  PSManager& manager = core.computer.psManager();
  const auto raw = rawPortionsByDisk(manager.getRawLayer());
  // The disk whose sector 0 can't be read has no raw portion. The blank one has, and since no
  // driver claims it, the same portion appears in the head layer.
  EXPECT_EQ(raw.size(), 2u);
  EXPECT_EQ(core.head().size(), 2u);
  EXPECT_TRUE(core.head().contains(raw.at(2)->id()));
  EXPECT_THAT(manager.driverOrder(), ElementsAre(core.computer.driverFactory().findDriver(Scheme::mbr)->id()));

  PortionMap layer = core.head();
  // Unlike with std::map, asking for a missing id fails and inserts nothing, so the size stays 2.
  EXPECT_EQ(codeOf([&] { layer[0]; }), ErrorCode::operationNotSupported);
  EXPECT_EQ(layer.size(), 2u);
  EXPECT_EQ(codeOf([&] { manager.refresh(3); }), ErrorCode::badArgument);
  // A disk with the number of an existing one replaces it and moves to the end of the order, and
  // the head layer is gone.
  core.computer.addDisk(std::make_unique<TestDisk>(1, blank));
  EXPECT_THAT(core.computer.diskIds(), ElementsAre(2, 3, 1));
  EXPECT_EQ(codeOf([&] { manager.getHeadLayer(); }), ErrorCode::noLayer);
}

TEST(CoreModel, AVolumeOutlastsChangesAndGoesWithItsPartition) {
  MemoryDisk disk(1000);
  CoreBench core({&disk});
  ASSERT_EQ(core.label(Scheme::gpt), 0u);
  ASSERT_EQ(core.create(100, 50), 0u);
  Parameters parameters = core.request();
  // Kept before the next partition is made, as lastVolume follows the latest one. The id still has
  // to find the volume after its start has moved to 300.
  parameters.set(Keys::volumeId, core.lastVolume);
  ASSERT_EQ(core.create(500, 50), 0u);
  parameters.set(Keys::start, 300);
  ASSERT_TRUE(core.stage.Change(parameters).ok());
  const Volume& moved = findVolume(core.computer, parameters.get(Keys::volumeId));
  disk.sector(300)[0] = std::byte{1};
  std::array<std::byte, 512> bytes{};
  ASSERT_TRUE(moved.formatTarget().disk.io(IoOp::Read, 0, bytes.data(), 1).ok());
  EXPECT_EQ(bytes[0], std::byte{1});

  ASSERT_TRUE(core.stage.Delete(parameters).ok());
  // Each step keeps the earlier faults, which shows the order of the lookups: stage, computer,
  // volume. A missing stage or volume is thrown, a missing computer is returned.
  EXPECT_EQ(codeOf([&] { std::ignore = core.stage.Delete(parameters); }), ErrorCode::noObject);
  parameters.set(Keys::computerId, 0);
  EXPECT_EQ(core.stage.Delete(parameters).code(), ErrorCode::noComputer);
  parameters.set(Keys::stageId, 0);
  EXPECT_EQ(codeOf([&] { std::ignore = core.stage.Delete(parameters); }), ErrorCode::noStage);
}

TEST(CoreModel, NothingIsWrittenOverTablesThatOthersHaveChanged) {
  for (const Scheme scheme : {Scheme::mbr, Scheme::gpt}) {
    MemoryDisk disk(1000);
    CoreBench core({&disk});
    // A second bench changes the disk without the first one knowing. The refused operation reads
    // the tables anew, which is why create succeeds right after it.
    ASSERT_EQ(CoreBench({&disk}).label(scheme), 0u);
    EXPECT_EQ(core.label(scheme), ErrorCode::tablesChanged);
    ASSERT_EQ(core.create(100, 100, false), 0u);
    ASSERT_EQ(CoreBench({&disk}).change(core.partitions()[0].first, Keys::size, 10), 0u);
    disk.writes = 0;
    EXPECT_EQ(core.create(500, 100), ErrorCode::tablesChanged);
    EXPECT_EQ(disk.writes, 0u);
    EXPECT_EQ(core.create(500, 100), 0u) << "it has read them anew";
  }
}

TEST(CoreModel, NoPartitionIsLaidOverSectorsThatTheSystemUses) {
  for (const Scheme scheme : {Scheme::mbr, Scheme::gpt}) {
    MemoryDisk disk(2000);
    CoreBench core({&disk});
    ASSERT_EQ(core.label(scheme), 0u);
    ASSERT_EQ(core.create(100, 100), 0u);
    core.disks[0]->usedSector = 500;  // in a partition that is mounted and has lost its entry
    disk.writes = 0;
    EXPECT_EQ(core.create(450, 100), ErrorCode::volumeInUse);
    EXPECT_EQ(core.change(100, Keys::size, 600), ErrorCode::volumeInUse);
    EXPECT_EQ(core.change(100, Keys::start, 450), ErrorCode::volumeInUse);
    EXPECT_EQ(disk.writes, 0u);
    // Sectors 100 to 499 end just before the used one at 500. The three refused ranges contain it,
    // such as 450 to 549.
    EXPECT_EQ(core.change(100, Keys::size, 400), 0u);
    EXPECT_EQ(core.partitions(), (std::vector<CoreBench::Partition>{{100, 400}}));
  }
}

TEST(CoreModel, AFailedWriteIsReportedAndTheDiskReadAnew) {
  MemoryDisk disk(1000);
  CoreBench core({&disk});
  ASSERT_EQ(core.label(Scheme::mbr), 0u);
  ASSERT_EQ(core.create(100, 100), 0u);
  disk.writesLeft = 0;
  EXPECT_EQ(core.remove(100), ErrorCode::mbrNotWritten);
  EXPECT_EQ(findVolume(core.computer, core.lastVolume).portionId(), core.at(100).id());
  EXPECT_EQ(core.clear(), ErrorCode::mbrNotWritten);
  // One for each operation, including the two that failed: label, create, remove and clear.
  EXPECT_EQ(core.disks[0]->invalidations, 4u);
  EXPECT_FALSE(core.disks[0]->isLocked);
}

TEST(CoreModel, ADynamicVolumeLocksItsWholeGroupOrNothing) {
  MemoryDisk sectors(100);
  CoreBench core({&sectors, &sectors, &sectors, &sectors});
  core.computer.driverFactory().makers[Scheme::ldm] = [] { return std::make_unique<GroupDriver>(); };
  core.computer.psManager().refresh();
  const std::uint32_t stageId = core.stage.id(), computerId = core.computer.id(), volume = core.head().begin()->first;
  const auto locks = [&] {
    std::string text;
    for (const TestDisk* disk : core.disks) text += disk->isLocked ? 'L' : '-';
    return text;
  };
  // The volume's pieces lie on disks 3, 1 and 3 again, but the locker takes the whole group,
  // sorted and without doubles. Disk 4 is in another group.
  EXPECT_THAT(Utility::DiskLocker(stageId, computerId, volume).diskIds(), ElementsAre(1u, 2u, 3u));
  EXPECT_TRUE(Utility::lockPortionDisks(stageId, computerId, volume).ok());
  EXPECT_EQ(locks(), "LLL-");
  EXPECT_TRUE(Utility::unlockPortionDisks(stageId, computerId, volume).ok());
  // This is disk 2, in the middle of the group. What was locked before its refusal has to be
  // released again.
  core.disks[1]->refusesLock = true;
  EXPECT_EQ(Utility::lockPortionDisks(stageId, computerId, volume).code(), ErrorCode::diskNotLocked);
  EXPECT_EQ(locks(), "----");
  EXPECT_EQ(Utility::lockPortionDisks(stageId, computerId, 0).code(), ErrorCode::noPortion);
}
