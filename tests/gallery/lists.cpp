// Lists in all their styles, with groups and check boxes, and what goes with them.
#include "gallery/dialogs.h"
#include "gui/shelf.h"
#include "gui/views/fxq_choose_details_dialog.h"
#include "gui/views/fxq_combo_button.h"
#include "gui/views/fxq_follow_box.h"
#include "gui/views/fxq_preview.h"
#include "gui/views/fxq_sizer.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_label.h"

namespace {

// Supplies the sample dialogs with lists, and with the controls around them, for the sheets
// "lists" and "views". sampleLists pairs the name of a sheet with a function, and no window exists
// until that function is called. Most functions take an empty dialog from makeWindow and let
// addList fill it with the six things; the others put their own list or controls into it. The
// caller owns the window it gets, and a second call builds another one.
std::vector<Thing> things() {
  return {{u"sda1 (System)", u"Primary", 12, "partition_active"},
          {u"sda2", u"Primary", 7, "partition"},
          {u"sda5 (Photos of the summer holidays by the sea)", u"Logical", 140, "logical"},
          {u"sda6 (Music)", u"Logical", 3, "logical"},
          {u"Unallocated", u"Free", 1, "free_space"},
          {u"sda7 (Old)", u"Logical", 28, "logical_hidden"}};
}

using Made = std::unique_ptr<FXTopWindow>;

Made makeWindow(Common::WStringView title, int width = 460, int height = 240) {
  return std::make_unique<FXDialogBox>(FXApp::instance(), title, DECOR_TITLE | DECOR_CLOSE,
                                       FXRectangle{0, 0, width, height}, 12);
}

// List can be ShelfList or a class derived from it that takes the same arguments, such as
// NestedList. The title of the window becomes the accessible name of the list. Afterwards the item
// at place 3 is disabled and the one at place 2 selected, so things() may not shrink below four
// entries.
template <class List = ShelfList>
List* addList(FXTopWindow& window, int style, std::uint32_t options = 0, std::uint32_t listOptions = 0) {
  auto* frame = new FXVerticalFrame(&window, LAYOUT_FILL | FRAME_LINE, 0);
  auto* list = new List(frame, things(), LAYOUT_FILL | options, listOptions);
  list->setAccessibleName(window.getTitle());
  list->create();
  list->setViewStyle(style, false);
  // Not checked at run time: the browser of the list has to be a Shelf, which can give its items
  // by place.
  auto& shelf = static_cast<Shelf&>(*list->getBrowser());
  shelf.setItemEnabled(shelf.item(3).get(), false, false);
  shelf.selectItem(shelf.item(2).get(), FXQBrowser::byClick, 0, false);
  return list;
}

SampleDialog styleSample(const char16_t* title, int style) {
  // Copies the pointer and not the text, so a title must outlive the sample. The literals in
  // sampleLists do.
  return {"lists", [=] {
            Made window = makeWindow(title);
            addList(*window, style);
            return window;
          }};
}

Made makeUnfocused() {
  Made window = makeWindow(u"Categories, with the focus elsewhere", 460, 280);
  // The button gets the focus when the window opens. The list keeps its selected item and shows
  // how that looks without the focus.
  window->setInitialWindow(new FXButton(window.get(), u"Elsewhere"));
  addList(*window, FXQIconList::CATEGORY);
  return window;
}

Made makeGroups() {
  Made window = makeWindow(u"Groups", 460, 300);
  ShelfList* list = addList(*window, FXQIconList::DETAILS,
                            ICONLIST_GROUP_EXPANDERS | ICONLIST_GROUP_CHECKS | ICONLIST_GROUP_CHECKS_ITEMS,
                            FXQIconList::offersGrouping);
  auto& shelf = static_cast<Shelf&>(*list->getBrowser());
  shelf.setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks);
  // Checks sda1, sda2 and sda5. By kind that is both primary partitions, one logical of three and
  // nothing of the free space, so the boxes of the groups have a full, a partial and an empty case
  // to show.
  for (const std::size_t place : {0, 1, 2}) shelf.setInSet(FXQBrowser::checks, shelf.item(place).get(), true, false);
  list->changeGroupColumn(ShelfList::kind);
  return window;
}

