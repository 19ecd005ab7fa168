// Styles, columns, places and painting. The order of the items and the settings are in fxq_icon_list_order.cpp, what
// the user does in fxq_icon_list_input.cpp.
#include "gui/views/fxq_icon_list.h"

#include <algorithm>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_menu.h"
#include "texts/lists.h"
#include "texts/menus.h"

namespace {

constexpr int lowestRow = 20, smallestIconCell = 72, usualTile = 196, lowestTile = 52;
constexpr int emptyTextGap = 8;
constexpr int besideColumns = 15;  // and room for the scroll bar, so that it changes no width when it comes

}  // namespace

FXIMPLEMENT(FXQIconListEditFiled, FXText, {})

FXQIconList::FXQIconList(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options)
    : FXQBrowserView(parent, std::move(browser), options) {
  // Without HEADER_BUTTON the captions of an unsorted list can be resized but not pressed.
  header_ =
      new FXQHeader(this, this, ID_HEADER, options & ICONLIST_UNSORTED ? HEADER_RESIZE : HEADER_RESIZE | HEADER_BUTTON,
                    {}, {6, 6, 4, 4});
  header_->setOffersDialog(true);
  header_->setAccessibleName(catalogueTexts[Text::columnsTitle]);
  // Hidden until layout() finds a style that is a table.
  header_->hide();
  editField_ = new FXQIconListEditFiled(this, this, ID_EDIT, FRAME_LINE | VSCROLLER_NEVER | HSCROLLER_NEVER);
  editField_->hide();

  const auto follow = [](int index) { return FXStockColor::follow(index); };
  baseLook_.fonts = {getApp()->getStockFont(FXFONT_NORMAL), getApp()->getStockFont(FXFONT_BOLD)};
  baseLook_.colors[backColor] = follow(FXCOLOR_WINDOW);
  baseLook_.colors[textColor] = baseLook_.colors[captionColor] = follow(FXCOLOR_TEXT);
  baseLook_.colors[focusedSelectionBack] = follow(FXCOLOR_SELECTION_BACK);
  baseLook_.colors[focusedSelectionText] = follow(FXCOLOR_SELECTION_TEXT);
  baseLook_.colors[selectionBack] = follow(FXCOLOR_MID);
  baseLook_.colors[selectionText] = follow(FXCOLOR_TEXT);
  baseLook_.colors[disabledColor] = follow(FXCOLOR_DISABLED_TEXT);

  // A page of categories lies on the accent, like a banner.
  Look category = baseLook_;
  // Measuring and arranging use fonts[0], so the bold font has to stand there and not just in its
  // own place.
  category.fonts[0] = category.fonts[1];
  category.colors[backColor] = follow(FXCOLOR_ACCENT);
  for (const int text : {textColor, focusedSelectionText}) category.colors[text] = follow(FXCOLOR_ACCENT_TITLE);
  category.colors[captionColor] = follow(FXCOLOR_ACCENT_TEXT);
  category.colors[focusedSelectionBack] = category.colors[disabledColor] = {};  // mixed in getColor()
  // A style with an entry in looks_ no longer follows baseLook_: what setColor() changes there
  // later doesn't reach this copy.
  looks_[CATEGORY] = category;
  applyLook(baseLook_);

  emptyText_ = std::make_unique<FXWordLayout>(baseLook_.fonts[0]);
  emptyText_->adoptText(catalogueTexts[Text::emptyList]);
}

FXQIconList::~FXQIconList() = default;

void FXQIconList::create() {
  FXQBrowserView::create();
  // The columns and settings are read once, however often the window is created. The default
  // columns come first, so that they are in the header when the settings are read.
  if (areSettingsRead_) return;
  appendDefaultColumns();
  readSettings();
  areSettingsRead_ = true;
}

// Styles

