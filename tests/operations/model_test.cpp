// The disks as windows show them, against what sfdisk and the tools of file systems say.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/archive/archive_index.h"
#include "operations/engine_support.h"
#include "operations/items.h"
#include "operations/lu_browser.h"

using namespace LuProcessor;
using Processor::makeCounted;
using testing::ElementsAre;

namespace {

std::string text(Processor::Interface* item, std::uint32_t column) {
  // Starts as "-", so that a column that getText leaves untouched is told from one that it sets to
  // an empty text; the check of labelColumn on a free area rests on this.
  Processor::String out = u"-";
  Processor::query<Processor::TextInterface>(item)->getText(column, out, 0);
  return out.toUtf8();
}

/// The partitions as sfdisk lists them.
std::vector<ListedPartition> partitionsOf(const Disk& disk) {
  // Spaces that aren't partitions, such as free areas and partition tables, fail the query and are
  // left out. Sorting makes the comparison independent of the order in which the disk holds its
  // spaces.
  std::vector<ListedPartition> all;
  for (const auto& space : disk.spaces) {
    const auto partition = Processor::query<Partition>(space);
    if (partition) all.push_back({partition->number, partition->first, partition->count});
  }
  std::ranges::sort(all);
  return all;
}

// GoogleTest makes a new fixture for each test, so a test may write another partition table to its
// images without disturbing the others.
class Model : public testing::Test {
 protected:
  Model() {
    // Wide gaps, so that free areas lie between all of them.
    mbr.sfdisk("label: dos\n2048,40960,83,*\n61440,81920,5\n65536,30720,b\n");
    // Neither of these partitions gets a file system, so this disk shows how a bare partition is
    // told.
    gpt.sfdisk("label: gpt\n2048,40960\n61440,40960\n");
    // A sign in the label turns the direction of what follows: it must not reach the window.
    putVolume(mbr, makeVolume("mkfs.ext4 -q -L my\u202Ephotos", 20 << 20), 2048);
    // 15 MB are 30720 sectors, so the volume fills the logical partition exactly, as the 20 MB one
    // fills the 40960 sectors of the first.
    putVolume(mbr, makeVolume("mkfs.fat -F 16 -n OLD", 15 << 20), 65536);
  }
  // Sizes are in sectors of 512 bytes: 100 * 2048 of them are 100 MB.
  DiskImage mbr{100 * 2048}, gpt{100 * 2048};
};

TEST_F(Model, ShowsWhatToolsShow) {
  Processor::CountedPtr<Computer> computer;
  {
    lu_api_set(EngineCommand::requestCancel, 1);  // of an earlier reading, which the user gave up
    const OpenEngine engine(mbr.path() + ":" + gpt.path());
    // Building the Computer visits every disk, and the selection made here must survive it: disk 0
    // is expected again right after.
    lu_api_set(EngineCommand::selectDisk, 0);
    computer = makeCounted<Computer>();
    EXPECT_EQ(lu_api_get(EngineQuery::disk), 0u);
  }
  // The engine is gone; the items stay.
  ASSERT_EQ(computer->disks.size(), 2u);
  const Disk& disk = *computer->disks[0];
  EXPECT_EQ(partitionsOf(disk), listDataPartitions(mbr));
  EXPECT_EQ(partitionsOf(*computer->disks[1]), listDataPartitions(gpt));
  EXPECT_EQ(disk.kind, plainDisk);
  EXPECT_EQ(computer->disks[1]->kind, plainDisk);
  EXPECT_EQ(disk.sectorCount, mbr.lastSector() + 1);

  std::vector<std::string> names;
  // A space without a text for its capacity leaves the bare ", " at the end, as the first
  // partition table does.
  for (const auto& space : disk.spaces)
    names.push_back(text(space.get(), nameColumn) + ", " + text(space.get(), capacityColumn));
  const std::string name = nameOf(mbr);
  EXPECT_EQ(text(computer->disks[0].get(), nameColumn), name);
  // The sizes follow from the sfdisk script. The first partition ends at 2048 + 40960 = 43008,
  // which leaves 18432 sectors, or 9 MB, before the extended one at 61440. Inside that, one sector
  // holds its table, and the 4095 up to 65536 round to 2 MB. The logical partition ends at 96256,
  // 23 MB before the extended one ends at 143360; the last 30 MB of the disk follow.
  EXPECT_THAT(names, ElementsAre("Partition table, ", name + "1 (my photos), 20 MB", "Unallocated, 9 MB",
                                 "Partition table, 512 bytes", "Unallocated, 2 MB", name + "5 (OLD), 15 MB",
                                 "Unallocated, 23 MB", "Unallocated, 30 MB"));

  // By the order checked above, index 0 is the partition table, 1 the first partition and 2 the
  // free area behind it. Other tests here use the same indexes, so a change to the fixture's
  // layout reaches them too.
  EXPECT_EQ(text(disk.spaces[2].get(), labelColumn), "") << "not what stood in the row before";
  const auto photos = Processor::query<Partition>(disk.spaces[1]);
  EXPECT_EQ(text(photos.get(), flagsColumn), "Primary, Active");
  EXPECT_EQ(text(photos.get(), fileSystemColumn), "Ext4");
  // A metaclass is compared by its address, as there is one instance for each interface. A
  // partition must report the one of Holder, not one of its own.
  EXPECT_EQ(&photos->getMetaClass(), &Processor::InterfaceMetaClass<Holder>::instance());
  // The search takes the first partition of the GPT disk, whatever tables or free areas lie before
  // it. Its 40960 sectors are the 20 MB expected.
  const auto empty = std::ranges::find_if(computer->disks[1]->spaces,
                                          [](const auto& space) { return castToPartition(space.get()) != nullptr; });
  EXPECT_EQ(text(empty->get(), capacityColumn), "20 MB") << "without a file system, too";
}

TEST_F(Model, IsWalkedByBrowsers) {
  const OpenEngine engine(mbr.path());
  LuBrowser browser(makeCounted<Computer>());
  // Without an item the iterator runs over the top level, the disks. There is one here, so a
  // single step leaves it invalid.
  const auto disks = browser.createIterator(nullptr);
  ASSERT_TRUE(disks->isValid());
  const auto disk = disks->current();
  const Processor::CountedPtr<BrowserItem> space = browser.childrenOf(disk.get()).currentItem();
  ASSERT_TRUE(space);
  EXPECT_EQ(browser.getParent(space.get()), disk);
  EXPECT_EQ(browser.getParent(disk.get()), browser.computer());
  // An iterator made from an item stands on that item, not on its first child.
  EXPECT_EQ(browser.createIterator(space.get())->current(), space);
  disks->next();
  EXPECT_FALSE(disks->isValid());
  disks->next();
  EXPECT_EQ(disks->current(), disk) << "it begins anew";

  // The answer is given from the side of the first item: "inside" means that the other lies within
  // it. Swapping the two therefore turns "inside" into "unrelated".
  const auto compare = [](const auto& item, const auto& other) {
    return Processor::query<Processor::CompareTree>(item)->compareTree(other.get());
  };
  // A second reading of the same disk gives other objects, so "same" can't come from comparing
  // pointers. What the items hold decides, and changing the label of one copy is enough to part
  // them.
  const auto again = makeCounted<Computer>();
  EXPECT_EQ(compare(disk, space), Processor::CompareTree::inside);
  EXPECT_EQ(compare(space, disk), Processor::CompareTree::unrelated);
  EXPECT_EQ(compare(disk, again->disks[0]), Processor::CompareTree::same);
  const auto photos = Processor::query<Partition>(again->disks[0]->spaces[1]);
  EXPECT_EQ(compare(browser.computer()->disks[0]->spaces[1], photos), Processor::CompareTree::same);
  photos->label = u"other";
  EXPECT_EQ(compare(browser.computer()->disks[0]->spaces[1], photos), Processor::CompareTree::unrelated);
}

TEST_F(Model, LeadsTheEngineBackToEachItem) {
  OpenEngine engine(mbr.path());
  const auto computer = makeComputerItem();
  const auto& disk = *computer->disks[0];
  // This is a round trip for every kind of space, tables and free areas included: the item moves
  // the engine, and a new item made from where the engine then stands must equal the first.
  for (const auto& space : disk.spaces) {
    EXPECT_TRUE(space->select());
    EXPECT_TRUE(space->isSelected());
    EXPECT_EQ(makeCurrentItem()->compareTree(space.get()), Processor::CompareTree::same);
  }
  EXPECT_EQ(lu_api_get(EngineCommand::filterDisk), disk.getNumber()) << "what is listed follows";
  // Remembered because making a disk item has to read from the engine, and must leave it on the
  // holder that the loop selected last.
  const std::uint64_t holder = lu_api_get(EngineQuery::holder);
  EXPECT_EQ(makeDiskItem(disk.getNumber())->compareTree(disk.spaces[1].get()), Processor::CompareTree::inside);
  EXPECT_EQ(lu_api_get(EngineQuery::holder), holder) << "it stands where it stood";
  const std::string diskName = mbr.path().substr(mbr.path().rfind('/') + 1);
  // The disk is asked twice, as a child of the computer and as an item made from its number, and
  // both must give one name. The name of a partition here is the disk's with its number, without
  // the label that nameColumn adds.
  const std::pair<HolderPtr, std::string> names[] = {{makeComputerItem(), getComputerName().toUtf8()},
                                                     {makeComputerItem()->disks[0], diskName},
                                                     {makeDiskItem(disk.getNumber()), diskName},
                                                     {disk.spaces[1], diskName + "1"}};
  for (const auto& [item, expected] : names) {
    Processor::String name;
    EXPECT_TRUE(item->getName(name));
    EXPECT_EQ(name.toUtf8(), expected);
  }

  // Each cast gives null for an item of the other kind, so callers can tell the kinds apart by the
  // result.
  EXPECT_TRUE(castToPartition(disk.spaces[1].get()));
  EXPECT_FALSE(castToFreeSpace(disk.spaces[1].get()));
  EXPECT_TRUE(castToFreeSpace(disk.spaces[2].get()));
  EXPECT_TRUE(castToPartition(disk.spaces[1].get())->isFileSystemUsable());
  EXPECT_TRUE(computer->disks[0]->lockDisk());
  EXPECT_TRUE(computer->disks[0]->unlockDisk());
  EXPECT_TRUE(computer->disks[0]->selectSector(2048));
}

TEST_F(Model, TellsWhichNamesTheQueueChanges) {
  mbr.sfdisk("label: dos\n2048,40960,83,*\n61440,81920,5\n63488,8192,1\n75776,30720,b\n");
  putVolume(mbr, makeVolume("mkfs.fat -F 12 -n LOST", 4 << 20), 63488);
  putVolume(mbr, makeVolume("mkfs.fat -F 16 -n OLD", 15 << 20), 75776);
  // sfdisk numbers logical partitions by their place in the chain. With 5 deleted, the one that
  // was 6 becomes 5, while the file system of the deleted one stays on the disk to be found.
  outputOf("sfdisk -q --delete " + mbr.path() + " 5");
  OpenEngine engine(mbr.path());
  engine.queueLostPartitions();
  const auto computer = makeComputerItem();
  const std::string name = nameOf(mbr);
  std::vector<std::string> names;
  for (const auto& space : computer->disks[0]->spaces) {
    if (castToPartition(space.get())) names.push_back(text(space.get(), nameColumn));
  }
  // Restoring LOST at 63488 puts it before OLD at 75776 in the chain. LOST takes number 5 and OLD
  // goes from 5 to 6, so OLD is the only one shown with an arrow.
  EXPECT_THAT(names, ElementsAre(name + "1 (my photos)", name + "5 (LOST)", name + "5 -> " + name + "6 (OLD)"));
}

TEST_F(Model, HoldsWhatWillBeRestored) {
  // Only the table is emptied. Both volumes that the fixture wrote are still in their places, and
  // these are the two that the search finds.
  mbr.sfdisk("label: dos\n");
  OpenEngine engine(mbr.path());
  engine.queueLostPartitions();
  // Made after the queueing, so that it reads the planned state: the table on the disk still lists
  // no partition.
  const auto computer = makeCounted<Computer>();
  EXPECT_EQ(partitionsOf(*computer->disks[0]).size(), 2u);
}

/// Two backups, of one disk and of two.
class TwoPits : public ArchiveIndex {
 public:
  std::uint32_t getItemCount(const CancelFlag&) override { return static_cast<std::uint32_t>(std::size(kinds)); }
  std::uint32_t getItemKind(std::uint32_t item) override { return kinds[item]; }
  const Common::Guid* getPitId(std::uint32_t) override { return nullptr; }
  Common::Error describeDisk(std::uint32_t item, BackupDiskDescription& disk) override {
    // The number of a disk is the index of its item, so the disks of the second backup are 3 and
    // 4.
    disk = {.systemNumber = item, .sectorSize = 512, .sectorCount = 4096};
    return {};
  }
  Common::Error describePartition(std::uint32_t, BackupPartitionDescription&, PartitionParameters&) override {
    return refused();
  }
  std::unique_ptr<Fdisk::SimpleDisk> openDisk(std::uint32_t) override { return nullptr; }
  std::unique_ptr<Fdisk::SimpleDisk> openPartition(std::uint32_t) override { return nullptr; }
  Common::Error writeDisk(std::uint32_t, Fdisk::SimpleDisk&, const CancelFlag&, ResizerCallback*,
                          std::uint64_t&) override {
    return refused();
  }
  Common::Error readPartitionData(std::uint32_t, PartitionParameters&, const resizer::DestinationOptions&,
                                  Fdisk::ChangeBlockTracker*) override {
    return refused();
  }
  std::uint64_t getRestoreAmount() override { return 0; }
  std::vector<std::uint32_t> getDisksToRestore(std::span<const std::uint32_t>) override { return {}; }
  Common::Error restoreSelection(std::span<const std::uint32_t>, const CancelFlag&, ResizerCallback*) override {
    return refused();
  }
  Common::Error restoreAll(const CancelFlag&, ResizerCallback*) override { return refused(); }

