// Each page of the wizard, as somebody meets it who can't see it.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <future>

#include "app/application/recover_app.h"
#include "app/disks/fxq_lu_color_control.h"
#include "app/recovery/search_region.h"
#include "app/wizard/fxq_deleted_partition_list.h"
#include "app/wizard/opened_disks.h"
#include "app/wizard/recover_wizard.h"
#include "app/wizard/wizard_subitems.h"
#include "engine/lu_api.h"
#include "gui/app_test.h"
#include "gui/text/fxq_text_view.h"
#include "gui/wizard/fxq_wizard_button.h"
#include "platform/windows/registry.h"
#include "support/disk_image.h"
#include "support/volume.h"
#include "toolkit/accessible_tree.h"

namespace {

class WizardPages : public AppTestOf<recover_app> {
 protected:
  // Puts three file systems on a disk of 100 MiB without a partition table, so that all of them
  // are lost: ext4 from 1 to 41 MiB, FAT16 from 62 to 82 MiB and NTFS from 85 to 95 MiB. The NTFS
  // label of 120 letters is there to make a row wide.
  WizardPages() {
    disk_.put(makeVolume("mkfs.ext4 -q -L photos", 40 << 20), 2048);
    disk_.put(makeVolume("mkfs.fat -F 16 -n OLD", 20 << 20), 62 * 2048);
    disk_.put(makeVolume("mkntfs -qQF -L " + std::string(120, 'W'), 10 << 20), 85 * 2048);
    setenv("SALVADEX_DISKS", disk_.path().c_str(), 1);
    app.create();
  }
  ~WizardPages() override { app.destroy(); }

  // Handles events until the page lets its user go on, which on the search page takes until the
  // search is over, and then handles what the press has set off.
  void next(recover_wizard& wizard) {
    while (!wizard.getNextButton()->isEnabled()) app.runOneEvent();
    wizard.getNextButton()->press();
    pump();
  }

