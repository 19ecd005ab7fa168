/*
 * Lays out and paints the rows of the disk map: a line places its disk's box first and the disk's
 * spaces as blocks beside it, and each of these paints itself within its place. getDefaultWidth()
 * names the least a part needs, and layout() shares what is left of the view by weight. Texts and
 * states are asked anew at each painting, and what has no room is shortened then. Tooltips and
 * accessible texts aren't bound by the width, so they can say what a narrow block leaves out.
 */
#include "app/disks/fxq_lu_graph_items.h"

#include <algorithm>

#include "operations/partition.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"
#include "processor/message_format.h"
#include "texts/disk_views.h"

using LuProcessor::Partition;

FXIMPLEMENT(FXQLuGraphViewLine, FXQContainer, {})

namespace {

constexpr int lineGap = 10, blockGap = 3, stripe = 5, inner = 8, selectionBar = 4;
constexpr int smallestBlock = 36, tightMargin = 4;

const FXFont& boldFont() { return *FXApp::instance()->getStockFont(FXFONT_BOLD); }
// Three lines of text, the stripe above them and room at both ends: 3 * 16 + 5 + 2 * 8 = 69 for a
// font 16 high. paintTexts() fills just these three lines.
int lineHeight(const FXQLuGraphView& view) { return 3 * view.getFont().getFontHeight() + stripe + 2 * inner; }

void drawLine(FXDC& dc, const FXFont& font, int x, int y, int width, const Common::WString& text) {
  const Common::WString cut = CutStringToWidth(text, font, width);
  if (cut == u"...") return;  // nothing of it fits
  dc.setFont(&font);
  dc.drawText(x, y + font.getFontAscent(), cut);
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

/// A volume on disks that have a GPT and aren't dynamic.
bool isGptVolume(const Partition& partition) { return partition.isOnGptDisk() && !partition.isOnDynamicDisk(); }

/// Null where it isn't due or has no room.
const FXIcon* loadMark(const char* name, bool isDue, int room) {
  const FXIcon* icon = isDue ? FXApp::instance()->loadIcon(name) : nullptr;
  return icon && icon->getWidth() <= room ? icon : nullptr;
}

/// Of what is checked.
const char* checkMark(const FXQLuGraphView& view) {
  return view.getOptions() & GRAPHVIEW_CROSSES ? "map_cross" : "map_check";
}

}  // namespace

void FXQLuGraphViewItem::paintChoice(FXDC& dc, int top) const {
  const int width = getPlace().w, height = getPlace().h;
  if (view_.browser().isSelected(getItem())) {
    dc.setForeground(FXStockColor::follow(FXCOLOR_SELECTION_BACK));
    dc.fillRectangle(0, height - selectionBar, width, selectionBar);
  }
  if (!view_.isFocused(*this) || !view_.marksCursor()) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  // Two pixels stay free on every side of the place below top: at width 100 the frame runs from 2
  // to 97.
  dc.drawRectangle(2, top + 2, width - 5, height - top - 5);
}

// The disk

Common::WString FXQLuGraphDiskItem::nameOf(const FXQLuBrowserItem& disk) {
  if (disk.getKind() == LuProcessor::volumeDisk) return catalogueTexts[Text::mapVolumes];
  const Common::WString device = disk.getText(LuProcessor::deviceColumn);
  if (!device.empty()) return device;
  return Processor::formatMessageArg(catalogueTexts[Text::mapDisk], disk.getText(LuProcessor::numberColumn))
      .toWString();
}

bool FXQLuGraphDiskItem::hasChosenArea() const {
  // The parent of each chosen item is compared, so a disk that is chosen itself doesn't count,
  // only what lies on it.
  return std::ranges::any_of(view_.browser().getSet(FXQBrowser::selection), [this](const FXQBrowserItemPtr& chosen) {
    return fxSameItem(chosen->getParent().get(), getItem());
  });
}

int FXQLuGraphDiskItem::getDefaultWidth() {
  const int texts = std::max({boldFont().getTextWidth(nameOf(item())),
                              view_.getFont().getTextWidth(item().getText(LuProcessor::capacityColumn)),
                              view_.getFont().getTextWidth(item().getText(LuProcessor::modelColumn))});
  // Counterpart of paint(): an icon 32 wide and texts of 100 need 32 + 8 + 100 + 8 = 148, of which
  // paint() leaves 100 for the texts.
  return (icon() ? icon()->getWidth() + inner : 0) + texts + inner;
}

void FXQLuGraphDiskItem::paint(FXDC& dc, const FXRectangle&) {
  const int left = icon() ? icon()->getWidth() + inner : 0, width = getPlace().w - left - inner;
  if (icon()) dc.drawIcon(*icon(), 0, inner);
  const bool isMarked = hasChosenArea() || view_.browser().getCheckState(getItem());
  // The mark is centred on the icon's width, at the bottom of the box. Without an icon left is 0,
  // and no mark has room.
  if (const FXIcon* mark = loadMark(checkMark(view_), isMarked, left)) {
    dc.drawIcon(*mark, (left - inner - mark->getWidth()) / 2, getPlace().h - inner - mark->getIconHeight());
  }
  int y = inner;
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, boldFont(), left, y, width, nameOf(item()));
  y += boldFont().getFontHeight();
  dc.setForeground(fxMix(FXStockColor::follow(FXCOLOR_TEXT), FXStockColor::follow(FXCOLOR_DISABLED_TEXT), 150));
  drawLine(dc, view_.getFont(), left, y, width, item().getText(LuProcessor::capacityColumn));
  y += view_.getFont().getFontHeight();
  drawLine(dc, view_.getFont(), left, y, width, item().getText(LuProcessor::modelColumn));
  paintChoice(dc, 0);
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

int FXQLuGraphHolderItem::getDefaultWidth() {
  // Only the size must fit, for the other texts are shortened. A size 50 wide asks for 58, one of
  // 20 for the least of 36.
  const int size = view_.getFont().getTextWidth(item().getText(LuProcessor::capacityColumn));
  return std::max(size + 2 * tightMargin, smallestBlock);
}

void FXQLuGraphHolderItem::paint(FXDC& dc, const FXRectangle&) {
  const FXQLuBrowser& browser = view_.browser();
  const int width = getPlace().w, height = getPlace().h;
  const bool isSelected = browser.isSelected(getItem()), isChecked = browser.getCheckState(getItem());
  const FXColor color = browser.getItemColor(getItem()), back = view_.getBackColor();
  // What can't be chosen is grey below its stripe.
  const FXColor field = view_.isEnabled(*this) ? fxMix(back, color, isSelected || isChecked ? 70 : 24)
                                               : FXColor(FXStockColor::follow(FXCOLOR_FACE));

  // Painted from back to front: the used part starts at the top too, so the stripe must come after
  // it, and the outline, texts and cursor after that.
  dc.setForeground(field);
  dc.fillRectangle(0, 0, width, height);
  // Only measured partitions show how full they are, and the test of count guards the division. A
  // quarter used fills 50 of 200 pixels.
  if (const auto* partition = item().as<Partition>(); partition && partition->isMeasured && partition->count) {
    constexpr unsigned darker = 16;
    const double used = static_cast<double>(partition->usedSectors()) / static_cast<double>(partition->count);
    dc.setForeground(fxMix(field, color, darker));
    dc.fillRectangle(0, 0, static_cast<int>(width * used), height);
  }
  dc.setForeground(color);
  dc.fillRectangle(0, 0, width, stripe);
  if (isSelected) dc.drawRectangle(0, 0, width - 1, height - 1);
  paintTexts(dc, isChecked);
  paintChoice(dc, stripe);
}

// What has no room says the part that counts: the number of the partition, and its label rather than its type.
void FXQLuGraphHolderItem::paintTexts(FXDC& dc, bool isChecked) const {
  const FXFont &bold = boldFont(), &normal = view_.getFont();
  const Common::WString size = item().getText(LuProcessor::capacityColumn);
  const int sizeWidth = normal.getTextWidth(size);
  // The margin shrinks from 8 to 4 before the size loses room. A block 58 wide with a size of 50
  // gets a margin of 4 and a room of 50; one 76 wide gets 8 and 60.
  const int margin = std::clamp((getPlace().w - sizeWidth) / 2, tightMargin, inner), room = getPlace().w - 2 * margin;
  const auto* partition = item().as<Partition>();

  // The marks stand beside the size where there is room, else beside the name.
  std::vector<const FXIcon*> marks = {loadMark(checkMark(view_), isChecked, room),
                                      loadMark("map_error", partition && !partition->problem.isEmpty(), room)};
  std::erase(marks, nullptr);
  int marksWidth = marks.empty() ? 0 : tightMargin;
  for (const FXIcon* mark : marks) marksWidth += mark->getWidth();
  // With a size of 50 and one mark of 16, which takes 20 with its gap, a room of 84 holds both in
  // the last line. In a room of 60 the mark goes up, and the title keeps 40.
  const bool areBelow = sizeWidth + marksWidth <= room;
  const int titleRoom = areBelow ? room : room - marksWidth;

  Common::WString title = nameOf();
  Common::WString type = partition ? item().getText(LuProcessor::fileSystemColumn) : Common::WString();
  // The Linux name takes the title's place and the label, if any, the type's, so the label isn't
  // lost. If the title is still too wide, the disk's name is cut off its front: sda1 on sda leaves
  // 1.
  if (partition && partition->hasLinuxNames && bold.getTextWidth(title) > titleRoom) {
    title = partition->linuxName.toWString();
    if (!partition->label.isEmpty()) type = partition->label.toWString();
    const Common::WString disk = diskName();
    if (bold.getTextWidth(title) > titleRoom && title.starts_with(disk)) title.erase(0, disk.size());
  }
  // Free space falls back to another word, then to nothing, rather than show a word cut off.
  if (item().getKind() == LuProcessor::freeSpace && bold.getTextWidth(title) > titleRoom) {
    title = catalogueTexts[Text::mapFree];
    if (bold.getTextWidth(title) > titleRoom) title.clear();
  }

  const int top = stripe + inner, bottom = top + bold.getFontHeight() + normal.getFontHeight();
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  drawLine(dc, bold, margin, top, titleRoom, title);
  drawLine(dc, normal, margin, top + bold.getFontHeight(), room, type);
  drawLine(dc, normal, margin, bottom, room, size);
  int right = margin + room;
  for (const FXIcon* mark : marks) {
    // Placed from the right edge leftward, so the check mark, first in the list, is outermost.
    right -= mark->getWidth();
    dc.drawIcon(*mark, right, (areBelow ? bottom : top) + (normal.getFontHeight() - mark->getIconHeight()) / 2);
  }
}

Common::WString FXQLuGraphHolderItem::nameOf() const {
  const auto* partition = item().as<Partition>();
  // The name column serves for labelled partitions and for spaces that are no partitions. An
  // unlabelled GPT volume gets its Linux name or, without Linux names, its letter, such as D:,
  // followed by the caption in brackets. With neither, the caption stands alone.
  const bool hasBetterName = !partition || !partition->label.isEmpty();
  if (hasBetterName || !isGptVolume(*partition)) return item().getText(LuProcessor::nameColumn);
  const Common::WString caption = catalogueTexts[Text::mapGpt];
  Common::WString name = partition->linuxName.toWString();
  if (!partition->hasLinuxNames) name = partition->letter ? partition->letter + Common::WString(u":") : u"";
  return name.empty() ? caption : name + u" (" + caption + u")";
}

Common::WString FXQLuGraphHolderItem::diskName() const {
  const FXQBrowserItemPtr disk = item().getParent();
  return disk ? FXQLuGraphDiskItem::nameOf(static_cast<FXQLuBrowserItem&>(*disk)) : Common::WString();
}

Common::WString FXQLuGraphHolderItem::getTooltipText() const {
  const auto* partition = item().as<Partition>();
  // The inner join() puts type and size on one line, and the outer one drops whatever is empty, so
  // no blank lines appear.
  return join({item().getText(LuProcessor::nameColumn),
               join({partition ? item().getText(LuProcessor::typeColumn) : Common::WString(),
                     item().getText(LuProcessor::capacityColumn)},
                    u" "),
               partition ? partition->problem.toWString() : Common::WString(),
               partition && isGptVolume(*partition) ? catalogueTexts[Text::mapGpt] : u""},
              u"\n");
}

Common::WString FXQLuGraphHolderItem::getAccessibleText() const {
  const Common::WString name = nameOf(), size = item().getText(LuProcessor::capacityColumn);
  const auto* partition = item().as<Partition>();
  // What isn't a partition tells its disk first, since a name such as that of free space can occur
  // on any disk.
  if (!partition) return join({diskName(), name, size}, u", ");
  return join({name, item().getText(LuProcessor::fileSystemColumn), size, partition->problem.toWString()}, u", ");
}

// The line

int FXQLuGraphViewLine::getDefaultWidth() {
  // The second lineGap is the margin at the right end, for layout() starts the blocks right at the
  // edge of the disk's box. A box of 148 with blocks of 58 and 36 gives 10 + 148 + 10 + 61 + 39 =
  // 268.
  int width = lineGap + view().getDiskBoxWidth() + lineGap;
  for (std::size_t i = 1; i < children().size(); ++i) width += children()[i]->getDefaultWidth() + blockGap;
  return width;
}

int FXQLuGraphViewLine::getHeightForWidth(int) { return lineGap + lineHeight(view()); }

void FXQLuGraphViewLine::layout() {
  const auto& items = children();  // the disk comes first
  items[0]->position({lineGap, lineGap, view().getDiskBoxWidth(), lineHeight(view())});
  // Each block gets what it needs, and the rest is shared by size. A disk with many needn't drag the others out of
  // view.
  const int spare = std::max(view().getViewportWidth() - getDefaultWidth(), 0);
  // Every child after the first must be a holder item, as the cast isn't checked.
  const auto weightOf = [&](std::size_t i) { return static_cast<FXQLuGraphHolderItem&>(*items[i]).getWeight(); };
  double total = 0, before = 0;
  for (std::size_t i = 1; i < items.size(); ++i) total += weightOf(i);
  int x = lineGap + view().getDiskBoxWidth(), given = 0;
  for (std::size_t i = 1; i < items.size(); ++i) {
    before += weightOf(i);
    // The share comes from the running sum, less what was given before, so rounding loses no
    // pixel: 100 among three equal weights gives 33, 33 and 34. If all weights are 0, each block
    // keeps its default width.
    const int share = static_cast<int>(total > 0 ? spare * before / total : 0) - given;
    const int width = items[i]->getDefaultWidth() + share;
    items[i]->position({x, lineGap, width, lineHeight(view())});
    given += share;
    x += width + blockGap;
  }
}
