/*
 * Measures, places and paints the heading and the items of a group, and moves the group between
 * open and collapsed. The setters of caption, sub text and icon return early on an unchanged
 * value, else they ask for a new layout. getHeightForWidth() gives the height, and layout() fills
 * the rectangles of the heading, which hitTest() and fillBackground() read later, before it places
 * the items. While animation_ is set, its height replaces the computed one for measuring, layout
 * and painting. Style, fonts and cell sizes come from the list, so the group must be in one before
 * it is measured.
 */
#include "gui/views/fxq_icon_group.h"

#include <algorithm>

#include "common/steady_time.h"
#include "gui/views/check_box.h"
#include "gui/views/fxq_icon_list.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_theme.h"

FXIMPLEMENT(FXQIconGroup, FXQBrowserViewGroup, {})

namespace {

constexpr int side = 6, partGap = 6, headerSide = 4, belowItems = 6, subIndent = 5;
constexpr int gridSide = 5, gridGap = 16;
constexpr int expanderSize = 12, roundExpanderSize = 15;

}  // namespace

// Only a group without a parent can have the themed look; one inside another keeps the plain
// expander in front of its caption.
FXQIconGroup::FXQIconGroup(std::uint32_t key, FXQBrowserItemPtr heading, FXQIconGroup* parentGroup)
    : FXQBrowserViewGroup(key, std::move(heading)),
      isThemed_(!parentGroup && FXTheme::getKind() == 1),
      parentGroup_(parentGroup) {
  if (!parentGroup) return;
  // Each level adds 5: a group in an outermost one is indented by 5, a group in that one by 10.
  indent_ = parentGroup->indent_ + subIndent;
  parentGroup->subGroups_.push_back(this);
}

// Parent and sub groups hold plain pointers to each other and own nothing. Both directions are cut
// here, so it doesn't matter which of them is destroyed first.
FXQIconGroup::~FXQIconGroup() {
  for (FXQIconGroup* group : subGroups_) group->parentGroup_ = nullptr;
  if (parentGroup_) std::erase(parentGroup_->subGroups_, this);
}

FXQIconList* FXQIconGroup::list() const { return static_cast<FXQIconList*>(getView()); }

// Asks upwards through all parents, so one collapsed group hides everything nested in it, however
// deep.
bool FXQIconGroup::isFoldedAway() const {
  return parentGroup_ && (parentGroup_->isCollapsed() || parentGroup_->isFoldedAway());
}

void FXQIconGroup::setCaption(const FXWString& caption) {
  if (caption == caption_) return;
  caption_ = caption;
  recalc();
  update();
}

void FXQIconGroup::setSubText(const FXWString& text) {
  if (text == subText_) return;
  subText_ = text;
  recalc();
  update();
}

void FXQIconGroup::setIcon(FXIcon* icon) {
  if (icon == icon_) return;
  icon_ = icon;
  recalc();
  update();
}

// The box has the same size in every state, so a repaint of the heading is enough and no layout is
// needed.
void FXQIconGroup::setCheckState(FXQBrowser::CheckState state) {
  if (std::exchange(checkState_, state) != state) update(headerRect_);
}

void FXQIconGroup::setHovered(unsigned hits) {
  if (std::exchange(hovered_, hits) != hits) update(headerRect_);
}

// A group without a heading item, or not yet in a list, keeps the caption and icon that were set
// by hand.
void FXQIconGroup::itemChanged() {
  if (!getItem() || !list()) return;
  const FXQBrowser& browser = *list()->getBrowser();
  setCaption(browser.getItemName(getItem()));
  setIcon(browser.getItemIcon(getItem(), 0));
}

// Sizes

const FXFont& FXQIconGroup::captionFont() const {
  // A font for the current style comes first, then the one for all styles, then that of the list.
  const auto own = styleFonts_.find(list()->getViewStyle());
  return own != styleFonts_.end() ? *own->second : font_ ? *font_ : list()->getGroupFont();
}

int FXQIconGroup::captionHeight() const { return caption_.empty() ? 0 : captionFont().getFontHeight(); }

int FXQIconGroup::headerHeight() const {
  if (!hasHeading()) return 0;
  int height = captionHeight();
  if (!subText_.empty()) height += list()->getCurrentLook().fonts[0]->getFontHeight() + textGap();
  // The tallest part decides, with 4 above and below. A caption of 16 with an icon of 24 gives 32;
  // without the icon it gives 24. The minimum of 20 also has room for the round expander of 15.
  return std::max({height, icon_ ? icon_->getIconHeight() : 0, expanderSize}) + 2 * headerSide;
}

