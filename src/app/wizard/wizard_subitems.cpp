#include "app/wizard/wizard_subitems.h"

#include "common/catalogue.h"
#include "platform/toolkit/fx_label.h"

void FoundListSubitem::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  std::uint32_t options = style_;
  if (isManual_) options = options | LIST_MULTIPLESELECT | std::uint32_t{LISTVIEW_CHECKS};
  control_ = new FXQDeletedPartitionList(parent, target, selector, options);
}

void MapSubitem::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  auto* map = new FXQLuGraphView(parent, target, selector, style_);
  map->setSelectable(isSelectable_);
  control_ = map;
}

void LegendSubitem::createControl(FXComposite* parent, FXObject*, unsigned) {
  auto* row = new FXHorizontalFrame(parent, style_, 0, 6);
  constexpr std::pair<MapBlock::Kind, std::size_t> kinds[] = {
      {MapBlock::primary, 2188}, {MapBlock::logical, 2189}, {MapBlock::freeSpace, 2190}, {MapBlock::unsupported, 2192}};
  for (const auto& [kind, text] : kinds) {
    constexpr int size = 12;
    auto* square = new FXFrame(row, LAYOUT_FIX_WIDTH | LAYOUT_FIX_HEIGHT | LAYOUT_CENTER_Y, {0, 0, size, size});
    square->setBackColor(mapColor(kind));
    new FXLabel(row, catalogueTexts[text], nullptr, LAYOUT_CENTER_Y, FXPadding(0, 12, 2, 2));
  }
  control_ = row;
}
