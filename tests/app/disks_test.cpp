// The disks as the window's lists and maps know them.
#include <gmock/gmock.h>

#include "app/disks/disk_follower.h"
#include "app/disks/fxq_lu_color_control.h"
#include "gui/app_test.h"
#include "operations/disk.h"
#include "operations/engine_support.h"
#include "platform/toolkit/fx_color_well.h"
#include "platform/toolkit/fx_settings.h"
#include "support/loop_device.h"

using testing::ElementsAre;

namespace {

// Reads disks into browsers and checks what the browsers keep of them. readComputer() takes in the
// disks of the engine, so a test opens one first, and setComputer() hands the reading to a
// browser. A choice has to outlast another reading as long as its area stays the same, and a
// change on a device has to arrive through DiskFollower. Colours belong to all browsers together
// and are kept in the settings.
FXQLuBrowserItem::Computer readComputer() { return Processor::makeCounted<LuProcessor::Computer>(); }

std::vector<std::string> namesBelow(FXQLuBrowser& browser, FXQBrowserItem* parent) {
  std::vector<std::string> names;
  // A null parent stands for the top level, where the disks are. The list itself can be null, as
  // it is before anything was read, and then there are no names.
  for (const auto child = browser.getChildren(parent); child && child->valid(); child->next()) {
    names.push_back(Common::toUtf8(browser.getItemName(child->current().get())));
  }
  return names;
}

}  // namespace

using DisksTest = AppTestOf<FXQuorvexApp>;

TEST_F(DisksTest, TheChoiceOutlastsAnotherReading) {
  DiskImage disk(100 * 2048);
  disk.sfdisk("label: gpt\n2048,40960\n61440,40960\n");
  const OpenEngine engine(disk.path());
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  EXPECT_EQ(browser->getChildren(nullptr), nullptr) << "nothing was read yet";
  browser->setComputer(readComputer());
  const std::string name = nameOf(disk);
  EXPECT_THAT(namesBelow(*browser, nullptr), ElementsAre(name));
  const auto number = browser->getComputer()->disks[0]->number;
  // Areas are found by their first sector alone: 43008 is 2048 + 40960, where the first partition
  // ends. No area begins at 5, hence the null below.
  const FXQBrowserItemPtr partition = browser->findSpace(number, 61440), free = browser->findSpace(number, 43008);
  EXPECT_EQ(browser->getItemName(partition.get()), Common::fromUtf8(name + "2"));
  EXPECT_EQ(browser->getItemName(partition->getParent().get()), Common::fromUtf8(name));
  EXPECT_EQ(browser->findSpace(number, 5), nullptr);

  const FXQLuBrowserItem empty(browser->getModel(), {});
  EXPECT_EQ(browser->getItemName(&empty), u"");
  EXPECT_EQ(browser->getItemColor(&empty), FXColor(0));
  EXPECT_FALSE(empty.hasChildren() || browser->isEnabled(&empty) || empty.getParent());
  EXPECT_EQ(empty.compare(*partition), FXQBrowserItem::inside);
  EXPECT_EQ(partition->compare(empty), FXQBrowserItem::unrelated);
  EXPECT_THROW(empty.getKind(), Common::Error);

  browser->setAllKindsSelectable(false);
  browser->setKindSelectable(LuProcessor::freeSpace, true);
  EXPECT_FALSE(browser->selectItem(partition.get(), FXQBrowser::byClick, 0, true));
  EXPECT_TRUE(browser->selectItem(free.get(), FXQBrowser::byClick, 0, true));
  // The new Computer has objects of its own for the same areas, yet `free`, from the reading
  // before, must still count as selected.
  browser->setComputer(readComputer());
  pump();
  EXPECT_TRUE(browser->isSelected(free.get()));
  disk.sfdisk("label: gpt\n2048,40960\n");
  // The engine has to open the disks anew to see the other table. The free area still begins at
  // 43008 but no longer ends at 61440, so it isn't the chosen one any more.
  lu_api_set(EngineCommand::closeComputer, 0);
  lu_api_set(EngineCommand::openLocalComputer, 0);
  browser->setComputer(readComputer());
  pump();
  EXPECT_TRUE(browser->getSet(FXQBrowser::selection).empty()) << "that area is another one now";
}

TEST_F(DisksTest, TheyAreFollowed) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: dos\\n2048,20480,83\\n");
  const OpenEngine engine(device.path());
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  browser->setComputer(readComputer());
  const DiskFollower follower(browser);
  const auto number = browser->getComputer()->disks[0]->number;
  EXPECT_EQ(browser->findSpace(number, 40960), nullptr);
  // sfdisk only writes the table here, and partx then tells the kernel. Sector 40960 was in the
  // midst of free space so far, so the loop ends once the follower has brought the new partition
  // into the browser.
  outputOf("printf '2048,20480,83\\n40960,8192,83\\n' | sfdisk -q --no-reread --no-tell-kernel " + device.path() +
           " && partx --update " + device.path());
  while (!browser->findSpace(number, 40960)) app.runOneEvent();
}

TEST_F(DisksTest, AColourChangesEverywhereAtOnceAndIsKept) {
  const FXColor red = fxColor(200, 0, 0);
  {
    const auto browser = Processor::makeCounted<FXQLuBrowser>(), other = Processor::makeCounted<FXQLuBrowser>();
    FXTopWindow window(&app, u"Colours", DECOR_TITLE, {0, 0, 400, 100});
    auto* first = new FXQLuColorControl(&window, browser, FXQLuBrowser::freeColor);
    auto* second = new FXQLuColorControl(&window, other, FXQLuBrowser::freeColor);
    open(window);
    const auto wellOf = [](FXWindow* control) { return dynamic_cast<FXColorWell*>(control->getFirst()); };
    EXPECT_EQ(wellOf(first)->getRGBA(), FXQLuBrowser::getColor(FXQLuBrowser::freeColor));
    // Reports red to the target as if a user had picked it. `second` has another browser and can
    // learn of it only through the shared colour.
    wellOf(first)->tellTarget(SEL_COMMAND, fxData(red));
    pump();
    EXPECT_EQ(wellOf(second)->getRGBA(), red);
  }
  EXPECT_EQ(app.reg().readColorEntry("SETTINGS", "COLOR_UNALLOC"), red);
  const auto later = Processor::makeCounted<FXQLuBrowser>();
  EXPECT_EQ(FXQLuBrowser::getColor(FXQLuBrowser::freeColor), red);
}