void FXQIconList::setViewStyle(int style, bool notify) {
  if (style == viewStyle_) return;
  viewStyle_ = style;
  // The look has to change before the items are placed anew, because arrange() measures with the
  // font and tile width of currentLook_.
  applyLook(getLook(style));
  hotItem_ = nullptr;
  recalcItems(true);
  update();
  if (notify) tellTarget(SEL_CHANGED);
  settingsChanged();
}

void FXQIconList::setViewStyleByName(const FXWString& name) {
  const auto found = std::ranges::find_if(viewStyles_, [&](int style) { return getViewStyleName(style) == name; });
  // A name that none of the added styles bears leaves the style as it is.
  if (found != viewStyles_.end()) setViewStyle(*found, true);
}

void FXQIconList::addViewStyle(int style) {
  if (std::ranges::count(viewStyles_, style)) return;
  // The first style added becomes the current one at once, later ones just join the choice, and
  // one that is there already is passed over.
  if (viewStyles_.empty()) setViewStyle(style, true);
  viewStyles_.push_back(style);
}

FXWString FXQIconList::getViewStyleName(int style) const {
  static constexpr const char16_t* names[] = {u"", u"LIST", u"DETAILS", u"ICONS", u"THUMBNAILS", u"TILES", u"CATEGORY"};
  // The names stand in the order of the style constants, with an empty one for NONE, so a new
  // style needs its entry here and in styleLabel(). A number outside the range gives an empty
  // name.
  return style > NONE && style < styleCount ? names[style] : u"";
}

Common::WString FXQIconList::styleLabel(int style) const {
  if (const FXWString& own = getLook(style).menuLabel; !own.empty()) return own;
  static constexpr TextId labels[] = {Text::viewList,   Text::viewList,  Text::viewDetails,   Text::viewIcons,
                                      Text::largeIcons, Text::viewTiles, Text::viewCategories};
  return catalogueTexts[labels[style]];
}

// This counts on the order of the constants: the list and the details come before ICONS and get
// small icons, while thumbnails, tiles and categories come after it and get large ones.
unsigned FXQIconList::getIconKind() const { return viewStyle_ < ICONS ? 0 : viewStyle_ == ICONS ? 1 : 2; }

const FXQIconList::Look& FXQIconList::getLook(int style) const {
  const auto own = looks_.find(style);
  return own == looks_.end() ? baseLook_ : own->second;
}

void FXQIconList::applyLook(const Look& look) {
  currentLook_ = look;
  // The base class is called by name, since setBackColor() of this class would also write the
  // colour into the stored look.
  FXQBrowserView::setBackColor(look.colors[backColor]);
}

FXColor FXQIconList::getColor(int index, const FXQBrowserItem*) const {
  const FXColor color = currentLook_.colors[index];
  // A colour of zero means that none is set. For these two indexes it is mixed below, for the
  // others it is returned as it is.
  if (color || (index != focusedSelectionBack && index != disabledColor)) return color;
  // The accent is the usual colour of a selection, and on it grey would be as strong as white.
  const FXColor back = currentLook_.colors[backColor], text = currentLook_.colors[textColor];
  if (index == disabledColor) return fxMix(back, text, 150);
  // In high contrast the accent may be black, which gets no darker, or white.
  const FXColor oppositeOfText = ~text | 0xFF000000;
  return fxMix(back, back == oppositeOfText ? text : oppositeOfText, 80);
}

void FXQIconList::setColor(int index, const FXStockColor& color) {
  // The colour goes into the copy in use and into the look that it came from, or it would be lost
  // with the next change of style. Where the style has no look of its own that is baseLook_, so
  // the other styles without one change too.
  currentLook_.colors[index] = color;
  const auto own = looks_.find(viewStyle_);
  (own == looks_.end() ? baseLook_ : own->second).colors[index] = color;
  update();
}

void FXQIconList::setBackColor(const FXStockColor& color) {
  FXQBrowserView::setBackColor(color);
  setColor(backColor, color);
}

