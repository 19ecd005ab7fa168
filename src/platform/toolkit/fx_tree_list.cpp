#include "platform/toolkit/fx_tree_list.h"

#include <QCollator>
#include <QTreeWidget>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_widget.h"

namespace {

constexpr FXMapEntry treeMap[] = {
    fxMap<&FXTreeList::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXTreeList::onKeyRelease>(SEL_KEYRELEASE, 0),
};

using Items = std::vector<std::unique_ptr<FXTreeItem>>;

void addRows(const Items& items, QTreeWidgetItem* parent) {
  for (const auto& item : items) {
    auto* row = new QTreeWidgetItem(parent, {item->getText().toQString()});
    if (const FXIcon* icon = item->getIcon()) row->setIcon(0, icon->toQIcon());
    addRows(item->children(), row);
    row->setExpanded(!item->children().empty());
  }
}

}  // namespace

FXIMPLEMENT(FXTreeList, FXFrame, treeMap)

FXTreeList::FXTreeList(FXComposite* parent, int visibleItems, FXObject* target, unsigned selector,
                       std::uint32_t options, const FXRectangle& place)
    : FXFrame(parent, options, place, 0), visibleItems_(visibleItems) {
  setTarget(target);
  setSelector(selector);
}

std::unique_ptr<QWidget> FXTreeList::makeWidget() {
  auto widget = std::make_unique<FXWidget<QTreeWidget>>(this);
  widget->setHeaderHidden(true);
  widget->setColumnCount(1);
  constexpr int iconAndGap = 22;  // rows without an icon stand below the text of the one that they belong to
  widget->setIndentation(iconAndGap);
  QObject::connect(widget.get(), &QTreeWidget::itemSelectionChanged,
                   [this] { callFromQt([this] { tellTarget(SEL_CHANGED); }); });
  return widget;
}

void FXTreeList::create() {
  const bool first = !created();
  FXFrame::create();
  if (!first || !widget()) return;
  widget()->setAccessibleName(FXWString(captionName()).toQString());
  fill();
}

void FXTreeList::fill() {
  if (!widget()) return;
  auto* tree = static_cast<FXWidget<QTreeWidget>*>(widget());
  tree->clear();
  addRows(items_, tree->invisibleRootItem());
}

FXTreeItem* FXTreeList::appendItem(FXTreeItem* parent, std::unique_ptr<FXTreeItem> item) {
  Items& among = parent ? parent->children_ : items_;
  among.push_back(std::move(item));
  fill();
  return among.back().get();
}

void FXTreeList::clearItems() {
  items_.clear();
  fill();
}

void FXTreeList::sortItems() {
  const QCollator order;
  const auto sort = [&](const auto& self, Items& items) -> void {
    std::ranges::stable_sort(items, [&](const auto& a, const auto& b) {
      return order.compare(a->getText().toQString(), b->getText().toQString()) < 0;
    });
    for (const auto& item : items) self(self, item->children_);
  };
  sort(sort, items_);
  fill();
}

int FXTreeList::getDefaultWidth() { return 200; }

int FXTreeList::getDefaultHeight(int) {
  return visibleItems_ * ((getApp() ? getApp()->getStockFont(FXFONT_NORMAL)->getFontHeight() : 0) + 4) + 4;
}

long FXTreeList::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  if (event.code == KEY_Tab || event.code == KEY_Return || event.code == KEY_Escape) return 0;
  return passToQt(&event);
}

long FXTreeList::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  return FXFrame::onKeyRelease(sender, selector, data) || passToQt(static_cast<const FXEvent*>(data));
}
