// The map of real disk images, with keys and mouse.
#include <gmock/gmock.h>

#include "app/disks/fxq_lu_graph_view.h"
#include "gui/app_test.h"
#include "operations/engine_support.h"
#include "operations/partition.h"
#include "platform/toolkit/fx_tooltip.h"
#include "texts/file_system_errors.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Draws the disks of test images on a map in a window of 600 by 200 and checks what it says, what
// can be chosen and how that looks. show() reads the images, whose paths are joined by colons,
// into the browser and builds the map on it, so a test calls it before it touches `map`, which is
// null until then. Keys and clicks go to the map, the choice lands in a set of the browser, and
// chosen() reads it back from there.
class DiskMapTest : public AppTestOf<FXQuorvexApp> {
 protected:
  DiskMapTest() {
    browser->setMode(FXQBrowser::selectsItem | FXQBrowser::toggles);
    // All kinds go off before one comes on again, so only free areas can be chosen until a test
    // says otherwise.
    browser->setAllKindsSelectable(false);
    browser->setKindSelectable(LuProcessor::freeSpace, true);
  }
  void show(const std::string& disks, std::uint32_t options = 0) {
    {
      // The engine is open only while the Computer is read. What the map shows later comes from
      // that reading.
      const OpenEngine engine(disks);
      browser->setComputer(Processor::makeCounted<LuProcessor::Computer>());
    }
    map = new FXQLuGraphView(&window_, browser, LAYOUT_FILL | options);
    open(window_);
    map->setFocus();
    pump();
  }
  std::vector<std::string> texts() const {
    std::vector<std::string> all;
    for (int i = 0; i < map->accessibleItemCount(); ++i) all.push_back(Common::toUtf8(map->accessibleItem(i).text));
    return all;
  }
  /// The first sectors of the areas that are chosen.
  std::vector<std::uint64_t> chosen() const {
    // They come in the order of choosing, not of place. Each item is taken for a DiskSpace, so the
    // test that chooses a whole disk asks the map for `selected` instead.
    std::vector<std::uint64_t> starts;
    for (const auto& item : browser->getSet(FXQBrowser::selection)) {
      starts.push_back(static_cast<FXQLuBrowserItem&>(*item).as<LuProcessor::DiskSpace>()->first);
    }
    return starts;
  }
  void clickItem(int index) {
    const FXAccessibleItem item = map->accessibleItem(index);
    TestMouse::click(*map, item.x + item.width / 2, item.y + item.height / 2);
    pump();
  }

  Processor::CountedPtr<FXQLuBrowser> browser = Processor::makeCounted<FXQLuBrowser>();
  FXQLuGraphView* map = nullptr;

 private:
  FXTopWindow window_{&app, u"Map", DECOR_TITLE, {0, 0, 600, 200}};
};

}  // namespace