void FXQIconList::setBackImage(FXImage* image) {
  backImage_ = image;
  update();
}

void FXQIconList::setTileImage(FXImage* image) {
  tileImage_ = image;
  recalcItems(true);
}

void FXQIconList::setUniformRows(bool isUniform) {
  hasUniformRows_ = isUniform;
  recalcItems(true);
}

// Columns

bool FXQIconList::getColumnInfo(FXQColumnInfo& info) const {
  using enum FXQColumnInfo::Flag;
  // The caller sets the id, and the rest is filled in from it. Flags are added to those already
  // there, which is why HIDDEN_BY_GROUPS can be asked for below. An unknown id keeps its label and
  // name and still answers true.
  info.icon = nullptr;
  switch (info.id) {
    case nameColumn:
      info.label = catalogueTexts[Text::nameColumn];
      info.name = u"NAME";
      info.flags |= NAMES_ITEM | SORTABLE | STRETCHED | ALWAYS_SHOWN;
      break;
    case detailsColumn:
      info.label = catalogueTexts[Text::detailsColumn];
      info.name = u"DETAILS";
      info.flags |= STRETCHED | ALWAYS_SHOWN;
      break;
    case checkColumn:
      info.label.clear();
      info.name = u"CHECK";
      info.flags |= ICON_CENTERED | SORTABLE | ALWAYS_SHOWN | NOT_IN_MENU | NOT_IN_SORT_MENU;
      if (!info.has(HIDDEN_BY_GROUPS)) info.flags |= HIDDEN;  // until showCheckColumn()
      break;
    default:
      break;
  }
  return true;
}

void FXQIconList::appendColumn(std::uint32_t id) {
  FXQColumnInfo info;
  info.id = id;
  if (getColumnInfo(info)) appendColumnInfo(info);
}

void FXQIconList::appendDefaultColumns() {
  if (!(getOptions() & ICONLIST_OWN_COLUMNS)) return;
  appendColumn(nameColumn);
  appendColumn(detailsColumn);
}

int FXQIconList::getColumnOffset(std::uint32_t id) const {
  const int index = header_->findColumn(id);
  // A column that is not in the header has offset 0 and width 0, so callers needn't look for it
  // first.
  return index < 0 ? 0 : header_->getItemOffset(index);
}

int FXQIconList::getColumnWidth(std::uint32_t id) const {
  const int index = header_->findColumn(id);
  return index < 0 ? 0 : header_->getColumnWidth(index);
}

int FXQIconList::measureColumn(int index, const FXQLetterWidths& letters) {
  const std::uint32_t column = header_->getColumnInfo(index).id;
  int width = header_->getNaturalColumnWidth(index);
  for (FXQBrowserViewItem* shown : getItems()) {
    auto* item = static_cast<FXQIconItem*>(shown);
    // Adding up letters is cheap, measuring is not. At a width of 120 an item whose letters make
    // 110 at most is passed over; one with 130 is measured, and if it needs 125, that is the width
    // the next items are held against.
    if (item->canExceed(column, width, letters)) width = std::max(width, item->getCellNaturalWidth(column));
  }
  return width;
}

// What the user has sized stays.
void FXQIconList::autoSizeColumns() {
  // updateItem() clears the mark, so changed items lead to new widths here. Once measured, or
  // sized by the user, a column keeps any size above 0, and just those still at 0, such as newly
  // shown ones, get theirs.
  const bool isMeasured = std::exchange(areColumnsMeasured_, true) || header_->isSizedByUser();
  std::optional<FXQLetterWidths> letters;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    FXQColumnInfo& column = header_->getColumnInfo(i);
    if (!header_->isColumnVisible(i) || (isMeasured && header_->getItemSize(i) > 0)) continue;
    // A negative minWidth asks for measuring. The result replaces it, so isMeasured has to
    // remember that this column is to be measured again next time.
    if (column.minWidth < 0 || column.isMeasured) {
      // Made for the first column that needs it and shared with the rest, as it measures 96
      // letters.
      if (!letters) letters.emplace(*currentLook_.fonts[0]);
      column.minWidth = measureColumn(i, *letters);
      column.isMeasured = true;
    }
    header_->setItemSize(i, column.width < 0 ? column.minWidth : column.width);
    // The new size undoes the fitting, so fitColumns() must not take the same width as a reason to
    // return.
    fittedWidth_ = -1;
  }
}