int FXQIconGroup::itemWidth(int width) const {
  const int columns = list()->getCurrentLook().tileColumns;
  const bool sharesWidth = list()->getViewStyle() == FXQIconList::CATEGORY && columns > 0 && width > 1;
  // The tiles share the width so that columnsFor() arrives at the same number of columns again.
  // With a width of 500 and 2 columns, a tile gets (500 - 32 - 4) / 2 = 232; columnsFor() then
  // divides 496 by 232 + 16 and gets 2.
  return sharesWidth ? std::max((width - gridGap * columns - 4) / columns, 1) : list()->getCellWidth();
}

int FXQIconGroup::maxChildWidth() const {
  int width = 0;
  for (const auto& child : children()) width = std::max(width, child->getDefaultWidth());
  return width;
}

int FXQIconGroup::maxChildHeight(int width) const {
  int height = 0;
  for (const auto& child : children()) height = std::max(height, child->getHeightForWidth(width));
  return height;
}

// The shift moves a column in this group only. A column without an entry lies where the list has
// it.
int FXQIconGroup::getColumnOffset(std::uint32_t column) const {
  const auto shift = columnShift_.find(column);
  return list()->getColumnOffset(column) + (shift == columnShift_.end() ? 0 : shift->second);
}

int FXQIconGroup::getColumnWidth(std::uint32_t column) const { return list()->getColumnWidth(column); }

void FXQIconGroup::columnChanged(std::uint32_t) { recalcAll(); }

void FXQIconGroup::repaintColumn(std::uint32_t column) {
  for (const auto& child : children()) static_cast<FXQIconItem&>(*child).repaintCell(column);
}

int FXQIconGroup::columnsFor(int width) const {
  const int cell = itemWidth(width) + gridGap;
  // At least one column, even when a single cell is wider than the group; rowHeights() divides by
  // this number.
  return width - 4 > cell ? (width - 4) / cell : 1;
}

std::vector<FXQIconItem*> FXQIconGroup::shownItems() const {
  std::vector<FXQIconItem*> shown;
  for (const auto& child : children()) {
    auto* item = static_cast<FXQIconItem*>(child.get());
    if (list()->getBrowser()->isVisible(item->getItem())) shown.push_back(item);
  }
  return shown;
}

// The height of each row of tiles or icons, without the gaps. The division rounds up: 7 items in 3
// columns make 3 rows. Without uniform rows, the tallest item of a row decides. layoutItems()
// fills its rows from the same shownItems() in the same order, and both must stay alike.
std::vector<int> FXQIconGroup::rowHeights(int width) const {
  const std::vector<FXQIconItem*> shown = shownItems();
  const auto columns = static_cast<std::size_t>(columnsFor(width));
  const bool isUniform = list()->hasUniformRows();
  std::vector<int> rows((shown.size() + columns - 1) / columns, isUniform ? list()->getCellHeight() : 0);
  for (std::size_t i = 0; i < shown.size() && !isUniform; ++i) {
    rows[i / columns] = std::max(rows[i / columns], shown[i]->getHeightForWidth(itemWidth(width)));
  }
  return rows;
}

int FXQIconGroup::getDefaultWidth() {
  switch (list()->getViewStyle()) {
    case FXQIconList::LIST:
      return indent_ + list()->getCellWidth();
    case FXQIconList::DETAILS:
      return list()->getHeaderWidth();
    default:
      return gridSide + list()->getCellWidth();
  }
}

// The height when open, whatever the present state. In DETAILS, a heading of 24 and 10 rows of 18
// make 24 + 180 + 6 = 210. In the large styles, 5 follow the heading and 16 follow each row.
// layoutItems() has to use the same distances.
int FXQIconGroup::fullHeight(int width) {
  const int heading = headerHeight(), count = static_cast<int>(children().size());
  switch (list()->getViewStyle()) {
    case FXQIconList::NONE:
      return heading;
    case FXQIconList::LIST:
    case FXQIconList::DETAILS:
      return heading + count * list()->getCellHeight() + (hasHeading() ? belowItems : 0);
    default: {
      int height = heading + gridSide;
      for (const int row : rowHeights(width)) height += row + gridGap;
      return height;
    }
  }
}

