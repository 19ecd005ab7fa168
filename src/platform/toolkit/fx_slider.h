// A value between two ends, set by dragging its head.
#pragma once

#include "platform/toolkit/fx_frame.h"

/// SEL_CHANGED while the head is dragged, SEL_COMMAND when it is let go: the data is the value itself.
class FXSlider : public FXFrame {
  FXDECLARE(FXSlider)

 public:
  FXSlider() = default;
  FXSlider(FXComposite* parent, FXObject* target = nullptr, unsigned selector = 0, std::uint32_t options = 0,
           const FXRectangle& place = {}, FXPadding padding = 0);

  void setRange(int low, int high);
  int getLow() const { return low_; }
  int getHigh() const { return high_; }
  int getValue() const { return value_; }
  virtual void setValue(int value);

  bool canFocus() const override { return true; }
  int getDefaultWidth() override { return 100; }
  int getDefaultHeight(int = 0) override { return 20; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::slider; }
  Common::WString accessibleValue() const override;

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);

 protected:
  static constexpr int headSize = 12;
  /// The left side of the head.
  int headPosition() const;

 private:
  void dragTo(int x);

  int low_ = 0, high_ = 100, value_ = 0;
  int grip_ = 0;
};