  DiskImage disk_{100 * 2048};
};

std::vector<std::string> partsOf(const FXTopWindow& window) {
  std::vector<std::string> parts;
  for (const AccessibleThing& thing : accessibleThings(window)) {
    if (thing.isPart()) parts.push_back(thing.name);
  }
  return parts;
}

// Goes depth first in the order of the children and gives the first window of this class or of one
// derived from it, or null if there is none.
template <class Window>
Window* find(const FXWindow& window) {
  for (FXWindow* child : window.children()) {
    if (auto* found = dynamic_cast<Window*>(child)) return found;
    if (Window* found = find<Window>(*child)) return found;
  }
  return nullptr;
}

TEST_F(WizardPages, TheListFitsBesideALongLabelAndKeepsTheChosenColumns) {
  using List = FXQDeletedPartitionList;
  recover_wizard wizard(&app);
  open(wizard);
  next(wizard);
  next(wizard);
  while (!wizard.getNextButton()->isEnabled()) app.runOneEvent();
  // Chosen before the page is left. Going on and back again must not reset the columns, so the row
  // of photos has to end with just these.
  find<List>(wizard)->setShownColumns(List::disk | List::label | List::typeNumber);
  next(wizard);
  wizard.getBackButton()->press();
  pump();
  EXPECT_THAT(partsOf(wizard), testing::Contains(testing::EndsWith("disk, photos, 83h")));
  EXPECT_LE(find<List>(wizard)->getContentWidth(), find<List>(wizard)->getViewportWidth());
}

TEST_F(WizardPages, ANarrowWindowShowsTheWholeLegend) {
  recover_wizard wizard(&app);
  open(wizard);
  for (int page = 0; page < 3; ++page) next(wizard);
  wizard.resize(wizard.getMinimalWidth(), wizard.getMinimalHeight(0));
  pump();
  const FXWindow* legend = find<FXQLuColorControl>(wizard)->getParent();
  EXPECT_LT(legend->getWidth(), wizard.getWidth());
  // No entry may reach beyond the legend's right or lower edge, even at the smallest size of the
  // window.
  for (const FXWindow* entry : legend->children()) {
    EXPECT_LE(entry->getX() + entry->getWidth(), legend->getWidth());
    EXPECT_LE(entry->getY() + entry->getHeight(), legend->getHeight());
  }
}

TEST_F(WizardPages, NothingStaysQueuedWhenTheyAreClosed) {
  recover_wizard wizard(&app);
  open(wizard);
  for (int page = 0; page < 3; ++page) next(wizard);
  const auto countQueued = [&] {
    return app.runEngineJob<std::uint64_t>(
        u"test", [] { return lu_api_get(EngineQuery::journalLength); }, false);
  };
  EXPECT_GT(countQueued(), 0u);
  // canClose() asks a question and returns only with its answer, so this must be posted before. It
  // posts itself again until the question is shown and then presses the first button there. As it
  // captures itself by reference, it has to live until then.
  const std::function<void()> agree = [&] {
    const FXWindow* question = app.getShownModalWindow();
    question ? find<FXButton>(*question)->press() : app.postCall(agree);
  };
  app.postCall(agree);
  EXPECT_TRUE(wizard.canClose());
  EXPECT_EQ(countQueued(), 0u);
}

TEST_F(WizardPages, AScheduleListsWhatIsQueued) {
  recover_wizard wizard(&app);
  open(wizard);
  for (int page = 0; page < 3; ++page) next(wizard);
  ASSERT_EQ(wizard.getCurrentPage(), recover_wizard::resultPage);
  FXDialogBox box(&wizard, u"Operations", DECOR_TITLE);
  FXQWizardLUSchedule schedule;
  // The operations are queued by the time the result page is reached, so a schedule in a box of
  // its own can list them, too.
  schedule.createControl(&box, nullptr, 0);
  schedule.updateControl();
  const Common::WString text = static_cast<FXQTextView*>(schedule.getControl())->getText();
  EXPECT_THAT(Common::toUtf8(text), testing::AllOf(testing::HasSubstr("photos"), testing::HasSubstr("OLD")));
}

TEST_F(WizardPages, PromiseThatPartitionsStayOnlyWhereThereAreSome) {
  // Opens a new wizard at each call, so that each one meets the disk as the test has left it by
  // then.
  const auto promises = [&] {
    recover_wizard wizard(&app);
    open(wizard);
    for (int page = 0; page < 3; ++page) next(wizard);
    EXPECT_EQ(wizard.getCurrentPage(), recover_wizard::resultPage);
    return std::ranges::any_of(accessibleThings(wizard), [](const AccessibleThing& thing) {
      return thing.name.find("now stay as they are") != std::string::npos;
    });
  };
  EXPECT_FALSE(promises());
  // The entry fits photos: sector 2048 and 81920 sectors, thus 40 MiB.
  disk_.sfdisk("2048,81920,83");
  std::vector<std::byte> table = disk_.sector(0);
  // The table begins at byte 446, and the type is byte 4 of an entry, so 446 + 4 = 450. Type 0
  // marks the entry as unused, while its start and size remain.
  table[450] = {};  // the type of the first entry
  disk_.setSector(0, table);
  EXPECT_FALSE(promises()) << "the lost one still has its entry";
  // Now OLD has an entry, at 62 * 2048 = 126976 with 40960 sectors or 20 MiB, and so there is a
  // partition that stays.
  disk_.sfdisk("126976,40960,6");
  EXPECT_TRUE(promises());
}

TEST_F(WizardPages, ABusyWindowGetsTheEndOfTheSearchAtOnce) {
  std::vector<SearchNews::Progress> told;
  const auto search = WizardSearch::create(app, [&](const SearchNews& news) { told.push_back(news.progress); });
  const auto regions = app.runEngineJob<std::vector<SearchRegion>>(
      u"test", [] { return openDisks(), collectSearchRegions(); }, false);
  search->start(undelete_class::quick, *regions);
  // Waits for the engine without handling events, as a busy window does. What gathers meanwhile
  // must not be told piece by piece: pump() then brings the end alone.
  for (bool isOver = false; !isOver;) {
    // Shared with the job, because get() may return while set_value() is still finishing, and the
    // promise must not be destroyed under it.
    const auto share = std::make_shared<std::promise<double>>();
    app.runEngineJob({}, [=] { share->set_value(search->getShare()); });
    isOver = share->get_future().get() == 1;
  }
  pump();
  EXPECT_THAT(told, testing::ElementsAre(SearchNews::finished));
}

TEST_F(WizardPages, OfferHelpOnlyWhereAnInstallationNamesIt) {
  { const recover_wizard wizard(&app); }
  EXPECT_FALSE(app.hasHelp());
  const auto key = Fdisk::openLiveRegistryKey(Fdisk::RegRoot::machine, u"Software\\Quorvex\\Salvadex", false);
  ASSERT_TRUE(key->value(u"HelpPath")->set({"SZ", Common::WString(u"/usr/share/help.html")}));
  // The help is looked for when a wizard is made, so the value has to be there before this one.
  const recover_wizard wizard(&app);
  EXPECT_TRUE(app.hasHelp());
  // Taken away again, so that the value doesn't change what other tests find.
  EXPECT_TRUE(key->deleteValue(u"HelpPath"));
}

TEST_F(WizardPages, NameAllThatIsInThem) {
  using testing::Contains, testing::HasSubstr, testing::IsEmpty;
  recover_wizard wizard(&app);
  open(wizard);
  // These five are reached by Next in this order, so that they show a real search and its results;
  // the remaining pages are set directly below.
  for (const int id : {recover_wizard::welcomePage, recover_wizard::modePage, recover_wizard::searchPage,
                       recover_wizard::resultPage, recover_wizard::summaryPage}) {
    ASSERT_EQ(wizard.getCurrentPage(), id);
    if (id == recover_wizard::searchPage) {
      while (!wizard.getNextButton()->isEnabled()) app.runOneEvent();
    }
    pump();
    EXPECT_THAT(namelessThings(wizard), IsEmpty()) << "page " << id;
    if (id == recover_wizard::searchPage || id == recover_wizard::resultPage) {
      EXPECT_THAT(partsOf(wizard), Contains(HasSubstr("photos")));
      EXPECT_THAT(partsOf(wizard), Contains(HasSubstr("OLD")));
    }
    if (id != recover_wizard::summaryPage) next(wizard);
  }
  for (int id = recover_wizard::nothingToSearchPage; id <= recover_wizard::manualNothingPage; ++id) {
    if (id > recover_wizard::nothingToSearchPage && id < recover_wizard::searchAgainPage) continue;  // seen above
    wizard.setCurrentPage(id);
    pump();
    EXPECT_THAT(namelessThings(wizard), IsEmpty()) << "page " << id;
  }
}

}  // namespace
