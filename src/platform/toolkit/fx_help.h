// What somebody wants to have explained.
#pragma once

#include <cstdint>

#include "common/text.h"

class FXWindow;

struct HelpRequest {
  Common::WString file;  // empty: the application's
  bool popup = false;    // at the place given, instead of in a window
  FXWindow* owner = nullptr;
  std::uint32_t topic = 0;                // 0: the contents
  int x = 0, y = 0;                       // on the screen
  const Common::WString* text = nullptr;  // shown in place of a topic
};
