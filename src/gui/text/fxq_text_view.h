// The window that shows the program's marked-up texts: pages, captions, message boxes, dialogs.
#pragma once

#include "platform/toolkit/fx_scroll_area.h"

enum FXQTextViewOption : std::uint32_t {
  TEXTVIEW_PARENT_BACKCOLOR = 0x00100000,  // the parent's background; else that of lists and fields
  TEXTVIEW_JUSTIFY = 0x00200000,
  TEXTVIEW_SELECTABLE = 0x00400000,
  TEXTVIEW_PAINTFLAG = 0x00800000  // "..." in place of the lines that have no room
};

/// Wraps its text to its width: ask getDefaultHeight(width). getDefaultWidth() is the width without wrapping.
///
/// A link that is followed goes to the target as SEL_COMMAND with the view's selector; the data is the link's text, a
/// const char16_t* that ends with a NUL. A target that answers 0 leaves it to the view, which opens web and mail
/// addresses and jumps to anchors.
class FXQTextView : public FXScrollArea {
  FXDECLARE(FXQTextView)

 public:
  FXQTextView() = default;
  FXQTextView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options = 0, int x = 0, int y = 0,
              int width = 0, int height = 0);

  /// The text is mark-up. Foreign text in it must have gone through escapeMarkup().
  bool setText(Common::WStringView markup);
  /// What is read, without the mark-up.
  Common::WString getText() const override;
  void setTextColor(const FXStockColor& color);
  void setBackColor(const FXStockColor& color) override;

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  int getMinimalHeight(int width = 0) override { return getDefaultHeight(width); }
  int getContentHeight() override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::text; }
  Common::WString accessibleName() const override { return getText(); }

 private:
  static constexpr int margin = 4;
  Common::WString text_;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TEXT);
};
