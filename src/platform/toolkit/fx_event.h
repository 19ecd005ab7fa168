// What a mouse or key message carries.
#pragma once

#include <cstdint>

#include "common/text.h"

class QEvent;

struct FXEvent {
  std::uint32_t type = 0;   // the message type
  std::uint32_t time = 0;   // in milliseconds
  std::uint32_t state = 0;  // keys and buttons held, by FXModifier
  std::uint32_t code = 0;   // the key, or the number of the button
  int x = 0, y = 0;         // in the window
  int rootX = 0, rootY = 0;
  int clickX = 0, clickY = 0;    // where the button went down
  std::uint32_t clickCount = 0;  // 1 to 3
  bool moved = false;            // since the button went down
  QEvent* source = nullptr;      // for controls that let Qt do the rest
  Common::WString text;          // what the key writes
};