 private:
  static Common::Error refused() { return Common::ErrorRecord::createSystemStatus(EPERM); }
  // A backup's own entry comes first and its disks follow, up to the next such entry: item 0 has
  // disk 1, and item 2 has disks 3 and 4. The index of a backup is that of its entry, hence 0 and
  // 2, not 0 and 1.
  static constexpr std::uint32_t kinds[] = {itemIsPit, itemIsDisk, itemIsPit, itemIsDisk, itemIsDisk};
};

TEST(ArchiveModel, ShowsOneBackup) {
  const OpenEngine engine("");
  const auto local = makeComputerItem();
  EXPECT_FALSE(Processor::query<Archive>(local));
  // The cast to the base class must come before the pointer becomes a number, since the number no
  // longer carries a type by which a later cast could adjust the address.
  lu_api_set(EngineCommand::openArchive, reinterpret_cast<std::uint64_t>(static_cast<ArchiveIndex*>(new TwoPits)));
  const auto newest = Processor::query<Archive>(makeComputerItem());
  ASSERT_TRUE(newest);
  // With no backup chosen, the last one is shown: its entry is item 2, and it has two disks.
  EXPECT_EQ(newest->getArchiveIndex(), 2u);
  EXPECT_EQ(newest->disks.size(), 2u);
  // An item can be made for a backup other than the current one. The engine must stay on backup 2
  // meanwhile, which is checked two lines below.
  const auto first = makeArchiveItem(currentNumber, 0);
  EXPECT_EQ(first->disks.size(), 1u);
  EXPECT_EQ(lu_api_get(EngineQuery::archivePit), 2u);
  EXPECT_EQ(first->compareTree(newest.get()), Processor::CompareTree::unrelated);
  EXPECT_EQ(first->compareTree(makeArchiveItem(currentNumber, 0).get()), Processor::CompareTree::same);
  EXPECT_EQ(first->compareTree(local.get()), Processor::CompareTree::unrelated);

  // The engine still stands on backup 2, which doesn't hold this disk, so the backup is changed
  // before the disk is made into an item and selected.
  lu_api_set(EngineCommand::selectArchivePit, 0);
  const auto disk = makeDiskItem(first->disks.at(0)->number);
  lu_api_set(EngineCommand::selectDisk, disk->number);
  EXPECT_TRUE(disk->isSelected());
}

}  // namespace
