/*
 * Draws each disk as a line of blocks and lets the user choose free areas by mouse, keyboard or
 * accessibility. setDisks() and layout() have placeCells() turn the disks into cells, and
 * painting, hit tests, cursor and tips work on these by index. The choice and the marks are kept
 * by disk and first sector instead, so they outlast a rebuild. Cells lie in the coordinates of the
 * whole content, and getYPosition() is added wherever they are drawn or hit. The target hears of a
 * new choice from toggle(), not from setSelected().
 */
#include "app/wizard/disk_map.h"

#include <algorithm>

#include "app/wizard/size_text.h"
#include "common/catalogue.h"
#include "operations/type_names.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"

namespace {

constexpr std::size_t unallocatedText = 2182, unsupportedText = 2192;
// All in pixels. placeCells(), paint() and getContentHeight() have to agree on lineGap, or clicks
// and scrolling would no longer fit what is drawn.
constexpr int diskWidth = 132, lineGap = 10, blockGap = 3, stripe = 5, inner = 8, smallestBlock = 46;

// Room for three lines of text, the stripe and the padding above and below. A font 15 high gives 3
// * 15 + 5 + 2 * 8 = 66.
int lineHeight() {
  return 3 * FXApp::instance()->getStockFont(FXFONT_NORMAL)->getFontHeight() + stripe + 2 * inner;
}

// The y is the top of the line, while drawText() wants the baseline, hence the ascent. The text is
// cut so that it can't run into the next block.
void drawLine(FXDC& dc, const FXFont& font, int x, int y, int width, const Common::WString& text) {
  dc.setFont(&font);
  dc.drawText(x, y + font.getFontAscent(), CutStringToWidth(text, font, width));
}

}  // namespace

FXColor mapColor(MapBlock::Kind kind) {
  switch (kind) {
    case MapBlock::primary: return fxColor(0x1F, 0x62, 0xC8);
    case MapBlock::logical: return fxColor(0x5A, 0xA0, 0xEE);
    case MapBlock::freeSpace: return fxColor(0x4C, 0x9A, 0x4E);
    default: return fxColor(0x8A, 0x90, 0x9C);
  }
}

constexpr FXMapEntry graphMap[] = {
    fxMap<&FXQLuGraphView::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQLuGraphView::onMotion>(SEL_MOTION, 0),
    fxMap<&FXQLuGraphView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQLuGraphView::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQLuGraphView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
};
FXIMPLEMENT(FXQLuGraphView, FXScrollArea, graphMap)

