#include "app/disks/fxq_lu_graph_items.h"

#include <algorithm>

#include "operations/partition.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"
#include "texts/disk_views.h"

using LuProcessor::Partition;

namespace {

constexpr int lineGap = 10, blockGap = 3, stripe = 5, inner = 8;
// Small partitions get a width at which their name can be read or, where there are many, at least one to click on.
constexpr int readableBlock = 46, smallestBlock = 24;

const FXFont& fontOf(int index) { return *FXApp::instance()->getStockFont(index); }
int lineHeight() { return 3 * fontOf(FXFONT_NORMAL).getFontHeight() + stripe + 2 * inner; }

void drawLine(FXDC& dc, int font, int x, int y, int width, const Common::WString& text) {
  const Common::WString cut = CutStringToWidth(text, fontOf(font), width);
  if (cut == u"...") return;  // nothing of it fits
  dc.setFont(&fontOf(font));
  dc.drawText(x, y + fontOf(font).getFontAscent(), cut);
}

/// "a, b, c", without those that are empty.
Common::WString join(std::initializer_list<Common::WString> parts, Common::WStringView between) {
  Common::WString all;
  for (const Common::WString& part : parts) {
    if (part.empty()) continue;
    if (!all.empty()) all += between;
    all += part;
  }
  return all;
}

/// Null where it isn't due or has no room.
const FXIcon* loadMark(const char* name, bool isDue, int room) {
  const FXIcon* icon = isDue ? FXApp::instance()->loadIcon(name) : nullptr;
  return icon && icon->getWidth() <= room ? icon : nullptr;
}

}  // namespace

// The disk

Common::WString FXQLuGraphDiskItem::nameOf(const FXQLuBrowserItem& disk) {
  const Common::WString device = disk.getText(LuProcessor::deviceColumn);
  return device.empty() ? disk.getText(LuProcessor::nameColumn) : device;
}

int FXQLuGraphDiskItem::getDefaultWidth() {
  const int texts = std::max({fontOf(FXFONT_BOLD).getTextWidth(nameOf(item())),
                              fontOf(FXFONT_NORMAL).getTextWidth(item().getText(LuProcessor::capacityColumn)),
                              fontOf(FXFONT_NORMAL).getTextWidth(item().getText(LuProcessor::modelColumn))});
  return (icon() ? icon()->getWidth() + inner : 0) + texts + inner;
}

void FXQLuGraphDiskItem::paint(FXDC& dc, const FXRectangle&) {
  const int left = icon() ? icon()->getWidth() + inner : 0, width = getPlace().w - left - inner;
  if (icon()) dc.drawIcon(*icon(), 0, inner);
  int y = inner;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, FXFONT_BOLD, left, y, width, nameOf(item()));
  y += fontOf(FXFONT_BOLD).getFontHeight();
  dc.setForeground(FXStockColor::follow(FXCOLOR_DISABLED_TEXT));
  drawLine(dc, FXFONT_NORMAL, left, y, width, item().getText(LuProcessor::capacityColumn));
  y += fontOf(FXFONT_NORMAL).getFontHeight();
  drawLine(dc, FXFONT_NORMAL, left, y, width, item().getText(LuProcessor::modelColumn));
}

Common::WString FXQLuGraphDiskItem::getTooltipText() const {
  const Common::WString size = item().getText(LuProcessor::capacityColumn);
  return join({nameOf(item()), size.empty() ? size : catalogueTexts[Text::mapSize] + (u" " + size),
               item().getText(LuProcessor::modelColumn)},
              u"\n");
}

Common::WString FXQLuGraphDiskItem::getAccessibleText() const {
  return join({nameOf(item()), item().getText(LuProcessor::capacityColumn), item().getText(LuProcessor::modelColumn)},
              u", ");
}

// A space of the disk

void FXQLuGraphHolderItem::paint(FXDC& dc, const FXRectangle&) {
  const FXQLuBrowser& browser = view_.browser();
  const int width = getPlace().w, height = getPlace().h;
  const bool isMarked = browser.isSelected(getItem()) || browser.getCheckState(getItem());
  const FXColor color = browser.getItemColor(getItem()), back = view_.getBackColor();
  const unsigned share = isMarked ? 70 : 24;

  dc.setForeground(fxMix(back, color, share));
  dc.fillRectangle(0, 0, width, height);
  if (const auto* partition = item().as<Partition>(); partition && partition->isMeasured && partition->count) {
    constexpr unsigned darker = 16;
    const double used = static_cast<double>(partition->usedSectors()) / static_cast<double>(partition->count);
    dc.setForeground(fxMix(back, color, share + darker));
    dc.fillRectangle(0, 0, static_cast<int>(width * used), height);
  }
  dc.setForeground(color);
  dc.fillRectangle(0, 0, width, stripe);
  if (isMarked) dc.drawRectangle(0, 0, width - 1, height - 1);
  paintTexts(dc, isMarked);
  if (!view_.isItemFocused(*this)) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  dc.drawRectangle(2, stripe + 2, width - 5, height - stripe - 5);
}

