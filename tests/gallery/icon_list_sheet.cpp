// The icon list in all its styles, with groups and check boxes, and what goes with it.
#include "gallery/gallery.h"
#include "gui/shelf.h"
#include "gui/views/fxq_choose_details_dialog.h"
#include "gui/views/fxq_combo_button.h"
#include "gui/views/fxq_follow_box.h"
#include "gui/views/fxq_preview.h"
#include "gui/views/fxq_sizer.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_label.h"

namespace {

// Registers sheets that show the icon list in its styles, with groups, empty and behind the dialog
// for its columns, and also the small controls and the preview that go with it. Most of the lists
// start from the same six things, which addList puts into a window made by makeWindow. The
// constants at the end of each part only register a function. The windows are built when main
// calls it, once for each look, so nothing here needs an application at start.
std::vector<Thing> things() {
  return {{u"sda1 (System)", u"Primary", 12, "partition_active"},
          {u"sda2", u"Primary", 7, "partition"},
          {u"sda5 (Photos of the summer holidays by the sea)", u"Logical", 140, "logical"},
          {u"sda6 (Music)", u"Logical", 3, "logical"},
          {u"Unallocated", u"Free", 1, "free_space"},
          {u"sda7 (Old)", u"Logical", 28, "logical_hidden"}};
}

std::unique_ptr<FXTopWindow> makeWindow(FXApp& app, int width = 460, int height = 260) {
  return std::make_unique<FXDialogBox>(&app, u"List", DECOR_TITLE | DECOR_CLOSE, FXRectangle{0, 0, width, height}, 12);
}

// Puts a framed list into the window and brings it into a state worth a picture: the row at place
// 3, sda6, is disabled, and the one at place 2, sda5 with its long name, is selected. Places count
// from 0, so things() must have at least four entries.
ShelfList* addList(FXTopWindow& window, int style, std::uint32_t options = 0, std::uint32_t listOptions = 0) {
  auto* frame = new FXVerticalFrame(&window, LAYOUT_FILL | FRAME_LINE, 0);
  auto* list = new ShelfList(frame, things(), LAYOUT_FILL | options, listOptions);
  list->create();
  list->setViewStyle(style, false);
  FXQBrowser& browser = *list->getBrowser();
  // The cast isn't checked: it relies on a ShelfList having a Shelf as its browser.
  const FXQBrowserItemPtr disabled = static_cast<Shelf&>(browser).item(3),
                          current = static_cast<Shelf&>(browser).item(2);
  browser.setItemEnabled(disabled.get(), false, false);
  browser.selectItem(current.get(), FXQBrowser::byClick, 0, false);
  return list;
}

Sheet::Make styleSheet(int style) {
  // The style is copied, because the function runs long after styleSheet has returned.
  return [style](FXApp& app) {
    auto window = makeWindow(app);
    addList(*window, style);
    return window;
  };
}

const Sheet details("list_details", styleSheet(FXQIconList::DETAILS));
const Sheet plain("list_plain", styleSheet(FXQIconList::LIST));
const Sheet icons("list_icons", styleSheet(FXQIconList::ICONS));
const Sheet thumbnails("list_thumbnails", styleSheet(FXQIconList::THUMBNAILS));
const Sheet tiles("list_tiles", styleSheet(FXQIconList::TILES));
const Sheet category("list_category", styleSheet(FXQIconList::CATEGORY));

const Sheet groups("list_groups", [](FXApp& app) {
  auto window = makeWindow(app, 460, 320);
  ShelfList* list = addList(*window, FXQIconList::DETAILS,
                            ICONLIST_GROUP_EXPANDERS | ICONLIST_GROUP_CHECKS | ICONLIST_GROUP_CHECKS_ITEMS,
                            FXQIconList::offersGrouping);
  FXQBrowser& browser = *list->getBrowser();
  browser.setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks);
  // The first two are the primary partitions and the third is one of three logical ones. Grouped
  // by kind, one group has all of its items checked, one has some and the free space has none.
  for (const std::size_t place : {0, 1, 2}) {
    browser.setInSet(FXQBrowser::checks, static_cast<Shelf&>(browser).item(place).get(), true, false);
  }
  list->changeGroupColumn(ShelfList::kind);
  return window;
});

