// The windows of other programs.
#pragma once

#include <QImage>
#include <cstdint>
#include <vector>

#include "common/text.h"

struct FXDesktopWindow {
  std::uint32_t processId = 0;
  Common::WString title;
  QImage icon;  // null when it has none
};

/// Main windows with a title, the topmost first. None where the desktop doesn't tell, as under Wayland.
std::vector<FXDesktopWindow> fxDesktopWindows();
