// Rows that draw themselves, one of which has the cursor. A scroll area around the list shows the part in view.
#pragma once

#include "platform/toolkit/fx_frame.h"
#include "platform/toolkit/fx_wstring.h"

class FXIcon;
class FXList;

class FXListItem : public FXObject {
  FXDECLARE(FXListItem)

 public:
  enum State : std::uint32_t { SELECTED = 0x1, FOCUS = 0x2, DISABLED = 0x4 };

  FXListItem() = default;
  explicit FXListItem(const FXWString& text, FXIcon* icon = nullptr, void* data = nullptr)
      : label(text), icon(icon), data(data) {}

  bool isSelected() const { return (state & SELECTED) != 0; }
  bool hasFocus() const { return (state & FOCUS) != 0; }
  bool isEnabled() const { return (state & DISABLED) == 0; }

  virtual void draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const;
  /// A marked row has the colours of selected ones.
  void drawFocus(const FXList* list, FXDC& dc, int x, int y, int w, int h, bool isMarked) const;
  virtual int getWidth(const FXList* list) const;
  virtual int getHeight(const FXList* list) const;
  /// What a screen reader says: the row's texts.
  virtual FXWString getAccessibleText() const { return label; }

  FXWString label;
  FXIcon* icon = nullptr;
  void* data = nullptr;
  std::uint32_t state = 0;
};

/// The target gets SEL_SELECTED and SEL_DESELECTED for each row that changes, and SEL_CHANGED on every click and every
/// step of the cursor: the data is the number of the row, -1 beside all of them. Rows are all as high as the highest.
class FXList : public FXFrame {
  FXDECLARE(FXList)

 public:
  FXList() = default;
  FXList(FXComposite* parent, FXObject* target = nullptr, unsigned selector = 0, std::uint32_t options = 0,
         const FXRectangle& place = {});

  int getNumItems() const { return static_cast<int>(items_.size()); }
  FXListItem* getItem(int index) const { return items_[index].get(); }
  int appendItem(std::unique_ptr<FXListItem> item, bool notify = false);
  void removeItem(int index, bool notify = false);
  void clearItems(bool notify = false);
  /// The rows keep their selection and the cursor its row.
  void sortItems(const std::function<bool(const FXListItem&, const FXListItem&)>& before);
  void updateItem(int index);

  int getCurrentItem() const { return current_; }
  virtual void setCurrentItem(int index, bool notify = false);
  bool isItemSelected(int index) const { return items_[index]->isSelected(); }
  /// Answer whether anything changed. A list without LIST_MULTIPLESELECT lets go of its other row first.
  virtual bool selectItem(int index, bool notify = false);
  virtual bool deselectItem(int index, bool notify = false);
  virtual bool killSelection(bool notify = false);
  void enableItem(int index);
  void disableItem(int index);

  /// The row at a place in the list; -1 when there is none.
  int getItemAt(int x, int y) const;
  int getRowHeight() const;

  const FXFont* getFont() const { return font_; }
  void setFont(const FXFont* font);
  const FXStockColor& getTextColor() const { return textColor_; }
  void setTextColor(const FXStockColor& color);
  const FXStockColor& getSelBackColor() const { return selBackColor_; }
  const FXStockColor& getSelTextColor() const { return selTextColor_; }

  bool canFocus() const override { return true; }
  /// Those of all rows.
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  void recalc() override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::list; }
  int accessibleItemCount() const override { return getNumItems(); }
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override;

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onRightBtnPress(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);

 private:
  bool multiple() const { return (getOptions() & LIST_MULTIPLESELECT) == LIST_MULTIPLESELECT; }
  /// What a click or the space bar does to a row.
  void choose(int index);
  void moveCursor(int index);

  std::vector<std::unique_ptr<FXListItem>> items_;
  int current_ = -1;
  mutable int rowHeight_ = 0;  // 0: not measured yet
  const FXFont* font_ = nullptr;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TEXT);
  FXStockColor selBackColor_ = FXStockColor::follow(FXCOLOR_SELECTION_BACK);
  FXStockColor selTextColor_ = FXStockColor::follow(FXCOLOR_SELECTION_TEXT);
};
