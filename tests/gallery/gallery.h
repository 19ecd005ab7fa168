// The sheets of the gallery. A source of this folder adds one by defining a Sheet.
#pragma once

#include <string>
#include <vector>

#include "platform/toolkit/fx_dc.h"

struct Sheet {
  using Paint = void (*)(FXDC& dc, int width, int height);

  /// The background is that of a window, the font the normal one.
  Sheet(std::string name, int width, int height, Paint paint);

  std::string name;
  int width, height;
  Paint paint;

  static std::vector<const Sheet*>& all();
};