int FXQIconGroup::getHeightForWidth(int width) {
  // The order counts: a group below a collapsed one takes no room even if it is moving itself, and
  // a moving group has its height of the moment, not that of the state it is heading for.
  if (isFoldedAway()) return 0;
  if (animation_) return animation_->height;
  return isCollapsed() ? headerHeight() : fullHeight(width);
}

// Places

void FXQIconGroup::layout() {
  layoutHeader();
  layoutItems();
}

void FXQIconGroup::layoutHeader() {
  const int height = headerHeight();
  headerRect_ = {0, 0, getPlace().w, height};
  // Parts that the heading lacks must be left empty, because hitTest() and fillBackground() tell
  // by the rectangle whether there is a check box.
  expanderRect_ = checkRect_ = iconRect_ = captionRect_ = subTextRect_ = {};
  if (height == 0) return;
  int x = side + indent_;
  // Hands out places from left to right, each centred in the height. In an outermost group without
  // a theme, the expander takes 6 to 18 and the next part begins at 24.
  const auto take = [&](int width, int partHeight) {
    const FXRectangle part = {x, (height - partHeight) / 2, width, partHeight};
    x += width + partGap;
    return part;
  };
  if (collapse_ != Collapse::none && !isThemed_) expanderRect_ = take(expanderSize, expanderSize);
  if (list()->getOptions() & ICONLIST_GROUP_CHECKS) {
    checkRect_ = take(checkBoxSize(), checkBoxSize());
  }
  if (icon_) iconRect_ = take(icon_->getWidth(), icon_->getIconHeight());
  const FXFont& below = *list()->getCurrentLook().fonts[0];
  const int gap = subText_.empty() ? 0 : textGap(), belowHeight = subText_.empty() ? 0 : below.getFontHeight();
  // Caption and sub text are centred as one block. In a heading of 39, with lines of 16 and 13 and
  // a gap of 2, the caption begins at 4 and the sub text at 22. The width is that of the whole
  // text; painting shortens it.
  captionRect_ = {x, (height - captionHeight() - gap - belowHeight) / 2, captionFont().getTextWidth(caption_),
                  captionHeight()};
  subTextRect_ = {x, captionRect_.y + captionRect_.h + gap, below.getTextWidth(subText_), belowHeight};
}

FXRectangle FXQIconGroup::expanderPlace() const {
  if (!isThemed_ || collapse_ == Collapse::none || !list()) return expanderRect_;
  // The right edge of the view, counted from the corner of the group. With a viewport of 400 and
  // an X position of -50 it is 450, and the expander begins at 450 - 6 - 15 = 429. Since it
  // changes with scrolling, it is computed on each call and not kept by layoutHeader().
  const int right = list()->getViewportWidth() - list()->getXPosition(), size = roundExpanderSize;
  return {right - partGap - size, (headerRect_.h - size) / 2, size, size};
}

void FXQIconGroup::layoutItems() {
  if ((isCollapsed() || isFoldedAway()) && !animation_) {
    // Where they were they would cover the heading, and the keys would find them.
    for (const auto& child : children()) child->position({});
    return;
  }
  FXQIconList& view = *list();
  // While the group opens or closes, the items slide below the heading.
  const int hidden = animation_ ? std::max(animation_->from, animation_->to) - animation_->height : 0;
  // Opening from 24 to 210, at a height of 100, 110 are still hidden: the items begin at 24 - 110
  // = -86, and the end of the last one comes into view first. paint() keeps them off the heading.
  int y = headerHeight() - hidden;
  const int height = view.getCellHeight(), width = getPlace().w;
  // One item below the other. In DETAILS a row has the full width and no indent, because its cells
  // lie by the offsets of the columns.
  if (view.getViewStyle() < FXQIconList::ICONS) {
    const int indent = view.getViewStyle() == FXQIconList::LIST ? indent_ : 0;
    const int rowWidth = view.getViewStyle() == FXQIconList::LIST ? view.getCellWidth() : width;
    for (const auto& child : children()) {
      child->position({indent, y, rowWidth, height});
      y += height;
    }
    return;
  }
  // Items that the browser hides are not in shownItems() and get no new place below, so the old
  // one is taken from all of them first.
  for (const auto& child : children()) child->position({});
  const int columns = columnsFor(width), cell = itemWidth(width);
  const std::vector<FXQIconItem*> shown = shownItems();
  auto item = shown.begin();
  y += gridSide;
  for (const int row : rowHeights(width)) {
    for (int column = 0; column < columns && item != shown.end(); ++column, ++item) {
      (*item)->position({gridSide + indent_ + column * (cell + gridGap), y, cell, row});
      placeItem(**item);
    }
    y += row + gridGap;
  }
}