const Sheet emptyList("list_empty", [](FXApp& app) {
  auto window = makeWindow(app, 300, 120);
  auto* frame = new FXVerticalFrame(window.get(), LAYOUT_FILL | FRAME_LINE, 0);
  // Built without addList, which would ask for the items at places 2 and 3.
  new ShelfList(frame, {}, LAYOUT_FILL);
  return window;
});

// The order of the members counts: the list is put into the window, so the window must be there
// first.
struct ListBehind {
  explicit ListBehind(FXApp& app) : behind(makeWindow(app)), list(addList(*behind, FXQIconList::DETAILS)) {}
  std::unique_ptr<FXTopWindow> behind;
  ShelfList* list;
};
// The dialog takes the window and the header of the list in its constructor. As the first base,
// ListBehind is complete by then, and it is destroyed after the dialog; a member would come too
// late.
struct Chooser : private ListBehind, public FXQChooseDetailsDialog {
  explicit Chooser(FXApp& app) : ListBehind(app), FXQChooseDetailsDialog(behind.get(), list->getHeader()) {}
};
const Sheet columns("list_columns", [](FXApp& app) { return std::make_unique<Chooser>(app); });

const Sheet small("small_views", [](FXApp& app) {
  auto window = makeWindow(app, 420, 0);
  auto* sizer = new FXQSizer(window.get(), nullptr, 0, LAYOUT_FILL_X);
  sizer->setAccessibleName(u"Shares");
  sizer->setValue(30);
  auto* box = new FXQFollowBox(
      window.get(), nullptr, 0,
      std::uint32_t{LAYOUT_FILL_X} | FOLLOWBOX_MOVES_START | FOLLOWBOX_MOVES_END | FOLLOWBOX_MOVES_BLOCK);
  box->setAccessibleName(u"Range");
  box->setTotal(100);
  // The range shown goes from 25 to 70 of 100 and may move between the limits 10 and 100.
  box->setLimits(10, 100);
  box->setEnd(70);
  box->setStart(25);
  auto* panel = new FXQExplorerToolbarPanel(window.get());
  panel->setViewMode(1 | FXQExplorerToolbarPanel::showsLabels);
  auto* toolbar = new FXQExplorerToolbar(panel, TOOLBAR_OWN_WIDTHS);
  FXIcon* icon = app.loadIcon("copy");
  new FXQExplorerButton(toolbar, u"Copy", {icon, icon, icon}, nullptr, 0,
                        FRAME_RAISED | BUTTON_TOOLBAR | ICON_BEFORE_TEXT);
  // Stays without entries and serves both combo buttons, as it is never opened here.
  auto* menu = new FXMenuPane(window.get());
  new FXQExplorerComboButton(toolbar, u"Copy more", {icon, icon, icon}, menu, nullptr, 0);
  auto* combo = new FXQComboButton(window.get(), u"Under the finger", icon, menu, nullptr, 0);
  // Set by hand, because nobody presses the button in a picture.
  combo->setState(FXQComboButton::posted);
  return window;
});

const Sheet preview("preview", [](FXApp& app) {
  // Gives the same description for each item, with a line break and a tag in it, to show what the
  // panel makes of them.
  struct Described : Shelf {
    using Shelf::Shelf;
    Common::WString getItemDescription(const FXQBrowserItem*) const override {
      return u"NTFS, 140 GB\n<b>12 GB</b> are free.";
    }
  };
  auto window = makeWindow(app, 320, 140);
  const auto shelf = Processor::makeCounted<Described>(things());
  // Chosen before the panel is built, so the panel finds a current item from the start.
  shelf->setCurrentItem(shelf->item(2).get(), false);
  new FXQPreviewPanel(window.get(), shelf, LAYOUT_FILL);
  return window;
});

}  // namespace
