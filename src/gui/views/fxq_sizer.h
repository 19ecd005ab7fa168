// A slider that divides a whole in two, and shows both shares.
#pragma once

#include "platform/toolkit/fx_slider.h"
#include "platform/toolkit/fx_wstring.h"

class FXQSizer : public FXSlider {
  FXDECLARE(FXQSizer)

 public:
  using FXSlider::FXSlider;
  FXQSizer() = default;

  void setValue(int value) override;
  /// What the whole counts: 100 at first.
  void setScale(int scale);
  /// Printf patterns for the shares: "%d%%" at first.
  void setFormats(const FXWString& left, const FXWString& right);
  void setBarColor(const FXStockColor& color);
  const FXWString& getLeftText() const { return leftText_; }
  const FXWString& getRightText() const { return rightText_; }

  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;

 protected:
  virtual void updateTexts(int value);

 private:
  FXWString leftFormat_ = u"%d%%", rightFormat_ = u"%d%%";
  FXWString leftText_ = u"0%", rightText_ = u"100%";
  FXStockColor barColor_ = FXStockColor::follow(FXCOLOR_SELECTION_BACK);
  int scale_ = 100;
};
