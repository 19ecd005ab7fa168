// Areas that are more than a colour: pictures as frames and tiles, gradients, bands under rows.
#pragma once

#include "platform/toolkit/fx_dc.h"

class FXTheme {
 public:
  enum BorderMode : unsigned {
    BORDER_SIDES = 0xF,
    BORDER_MIDDLE = 0x10,  // fill the inside too
    BORDER_ALPHA = 0x40    // let shine through what lies below; else the background colour does
  };
  /// Stretches a part of a picture over a rectangle. The corners keep their size, the sides their thickness.
  static void DrawBorder(FXDC& dc, const FXRectangle& rect, const FXImage& image, const FXRectangle& part,
                         unsigned mode);
  /// From the foreground to the background colour, from left to right or from top to bottom.
  static void GradientFill(FXDC& dc, const FXRectangle& rect, bool vertical);
  static void Tile(FXDC& dc, const FXRectangle& rect, const FXImage& image);
  /// The band under a row that the pointer is over, or that is selected.
  static void DrawBand(FXDC& dc, const FXRectangle& rect, bool selected);

  /// 1 where bands and coloured captions are welcome, 0 where they would cost contrast.
  static int getKind() { return usesSystemColors() ? 0 : 1; }
  /// Whether pictures and gradients must give way to the colours of a palette of high contrast.
  static bool usesSystemColors();
};
