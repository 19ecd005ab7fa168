// What is written once against the views, and the families that stand on other views.
#include <gmock/gmock.h>

#include "boot/made_views.h"
#include "boot/repair/correspondence.h"
#include "boot/views/finders.h"
#include "boot/views/offline_workspace.h"
#include "boot/views/simple_disk.h"
#include "boot/views/trace.h"
#include "boot/views/walkers.h"
#include "boot/views/wrappers.h"
#include "common/trace.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "support/memory_disk.h"

using namespace kel;
namespace FSType = resizer::FSType;
using testing::ElementsAre;

namespace {

/// An MBR disk with Windows and data, and a GPT disk with a BIOS boot partition, data and an EFI system partition.
struct Views : testing::Test {
  // The EFI system partition is marked active as well, yet the search for active partitions must
  // pass it over. The letter is stored in lower case in set 7 and is later asked for as 'C'.
  Views() {
    windows->isActive = esp->isActive = true;
    windows->letters[7] = 'c';
    biosBoot->typeGuid = Fdisk::GptType::biosBoot;
    esp->typeGuid = Fdisk::GptType::efiSystem;
  }
  // Takes in this computer alone, with no choice of pits.
  std::shared_ptr<offline_computers_workspace> snapshot() const {
    return makeOfflineComputersWorkspace(workspace, {computer->identifier}, {});
  }

  // Members are initialized in the order of their declaration, so the workspace must stand before
  // the computer, the computer before the disks, and the disks before their partitions.
  std::shared_ptr<MadeWorkspace> workspace = std::make_shared<MadeWorkspace>();
  std::shared_ptr<MadeComputer> computer = workspace->add();
  std::shared_ptr<MadeDisk> mbr = computer->add(Scheme::mbr), gpt = computer->add(Scheme::gpt);
  // Start and length are in sectors. Windows covers 100 to 199 and data 200 to 249, so the two
  // touch without a gap.
  std::shared_ptr<MadePartition> windows = mbr->add(100, 100, FSType::ntfs), data = mbr->add(200, 50, FSType::fat32),
                                 biosBoot = gpt->add(34, 66), gptData = gpt->add(300, 50, FSType::fat32),
                                 esp = gpt->add(400, 50, FSType::fat32);
};

// Sits on top of a finder and notes the start of each partition that the finder accepted, so a
// test sees its choice rather than only its result.
template <class Functor>
struct Collecting : Functor {
  using Functor::Functor;
  Walk onFound(const PartitionPtr& partition) override {
    starts.push_back(partition->getStartSector());
    // Going on lets the walk reach later matches too, which would show a finder that accepts too
    // much.
    return Walk::goOn;
  }
  std::vector<std::uint64_t> starts;
};

}  // namespace

TEST_F(Views, FunctorsAcceptOnlyTheirKindOfPartition) {
  Collecting<FindEfiSystemPartitionFunctor> esps;
  Collecting<FindBiosBootPartitionFunctor> biosBoots;
  Collecting<FindActiveFatOrNtfsPartition> active(false), activeOnFirstDisk(true);
  // The first BIOS disk is 0x80. With 0x81 the MBR disk is no longer that one, so the finder
  // limited to the first disk must end with an error although an active partition exists.
  mbr->biosNumber = 0x81;
  for (PartitionVisitor* visitor : std::vector<PartitionVisitor*>{&esps, &biosBoots, &active, &activeOnFirstDisk}) {
    EXPECT_TRUE(visitWorkspacePartitions(workspace, *visitor).ok());
  }
  EXPECT_THAT(esps.starts, ElementsAre(400));
  EXPECT_THAT(biosBoots.starts, ElementsAre(34));
  EXPECT_THAT(active.starts, ElementsAre(100));
  EXPECT_TRUE(active.result().ok());
  EXPECT_EQ(activeOnFirstDisk.result().code(), 0x600003u);
}

// The fixture has five partitions, so two visits prove the early end. Being stopped by the visitor
// counts as success, while a missing view is an error.
TEST_F(Views, AWalkEndsWhereItsVisitorStopsAndFailsWithoutAView) {
  struct : PartitionVisitor {
    Walk visit(const PartitionPtr&) override { return ++visits == 2 ? Walk::stop : Walk::goOn; }
    int visits = 0;
  } visitor;
  EXPECT_TRUE(visitComputerPartitions(computer, visitor).ok());
  EXPECT_EQ(visitor.visits, 2);
  EXPECT_EQ(visitDiskPartitions(nullptr, visitor).code(), 0x600002u);
}

