// A frame whose background runs from one colour at the top to another at the bottom.
#pragma once

#include "platform/toolkit/fx_packer.h"
#include "platform/toolkit/fx_stock_color.h"

/// Without a second colour it is flat, as the banner over a wizard's pages is.
class MyGradientFrame : public FXPacker {
  FXDECLARE(MyGradientFrame)

 public:
  using FXPacker::FXPacker;
  MyGradientFrame() = default;

  void setSecondColor(const FXStockColor& color);

  void paint(FXDC& dc, const FXRectangle& area) override;

 private:
  FXStockColor secondColor_;
};
