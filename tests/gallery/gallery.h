// The sheets of the gallery. A source of this folder adds one by defining a Sheet.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_top_window.h"

struct Sheet {
  using Paint = std::function<void(FXDC& dc, int width, int height)>;
  using Make = std::function<std::unique_ptr<FXTopWindow>(FXApp& app)>;

  /// Something painted on the background of a window, in the normal font.
  Sheet(std::string name, int width, int height, Paint paint);
  /// A window, as it looks when it has opened.
  Sheet(std::string name, Make make);

  std::string name;
  int width = 0, height = 0;
  Paint paint;
  Make make;

  static std::vector<const Sheet*>& all();
};

/// Opens a window and waits until it has the focus, so that it looks as on a screen.
void showForPicture(FXTopWindow& window);
