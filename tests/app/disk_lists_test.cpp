// The lists of disks and partitions, beside what the system's own tools say of the same disks.
#include <gmock/gmock.h>

#include "app/disks/fxq_lu_list_view.h"
#include "app/disks/fxq_partition_list.h"
#include "gui/app_test.h"
#include "gui/message_keys.h"
#include "operations/engine_support.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// One table to test with. The volumes are start sectors in the order of the putVolume calls, so
// each must be the start of a partition in the table.
struct ListedDisk {
  const char* name;
  const char* table;
  std::vector<std::uint64_t> volumes;  // where an ext4, an NTFS and a swap volume lie
};
// Both tables put their data partitions in the same places. In the MBR, number 2 is the extended
// partition, and the 2048 sectors free before each logical one leave room for its own table
// sector.
const ListedDisk listedDisks[] = {
    {"mbr with logical partitions",
     "label: dos\n2048,40960,83\n45056,155648,5\n47104,40960,7\n90112,81920,82\n",
     {2048, 47104, 90112}},
    {"gpt",
     "label: gpt\n2048,40960,L\n47104,40960,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n90112,81920,S\n",
     {2048, 47104, 90112}},
};

// Drops whatever groups the digits, so a cell with "47,104" compares equal to the tools' 47104.
std::string digitsOf(const FXWString& text) {
  std::string digits;
  std::ranges::copy_if(Common::toUtf8(text), std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
  return digits;
}

/// "sda5, 47104 to 88063, photos, ntfs"
std::string describe(const std::string& name, const std::string& first, const std::string& last,
                     const std::string& label, std::string type) {
  std::ranges::transform(type, type.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
  // We say "Linux swap".
  return name + ", " + first + " to " + last + ", " + label + ", " + type.substr(type.rfind(' ') + 1);
}

// Builds the expected rows from the table's entries and from what blkid finds in each partition.
// The rows have the form of describe, so both sides can be compared as text.
std::vector<std::string> whatToolsSay(const DiskImage& disk) {
  std::vector<std::string> said;
  for (const ListedPartition& partition : listDataPartitions(disk)) {
    const auto ask = [&](const std::string& tag) {
      // blkid probes the image directly, limited to one partition by offset and size. It counts in
      // bytes, hence the factor 512.
      return outputOf("blkid -p -O " + std::to_string(partition.first * 512) + " -S " +
                      std::to_string(partition.count * 512) + " -s " + tag + " -o value " + disk.path() +
                      " | tr -d '\\n'");
    };
    said.push_back(describe(nameOf(disk) + std::to_string(partition.number), std::to_string(partition.first),
                            std::to_string(partition.first + partition.count - 1), ask("LABEL"), ask("TYPE")));
  }
  return said;
}

template <class List>
List* show(FXTopWindow& window, const Processor::CountedPtr<FXQLuBrowser>& browser, std::uint32_t options) {
  // The list becomes a child of the window, so it has to be made before the window is opened.
  auto* list = new List(&window, browser, LAYOUT_FILL | options);
  list->addViewStyle(FXQIconList::DETAILS);
  return list;
}

}  // namespace

class DiskListsTest : public AppTestOf<FXQuorvexApp>, public testing::WithParamInterface<ListedDisk> {
 protected:
  FXTopWindow window{&app, u"Lists", DECOR_TITLE, {0, 0, 700, 400}};
};

// The second disk has no table. It must add a heading but no partition row, which the two
// comparisons at the end check.
TEST_P(DiskListsTest, SayWhatSfdiskAndBlkidSay) {
  DiskImage disk(110 << 11), other(50 << 11);
  disk.sfdisk(GetParam().table);
  // The volumes are as large as their partitions: 20 MiB are 40960 sectors and 40 MiB are 81920.
  putVolume(disk, makeVolume("mkfs.ext4 -q -L photos", 20 << 20), GetParam().volumes[0]);
  putVolume(disk, makeVolume("mkntfs -qQF -L music", 20 << 20), GetParam().volumes[1]);
  putVolume(disk, makeVolume("mkswap -q", 40 << 20), GetParam().volumes[2]);
  // The engine is opened only when the disks are complete, so its first reading already finds
  // tables and volumes.
  const OpenEngine engine(disk.path() + ":" + other.path());
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  browser->setComputer(Processor::makeCounted<LuProcessor::Computer>());

  using List = FXQLuPartitionList;
  auto* list = show<List>(window, browser, std::uint32_t{PARTITIONLIST_SHOWS_ALL} | ICONLIST_GROUP_EXPANDERS);
  open(window);
  // Sorted by first sector, because the comparison below expects the rows in the order of the
  // table.
  list->setSortColumn(List::begin, List::ascending);
  list->sortItems();
  std::vector<std::string> said;
  for (const FXQBrowserViewItem* item : list->getItems()) {
    // Rows for anything but a partition, such as free space, have no counterpart in the tools'
    // answers.
    if (!static_cast<FXQLuBrowserItem*>(item->getItem())->isPartition()) continue;
    const auto text = [&](std::uint32_t column) -> const FXWString& {
      return static_cast<const FXQIconItem*>(item)->getText(column);
    };
    said.push_back(describe(Common::toUtf8(text(List::numberLinux)), digitsOf(text(List::begin)),
                            digitsOf(text(List::end)), Common::toUtf8(text(List::label)),
                            Common::toUtf8(text(List::type))));
  }
  EXPECT_THAT(said, ElementsAreArray(whatToolsSay(disk)));
  std::vector<std::string> headings;
  for (int i = 0; i < list->accessibleItemCount(); ++i) {
    const std::string text = Common::toUtf8(list->accessibleItem(i).text);
    // Among all accessible items, the headings are those whose text is nothing but a disk's name.
    if (text == nameOf(disk) || text == nameOf(other)) headings.push_back(text);
  }
  EXPECT_THAT(headings, ElementsAre(nameOf(disk), nameOf(other)));
}

// GoogleTest allows no spaces in these names, so the description can't serve. Every table but
// "gpt" is called Mbr, so a further entry needs a name of its own here, as names must be unique.
INSTANTIATE_TEST_SUITE_P(Tables, DiskListsTest, testing::ValuesIn(listedDisks),
                         [](const auto& test) { return std::string(test.param.name) == "gpt" ? "Gpt" : "Mbr"; });

using DiskListTest = AppTestOf<FXQuorvexApp>;

TEST_F(DiskListTest, ShowsAllDisksWhicheverItemIsOpened) {
  DiskImage one(100 << 11), two(50 << 11);
  one.sfdisk("label: dos\n2048,40960\n");
  const OpenEngine engine(one.path() + ":" + two.path());
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  browser->setComputer(Processor::makeCounted<LuProcessor::Computer>());
  FXTopWindow window(&app, u"Disks", DECOR_TITLE, {0, 0, 500, 200});
  auto* list = show<FXQLuDiskList>(window, browser, 0);
  open(window);
  // Reads the names afresh at each call, so the same question can be put before and after a
  // change.
  const auto disks = [&] {
    std::vector<std::string> names;
    for (int i = 0; i < list->accessibleItemCount(); ++i) names.push_back(Common::toUtf8(list->accessibleItem(i).text));
    return names;
  };
  // In any order, as the list hasn't been sorted yet.
  const auto all = testing::UnorderedElementsAre(testing::StartsWith(nameOf(one) + ", 100 MB"),
                                                 testing::StartsWith(nameOf(two) + ", 50 MB"));
  EXPECT_THAT(disks(), all);
  // Opens the partition at sector 2048. A list that followed the opened item would now lose the
  // other disk.
  browser->setOpenedItem(browser->findSpace(browser->getComputer()->disks[0]->number, 2048).get(), true);
  pump();
  EXPECT_THAT(disks(), all);
  list->setSortColumn(FXQLuDiskList::capacity, FXQLuDiskList::ascending);
  list->sortItems();
  // By text "100 MB" would come before "50 MB", so this shows that the capacity is compared as a
  // number.
  EXPECT_THAT(disks().front(), testing::StartsWith(nameOf(two))) << "50 MB";
}

TEST_F(DiskListTest, ReadsTheDisksAgainWhenTheUserRefreshesIt) {
  DiskImage disk(100 << 11);
  disk.sfdisk("label: dos\n2048,40960\n");
  const OpenEngine engine(disk.path());
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  browser->setComputer(Processor::makeCounted<LuProcessor::Computer>());
  FXTopWindow window(&app, u"Partitions", DECOR_TITLE, {0, 0, 500, 200});
  auto* list = show<FXQLuPartitionList>(window, browser, PARTITIONLIST_SHOWS_ALL);
  // The parent of the partition is its disk, so that is what the list has open when the refresh
  // comes.
  browser->setOpenedItem(browser->findSpace(browser->getComputer()->disks[0]->number, 2048)->getParent().get(), true);
  open(window);
  // Changes the table behind the app's back. The second partition begins at 61440, beyond the end
  // of the first at 43007.
  disk.sfdisk("label: dos\n2048,40960\n61440,40960\n");
  list->handle(&app, fxSelector(SEL_COMMAND, FXQIconList::ID_REFRESH), nullptr);
  // Looks the partition up from the computer each time, since the refresh may replace the objects.
  // The result arrives with a later event, so events are run until it is there.
  const auto findNew = [&] { return browser->findSpace(browser->getComputer()->disks[0]->number, 61440); };
  while (!findNew()) app.runOneEvent();
  // The browser knows the partition by now, and this lets the list take in what is still waiting.
  pump();
  EXPECT_TRUE(list->findItemPosition(findNew().get())) << "below the disk that is opened";
}

TEST_F(DiskListTest, TheEnginesPartitionsFollowItsPlace) {
  DiskImage disk(100 << 11), other(50 << 11);
  disk.sfdisk("label: dos\n2048,40960\n61440,40960\n");
  other.sfdisk("label: dos\n2048,40960\n");
  const OpenEngine engine(disk.path() + ":" + other.path());
  // Counts disks from 1: selecting 0 stands before the first, and each step goes one further. The
  // filter then keeps that disk's partitions only, and the selection is put back to the start.
  const auto showDisk = [](int place) {
    lu_api_set(EngineCommand::selectDisk, 0);
    for (int i = 0; i < place; ++i) lu_api_set(EngineCommand::nextDisk, 0);
    lu_api_set(EngineCommand::filterDisk, lu_api_get(EngineQuery::disk));
    lu_api_set(EngineCommand::selectDisk, 0);
  };
  app.runEngineJob(u"", [&] { showDisk(1); });
  FXTopWindow window(&app, u"Partitions", DECOR_TITLE, {0, 0, 500, 200});
  auto* list = new FXQPartitionList(&window, nullptr, 0, std::uint32_t{LAYOUT_FILL} | PARTITIONLIST_PRIMARY);
  open(window);
  list->addRefreshFlags(1);
  while (list->getList()->getNumItems() == 0) app.runOneEvent();
  std::vector<std::string> rows;
  for (int row = 0; row < list->getList()->getNumItems(); ++row) {
    // A dash marks a row that is disabled.
    rows.push_back((list->getItem(row)->isEnabled() ? "" : "- ") +
                   Common::toUtf8(list->getItem(row)->getCellText(FXQPartitionList::letter)));
  }
  const std::string name = nameOf(disk);
  // The disabled rows are the free room between the partitions, from 43008 to 61439, and that
  // behind the second, from 102400 on.
  EXPECT_THAT(rows, ElementsAre(name + "1", "- " + name, name + "2", "- " + name));

  app.runEngineJob(u"", [] {
    lu_api_set(EngineCommand::selectHolder, 0);
    // Three steps from before the first holder lead to the third, which is row 2 when counted from
    // 0.
    for (int i = 0; i < 3; ++i) lu_api_set(EngineCommand::nextFilteredHolder, 0);
  });
  // Tells the list that the engine's place has changed. It follows in a later event, hence the
  // loop.
  list->handle(&app, fxSelector(SEL_CHANGED, 0), nullptr);
  while (list->getList()->getCurrentItem() != 2) app.runOneEvent();

  app.runEngineJob(u"", [&] { showDisk(2); });
  list->handle(&app, fxSelector(SEL_CHANGED, 0), nullptr);
  // Asks for the item anew each time, because the rows are replaced when the filter moves to the
  // other disk.
  const auto firstName = [&] { return Common::toUtf8(list->getItem(0)->getCellText(FXQPartitionList::letter)); };
  while (firstName() != nameOf(other) + "1") app.runOneEvent();
}

TEST(PartitionRows, SortByTheNumberOfTheirType) {
  FXQPartitionItem ntfs, fat;
  ntfs.type = 0x07;
  fat.type = 0x0E;
  const FXQPartitionListItem first(ntfs), second(fat);
  // By name FAT would come before NTFS, so the result is below zero only if the numbers 0x07 and
  // 0x0E are compared.
  EXPECT_LT(first.compare(second, FXQPartitionList::typeNumber), 0);
}

TEST(DiskListClasses, AreKnownByTheirNames) {
  // Each row has a class, its direct base, the message keys it is expected to handle, and whether
  // an object can be made from the name alone. The first two can't be made that way.
  const struct {
    const char *name, *base;
    const char* keys = "";
    bool isMadeByName = true;
  } classes[] = {
      {"FXQBrowserWrapItem<_BrowserItem>", "FXQBrowserItem", "", false},
      {"FXQLuBrowserItem", "FXQBrowserWrapItem<_BrowserItem>", "", false},
      {"FXQLuBrowser", "FXQBrowser", "38:0"},
      {"FXQLuListView", "FXQIconList", "32:32"},
      {"FXQLuListViewItem", "FXQIconItem"},
      {"FXQLuPartitionList", "FXQLuListView"},
      {"FXQLuPartitionListItem", "FXQLuListViewItem"},
      {"FXQLuDiskList", "FXQLuListView"},
      {"FXQLuDiskListItem", "FXQLuListViewItem"},
      {"FXQLuDiskGroup", "FXQIconGroup"},
      {"FXQPartitionList", "FXQListView", "38:0 41:66 7:66 8:66 32:67-80 33:67-80"},
      {"FXQPartitionListItem", "FXQListViewItem"},
      {"FXQLuGraphView", "FXQBrowserView", "9:0 1:0 2:0 32:31 81:0"},
      {"FXQLuGraphViewLine", "FXQContainer"},
      {"FXQLuColorControl", "FXHorizontalFrame", "33:63"},
  };
  for (const auto& [name, base, keys, isMadeByName] : classes) {
    const FXMetaClass* found = FXMetaClass::find(name);
    // Ends the test at once on a missing class, since the pointer is followed in the next lines.
    ASSERT_TRUE(found) << name;
    EXPECT_EQ(found->base->name, base) << name;
    EXPECT_EQ(found->make() != nullptr, isMadeByName) << name;
    expectKeys(*found, keys);
  }
}