/// Has a group for the logical partitions inside that of all, and one for the old ones in there.
class NestedList : public ShelfList {
 public:
  using ShelfList::ShelfList;

 protected:
  // ShelfList goes first, because the group of all items and the positions of the items are looked
  // up afterwards. The outcome is Disk 1 with sda1, sda2 and the free space, in it Logical with
  // sda5 and sda6, and in that Hidden with sda7.
  void itemsInserted() override {
    ShelfList::itemsInserted();
    auto* all = static_cast<FXQIconGroup*>(findGroup(onlyGroup));
    all->setCaption(u"Disk 1");
    FXQIconGroup* logical = addGroup(1, *all, u"Logical", {2, 3});
    addGroup(2, *logical, u"Hidden", {5});
  }

 private:
  // Adds a group inside the outer one and moves the items at the given places into it. There must
  // be at least one place, since the first item is handed over when the group is made. The caller
  // chooses a different key for each group.
  FXQIconGroup* addGroup(std::uint32_t key, FXQIconGroup& outer, Common::WStringView caption,
                         std::initializer_list<std::size_t> places) {
    const auto& shelf = static_cast<const Shelf&>(*getBrowser());
    FXQIconGroup* group = addSubgroup(key, outer, *shelf.item(*places.begin()));
    group->setCaption(FXWString(caption));
    // Includes the first item, so that its position gets the new group as its parent like the
    // rest.
    for (const std::size_t place : places) findItemPosition(shelf.item(place).get())->setParent(group);
    return group;
  }
};

Made makeGroupsInGroups() {
  Made window = makeWindow(u"Groups in groups", 460, 300);
  // The groups come from itemsInserted and not from a column, so grouping isn't offered here.
  addList<NestedList>(*window, FXQIconList::DETAILS, ICONLIST_GROUP_EXPANDERS);
  return window;
}

Made makeMarkup() {
  struct Described : ShelfList {
    using ShelfList::ShelfList;
    // Lets ShelfList describe the column and then changes two of them. The kind keeps its flags
    // and gets one more, so that its tags are read as markup. The count loses its other flags and
    // is shown as progress, which is why the numbers below are 12 and 70.
    bool getColumnInfo(FXQColumnInfo& info) const override {
      if (!ShelfList::getColumnInfo(info)) return false;
      if (info.id == kind) info.flags |= FXQColumnInfo::MARKED_UP;
      if (info.id == count) info.flags = FXQColumnInfo::PROGRESS;
      return true;
    }
  };
  Made window = makeWindow(u"Marked-up texts and shares", 460, 160);
  auto* frame = new FXVerticalFrame(window.get(), LAYOUT_FILL | FRAME_LINE, 0);
  // Two rows are too few for addList, so the list is built by hand. The name of an icon is left
  // out in both.
  std::vector<Thing> shown = {{u"sda1", u"<b>Primary</b>, active", 12}, {u"sda2", u"<i>Logical</i>", 70}};
  (new Described(frame, std::move(shown), LAYOUT_FILL))->setAccessibleName(window->getTitle());
  return window;
}

Made makeEmpty() {
  Made window = makeWindow(u"Empty", 300, 120);
  // No addList here either: it would reach for items that an empty list doesn't have.
  auto* frame = new FXVerticalFrame(window.get(), LAYOUT_FILL | FRAME_LINE, 0);
  (new ShelfList(frame, {}, LAYOUT_FILL))->setAccessibleName(u"Empty");
  return window;
}