TEST_F(DiskMapTest, NamesEverythingAndLetsFreeAreasBeChosen) {
  DiskImage one(100 * 2048), two(100 * 2048);
  // An MB has 2048 sectors. The partitions end before 43008 and 102400, which leaves 18432 sectors
  // (9 MB) between them and 102400 (50 MB) behind them.
  one.sfdisk("label: dos\n2048,40960\n61440,40960\n");
  putVolume(one, makeVolume("mkfs.ext4 -q -L photos", 20 << 20), 2048);
  two.sfdisk("label: dos\n2048,202752\n");
  DiskImage three(100 * 2048);
  show(one.path() + ":" + two.path() + ":" + three.path());
  const std::string a = nameOf(one), b = nameOf(two), c = nameOf(three);
  // The third image has no table. Of its 204800 sectors, 34 at the start and 33 at the end don't
  // count as free, the room a GPT takes: 204733 are left, or 99.97 MB.
  EXPECT_THAT(texts(), ElementsAre(a + ", 100 MB", a + "1 (photos), Ext4, 20 MB", a + ", Unallocated, 9 MB",
                                   a + "2, No file system, 20 MB", a + ", Unallocated, 50 MB", b + ", 100 MB",
                                   b + "1, No file system, 99 MB", c + ", 100 MB", c + ", Unallocated, 99.97 MB"));

  // The parent of an area is its disk. While that is the opened item, the map leaves out the other
  // disks.
  browser->setOpenedItem(browser->findSpace(browser->getComputer()->disks[0]->number, 2048)->getParent().get(), true);
  pump();
  EXPECT_THAT(texts(), ElementsAre(a + ", 100 MB", a + "1 (photos), Ext4, 20 MB", a + ", Unallocated, 9 MB",
                                   a + "2, No file system, 20 MB", a + ", Unallocated, 50 MB"));
  browser->setOpenedItem(nullptr, true);
  pump();

  // The keys pass by what can't be chosen, and reach the rest.
  key(Qt::Key_Space);
  // Of the nine items only 2, 4 and 8 are free areas. The first Space took item 2, and two steps
  // to the right lead over 4 to 8, on the third disk.
  key(Qt::Key_Right);
  key(Qt::Key_Right);
  key(Qt::Key_Space);
  EXPECT_THAT(chosen(), ElementsAre(43008, 34));
  // Up passes the second disk, where nothing is free, and gets back to 43008, which Space then
  // takes out of the choice.
  key(Qt::Key_Up);
  key(Qt::Key_Space);
  EXPECT_THAT(chosen(), ElementsAre(34));

  clickItem(4);
  clickItem(1);
  TestMouse::click(*map, 2, 2);
  pump();
  EXPECT_THAT(chosen(), ElementsAre(34, 102400));
  EXPECT_TRUE(map->accessibleItem(4).selected);
  EXPECT_FALSE(map->accessibleItem(1).selectable);
  const QImage seen = map->widget()->grab().toImage();
  const auto isGrey = [&](int index) {
    const FXAccessibleItem item = map->accessibleItem(index);
    return seen.pixelColor(item.x + item.width - 2, item.y + item.height / 2) ==
           QApplication::palette().window().color();
  };
  EXPECT_TRUE(isGrey(1));
  EXPECT_FALSE(isGrey(2));

  browser->setClickSet(FXQBrowser::checks);
  key(Qt::Key_Space);
  EXPECT_EQ(browser->getSet(FXQBrowser::checks).size(), 1u);
}

TEST_F(DiskMapTest, ShowsWhichDiskIsChosen) {
  const DiskImage one(100 * 2048), two(100 * 2048);
  show(one.path() + ":" + two.path(), GRAPHVIEW_CROSSES);
  // Takes back the limit set by the constructor, or no disk could be chosen. Items 0 and 2 are the
  // disks, each followed by its free area.
  browser->setAllKindsSelectable(true);
  clickItem(2);
  browser->setClickSet(FXQBrowser::checks);
  key(Qt::Key_Space);
  const QImage seen = map->widget()->grab().toImage();
  const auto colorAt = [&](int index, int x, int aboveBottom) {
    const FXAccessibleItem disk = map->accessibleItem(index);
    return seen.pixelColor(disk.x + x, disk.y + disk.height - aboveBottom);
  };
  EXPECT_TRUE(map->accessibleItem(2).selected);
  EXPECT_EQ(colorAt(2, 8, 2), QApplication::palette().highlight().color());
  EXPECT_NE(colorAt(0, 8, 2), colorAt(2, 8, 2));
  // A grey or white pixel has as much green as red, so only a clearly red one passes.
  const QColor mark = colorAt(2, 16, 15);
  EXPECT_GT(mark.red(), 2 * mark.green()) << "what will go has a cross";
}

TEST_F(DiskMapTest, ShowsOnlyDisksAndWhatLiesOnThem) {
  const DiskImage disk(100 * 2048);
  show(disk.path());
  const auto shown = texts();
  // An item of nothing and one of the whole computer: neither is a disk or lies on one, so word of
  // them must not alter the map.
  for (const FXQLuBrowserItem::Model& other :
       {FXQLuBrowserItem::Model(), FXQLuBrowserItem::Model(browser->getComputer())}) {
    const auto item = Processor::makeCounted<FXQLuBrowserItem>(browser->getModel(), other);
    browser->notifyViews(SEL_INSERTED, item.get());
    pump();
    EXPECT_EQ(texts(), shown);
  }
}

