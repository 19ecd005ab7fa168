// The screen, as the owner of windows that have no other.
#pragma once

#include "platform/toolkit/fx_composite.h"

class FXRootWindow : public FXComposite {
  FXDECLARE(FXRootWindow)

 public:
  FXRootWindow() = default;
  explicit FXRootWindow(FXApp* app) : FXComposite(app, nullptr, 0, 0, 0, 0, 0) {}

  /// Takes the size of the first screen.
  void measure();
  void create() override {}
};
