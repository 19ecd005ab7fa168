// What a browser knows of its items, and what it tells the target and the views.
#include <gmock/gmock.h>

#include "gui/app_test.h"
#include "gui/path_browser.h"
#include "platform/toolkit/fx_options.h"
#include "toolkit/listener.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Drives one browser over a small set of paths and compares what it tells with what its sets hold.
// The constructor puts a listener on both sides: the target's turns a change into a short text in
// told, the view's collects the bits of SEL_CHANGED in updates. Tests change the browser and read
// the log with take(), which empties it, so an expectation covers what came since the last take().
// Updates for views are gathered and arrive with pump().
class BrowserTest : public AppTestOf<FXQuorvexApp> {
 protected:
  BrowserTest() {
    browser.setTarget(&target_, 5);
    browser.handle(&view_, fxSelector(SEL_ATTACH, 0), nullptr);
    target_.answer = [this](unsigned type, unsigned id, void* data) {
      EXPECT_EQ(std::pair(type, id), (std::pair<unsigned, unsigned>(SEL_CHANGED, 5)));
      // The message brings just the item; kind and set come from the browser's last change. The
      // note "0:-/a" means that /a left set 0, while setCount marks a change outside the sets,
      // which gets no number. The texts are picked by kind, so they must stay in the order of its
      // values.
      const FXQBrowser::Change& change = browser.getLastChange();
      const std::string names[] = {"", "+", "-", "current ", "opened "};
      const std::string set = change.set == FXQBrowser::setCount ? "" : std::to_string(change.set) + ":";
      told.push_back(set + names[change.kind] + pathOf(static_cast<FXQBrowserItem*>(data)));
      return 1;
    };
    view_.answer = [this](unsigned type, unsigned, void* data) {
      if (type == SEL_CHANGED) updates.push_back(static_cast<std::uint32_t>(fxValue(data)));
      return 1;
    };
  }
  std::vector<std::string> in(FXQBrowser::Set set) const {
    std::vector<std::string> paths;
    for (const auto& item : browser.getSet(set)) paths.push_back(pathOf(item.get()));
    return paths;
  }
  std::vector<std::string> take() { return std::exchange(told, {}); }

  PathBrowser browser{{"/a", "/a/1", "/a/1/x", "/a/2", "/b"}};
  std::vector<std::string> told;
  std::vector<std::uint32_t> updates;

 private:
  Listener target_, view_;
};

TEST_F(BrowserTest, SelectsAsItsModeSays) {
  const FXQBrowserItemPtr a = item("/a"), b = item("/b");
  EXPECT_TRUE(browser.selectItem(a.get(), FXQBrowser::byClick, 0, true));
  EXPECT_THAT(take(), ElementsAre("current /a", "0:+/a"));
  browser.selectItem(b.get(), FXQBrowser::byClick, 0, true);
  EXPECT_THAT(take(), ElementsAre("current /b", "0:-/a", "0:+/b"));
  browser.setOpenedItem(a.get(), true);
  EXPECT_THAT(take(), ElementsAre("opened /a"));
  EXPECT_EQ(pathOf(browser.getLastChange().item.get()), "/b");

  browser.setMode(FXQBrowser::selectsItem | FXQBrowser::toggles);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/b"));
  browser.selectItem(a.get(), FXQBrowser::bySpaceBar, 0, true);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/b", "/a"));
  // In this mode an arrow key leaves the set as it is, while the space bar and a click flip the
  // item: /b is selected here, so the next click takes it out.
  browser.selectItem(b.get(), KEY_Left, 0, true);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/b", "/a"));
  browser.selectItem(b.get(), FXQBrowser::byClick, 0, true);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/a"));
  EXPECT_TRUE(browser.ensureSelected(b.get(), false));
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/a", "/b"));

  browser.setMode(FXQBrowser::extends);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/b"));  // the current one
  browser.selectItem(a.get(), FXQBrowser::byClick, CONTROLMASK, true);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/b", "/a"));
  take();
  // A plain click keeps /a and drops the rest. As /a was selected and current already, the loss of
  // /b is all there is to tell.
  browser.selectItem(a.get(), FXQBrowser::byClick, 0, true);
  EXPECT_THAT(take(), ElementsAre("0:-/b"));
}

TEST_F(BrowserTest, RefusesADisabledItem) {
  const FXQBrowserItemPtr a = item("/a"), b = item("/b");
  browser.selectItem(a.get(), FXQBrowser::byClick, 0, true);
  browser.selectItem(b.get(), FXQBrowser::byClick, 0, true);
  take();
  browser.setItemEnabled(b.get(), false, true);
  EXPECT_THAT(take(), ElementsAre("0:-/b"));
  EXPECT_THAT(in(FXQBrowser::selection), IsEmpty());
  // With /a current, the last check can show that the refused calls didn't move on to /b.
  browser.setCurrentItem(a.get(), false);
  EXPECT_FALSE(browser.selectItem(b.get(), FXQBrowser::byClick, 0, true));
  EXPECT_FALSE(browser.checkItem(b.get(), true, FXQBrowser::check));
  EXPECT_FALSE(browser.ensureSelected(b.get(), true));
  EXPECT_EQ(pathOf(browser.getCurrentItem()), "/a");
}