TEST_F(DiskMapTest, ShowsALostVolumeAtTheStartInItsWholeSize) {
  const DiskImage disk(100 * 2048);
  show(disk.path());
  ForeignVolume image;
  image.disk = browser->getComputer()->disks[0]->number;
  // 740 sectors are 370 KB. If the volume were cut to begin at 34, where free space does, 353 KB
  // would be left. The free area now begins at 740: 204800 - 740 - 33 = 204027 sectors, or 99.62
  // MB.
  image.length = 740;
  image.kind = u"ISO 9660";
  browser->setLostVolumes({image});
  browser->setComputer(browser->getComputer());
  pump();
  EXPECT_THAT(texts(), ElementsAre(nameOf(disk) + ", 100 MB", nameOf(disk) + ", ISO 9660, 370 KB",
                                   nameOf(disk) + ", Unallocated, 99.62 MB"));
}

TEST_F(DiskMapTest, SaysWhatIsWrongWithAPartition) {
  DiskImage disk(100 * 2048);
  disk.sfdisk("label: dos\n2048,40960,b\n");
  // The file system claims 40 MB, but its partition has 40960 sectors, or 20 MB, and that is the
  // size shown.
  putVolume(disk, makeVolume("mkfs.fat -F 32 -s 1 -n TOOLARGE", 40 << 20), 2048);
  FXTooltip tip(&app);
  tip.create();
  show(disk.path());
  const FXAccessibleItem block = map->accessibleItem(1);
  QCursor::setPos(map->widget()->mapToGlobal(QPoint(block.x + 5, block.y + 5)));
  TestMouse::move(*map, block.x + 5, block.y + 5);
  pump();
  const std::string name = nameOf(disk) + "1 (TOOLARGE)";
  const std::string problem = Common::toUtf8(catalogueTexts[Text::fileSystemLargerThanRoom]);
  EXPECT_EQ(Common::toUtf8(tip.getText()), name + "\nFAT32 20 MB\n" + problem);
  EXPECT_EQ(Common::toUtf8(block.text), name + ", FAT32, 20 MB, " + problem);
}

TEST_F(DiskMapTest, NamesDisksWithoutDeviceAndVolumesOnGptDisks) {
  DiskImage image(100 * 2048);
  image.sfdisk("label: dos\n2048,202752\n");
  show(image.path());
  LuProcessor::Disk& disk = *browser->getComputer()->disks.front();
  // No pump() follows these changes to the model, so the map has to make its texts when it is
  // asked for them.
  disk.deviceName = {};
  // The sectors in front of the partition are a space too, at index 0, though the map doesn't list
  // them.
  Processor::query<LuProcessor::Partition>(disk.spaces.at(1))->isOnGpt = true;
  EXPECT_THAT(texts(), ElementsAre("Disk " + std::to_string(disk.ordinal) + ", 100 MB",
                                   nameOf(image) + "1 (GPT), No file system, 99 MB"));
  disk.kind = LuProcessor::volumeDisk;
  EXPECT_EQ(texts().front(), "Volumes");
}

TEST_F(DiskMapTest, GivesSmallPartitionsRoomToBeSeen) {
  DiskImage disk(200 * 2048);
  std::string table = "label: gpt\n";
  // To scale, 1 MB of 200 would get 3 of 600 pixels. At 24 for each, these 60 alone need 1440, so
  // the map must become wider than its window.
  for (int i = 0; i < 60; ++i) table += "size=2048\n";
  disk.sfdisk(table + "size=40960\n");
  show(disk.path(), BROWSERVIEW_DISPLAY_ONLY);
  int end = 0;
  for (int i = 0; i < map->accessibleItemCount(); ++i) {
    const FXAccessibleItem item = map->accessibleItem(i);
    EXPECT_GE(item.width, 24);
    EXPECT_GE(item.x, end);
    end = item.x + item.width;
  }
  EXPECT_GT(end, map->getWidth());
  EXPECT_EQ(map->getDefaultWidth(), map->getContentWidth()) << "it asks for room for all of them";
  // The keys scroll where nothing can be chosen.
  key(Qt::Key_Right);
  EXPECT_LT(map->accessibleItem(0).x, 0);
  key(Qt::Key_Left);
  EXPECT_GT(map->accessibleItem(0).x, 0);
  EXPECT_THAT(chosen(), IsEmpty());
}
