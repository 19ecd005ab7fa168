/*
 * Decides which items of the browser stand on the disk map and in which line, and how the map is
 * measured, painted and steered. acceptsItem lets in disks and some kinds of disk space;
 * getGroupKey and createGroup gather them into lines by the number of the disk, and createItem
 * gives each its box or block. measureDisks must run before the lines are measured or laid out, as
 * it sets the box width that the maps share. Keys go to the base first, then to the space bar,
 * moveCursor and scrollByKey.
 */
#include "app/disks/fxq_lu_graph_view.h"

#include <algorithm>
#include <utility>

#include "app/disks/fxq_lu_graph_items.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_frame.h"

// Smaller ones come from the alignment of partitions, to a cylinder at most. They are shown only to be chosen.
constexpr double smallestShownGap = 8 << 20;

// An entry here takes the message from the base, so the handlers call the base's one themselves
// where it should still act.
constexpr FXMapEntry graphMap[] = {
    fxMap<&FXQLuGraphView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQLuGraphView::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXQLuGraphView::onMotion>(SEL_MOTION, 0),
};
FXIMPLEMENT(FXQLuGraphView, FXQBrowserView, graphMap)

FXQLuGraphView::FXQLuGraphView(FXComposite* parent, Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t options)
    : FXQBrowserView(parent, std::move(browser), options) {
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

// What fails here gets no place on the map. getGroupKey and createItem count on this choice: what
// is no space they take for a disk.
bool FXQLuGraphView::acceptsItem(const FXQBrowserItem& item) const {
  if (!FXQBrowserView::acceptsItem(item)) return false;
  const auto& shown = static_cast<const FXQLuBrowserItem&>(item);
  const auto* space = shown.as<LuProcessor::DiskSpace>();
  if (!space) return shown.isDisk();
  switch (space->kind) {
    case LuProcessor::mbrSpace:
    case LuProcessor::tableSpace:
      return false;
    case LuProcessor::unknownSpace:
      // A coveringType of 0 leaves such space out.
      return space->coveringType != 0;
    case LuProcessor::freeSpace:
      // The limit is 8 << 20 = 8,388,608, and a gap of just that size is still shown. A map to
      // choose from has the smaller ones too, since a gap without a block couldn't be picked.
      return !isDisplayOnly() || space->getSize() >= smallestShownGap;
    default:
      return true;
  }
}

std::uint32_t FXQLuGraphView::getGroupKey(const FXQBrowserItem& item) const {
  const auto& shown = static_cast<const FXQLuBrowserItem&>(item);
  const auto* space = shown.as<LuProcessor::DiskSpace>();
  return space ? space->disk : shown.as<LuProcessor::Disk>()->number;
}

std::unique_ptr<FXQBrowserViewGroup> FXQLuGraphView::createGroup(std::uint32_t key, const FXQBrowserItem& first) {
  auto line = std::make_unique<FXQLuGraphViewLine>(key);
  // Each line begins with its disk, also where only what lies on the disk is listed.
  const bool isDisk = static_cast<const FXQLuBrowserItem&>(first).as<LuProcessor::Disk>();
  // The parent of a space is its disk. It goes in before the space, as measureDisks takes the
  // first child of a line for the disk box.
  if (!isDisk) addItemToGroup(*line, first.getParent());
  return line;
}

std::unique_ptr<FXQBrowserViewItem> FXQLuGraphView::createItem(FXQBrowserItemPtr item) {
  if (static_cast<FXQLuBrowserItem&>(*item).as<LuProcessor::DiskSpace>()) {
    return std::make_unique<FXQLuGraphHolderItem>(*this, std::move(item));
  }
  return std::make_unique<FXQLuGraphDiskItem>(*this, std::move(item));
}

// The cast holds because createItem makes nothing but kinds of FXQLuGraphViewItem; getItemText
// relies on the same.
Common::WString FXQLuGraphView::getItemTip(const FXQBrowserViewItem& item) const {
  return static_cast<const FXQLuGraphViewItem&>(item).getTooltipText();
}

Common::WString FXQLuGraphView::getItemText(const FXQBrowserViewItem& item) const {
  return static_cast<const FXQLuGraphViewItem&>(item).getAccessibleText();
}

int FXQLuGraphView::getDefaultWidth() {
  measureDisks();
  return root().getDefaultWidth();
}

int FXQLuGraphView::getDefaultHeight(int width) {
  // A width of 0 means that none is given, and adds nothing for the bar. With a default width of
  // 500, a width of 300 adds the bar's height, and 500 doesn't.
  const bool scrolls = width > 0 && width < getDefaultWidth();
  return getContentHeight() + (scrolls ? horizontalScrollBar()->getDefaultHeight() : 0);
}

int FXQLuGraphView::getContentHeight() {
  constexpr int below = 10;
  return FXQBrowserView::getContentHeight() + below;
}

void FXQLuGraphView::measureDisks() {
  // Long names of models are cut rather than that the blocks have no room.
  constexpr int widest = 200;
  for (const auto& line : root().children()) {
    const auto& disk = static_cast<FXQLuGraphViewLine&>(*line).children().front();
    // The lower bound is the width so far, so the box only grows, up to 200. From 132, disks that
    // want 120, 150 and 260 give 132, 150 and 200.
    diskBoxWidth_ = std::clamp(disk->getDefaultWidth(), diskBoxWidth_, widest);
  }
}

void FXQLuGraphView::layout() {
  constexpr int scrollStep = 24;
  measureDisks();
  FXQBrowserView::layout();
  horizontalScrollBar()->setLine(scrollStep);
}

void FXQLuGraphView::refresh(std::uint32_t updates) {
  FXQBrowserView::refresh(updates);
  // The mark of a disk follows those of its areas.
  if (updates & (FXQBrowser::colorsChanged | FXQBrowser::setsChanged)) update();
}

void FXQLuGraphView::paint(FXDC& dc, const FXRectangle& area) {
  FXQBrowserView::paint(dc, area);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  // Drawn after the base has painted, so that the items don't cover the frame. The 1 taken off
  // keeps its right and lower edges inside the window.
  dc.drawRectangle(0, 0, getWidth() - 1, getHeight() - 1);
  if (isDisplayOnly()) fxPaintFocus(dc, *this);
}

bool FXQLuGraphView::canFocus() const {
  return !isDisplayOnly() || horizontalScrollBar()->shown() || verticalScrollBar()->shown();
}

long FXQLuGraphView::onMotion(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  const FXQBrowserViewItem* item = findItemAt(event.x, event.y);
  setDefaultCursor(item && !isDisplayOnly() && isEnabled(*item) ? CURSOR_HAND : CURSOR_ARROW);
  return FXQBrowserView::onMotion(sender, selector, data);
}

// Where nothing lies in the direction of an arrow, it goes on in reading order: so each block is reached by one key.
bool FXQLuGraphView::moveCursor(std::uint32_t key, std::uint32_t state) {
  Direction direction;
  switch (key) {
    case KEY_Left:
    case KEY_KP_Left:
      direction = Direction::left;
      break;
    case KEY_Right:
    case KEY_KP_Right:
      direction = Direction::right;
      break;
    case KEY_Up:
    case KEY_KP_Up:
      direction = Direction::up;
      break;
    case KEY_Down:
    case KEY_KP_Down:
      direction = Direction::down;
      break;
    default:
      return false;
  }
  FXQBrowserViewItem* next = navigateFromCurrent(direction);
  if (!next) {
    const bool isBack = direction == Direction::left || direction == Direction::up;
    next = isBack ? previousEnabledPosition() : nextEnabledPosition();
  }
  if (next) chooseItem(next->getItem(), key, state);
  // An arrow counts as used even if there is no further block; otherwise onKeyPress would go on to
  // scrollByKey and move the map.
  return true;
}

bool FXQLuGraphView::scrollByKey(std::uint32_t key) {
  int dx = 0, dy = 0;
  switch (key) {
    case KEY_Left:
    case KEY_KP_Left:
      dx = 1;
      break;
    case KEY_Right:
    case KEY_KP_Right:
      dx = -1;
      break;
    case KEY_Up:
    case KEY_KP_Up:
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      dy = 1;
      break;
    case KEY_Down:
    case KEY_KP_Down:
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      dy = -1;
      break;
    default:
      return false;
  }
  // Positions grow towards the beginning: with 200 visible, Left asks for -100 from -300, and
  // Right for -500. Arrows go by a whole viewport, like the page keys.
  setPosition(getXPosition() + dx * getViewportWidth(), getYPosition() + dy * getViewportHeight());
  return true;
}

void FXQLuGraphView::noteKeys() {
  // exchange returns the old value, so only the first key causes a repaint.
  if (!std::exchange(usesKeys_, true)) update();
}

long FXQLuGraphView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  // This comes before the base, so that a key which the base uses up counts too.
  noteKeys();
  if (FXQBrowserView::onKeyPress(sender, selector, data)) return 1;
  if (!isEnabled()) return 0;
  const auto& event = *static_cast<const FXEvent*>(data);
  // With Control or Alt, the space bar gets to the last line, where neither function knows it, and
  // the result is 0.
  if (!isDisplayOnly() && event.code == KEY_space && !(event.state & (CONTROLMASK | ALTMASK))) {
    const auto browser = getBrowser();  // whoever hears of the choice may end the view
    // Without a current item nothing is clicked, but the key is still used up.
    const auto item = FXQBrowserItemPtr::share(currentItem());
    if (item) browser->clickItem(item.get(), FXQBrowser::bySpaceBar, event.state, true);
    return 1;
  }
  return (!isDisplayOnly() && moveCursor(event.code, event.state)) || scrollByKey(event.code);
}

/// The keys that go sideways stay here as a whole.
long FXQLuGraphView::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  const std::uint32_t key = static_cast<const FXEvent*>(data)->code;
  if (key == KEY_Tab) noteKeys();  // by which the user came here
  if (key == KEY_Left || key == KEY_Right || key == KEY_KP_Left || key == KEY_KP_Right) return 1;
  return FXQBrowserView::onKeyRelease(sender, selector, data);
}
