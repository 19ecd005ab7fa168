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
  virtual FXQTerminal* findTerminalAt(int x, int y);
  /// Scrolls as far as needed. Of what is larger than the view, the beginning is shown.
  virtual void makeVisible(const FXQTerminal& terminal);
  FXPoint contentToWindow(FXPoint point) const {
    return {point.x + getXPosition(), point.y + getYPosition() + getTopMargin()};
  }
  FXPoint windowToContent(FXPoint point) const {
    return {point.x - getXPosition(), point.y - getYPosition() - getTopMargin()};
  }
  /// Room above the terminals, for something that doesn't scroll away.
  virtual int getTopMargin() const { return 0; }

  void create() override;
  void destroy() override;
  int getContentWidth() override;
  int getContentHeight() override;
  int getDefaultWidth() override { return root_.getDefaultWidth(); }
  int getDefaultHeight(int width = 0) override { return root_.getHeightForWidth(width) + getTopMargin(); }
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  /// The terminals are being placed, and the whole window will be painted again.
  bool isLayingOut() const { return isLayingOut_; }
  /// Whether there is more behind the terminals than the window's colour.
  virtual bool hasCustomBackground() const { return false; }
  /// What lies behind the terminals. It doesn't scroll.
  virtual void drawBackground(FXDC& dc, const FXRectangle& area);

  long onSettingChanged(FXObject*, FXSelector, void*);

 protected:
  FXQContainer& root() { return root_; }
  const FXQContainer& root() const { return root_; }
  /// Places the terminals, and leaves the scroll bars as they are.
  void layoutRoot();

 private:
  struct Root : FXQContainer {
    explicit Root(FXQContainerWindow* window) : window(window) {}
    FXQContainerWindow* getView() const override { return window; }
    void recalc() override {
      FXQContainer::recalc();
      window->recalc();
    }
    FXQContainerWindow* const window;
  };

  Root root_{this};
  bool isLayingOut_ = false;
};