void FXQIconList::fitColumns(int width) {
  if (std::exchange(fittedWidth_, width) == width) return;
  std::vector<int> least;
  for (int i = 0; i < header_->getNumItems(); ++i) least.push_back(std::max(header_->getColumnInfo(i).minWidth, 1));
  header_->fitColumns(header_->getColumnWidths(), width, least, std::max(width, 1));
}

// Rows keep their cells below the captions only when they are placed anew.
void FXQIconList::sizeColumns() {
  const std::vector<int> before = header_->getColumnWidths();
  autoSizeColumns();
  // With a scroll bar of 17, a window of 600 leaves 568 for the columns, whether the bar is shown
  // or not.
  fitColumns(getWidth() - verticalScrollBar()->getDefaultWidth() - besideColumns);
  if (header_->getColumnWidths() != before) root().recalcAll();
}

void FXQIconList::showCheckColumn() {
  if (!(getBrowser()->getMode() & FXQBrowser::clickChecks)) return;
  int index = header_->findColumn(checkColumn);
  if (index < 0) {
    FXQColumnInfo info;
    info.id = checkColumn;
    if (!getColumnInfo(info)) return;
    index = header_->insertColumn(0, info, true);
    // Items that were there before the column have no cell for it yet. Those that are updated
    // later get theirs in updateItem().
    for (FXQBrowserViewItem* shown : getItems()) static_cast<FXQIconItem*>(shown)->ensureCell(checkColumn);
  }
  header_->showColumn(index, true);
}

// Contents

std::unique_ptr<FXQBrowserViewItem> FXQIconList::createItem(FXQBrowserItemPtr item) {
  // The casts to FXQIconItem in this class are unchecked, so an override has to answer an
  // FXQIconItem or a class derived from it.
  return std::make_unique<FXQIconItem>(std::move(item));
}

void FXQIconList::updateItem(FXQBrowserViewItem& shown) {
  areColumnsMeasured_ = false;
  FXQBrowserView::updateItem(shown);
  const FXQBrowser& browser = *getBrowser();
  auto& item = static_cast<FXQIconItem&>(shown);
  const FXQBrowserItem* asked = item.getItem();
  item.setText(nameColumn, browser.getItemName(asked));
  item.setOpen(browser.getItemFlag(asked));
  for (unsigned kind = 0; kind < 3; ++kind) {
    // A kind for which the browser has no icon is skipped, so the item keeps what it had there.
    // Overlays start at index 1, because 0 is the main icon.
    if (FXIcon* icon = browser.getItemIcon(asked, kind)) item.setMainIcon(nameColumn, icon, kind);
    for (unsigned i = 0; i < browser.getItemOverlayCount(asked); ++i) {
      item.setIcon(nameColumn, i + 1, browser.getItemOverlayIcon(asked, i, kind), kind);
    }
  }
  if (header_->findColumn(checkColumn) >= 0) item.ensureCell(checkColumn);
}

void FXQIconList::updateGroup(FXQBrowserViewGroup& shown) {
  auto& group = static_cast<FXQIconGroup&>(shown);
  if (getOptions() & ICONLIST_GROUP_CHECKS && group.getItem()) {
    group.setCheckState(getItemCheckState(group.getItem()));
  }
  FXQBrowserView::updateGroup(group);
}