TEST_F(Views, FindersMindTheEdges) {
  // The end is exclusive: 199 is the last sector of Windows, 200 already belongs to data, and 250
  // lies just past it.
  EXPECT_EQ(mbr->findPartitionContaining(199), windows);
  EXPECT_EQ(mbr->findPartitionContaining(200), data);
  EXPECT_EQ(mbr->findPartitionContaining(250), nullptr);
  // Sector 101 is inside Windows, but this search wants the exact start.
  EXPECT_EQ(mbr->findPartitionAt(101), nullptr);

  PartitionPtr found;
  EXPECT_TRUE(computer->findPartitionByLetterInSet(nullptr, 'C', 7, found).ok());
  EXPECT_EQ(found, windows);
  EXPECT_TRUE(findPartitionByGuid({computer}, esp->guid, found).ok());
  EXPECT_EQ(found, esp);
  EXPECT_EQ(findPartitionByGuid({computer}, {}, found).code(), 0x600005u) << "MBR partitions have a GUID of zeros";
  // The variable still held the EFI system partition from the search before, so a failed search
  // must clear it.
  EXPECT_EQ(found, nullptr);

  gpt->pit = std::make_shared<lu1_pit_identifier>(1, 5);
  DiskPtr disk;
  EXPECT_TRUE(findDiskBySignature({computer}, mbr->signature, disk).ok());
  // The MBR disk has no pit, so a search limited to this one must not reach it.
  EXPECT_TRUE(findDiskBySignature({computer, gpt->pit}, mbr->signature, disk).failed());
  // A second object with the same values finds the disk, so pits are compared by value and not by
  // address.
  EXPECT_EQ(findDiskWithNumber({computer, std::make_shared<lu1_pit_identifier>(1, 5)}, 2), gpt);

  // Without an identifier a partition equals nothing, not even itself.
  data->identifier = nullptr;
  EXPECT_FALSE(samePartition(data, data));
}

// The last argument is the window's last sector, not its length: 0 to 99 makes 100 sectors, which
// are 100 to 199 of the disk. The byte set in sector 199 therefore arrives in the last sector of
// the buffer.
TEST(SectorWindow, TransfersNothingBeyondItsEnd) {
  MemoryDisk disk(300);
  disk.sector(199)[0] = std::byte{7};
  simple_disk<Fdisk::SimpleDisk*> window(&disk, 100, 99);
  std::vector<std::byte> buffer(100 * 512);
  ASSERT_TRUE(window.io(IoOp::Read, 0, buffer.data(), 100).ok());
  EXPECT_EQ(buffer[99 * 512], std::byte{7});

  // The first two ranges run past sector 99. The last two wrap around when added, as ~0 + 2 gives
  // 1, so a check that merely compares the sum with the end would let them through.
  const std::pair<std::uint64_t, std::uint64_t> outside[] = {{99, 2}, {100, 1}, {~0ull, 2}, {2, ~0ull}};
  for (const auto& [first, count] : outside) {
    EXPECT_EQ(window.io(IoOp::Write, first, buffer.data(), count).code(), 0x100404u) << first << " " << count;
  }
}

// Overrides a single wrapping method and then reaches the disk by letter, by walking and by start
// sector. A way that bypassed the creator would show the original BIOS number instead of 0x99.
TEST_F(Views, ADerivedWrapperIsMetWhereverTheWayLeads) {
  struct Renumbered : DiskInfoWrapper {
    using DiskInfoWrapper::DiskInfoWrapper;
    std::uint32_t getBiosNumber() const override { return 0x99; }
  };
  struct : WrapperObjectCreator {
    // The creator hands itself on, so that what is reached from this disk is wrapped by it too. It
    // is declared before the wrapped views and so is destroyed after them.
    DiskPtr wrapDiskInfo(DiskPtr view) override { return std::make_shared<Renumbered>(this, view); }
  } creator;
  const ComputerPtr wrapped = creator.wrapWorkspace(workspace)->getCurrentComputer();

  PartitionPtr byLetter;
  ASSERT_TRUE(wrapped->findPartitionByLetterInSet(nullptr, 'C', 7, byLetter).ok());
  const PartitionPtr walked = partitionsOf(*wrapped).front();
  for (const PartitionPtr& partition : {byLetter, walked, walked->getDisk()->findPartitionAt(100)}) {
    EXPECT_TRUE(samePartition(partition, windows));
    EXPECT_EQ(partition->getDisk()->getBiosNumber(), 0x99u);
    EXPECT_EQ(partition->getLocations().at(0)->getDisk()->getBiosNumber(), 0x99u);
    EXPECT_EQ(partition->openRootDirectory(), windows->files);
  }
  // A search without a result must give null, not a wrapper around null.
  EXPECT_EQ(walked->getDisk()->findPartitionAt(1), nullptr);
}

