// A window with children. It leaves them where they are; the containers below it lay them out.
#pragma once

#include "platform/toolkit/fx_window.h"

class FXComposite : public FXWindow {
  FXDECLARE(FXComposite)

 public:
  FXComposite() = default;
  FXComposite(FXComposite* parent, std::uint32_t options, int x = 0, int y = 0, int width = 0, int height = 0)
      : FXWindow(parent, options, x, y, width, height) {}

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void layout() override;
  /// Goes on to the children, with the same flags.
  void refresh(std::uint32_t flags) override;

  int maxChildWidth();
  int maxChildHeight(int width);

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::pane; }

 protected:
  using FXWindow::FXWindow;
};