// Where all rows are equally high, the item that shows all its lines may reach beyond its row, and
// the rows below stay where they are. With a usual height of 60 and a need of 90 it gets 90, and
// 60 again once it no longer shows all. An item without a place stays without one.
void FXQIconGroup::placeItem(FXQIconItem& item) const {
  if (!list()->hasUniformRows()) return;  // those are as high as they need
  const FXRectangle place = item.getPlace();
  const int usual = list()->getCellHeight();
  const int height = item.showsAllLines() ? std::max(item.getHeightForWidth(place.w), usual) : usual;
  if (!place.isEmpty()) item.position({place.x, place.y, place.w, height});
}

unsigned FXQIconGroup::hitTest(FXPoint point) const {
  if (!headerRect_.contains(point.x, point.y)) return 0;
  // The check box is asked before the expander band, so a point on it never counts as one that
  // opens or closes the group.
  if (checkRect_.contains(point.x, point.y)) return inHeader | inCheck;
  if (collapse_ == Collapse::none) return inHeader;
  const unsigned band = inHeader | inExpanderBand;
  return expanderPlace().contains(point.x, point.y) ? band | inExpander : band;
}

// Opening and closing

void FXQIconGroup::setCollapsed(Collapse collapse, bool animate) {
  if (collapse == collapse_) return;
  // A group with sub groups changes at once, as does one that had no expander until now or isn't
  // created yet.
  const bool isMoving = animate && created() && subGroups_.empty() && collapse_ != Collapse::none && list()->created();
  const int before = getPlace().h;
  collapse_ = collapse;
  animation_.reset();
  // The new state must be stored and the old animation gone before this call, or
  // getHeightForWidth() would return the old target or the height of the moment. An equal height
  // starts no animation.
  const int after = isMoving ? getHeightForWidth(getPlace().w) : before;
  if (after != before) animation_ = {Common::steadyTimeMillis(), before, after, before};
  setFlag80(animation_.has_value());
  if (isAnimating()) list()->handle(this, fxSelector(SEL_COLLAPSED, 0), nullptr);
  recalc();
  if (FXQIconList* view = list()) view->recalc();
}

// The height follows the time that has passed, not the number of calls, so late calls skip
// pictures but don't prolong the movement. From 24 to 210 in 400 ms, after 100 ms it is 24 + 186 *
// 100 / 400 = 70.
bool FXQIconGroup::animate() {
  if (!animation_) return false;
  const auto elapsed = static_cast<std::int64_t>(Common::steadyTimeMillis() - animation_->start);
  const bool goesOn = elapsed < animationTime();
  if (goesOn) {
    const int way = animation_->to - animation_->from;
    animation_->height = animation_->from + static_cast<int>(way * elapsed / animationTime());
  } else {
    // Dropped before recalc(), so that the next measuring and layout use the final state.
    // SEL_EXPANDED marks the end of the movement in both directions, SEL_COLLAPSED its start.
    animation_.reset();
    setFlag80(false);
    list()->handle(this, fxSelector(SEL_EXPANDED, 0), nullptr);
  }
  recalc();
  list()->recalc();
  return goesOn;
}

// Looks

void FXQIconGroup::paint(FXDC& dc, const FXRectangle& area) {
  if (!animation_) return FXQBrowserViewGroup::paint(dc, area);
  const FXRegion clip = dc.getClipRegion();
  const int top = headerRect_.h;
  // Sliding items have places above the lower edge of the heading. They are painted with that part
  // clipped off, then the heading alone in its own rectangle, and at last the caller's clip region
  // is put back.
  dc.setClipRegion(FXRegion(clip).intersect({0, top, getPlace().w, std::max(getPlace().h - top, 0)}));
  FXQBrowserViewGroup::paint(dc, area);
  dc.setClipRegion(FXRegion(clip).intersect(headerRect_));
  fillBackground(dc, area);
  dc.setClipRegion(clip);
}

