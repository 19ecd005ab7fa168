// Borders and paddings, and the window that has them around what it paints.
#pragma once

#include "platform/toolkit/fx_rectangle.h"
#include "platform/toolkit/fx_window.h"

struct FXPadding {
  int left = 0, right = 0, top = 0, bottom = 0;

  constexpr FXPadding(int all = 0) : left(all), right(all), top(all), bottom(all) {}
  constexpr FXPadding(int l, int r, int t, int b) : left(l), right(r), top(t), bottom(b) {}
  int width() const { return left + right; }
  int height() const { return top + bottom; }
};

/// The width of the border that the FRAME_ options ask for.
int fxBorderWidth(std::uint32_t options);
void fxPaintBorder(FXDC& dc, const FXWindow& window);
/// A line around the window while it has the focus.
void fxPaintFocus(FXDC& dc, const FXWindow& window);

class FXFrame : public FXWindow {
  FXDECLARE(FXFrame)

 public:
  FXFrame() = default;
  FXFrame(FXComposite* parent, std::uint32_t options, const FXRectangle& place = {}, FXPadding padding = 2)
      : FXWindow(parent, options, place.x, place.y, place.w, place.h), padding_(padding) {}

  const FXPadding& getPadding() const { return padding_; }
  void setPadding(const FXPadding& padding);
  int getBorder() const { return fxBorderWidth(getOptions()); }

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;

 protected:
  /// What lies inside border and padding.
  FXRectangle inner() const;

 private:
  FXPadding padding_ = 2;
};
