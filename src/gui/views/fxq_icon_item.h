// An item of an icon list: its texts and icons, by column.
#pragma once

#include <array>

#include "gui/views/fxq_browser_view.h"
#include "gui/views/fxq_icon_item_text.h"

class FXIcon;
class FXQIconGroup;
class FXQIconList;
struct FXQColumnInfo;

/// Column 0 is its name. The styles of large icons show it alone, beside or under the icon; the details show all.
class FXQIconItem : public FXQBrowserViewItem {
  FXDECLARE(FXQIconItem)

 public:
  using FXQBrowserViewItem::FXQBrowserViewItem;
  FXQIconItem() = default;

  /// Empty where the column has none.
  const FXWString& getText(std::uint32_t column) const;
  const FXWString& getPlainText(std::uint32_t column) const;
  virtual void setText(std::uint32_t column, const FXWString& text);
  /// Icon 0 is the item's, the others lie over it. The kind is 0, 1 or 2: small, middle, large.
  virtual void setIcon(std::uint32_t column, std::size_t index, FXIcon* icon, unsigned kind);
  void setMainIcon(std::uint32_t column, FXIcon* icon, unsigned kind) { setIcon(column, 0, icon, kind); }
  FXIcon* getFirstIcon(std::uint32_t column) const;
  /// For columns that show something without a text or an icon.
  virtual void ensureCell(std::uint32_t column);
  virtual void repaintCell(std::uint32_t column);

  /// Without a frame, and with more room under the icon.
  virtual bool isOpen() const { return isOpen_; }
  virtual void setOpen(bool isOpen) { isOpen_ = isOpen; }

  void create() override;
  int getDefaultWidth() override { return getCellNaturalWidth(0); }
  /// With all lines of its name.
  int getHeightForWidth(int width) override;
  void layout() override { isLaidOut_ = false; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  /// What a cell of the details needs.
  virtual int getCellNaturalWidth(std::uint32_t column);
  /// Whether it can need more than this.
  bool canExceed(std::uint32_t column, int width, const FXQLetterWidths& letters) const;
  /// Where the text of a column can be edited, counted from the item's corner.
  virtual FXRectangle getTextRect(std::uint32_t column);
  /// Where a row of the details begins.
  virtual int getRowIndent() const { return 0; }
  /// The current item of the large styles shows its whole name.
  bool showsAllLines() const;

 protected:
  struct Cell {
    std::uint32_t column;
    std::unique_ptr<FXQIconItemText> text;
    std::vector<std::array<FXIcon*, 3>> icons;
    FXRectangle iconRect, textRect;
  };
  /// Makes it, or makes it anew when the column holds another kind of text now.
  Cell& getCell(std::uint32_t column);
  virtual void layoutCell(Cell& cell, const FXRectangle& place);
  virtual void paintCell(FXDC& dc, const Cell& cell, FXColor textColor);

  FXQIconList& list() const;
  FXQIconGroup& group() const;
  virtual bool usesLargeLayout() const;

 private:
  const Cell* findCell(std::uint32_t column) const;
  Cell* findCell(std::uint32_t column) { return const_cast<Cell*>(std::as_const(*this).findCell(column)); }
  FXIcon* styleIcon(const Cell& cell) const;
  /// What a cell needs beside its text.
  int roomAround(const Cell& cell) const;
  void layoutRowCell(Cell& cell, const FXRectangle& place);
  void layoutCells();

  std::vector<Cell> cells_;  // by column
  bool isOpen_ = false, isLaidOut_ = false;
};