void FXQIconList::refresh(std::uint32_t updates) {
  const bool isListed = updates & (FXQBrowser::itemsListed | FXQBrowser::itemsChanged);
  // The check column has to be in the header before the items are refreshed, since updateItem()
  // adds a cell only for a column that it finds. Whether the edited item is still there can be
  // told only afterwards.
  if (isListed) showCheckColumn();
  FXQBrowserView::refresh(updates);
  if (isListed && editItem_ && !findItemPosition(editItem_.get())) cancelEdit();
  if (isListed || updates & FXQBrowser::checksChanged) updateGroupChecks();
}

std::vector<FXQIconGroup*> FXQIconList::iconGroups() const {
  std::vector<FXQIconGroup*> out;
  for (const auto& group : groups()) out.push_back(static_cast<FXQIconGroup*>(group.get()));
  return out;
}

bool FXQIconList::isHeadingShown(const FXQBrowserViewGroup& shown) const {
  const auto& group = static_cast<const FXQIconGroup&>(shown);
  // A heading needs something to show or to click: the group's item, a way to collapse it, or a
  // check box.
  return group.hasHeading() && (group.getItem() || group.getCollapseState() != FXQIconGroup::Collapse::none ||
                                getOptions() & ICONLIST_GROUP_CHECKS);
}

// Places

void FXQIconList::recalc() {
  // The cell size is not worked out here but when getCellWidth() or getCellHeight() next asks for
  // it.
  isArranged_ = false;
  FXQBrowserView::recalc();
}

int FXQIconList::getCellWidth() {
  if (!isArranged_) arrange();
  return cellWidth_;
}

int FXQIconList::getCellHeight() {
  if (!isArranged_) arrange();
  return cellHeight_;
}

void FXQIconList::arrange() {
  // Set first, so that a question for the cell size that comes up while measuring is answered and
  // doesn't start this again.
  isArranged_ = true;
  const FXFont& font = *currentLook_.fonts[0];
  const int line = font.getFontHeight();
  const auto tallest = [&](int width) {
    int height = lowestTile;
    for (const FXQIconGroup* group : iconGroups()) height = std::max(height, group->maxChildHeight(width));
    return height;
  };
  const int units = currentLook_.tileWidthUnits;
  cellWidth_ = cellHeight_ = 0;
  switch (viewStyle_) {
    case LIST:
      // The columns of the list style are equally wide, so the widest item of any group decides.
      for (const FXQIconGroup* group : iconGroups()) cellWidth_ = std::max(cellWidth_, group->maxChildWidth());
      // A font line of 18 gives rows of 22, one of 14 the least height of 20.
      cellHeight_ = std::max(line + 4, lowestRow);
      break;
    case DETAILS:
      cellWidth_ = std::max(getViewportWidth(), getHeaderWidth());
      cellHeight_ = std::max(line + 4, lowestRow);
      break;
    case ICONS:
    case THUMBNAILS:
      // In narrower ones, words such as "Unallocated" would be cut.
      cellWidth_ = std::max(smallestIconCell, 9 * font.getTextWidth(u"M"));
      // Room for the icon and two lines of the name: with a font line of 16, icons get 74 and
      // thumbnails 90.
      cellHeight_ = std::max(smallestIconCell, (viewStyle_ == ICONS ? 32 : 48) + 2 * line + 10);
      break;
    case TILES:
    case CATEGORY:
      cellWidth_ = units ? units * font.getTextWidth(u"x") : usualTile;
      // When the tiles share the width of the view, this replaces the width just set. The height
      // comes after it, because tallest() has to know how wide the texts may become.
      if (sharesWidth()) cellWidth_ = static_cast<FXQIconGroup&>(*groups().front()).itemWidth(getViewportWidth());
      cellHeight_ = viewStyle_ == TILES ? std::max(lowestTile, 2 * line + 8) : tallest(cellWidth_);
      break;
    default:
      break;
  }
}

