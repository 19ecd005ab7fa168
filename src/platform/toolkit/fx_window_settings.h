// The section of the settings that belongs to one window.
#pragma once

#include <string>

class FXRegistry;
class FXWindow;

/// The section is named after the classes from the shell down to the window.
struct FXWindowSettings {
  explicit FXWindowSettings(const FXWindow* window);

  FXRegistry* registry;  // null without an application
  std::string section;   // empty without a window
};