// What has no room says the part that counts: the number of the partition, and its label rather than its type.
void FXQLuGraphHolderItem::paintTexts(FXDC& dc, bool isMarked) const {
  const FXFont &bold = fontOf(FXFONT_BOLD), &normal = fontOf(FXFONT_NORMAL);
  const int margin = getPlace().w < readableBlock - blockGap ? blockGap : inner;
  int room = getPlace().w - 2 * margin;
  const auto* partition = item().as<Partition>();
  Common::WString title = item().getText(LuProcessor::nameColumn);
  Common::WString type = partition ? item().getText(LuProcessor::fileSystemColumn) : Common::WString();
  if (partition && partition->hasLinuxNames && bold.getTextWidth(title) > room) {
    title = partition->linuxName.toWString();
    if (!partition->label.isEmpty()) type = partition->label.toWString();
    const Common::WString disk = diskName();
    if (bold.getTextWidth(title) > room && title.starts_with(disk)) title.erase(0, disk.size());
  }
  int x = margin, y = stripe + inner;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, FXFONT_BOLD, x, y, room, title);
  y += bold.getFontHeight();
  drawLine(dc, FXFONT_NORMAL, x, y, room, type);
  y += normal.getFontHeight();

  if (const FXIcon* error = loadMark("map_error", partition && !partition->problem.isEmpty(), room)) {
    dc.drawIcon(*error, x, y + (normal.getFontHeight() - error->getIconHeight()) / 2);
    x += error->getWidth() + inner / 2;
    room -= error->getWidth() + inner / 2;
  }
  if (const FXIcon* check = loadMark("map_check", isMarked, room)) {
    dc.drawIcon(*check, x + room - check->getWidth(), getPlace().h - inner - check->getIconHeight());
    room -= check->getWidth();
  }
  // A part of a size would be another size.
  const Common::WString size = item().getText(LuProcessor::capacityColumn);
  if (normal.getTextWidth(size) <= room) drawLine(dc, FXFONT_NORMAL, x, y, room, size);
}

Common::WString FXQLuGraphHolderItem::diskName() const {
  const FXQBrowserItemPtr disk = item().getParent();
  return disk ? FXQLuGraphDiskItem::nameOf(static_cast<FXQLuBrowserItem&>(*disk)) : Common::WString();
}

Common::WString FXQLuGraphHolderItem::getTooltipText() const {
  const auto* partition = item().as<Partition>();
  return join({item().getText(LuProcessor::nameColumn),
               join({partition ? item().getText(LuProcessor::typeColumn) : Common::WString(),
                     item().getText(LuProcessor::capacityColumn)},
                    u" "),
               partition ? partition->problem.toWString() : Common::WString()},
              u"\n");
}

Common::WString FXQLuGraphHolderItem::getAccessibleText() const {
  const Common::WString name = item().getText(LuProcessor::nameColumn),
                        size = item().getText(LuProcessor::capacityColumn);
  const auto* partition = item().as<Partition>();
  if (!partition) return join({diskName(), name, size}, u", ");
  return join({name, item().getText(LuProcessor::fileSystemColumn), size, partition->problem.toWString()}, u", ");
}

// The line

int FXQLuGraphViewLine::getDefaultWidth() {
  const int blocks = static_cast<int>(children().size()) - 1;
  return lineGap + view_.getDiskBoxWidth() + blocks * (smallestBlock + blockGap) + lineGap;
}

int FXQLuGraphViewLine::getDefaultHeight(int) { return lineGap + lineHeight(); }

void FXQLuGraphViewLine::layout() {
  const auto& items = children();  // the disk comes first
  items[0]->position({lineGap, lineGap, view_.getDiskBoxWidth(), lineHeight()});
  const int count = static_cast<int>(items.size()) - 1;
  if (count == 0) return;
  // A disk with many blocks needn't drag the others out of view.
  const int width = std::max(getDefaultWidth(), view_.getViewportWidth());
  const int left = lineGap + view_.getDiskBoxWidth(), room = width - left - lineGap;
  const int least = std::clamp(room / count, smallestBlock + blockGap, readableBlock);
  double total = 0, before = 0;
  const auto weightOf = [&](int i) { return static_cast<FXQLuGraphHolderItem&>(*items[i]).getWeight(); };
  for (int i = 1; i <= count; ++i) total += weightOf(i);
  const auto edge = [&](int index) {
    return left + least * index + static_cast<int>(total > 0 ? (room - least * count) * before / total : 0);
  };
  for (int i = 1; i <= count; ++i) {
    const int x = edge(i - 1);
    before += weightOf(i);
    items[i]->position({x, lineGap, edge(i) - x - blockGap, lineHeight()});
  }
}
