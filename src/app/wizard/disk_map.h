// The disks as lines of blocks. Free areas can be chosen in it, or restored partitions be marked.
#pragma once

#include <functional>
#include <set>
#include <utility>
#include <vector>

#include "app/recovery/disk_map_data.h"
#include "platform/toolkit/fx_rectangle.h"
#include "platform/toolkit/fx_scroll_area.h"

class FXFont;

/// The colour of a kind of block: its stripe in the map and its square in the legend.
FXColor mapColor(MapBlock::Kind kind);

/// Sends SEL_CHANGED when the choice has changed.
class FXQLuGraphView : public FXScrollArea {
  FXDECLARE(FXQLuGraphView)

 public:
  /// A block by its disk and first sector.
  using Place = std::pair<std::uint64_t, std::uint64_t>;

  FXQLuGraphView() = default;
  FXQLuGraphView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  void setDisks(std::vector<MapDisk> disks);
  /// Lets the user choose among the free areas.
  void setSelectable(bool selectable);
  void setSelected(std::set<Place> places);
  const std::set<Place>& getSelected() const { return selected_; }
  /// The sectors of a block; 0 when there is none.
  std::uint64_t getBlockCount(const Place& place) const;
  /// Marks what will be new.
  void setMarked(std::set<Place> places);

  int getContentHeight() override;
  int getContentWidth() override { return getViewportWidth(); }
  int getDefaultWidth() override { return 500; }
  int getDefaultHeight(int = 0) override { return 200; }
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  bool canFocus() const override { return selectable_; }

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::list; }
  int accessibleItemCount() const override { return static_cast<int>(cells_.size()); }
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override { toggle(index); }

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);

 private:
  struct Cell {
    FXRectangle place;
    std::size_t disk, block;
  };

  void placeCells();
  int cellAt(int x, int y) const;
  const MapBlock& blockOf(const Cell& cell) const { return disks_[cell.disk].blocks[cell.block]; }
  Place placeOf(const Cell& cell) const { return {disks_[cell.disk].disk, blockOf(cell).start}; }
  bool isSelectable(int index) const;
  void toggle(int index);
  void moveCursor(int step);
  Common::WString describe(const Cell& cell) const;
  void paintDisk(FXDC& dc, const MapDisk& disk, int y) const;
  void paintBlock(FXDC& dc, const Cell& cell, bool isCurrent) const;

  std::vector<MapDisk> disks_;
  std::vector<Cell> cells_;
  std::set<Place> selected_, marked_;
  bool selectable_ = false;
  int current_ = -1, hovered_ = -1;
};