TEST_F(Views, ASnapshotKeepsWhatWasAndOutlivesItsWorkspace) {
  // A second computer, which the snapshot must leave out because it wasn't chosen.
  workspace->add()->add();
  auto copy = snapshot();
  // The exchange returns the old signature while it sets the new one. Both changes come after the
  // snapshot, which must still show the former values.
  const std::uint32_t signature = std::exchange(mbr->signature, 1);
  data->start = 900;

  EXPECT_EQ(all(copy->getComputers()).size(), 1u);
  const PartitionPtr former = findPartitionsInWorkspace(copy, data->identifier);
  // From here on only the partition is held, so it has to keep its disk and computer alive by
  // itself.
  copy.reset();
  EXPECT_EQ(former->getStartSector(), 200u);
  EXPECT_EQ(former->getEngineValue102(), 1u) << "the firmware's entries are found by it";
  EXPECT_EQ(former->getDisk()->getEngineValue261(), signature);
  EXPECT_TRUE(sameComputer(former->getDisk()->getComputer(), computer));
  // A snapshot has no sectors behind it, so even a transfer of none is refused.
  EXPECT_EQ(former->transferSectors(IoOp::Read, 0, nullptr, 0).code(), 0x600000u);
}

// The list of pits counts only for an archive: first both disks are taken although just one has
// the chosen pit, then that one alone.
TEST_F(Views, ASnapshotOfAnArchiveHasOnlyTheChosenPits) {
  gpt->pit = std::make_shared<lu1_pit_identifier>(1, 5);
  const auto diskCount = [&] {
    const auto copy = makeOfflineComputersWorkspace(workspace, {computer->identifier}, {gpt->pit});
    return all(copy->getComputers()->current()->getDisks()).size();
  };
  EXPECT_EQ(diskCount(), 2u);
  computer->archive = true;
  EXPECT_EQ(diskCount(), 1u);
}

TEST_F(Views, PartitionsAreMatchedAcrossACommit) {
  const auto before = snapshot();
  const auto copied = gpt->add(500, 100), recovered = gpt->add(600, 10), fresh = gpt->add(700, 10);
  // Links the copy to the partition that it came from, whose former start was 100.
  copied->origin = windows->identifier;
  const Common::Guid oldGuid = guidOf("8E0F2C38-E4EA-47BA-B7FC-9D8C74DCCF0B");
  // The snapshot was taken before this partition existed, so its former state is added by hand,
  // and the context ties the two records together.
  const PartitionId record = before->addFormerPartition(recovered, {.guid = oldGuid});
  const RestoreContext context{before, workspace, {{recovered->identifier, record}}};

  const struct {
    PartitionPtr live;
    bool isChanged, isUnmatched;
    // Zero stands for no counterpart.
    std::uint64_t counterpartStart;
  } cases[] = {
      {data, false, false, 200}, {copied, true, false, 100}, {recovered, true, false, 600}, {fresh, false, true, 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.live->getStartSector());
    EXPECT_EQ(isChangedPartition(context, each.live), each.isChanged);
    EXPECT_EQ(isUnmatchedPartition(context, each.live), each.isUnmatched);
    const PartitionPtr counterpart = findCounterpartPartition(context, each.live);
    EXPECT_EQ(counterpart ? counterpart->getStartSector() : 0, each.counterpartStart);
  }

  PartitionPtr former;
  ASSERT_TRUE(findPartitionByGuid({before->getCurrentComputer()}, oldGuid, former).ok());
  // The way back: from the former partition, found by its old GUID, to the one that it became.
  EXPECT_EQ(findResultingPartition(context, former), recovered);
  EXPECT_EQ(former->getNumber(0), noPartitionNumber) << "its new number may have been another partition's";
}

TEST_F(Views, TheTraceIndentsScopesAndCutsLongLines) {
  std::vector<std::string> lines;
  setTraceLog(1, [&](const TraceEntry& entry) { lines.push_back(Common::toUtf8(entry.text)); });
  // The trace prints the signature as a signed number, so this value appears as -2.
  mbr->signature = 0xFFFFFFFE;
  {
    // The scope writes its last line when the block ends, so the lines are complete only after the
    // brace.
    const TraceScope scope("Detect %s", describeDisk(mbr).c_str());
    trace("%s", describePartition(data).c_str());
    trace("%s", std::string(5000, 'x').c_str());
  }
  // The log function refers to the local lines, so it must be taken out before the test ends.
  setTraceLog(0, nullptr);
  // The limit includes the indentation: 2 spaces and 1021 letters make 1023 characters.
  EXPECT_THAT(lines, ElementsAre("Detect Disk BIOS num - 128 NtSignature - -2 begin", "  Partition num - 2",
                                 "  " + std::string(1021, 'x'), "Detect Disk BIOS num - 128 NtSignature - -2 end"));
}
