// The window around a tree of terminals: it scrolls them and knows which lies under the pointer.
#pragma once

#include "gui/views/fxq_terminal.h"
#include "platform/toolkit/fx_scroll_area.h"

class FXQContainerWindow : public FXScrollArea {
  FXDECLARE(FXQContainerWindow)

 public:
  FXQContainerWindow() = default;
  FXQContainerWindow(FXComposite* parent, std::uint32_t options) : FXScrollArea(parent, options) {}

  /// Null when there is none at this point of the window.
  FXQTerminal* findTerminalAt(int x, int y);
  /// Scrolls as far as needed. Of what is larger than the view, the beginning is shown.
  void makeVisible(const FXQTerminal& terminal);

  int getContentWidth() override;
  int getContentHeight() override;
  int getDefaultWidth() override { return root_.getDefaultWidth(); }
  int getDefaultHeight(int width = 0) override { return root_.getDefaultHeight(width); }
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  long onSettingChanged(FXObject*, FXSelector, void*);

 protected:
  FXQContainer& root() { return root_; }
  const FXQContainer& root() const { return root_; }

 private:
  struct Root : FXQContainer {
    explicit Root(FXQContainerWindow* window) : window(window) {}
    FXQContainerWindow* getView() const override { return window; }
    FXQContainerWindow* const window;
  };

  Root root_{this};
};