// The window is declared before the list, and so it exists when addList puts the list into it.
struct ListBehind {
  ListBehind() : behind(makeWindow(u"Behind")), list(addList(*behind, FXQIconList::DETAILS)) {}
  Made behind;
  ShelfList* list;
};
// ListBehind isn't named in the constructor but is still built first, being the first base. Its
// window and list are ready when the dialog asks for the header, and they outlive the dialog.
struct Chooser : private ListBehind, public FXQChooseDetailsDialog {
  Chooser() : FXQChooseDetailsDialog(behind.get(), list->getHeader()) {}
};

Made makeControls() {
  Made window = makeWindow(u"Shares and ranges", 420, 0);
  auto* sizer = new FXQSizer(window.get(), nullptr, 0, LAYOUT_FILL_X);
  sizer->setAccessibleName(u"Shares");
  sizer->setValue(30);
  auto* box = new FXQFollowBox(
      window.get(), nullptr, 0,
      std::uint32_t{LAYOUT_FILL_X} | FOLLOWBOX_MOVES_START | FOLLOWBOX_MOVES_END | FOLLOWBOX_MOVES_BLOCK);
  box->setAccessibleName(u"Range");
  box->setTotal(100);
  box->setLimits(10, 100);
  // Together with the start below, this marks 25 to 70 of 100, within the limits 10 and 100.
  box->setEnd(70);
  box->setStart(25);
  auto* panel = new FXQExplorerToolbarPanel(window.get());
  panel->setViewMode(1 | FXQExplorerToolbarPanel::showsLabels);
  auto* toolbar = new FXQExplorerToolbar(panel, TOOLBAR_OWN_WIDTHS);
  // One icon stands for the three that each button takes.
  FXIcon* icon = FXApp::instance()->loadIcon("copy");
  new FXQExplorerButton(toolbar, u"Copy", {icon, icon, icon}, nullptr, 0,
                        FRAME_RAISED | BUTTON_TOOLBAR | ICON_BEFORE_TEXT);
  // An empty menu, shared by the two combo buttons. The second one is put into its posted state
  // directly, without a menu being opened.
  auto* menu = new FXMenuPane(window.get());
  new FXQExplorerComboButton(toolbar, u"Copy more", {icon, icon, icon}, menu, nullptr, 0);
  (new FXQComboButton(window.get(), u"Under the finger", icon, menu, nullptr, 0))->setState(FXQComboButton::posted);
  return window;
}

Made makePreview() {
  // Answers with one fixed text for whatever item is asked about, so the preview doesn't depend on
  // the things.
  struct Described : Shelf {
    using Shelf::Shelf;
    Common::WString getItemDescription(const FXQBrowserItem*) const override {
      return u"NTFS, 140 GB\n<b>12 GB</b> are free.";
    }
  };
  Made window = makeWindow(u"Preview", 320, 140);
  const auto shelf = Processor::makeCounted<Described>(things());
  // The item must be current before the panel is made, which then has something to show at once.
  shelf->setCurrentItem(shelf->item(2).get(), false);
  new FXQPreviewPanel(window.get(), shelf, LAYOUT_FILL);
  return window;
}

}  // namespace

// The order here is the order on the sheet. The sheet "lists" is 1000 wide and a window 460, so
// two stand in a row: the second begins at 492 and needs 492 + 460 + 16 = 968. A sample with a new
// sheet name also needs a Sheet that asks for that name, or it isn't painted.
std::vector<SampleDialog> sampleLists() {
  return {styleSample(u"Details", FXQIconList::DETAILS),
          styleSample(u"List", FXQIconList::LIST),
          styleSample(u"Icons", FXQIconList::ICONS),
          styleSample(u"Large icons", FXQIconList::THUMBNAILS),
          styleSample(u"Tiles", FXQIconList::TILES),
          styleSample(u"Categories", FXQIconList::CATEGORY),
          {"lists", makeUnfocused},
          {"lists", makeGroups},
          {"lists", makeGroupsInGroups},
          {"lists", makeMarkup},
          {"lists", [] { return std::make_unique<Chooser>(); }},
          {"views", makeControls},
          {"views", makePreview},
          {"views", makeEmpty}};
}