TEST_F(BrowserTest, ACheckCoversAllBelowUntilItIsTakenFromAPart) {
  browser.setMode(FXQBrowser::selectsItem | FXQBrowser::checksTree);
  const auto states = [&] {
    std::string text;
    for (const std::string& path : browser.paths) text += std::to_string(browser.getCheckState(item(path).get()));
    return text;  // of /a, /a/1, /a/1/x, /a/2, /b
  };
  // Each step starts from the states the one before it left. 1 is checked, 2 partly and 0 not:
  // taking /a/1 out of 11110 also clears /a/1/x and leaves /a partly checked, hence 20010.
  // Checking /a/1/x then gives 22110, where /a/1 stays at 2 although its one child is checked.
  // Toggling a 2 checks the whole branch, and the empty path is the root, which covers /b too.
  const struct {
    std::string path;
    FXQBrowser::CheckAction action;
    std::string states;
  } steps[] = {
      {"/a", FXQBrowser::check, "11110"},       {"/a/1", FXQBrowser::toggleCheck, "20010"},
      {"/a/1/x", FXQBrowser::check, "22110"},   {"/a/1", FXQBrowser::toggleCheck, "11110"},
      {"/a/1/x", FXQBrowser::uncheck, "22010"}, {"/a", FXQBrowser::toggleCheck, "11110"},
      {"/a", FXQBrowser::uncheck, "00000"},     {"/a/1/x", FXQBrowser::check, "22100"},
      {"", FXQBrowser::check, "11111"},         {"", FXQBrowser::uncheck, "00000"},
  };
  for (const auto& step : steps) {
    browser.checkItem(item(step.path).get(), true, step.action);
    EXPECT_EQ(states(), step.states) << step.path;
  }
  // The states could also read 00000 with checks and exclusions that cancel each other out, so
  // both sets have to be empty as well.
  EXPECT_THAT(in(FXQBrowser::checks), IsEmpty());
  EXPECT_THAT(in(FXQBrowser::checkExclusions), IsEmpty());
}

TEST_F(BrowserTest, GathersUpdatesForItsViews) {
  pump();
  updates.clear();
  for (const auto update : {FXQBrowser::currentChanged, FXQBrowser::setsChanged, FXQBrowser::checksChanged}) {
    browser.scheduleUpdate(update);
  }
  EXPECT_THAT(updates, IsEmpty());
  pump();
  EXPECT_THAT(updates, ElementsAre(0xE0));
}

TEST_F(BrowserTest, ForgetsItemsThatAreGone) {
  for (const char* path : {"/a", "/b", "/a/1/x"})
    browser.setInSet(FXQBrowser::selection, item(path).get(), true, false);
  browser.setCurrentItem(item("/a/1/x").get(), false);
  // Erasing a path tells the browser nothing. The update scheduled below makes it look, and it
  // reports the current item first and then the selection in its order.
  browser.paths.erase("/a/1/x");
  browser.paths.erase("/b");
  browser.scheduleUpdate(FXQBrowser::itemsListed | FXQBrowser::itemsGone);
  pump();
  EXPECT_THAT(take(), ElementsAre("current none", "0:-/b", "0:-/a/1/x"));
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/a"));
}

TEST_F(BrowserTest, AHandlerMayChangeTheSetsItHearsOf) {
  for (const char* path : {"/a", "/b"}) browser.setInSet(FXQBrowser::selection, item(path).get(), true, false);
  Listener view;
  // This handler puts back each item while clearSet is still at work, so the clearing has to bear
  // insertions and still come to an end.
  view.answer = [&](unsigned type, unsigned, void* data) {
    if (type == SEL_DESELECTED)
      browser.setInSet(FXQBrowser::selection, static_cast<FXQBrowserItem*>(data), true, false);
    return 1;
  };
  browser.handle(&view, fxSelector(SEL_ATTACH, 0), nullptr);
  browser.clearSet(FXQBrowser::selection, true);
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/a", "/b"));
}

TEST_F(BrowserTest, AsksOnceForChildrenThatAreNotThere) {
  const FXQBrowserItemPtr b = item("/b");
  // Null means that the children aren't listed yet. The first call starts a listing, and the
  // second must not start another.
  EXPECT_EQ(browser.getChildren(b.get()), nullptr);
  EXPECT_EQ(browser.getChildren(b.get()), nullptr);
  EXPECT_EQ(browser.listings, 1);
  browser.paths.insert("/b/1");
  browser.scheduleUpdate(FXQBrowser::itemsListed);
  pump();
  EXPECT_EQ(pathOf(browser.getChildren(b.get())->current().get()), "/b/1");
  EXPECT_NE(browser.getChildren(item("/a/1").get()), nullptr) << "the browser knows more than the item";
}

TEST_F(BrowserTest, TakesMessagesOfWhichTheTargetHearsNothing) {
  const FXQBrowserItemPtr one = item("/a/1");
  browser.handle(nullptr, fxSelector(SEL_COMMAND, FXQBrowser::ID_SELECT), one.get());
  EXPECT_THAT(in(FXQBrowser::selection), ElementsAre("/a/1"));
  browser.handle(nullptr, fxSelector(SEL_DESELECTED, FXQBrowser::ID_DESELECT), one.get());
  EXPECT_THAT(in(FXQBrowser::selection), IsEmpty());

  browser.setCurrentItem(one.get(), false);
  Listener asks;
  Common::WString text;
  asks.answer = [&](unsigned, unsigned, void* data) { return text = *static_cast<Common::WString*>(data), 1; };
  browser.handle(&asks, fxSelector(SEL_UPDATE, FXQBrowser::ID_CURRENT_TEXT), nullptr);
  EXPECT_EQ(text, u"/a/1");
  EXPECT_THAT(take(), IsEmpty());
}

TEST_F(BrowserTest, FindsWhatAnItemLiesIn) {
  EXPECT_EQ(pathOf(browser.findDeepest(browser.getRoot(), item("/a/1/x").get()).get()), "/a/1");
  // Nothing below the root holds /c, so the root itself is found, whose path is empty; no item at
  // all would read "none".
  EXPECT_EQ(pathOf(browser.findDeepest(browser.getRoot(), item("/c").get()).get()), "");
}

}  // namespace
