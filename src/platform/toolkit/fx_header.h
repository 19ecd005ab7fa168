// The captions over the columns of a list. They can be clicked, sized and dragged to another place by derived classes.
#pragma once

#include "platform/toolkit/fx_frame.h"
#include "platform/toolkit/fx_wstring.h"

class FXHeader;
class FXIcon;

class FXHeaderItem : public FXObject {
  FXDECLARE(FXHeaderItem)

 public:
  enum class Arrow { up = 0, down = 1, none = 2 };

  FXHeaderItem() = default;
  FXHeaderItem(const FXWString& text, FXIcon* icon, int size, void* data)
      : label(text), icon(icon), size(size), data(data) {}

  /// A hidden column takes no room, but keeps its size.
  virtual bool isHidden() const { return false; }
  /// Over numbers, the caption stands at their side.
  virtual bool isRightAligned() const { return false; }
  virtual bool isCentered() const { return false; }
  int getShownSize() const { return isHidden() ? 0 : size; }

  FXWString label;
  FXIcon* icon = nullptr;
  int size = 0;
  void* data = nullptr;
  Arrow arrow = Arrow::none;
  bool pressed = false;
};

/// Sends SEL_COMMAND with the number of the item that was clicked, SEL_CHANGED with that of one being sized, and
/// SEL_REPLACED, SEL_INSERTED and SEL_DELETED when asked to.
class FXHeader : public FXFrame {
  FXDECLARE(FXHeader)

 public:
  FXHeader() = default;
  FXHeader(FXComposite* parent, FXObject* target, unsigned selector,
           std::uint32_t options = HEADER_BUTTON | HEADER_RESIZE, const FXRectangle& place = {}, FXPadding padding = 4);

  int getNumItems() const { return static_cast<int>(items_.size()); }
  FXHeaderItem* getItem(int index) const { return items_[index].get(); }
  int insertItem(int index, std::unique_ptr<FXHeaderItem> item, bool notify = false);
  int appendItem(std::unique_ptr<FXHeaderItem> item, bool notify = false) {
    return insertItem(getNumItems(), std::move(item), notify);
  }
  int appendItem(const FXWString& text, FXIcon* icon = nullptr, int size = 0, void* data = nullptr,
                 bool notify = false) {
    return appendItem(createItem(text, icon, size, data), notify);
  }
  void removeItem(int index, bool notify = false);
  void clearItems();
  void swapItems(int a, int b, bool notify = false);

  int getItemSize(int index) const { return items_[index]->size; }
  void setItemSize(int index, int size);
  /// Where the item begins, counted from the header's left side.
  int getItemOffset(int index) const;
  /// The item at a place in the header; -1 when there is none.
  int getItemAt(int x) const;
  /// The sizes that the user has changed stay as they are.
  bool isSizedByUser() const { return sizedByUser_; }
  void setArrowDir(int index, FXHeaderItem::Arrow arrow);

  const FXFont* getFont() const { return font_; }
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::header; }
  int accessibleItemCount() const override { return getNumItems(); }
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override;

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onUngrabbed(FXObject*, FXSelector, void*);

 protected:
  virtual std::unique_ptr<FXHeaderItem> createItem(const FXWString& text, FXIcon* icon, int size, void* data);

 private:
  int edgeAt(int x) const;
  void release();

  std::vector<std::unique_ptr<FXHeaderItem>> items_;
  const FXFont* font_ = nullptr;
  int pressed_ = -1;  // the item whose button is down
  int sized_ = -1;    // the item whose edge is dragged
  int hovered_ = -1;
  int grip_ = 0;  // from the pointer to the edge
  bool sizedByUser_ = false;
};