FXQLuGraphView::FXQLuGraphView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options)
    : FXScrollArea(parent, options | HSCROLLER_NEVER) {
  setTarget(target);
  setSelector(selector);
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

// Cells hold indexes into disks_, so they are placed anew as soon as it is replaced. The cursor
// and the hovered cell are indexes into the cells and start afresh; selected_ and marked_ stay as
// they are.
void FXQLuGraphView::setDisks(std::vector<MapDisk> disks) {
  disks_ = std::move(disks);
  current_ = hovered_ = -1;
  placeCells();
  recalc();
  update();
}

void FXQLuGraphView::setSelectable(bool selectable) { selectable_ = selectable; }

void FXQLuGraphView::setSelected(std::set<Place> places) {
  selected_ = std::move(places);
  update();
}

std::uint64_t FXQLuGraphView::getBlockCount(const Place& place) const {
  const auto found = std::ranges::find_if(cells_, [&](const Cell& cell) { return placeOf(cell) == place; });
  return found == cells_.end() ? 0 : blockOf(*found).count;
}

void FXQLuGraphView::setMarked(std::set<Place> places) {
  marked_ = std::move(places);
  update();
}

int FXQLuGraphView::getContentHeight() {
  return static_cast<int>(disks_.size()) * (lineHeight() + lineGap) + lineGap;
}

// The base comes first, as the cells depend on the width of the viewport. Their number and order
// depend on the disks alone, so current_ and hovered_ stay valid.
void FXQLuGraphView::layout() {
  FXScrollArea::layout();
  placeCells();
}

// Small partitions get a width that can be seen and clicked; the others share the rest by their sizes.
void FXQLuGraphView::placeCells() {
  cells_.clear();
  const int left = lineGap + diskWidth + blockGap, room = getViewportWidth() - left - lineGap;
  for (std::size_t d = 0; d < disks_.size(); ++d) {
    const std::vector<MapBlock>& blocks = disks_[d].blocks;
    const int count = static_cast<int>(blocks.size());
    // Without blocks there would be a division by zero below. The disk keeps its line all the
    // same, as y comes from its index.
    if (count == 0) continue;
    double total = 0;
    for (const MapBlock& block : blocks) total += static_cast<double>(block.count);
    // With a room of 500 and blocks of 1 and 99 sectors, each gets 46 first, and the 408 left are
    // shared by size: the edges lie at 0, 50 and 500. With 20 blocks the least width falls to 500
    // / 20 = 25, and nothing is left to share.
    const int smallest = std::min(smallestBlock, std::max(room / count, 1));
    const int shared = std::max(room - smallest * count, 0);
    const int y = lineGap + static_cast<int>(d) * (lineHeight() + lineGap);
    double before = 0;
    for (std::size_t b = 0; b < blocks.size(); ++b) {
      // Edges come from the running sum, not from adding up rounded widths, so rounding errors
      // don't pile up and a cell starts where the one before ends. The gap is then taken off the
      // width.
      const auto edge = [&](double sectors, std::size_t index) {
        return left + smallest * static_cast<int>(index) + static_cast<int>(total > 0 ? shared * sectors / total : 0);
      };
      const int x = edge(before, b);
      before += static_cast<double>(blocks[b].count);
      cells_.push_back({{x, y, edge(before, b + 1) - x - blockGap, lineHeight()}, d, b});
    }
  }
}

// Only y is shifted, since the view never scrolls sideways. The gaps between blocks belong to no
// cell and give -1.
int FXQLuGraphView::cellAt(int x, int y) const {
  const auto found = std::ranges::find_if(cells_, [&](const Cell& cell) {
    const FXRectangle& place = cell.place;
    const int top = place.y + getYPosition();
    return x >= place.x && x < place.x + place.w && y >= top && y < top + place.h;
  });
  return found == cells_.end() ? -1 : static_cast<int>(found - cells_.begin());
}

bool FXQLuGraphView::isSelectable(int index) const {
  return selectable_ && index >= 0 && index < static_cast<int>(cells_.size()) &&
         blockOf(cells_[index]).kind == MapBlock::freeSpace;
}

// Clicks, the space bar and accessiblePress() all end here, and isSelectable() also turns away an
// index of -1. erase() returns 0 when the place wasn't chosen, and only then is it put in. The
// target is told last, so that it finds the new choice in getSelected().
void FXQLuGraphView::toggle(int index) {
  if (!isSelectable(index)) return;
  current_ = index;
  const Place place = placeOf(cells_[index]);
  if (!selected_.erase(place)) selected_.insert(place);
  update();
  accessibleFocus(index);
  tellTarget(SEL_CHANGED);
}

// Goes on to the next free area in that direction, and stays put when there is none. The step must
// be 1 or -1; from the initial -1, a step of 1 begins at the first cell.
void FXQLuGraphView::moveCursor(int step) {
  for (int index = current_ + step; index >= 0 && index < static_cast<int>(cells_.size()); index += step) {
    if (!isSelectable(index)) continue;
    current_ = index;
    const FXRectangle& place = cells_[index].place;
    const int top = place.y + getYPosition();
    if (top < 0) setPosition(0, -place.y + lineGap);
    // Scrolls just far enough to leave a gap below: in a viewport of 200, a cell at 162 that is 66
    // high needs 200 - 162 - 66 - 10 = -38, and then ends at 190.
    if (top + place.h > getViewportHeight()) setPosition(0, getViewportHeight() - place.y - place.h - lineGap);
    accessibleFocus(index);
    return update();
  }
}

void FXQLuGraphView::paintDisk(FXDC& dc, const MapDisk& disk, int y) const {
  const FXFont& bold = *getApp()->getStockFont(FXFONT_BOLD);
  const FXFont& normal = *getApp()->getStockFont(FXFONT_NORMAL);
  const FXIcon* icon = getApp()->loadIcon("disk");
  const int left = lineGap + (icon ? icon->getWidth() + inner : 0), width = lineGap + diskWidth - left - inner;
  if (icon) dc.drawIcon(*icon, lineGap, y + inner);
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, bold, left, y + inner, width, disk.name);
  dc.setForeground(FXStockColor::follow(FXCOLOR_DISABLED_TEXT));
  drawLine(dc, normal, left, y + inner + bold.getFontHeight(), width, sizeText(disk.sectors, disk.sectorSize));
  drawLine(dc, normal, left, y + inner + bold.getFontHeight() + normal.getFontHeight(), width, disk.model);
}

