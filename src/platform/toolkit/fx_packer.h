// Containers that lay their children out by the children's own option words.
#pragma once

#include "platform/toolkit/fx_composite.h"
#include "platform/toolkit/fx_frame.h"

struct FXSpacing {
  int horizontal = 4, vertical = 4;

  constexpr FXSpacing(int both = 4) : horizontal(both), vertical(both) {}
  constexpr FXSpacing(int h, int v) : horizontal(h), vertical(v) {}
};

/// Each child takes a side of the room that those before it left.
class FXPacker : public FXComposite {
  FXDECLARE(FXPacker)

 public:
  FXPacker() = default;
  FXPacker(FXComposite* parent, std::uint32_t options, FXPadding padding = 4, FXSpacing spacing = 4,
           const FXRectangle& place = {})
      : FXComposite(parent, options, place.x, place.y, place.w, place.h), padding_(padding), spacing_(spacing) {}

  const FXPadding& getPadding() const { return padding_; }
  void setPadding(const FXPadding& padding);
  const FXSpacing& getSpacing() const { return spacing_; }
  void setSpacing(const FXSpacing& spacing);
  int getBorder() const { return fxBorderWidth(getOptions()); }

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

 protected:
  FXPacker(FXApp* app, FXWindow* owner, std::uint32_t options, FXPadding padding, FXSpacing spacing,
           const FXRectangle& place)
      : FXComposite(app, owner, options, place.x, place.y, place.w, place.h), padding_(padding), spacing_(spacing) {}

  /// The sizes without border and padding. The minimal width is the one below which children would be cut.
  virtual int contentWidth(bool minimal);
  virtual int contentHeight(int width);
  virtual void place(const FXRectangle& inner);

  /// The children that are shown.
  std::vector<FXWindow*> shownChildren() const;
  int widthOf(FXWindow& child, bool minimal) const;
  /// What a child takes of a cell's width, and the height that it needs there.
  int widthIn(FXWindow& child, int cell) const;
  int heightIn(FXWindow& child, int cell) const;
  /// Puts a child into its cell: filling it, at a side, or in the middle.
  void placeInCell(FXWindow& child, const FXRectangle& cell) const;

 private:
  int contentHeight(const std::vector<FXWindow*>& children, std::size_t first, int width);

 private:
  FXPadding padding_ = 4;
  FXSpacing spacing_;
};

/// Children beside each other. Those that fill or centre themselves share the room that the others leave.
class FXHorizontalFrame : public FXPacker {
  FXDECLARE(FXHorizontalFrame)

 public:
  using FXPacker::FXPacker;

 protected:
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;

 private:
  std::vector<int> shareWidth(int width);
};

/// Children below each other. What is missing in height is taken from those that fill.
class FXVerticalFrame : public FXPacker {
  FXDECLARE(FXVerticalFrame)

 public:
  using FXPacker::FXPacker;

 protected:
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;
};

/// Rows and columns. With MATRIX_BY_COLUMNS the count is that of the columns and the children fill row after row.
class FXMatrix : public FXPacker {
  FXDECLARE(FXMatrix)

 public:
  FXMatrix() = default;
  /// A count of 0 stands for 1.
  FXMatrix(FXComposite* parent, int count, std::uint32_t options, FXPadding padding = 4, FXSpacing spacing = 4,
           const FXRectangle& place = {})
      : FXPacker(parent, options, padding, spacing, place), count_(std::max(count, 1)) {}

 protected:
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;

 private:
  struct Grid;
  static constexpr int naturalWidth = -1, minimalWidth = -2;

  Grid grid() const;
  std::vector<int> columnWidths(const Grid& grid, int width);
  std::vector<int> rowHeights(const Grid& grid, const std::vector<int>& widths);

  int count_ = 1;
};

/// Shows one of its children at a time, and has the size of the largest.
class FXSwitcher : public FXPacker {
  FXDECLARE(FXSwitcher)

 public:
  FXSwitcher() = default;
  FXSwitcher(FXComposite* parent, std::uint32_t options, FXPadding padding = 0, const FXRectangle& place = {})
      : FXPacker(parent, options, padding, 0, place) {}

  int getCurrent() const { return current_; }
  void setCurrent(int index);

  void create() override;

 protected:
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;

 private:
  void showCurrent();

  int current_ = 0;
};