// header_ is null until the constructor has made it, and the margin is 0 until then.
int FXQIconList::getTopMargin() const { return header_ && isTable() ? header_->getDefaultHeight() : 0; }

int FXQIconList::getContentWidth() {
  if (isTable()) return std::max({getHeaderWidth(), getViewportWidth(), 1});
  return viewStyle_ == LIST ? FXQBrowserView::getContentWidth() : std::max(getViewportWidth(), 1);
}

int FXQIconList::getDefaultWidth() { return isTable() ? std::max(getHeaderWidth(), 400) : 400; }

void FXQIconList::layout() {
  if (!header_) return;
  if (root().isAnimating()) {
    // The scroll bars and the header wait for the end.
    FXWindow::layout();
    // The way through FXQBrowserView::layout() is left out, so the scroll bars stay as they are
    // while the items move.
    return layoutRoot();
  }
  if (header_->shown() != isTable()) isTable() ? header_->show() : header_->hide();
  // The columns come before the base layout, since the content width that it works with is taken
  // from the header.
  if (isTable()) sizeColumns();
  if (sharesWidth()) arrange();
  const int width = getViewportWidth();
  FXQBrowserView::layout();
  // A bar of 17 that appears turns a viewport of 600 into 583, and what was sized for 600 no
  // longer fits. This is done once more and not in a loop, as the bar could otherwise come and go
  // without end.
  if ((isTable() || sharesWidth()) && getViewportWidth() != width) {  // the scroll bar has come or gone
    isTable() ? sizeColumns() : arrange();
    FXQBrowserView::layout();
  }
  verticalScrollBar()->setLine(std::max(getCellHeight(), 1));
  horizontalScrollBar()->setLine(std::max(isTable() ? currentLook_.fonts[0]->getTextWidth(u"W") : getCellWidth(), 1));
  layoutHeader();
  layoutEditField();
}

void FXQIconList::layoutHeader() {
  if (!header_->shown()) return;
  // The header moves sideways with the rows but stays at the top. It is at least as wide as the
  // viewport, so no gap is left beside the last caption.
  header_->position(getXPosition(), 0, std::max(getHeaderWidth(), getViewportWidth()), header_->getDefaultHeight());
}

void FXQIconList::layoutEditField() {
  // No item is found when nothing is edited or when the edited one has no place in the view, and
  // then the field is hidden.
  auto* item = dynamic_cast<FXQIconItem*>(findItemPosition(editItem_.get()));
  if (!item) {
    if (editField_->shown()) editField_->hide();
    return;
  }
  constexpr int frame = 3;
  FXRectangle place = item->getTextRect(editColumn_);
  const FXPoint corner = item->toWindow({place.x, place.y});
  const int line = currentLook_.fonts[0]->getFontHeight();
  const int height = std::max(place.h, line) + 2 * frame;
  // In a row it grows with what is written.
  const int written = isGrid() ? 0 : currentLook_.fonts[0]->getTextWidth(editField_->getText() + u"M");
  // The field is 3 pixels larger on each side, so that its text lies over the item's. With a
  // viewport of 300 and the text at 200, it gets 103 at most: starting at 197, it ends at the
  // viewport's edge.
  const int width =
      std::min(std::max({place.w, written, smallestIconCell}) + 2 * frame, getViewportWidth() - corner.x + frame);
  editField_->position(corner.x - frame, corner.y - frame, width, height);
  if (!editField_->shown()) editField_->show();
  editField_->raise();
}

void FXQIconList::moveContents(int x, int y) {
  FXQBrowserView::moveContents(x, y);
  layoutHeader();
  if (editItem_) layoutEditField();
}