void FXQLuGraphView::paintBlock(FXDC& dc, const Cell& cell, bool isCurrent) const {
  const MapDisk& disk = disks_[cell.disk];
  const MapBlock& block = blockOf(cell);
  FXRectangle place = cell.place;
  place.y += getYPosition();
  const bool isChosen = selected_.contains(placeOf(cell)), isMarked = marked_.contains(placeOf(cell));
  const FXColor color = mapColor(block.kind), back = getBackColor();

  dc.setForeground(fxMix(back, color, isChosen || isMarked ? 70 : 24));
  dc.fillRectangle(place);
  dc.setForeground(color);
  dc.fillRectangle(place.x, place.y, place.w, stripe);
  if (isChosen || isMarked) dc.drawRectangle(place.x, place.y, place.w - 1, place.h - 1);

  const FXFont& bold = *getApp()->getStockFont(FXFONT_BOLD);
  const FXFont& normal = *getApp()->getStockFont(FXFONT_NORMAL);
  const FXIcon* mark = isChosen || isMarked ? getApp()->loadIcon("map_check") : nullptr;
  int x = place.x + inner, y = place.y + stripe + inner;
  const int width = place.w - 2 * inner;
  if (mark && width >= mark->getWidth()) {
    dc.drawIcon(*mark, place.x + place.w - inner - mark->getWidth(), place.y + place.h - inner - mark->getIconHeight());
  }
  Common::WString title = block.name;
  if (block.kind == MapBlock::freeSpace) title = catalogueTexts[unallocatedText];
  if (block.kind == MapBlock::unsupported) title = catalogueTexts[unsupportedText];
  Common::WString size = sizeText(block.count, disk.sectorSize), type;
  if (block.kind == MapBlock::primary || block.kind == MapBlock::logical) {
    type = LuProcessor::getFileSystemTypeName(block.fileSystem).toWString();
  }
  // A label that doesn't fit behind the name takes the line of the type.
  const Common::WString whole = title + u" (" + block.label + u")";
  const bool isBeside = !block.label.empty() && bold.getTextWidth(whole) <= width;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, bold, x, y, width, isBeside ? whole : title);
  y += bold.getFontHeight();
  drawLine(dc, normal, x, y, width, isBeside || block.label.empty() ? type : block.label);
  y += normal.getFontHeight();
  drawLine(dc, normal, x, y, width - (mark ? mark->getWidth() : 0), size);
  if (isCurrent) dc.drawFocusRectangle(place.x + 2, place.y + stripe + 2, place.w - 5, place.h - stripe - 5);
}

void FXQLuGraphView::paint(FXDC& dc, const FXRectangle& area) {
  FXScrollArea::paint(dc, area);
  for (std::size_t i = 0; i < disks_.size(); ++i) {
    paintDisk(dc, disks_[i], lineGap + static_cast<int>(i) * (lineHeight() + lineGap) + getYPosition());
  }
  for (std::size_t i = 0; i < cells_.size(); ++i) {
    paintBlock(dc, cells_[i], hasFocus() && static_cast<int>(i) == current_);
  }
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(0, 0, getWidth() - 1, getHeight() - 1);
}

// Serves both the tip and the accessible item, so it puts into words what the map shows by colour.
// A block without a name goes by its disk, and a file system of 0 adds no type.
Common::WString FXQLuGraphView::describe(const Cell& cell) const {
  const MapDisk& disk = disks_[cell.disk];
  const MapBlock& block = blockOf(cell);
  Common::WString text = block.name.empty() ? disk.name : block.name;
  if (!block.label.empty()) text += u" (" + block.label + u")";
  if (block.kind == MapBlock::freeSpace) text += u", " + Common::WString(catalogueTexts[unallocatedText]);
  if (block.fileSystem) text += u", " + LuProcessor::getFileSystemTypeName(block.fileSystem).toWString();
  return text + u", " + sizeText(block.count, disk.sectorSize);
}

FXAccessibleItem FXQLuGraphView::accessibleItem(int index) const {
  FXAccessibleItem item;
  if (index < 0 || index >= static_cast<int>(cells_.size())) return item;
  const Cell& cell = cells_[index];
  item.text = describe(cell);
  item.x = cell.place.x;
  item.y = cell.place.y + getYPosition();
  item.width = cell.place.w;
  item.height = cell.place.h;
  item.selectable = isSelectable(index);
  item.selected = selected_.contains(placeOf(cell)) || marked_.contains(placeOf(cell));
  item.focused = hasFocus() && index == current_;
  return item;
}

long FXQLuGraphView::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  FXScrollArea::onLeftBtnPress(sender, selector, data);
  const auto& event = *static_cast<const FXEvent*>(data);
  toggle(cellAt(event.x, event.y));
  return 1;
}

long FXQLuGraphView::onMotion(FXObject*, FXSelector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  hovered_ = cellAt(event.x, event.y);
  setDefaultCursor(isSelectable(hovered_) ? CURSOR_HAND : CURSOR_ARROW);
  return 0;
}

long FXQLuGraphView::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  // The first focus puts the cursor on the first free area; later ones leave it where it was.
  if (current_ < 0) moveCursor(1);
  return FXScrollArea::onFocusIn(sender, selector, data);
}

long FXQLuGraphView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  // Up and Down move by one block like Left and Right, not by a line. The arrows are consumed even
  // when the cursor can't move, so they don't reach the base class.
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Left:
    case KEY_Up:
    case KEY_KP_Left:
    case KEY_KP_Up: moveCursor(-1); return 1;
    case KEY_Right:
    case KEY_Down:
    case KEY_KP_Right:
    case KEY_KP_Down: moveCursor(1); return 1;
    case KEY_space: toggle(current_); return 1;
    default: return FXScrollArea::onKeyPress(sender, selector, data);
  }
}

// The text goes back to the asker in a message of its own. A return of 0 means that there is no
// block under the mouse to tell of.
long FXQLuGraphView::onQueryTip(FXObject* sender, FXSelector, void*) {
  if (hovered_ < 0 || hovered_ >= static_cast<int>(cells_.size())) return 0;
  Common::WString text = describe(cells_[hovered_]);
  return sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
}