void FXQIconGroup::drawExpander(FXDC& dc) const {
  if (collapse_ == Collapse::none) return;
  FXApp& app = *list()->getApp();
  const FXRectangle at = expanderPlace();
  const bool isHot = isThemed_ && hovered_ & inExpanderBand;
  // On the accent, the sign alone can't be seen.
  const FXImage* disc = app.loadImage("chevron_light");
  if (disc && (isHot || list()->getViewStyle() == FXQIconList::CATEGORY)) {
    dc.drawStretched(*disc, {0, 0, disc->getWidth(), disc->getHeight()}, at);
  }
  const char* strip = !isThemed_ ? "expander" : isCollapsed() ? "chevron_down" : "chevron_up";
  // The pictures lie one below the other in the strip, each as high as the expander. Without a
  // theme, 0 is collapsed, 1 open and 2 open under the pointer, so the last is cut out from 24 on.
  // With a theme, each direction has its own strip, and the second picture is the hot one.
  const int part = isThemed_ ? isHot : isCollapsed() ? 0 : hovered_ & inExpander ? 2 : 1;
  if (const FXImage* signs = app.loadImage(strip)) dc.drawArea(*signs, {0, part * at.h, at.w, at.h}, at.x, at.y);
}

// Paints the whole heading, not just what is behind it. The selection goes before the hover band,
// and a group without an item counts as enabled and not selected.
void FXQIconGroup::fillBackground(FXDC& dc, const FXRectangle& area) {
  if (headerRect_.intersect(area).isEmpty()) return;
  const FXQIconList& view = *list();
  const bool isFocused = view.isFocused(*this), hasInput = view.hasInput();
  const bool isSelected = getItem() && view.isItemSelected(getItem());
  const bool isEnabled = !getItem() || view.isItemEnabled(getItem());
  const bool isOnAccent = view.getViewStyle() == FXQIconList::CATEGORY;
  const auto color = [&](int index) { return view.getColor(index, getItem()); };
  if (isSelected) {
    dc.setForeground(color(hasInput ? FXQIconList::focusedSelectionBack : FXQIconList::selectionBack));
    dc.fillRectangle(headerRect_);
  } else if (hovered_) {
    FXTheme::DrawBand(dc, headerRect_, false);
  }
  const FXColor text = isSelected   ? color(hasInput ? FXQIconList::focusedSelectionText : FXQIconList::selectionText)
                       : !isEnabled ? color(FXQIconList::disabledColor)
                                    : color(FXQIconList::captionColor);
  // Just the caption takes the accent's colour; the sub text and the focus rectangle keep the
  // colour chosen above.
  const bool hasOwnColor = isThemed_ && !isSelected && isEnabled && !isOnAccent;
  drawExpander(dc);
  if (!checkRect_.isEmpty()) drawCheckBox(dc, checkRect_, checkState_, isEnabled);
  if (icon_) dc.drawIcon(*icon_, iconRect_.x, iconRect_.y, isEnabled ? FXImageLook::normal : FXImageLook::disabled);
  // Of a heading that is wider than the view, the beginning can be read.
  const int end =
      collapse_ != Collapse::none && isThemed_ ? expanderPlace().x : std::min(getPlace().w, view.getWidth()) - side;
  // The text ends before the themed expander, or else 6 before the edge of the group or the view,
  // whichever comes first. The sub text is cut to the same room.
  const int room = end - captionRect_.x;
  const FXWString caption = CutStringToWidth(caption_, captionFont(), room);
  dc.setForeground(hasOwnColor ? FXColor(FXStockColor::follow(FXCOLOR_ACCENT_LINE)) : text);
  dc.setFont(&captionFont());
  dc.drawText(captionRect_.x, captionRect_.y + captionFont().getFontAscent(), caption);
  if (!subText_.empty()) {
    const FXFont& font = *view.getCurrentLook().fonts[0];
    dc.setForeground(text);
    dc.setFont(&font);
    dc.drawText(subTextRect_.x, subTextRect_.y + font.getFontAscent(), CutStringToWidth(subText_, font, room));
  }
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  if (isThemed_) {
    // Measured from the shortened caption, as captionRect_ has the width of the full one. A
    // caption at 30 that is 100 wide, with an end of 400, gets a line from 142 to 394. If no room
    // is left there is no line.
    const int left = captionRect_.x + captionFont().getTextWidth(caption) + 2 * partGap;
    if (left < end - partGap) {
      dc.fillRectangle(left, captionRect_.y + captionRect_.h / 2 + 1, end - partGap - left, 1);
    }
  } else if (!parentGroup_ && !isOnAccent) {
    dc.fillRectangle(0, headerRect_.h - 1, getPlace().w, 1);
  }
  if (isFocused) {
    dc.setForeground(text);
    dc.drawFocusRectangle(headerRect_.x, headerRect_.y, headerRect_.w, headerRect_.h);
  }
}