// The heading comes into view with the first item below it. Rows of a table don't move it sideways.
void FXQIconList::makeVisible(const FXQTerminal& terminal) {
  const int x = getXPosition();
  const auto* group = dynamic_cast<const FXQIconGroup*>(terminal.getParent());
  if (group && group->hasHeading() && group->children().front().get() == &terminal) {
    // What lies under the header counts as hidden: with a header of 24 and the heading at 10, top
    // is -14, and the contents move down by 14.
    const int top = group->getPlaceInWindow().y - getTopMargin();
    if (top < 0) setPosition(x, getYPosition() - top);
  }
  if (const auto* heading = dynamic_cast<const FXQIconGroup*>(&terminal)) {
    const int top = heading->getPlaceInWindow().y - getTopMargin(), bottom = top + heading->headerHeight();
    const int room = getViewportHeight() - getTopMargin();
    if (top < 0) setPosition(x, getYPosition() - top);
    if (bottom > room) setPosition(x, getYPosition() - bottom + room);
    // The base class is not asked for a group, so that its heading is brought into view and not
    // the whole of its items.
    return;
  }
  FXQBrowserView::makeVisible(terminal);
  // The base class may have scrolled sideways to show the item, so x is put back.
  if (isTable()) setPosition(x, getYPosition());
}

// Of a group only the heading can be hit.
FXQTerminal* FXQIconList::findTerminalAt(int x, int y) {
  FXQTerminal* terminal = FXQBrowserView::findTerminalAt(x, y);
  const auto* group = dynamic_cast<const FXQIconGroup*>(terminal);
  return group && !group->hitTest(group->fromWindow({x, y})) ? nullptr : terminal;
}

bool FXQIconList::isFocused(const FXQTerminal& terminal) const {
  return hasInput() && !isDisplayOnly() && &terminal == getCurrent();
}

// In the large styles, over the items below it.
void FXQIconList::relayoutCurrent(FXQTerminal* before, FXQTerminal* now) {
  relayout(before);
  relayout(now);
}

void FXQIconList::relayout(FXQTerminal* terminal) {
  auto* item = dynamic_cast<FXQIconItem*>(terminal);
  // Null and headings end here too. When a layout is due anyway, it will place the item, and the
  // places known now may be out of date.
  if (!item || !isGrid() || hasFlag(FLAG_DIRTY)) return;
  // Updated before and after, because the item may change its size: the first call repaints the
  // area it leaves, the second the one it takes. Its layout is dropped before placeItem(), so that
  // the new height is found.
  item->update();
  item->layout();
  static_cast<FXQIconGroup*>(item->getParent())->placeItem(*item);
  item->update();
}

void FXQIconList::setCursor(FXQTerminal* terminal) {
  // Kept before the base class changes it, as the former item has to go back to its short name.
  FXQTerminal* before = getCurrent();
  FXQBrowserView::setCursor(terminal);
  relayoutCurrent(before, terminal);
  // Comes after the new layout, since the item may have grown by the lines of its name.
  if (terminal && isGrid() && !hasFlag(FLAG_DIRTY)) makeVisible(*terminal);
}

// Looks

void FXQIconList::drawBackground(FXDC& dc, const FXRectangle& area) {
  FXQBrowserView::drawBackground(dc, area);
  if (!hasCustomBackground()) return;
  // The image sits in the lower right corner of the viewport: 120 wide in a viewport of 400, it
  // starts at 280.
  dc.drawImage(*backImage_, getViewportWidth() - backImage_->getWidth(), getViewportHeight() - backImage_->getHeight());
}

void FXQIconList::paint(FXDC& dc, const FXRectangle& area) {
  FXQBrowserView::paint(dc, area);
  if (!showsEmptyText()) return;
  const int top = getTopMargin() + emptyTextGap, width = getViewportWidth() - 2 * emptyTextGap;
  // Laid out at each painting, because the viewport may have another width by now, and before
  // getHeight() is asked below.
  emptyText_->layout(std::max(width, 1));
  dc.setForeground(getColor(textColor));
  FXLabel::drawLabel(dc, *emptyText_, {emptyTextGap, top, width, emptyText_->getHeight()}, JUSTIFY_LEFT | JUSTIFY_TOP);
}
