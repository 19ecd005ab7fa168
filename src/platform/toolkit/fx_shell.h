// A window on the screen itself: the start of a tree of windows, its layout, its help texts and the way of the focus.
#pragma once

#include <map>

#include "platform/toolkit/fx_packer.h"

class FXShell : public FXPacker {
  FXDECLARE(FXShell)

 public:
  FXShell() = default;
  FXShell(FXApp* app, FXWindow* owner, std::uint32_t options, FXPadding padding = 0, FXSpacing spacing = 4,
          const FXRectangle& place = {});

  void recalc() override;
  void create() override;
  void show() override;
  void setFocus() override;

  /// The texts that explain the controls: they are shown as tips of those that have none themselves.
  void appendHelpAssoc(std::uint32_t id, FXWindow* window, Common::WStringView text = {});
  virtual void setHelpPopupText(std::uint32_t id, Common::WStringView text);
  virtual Common::WString getHelpPopupText(std::uint32_t id) const;
  Common::WString getHelpText(const FXWindow* window) const;

  /// What gets the focus when the window opens; without it, the first that takes any.
  void setInitialWindow(FXWindow* window) { initial_ = window; }
  /// What has the focus, or would have it if this window were the active one.
  FXWindow* getFocusWindow() const;
  void focusNext(bool backward = false);

  /// The free part of the screen that the window is on, or would open on.
  FXRectangle freeScreen() const;

  long onKeyPress(FXObject*, FXSelector, void*);
  long onFocusNext(FXObject*, FXSelector, void*);

 protected:
  std::unique_ptr<QWidget> makeWidget() override;
  bool frameEvent(QEvent* event) override;
  /// The window manager moved or sized the window.
  virtual void configured(bool resized);
  /// The type of window and the decorations for Qt, a Qt::WindowFlags.
  virtual int windowFlags() const;

 private:
  struct Help {
    FXWatch window{nullptr};
    Common::WString text;
  };
  std::map<std::uint32_t, Help> help_;
  FXWatch initial_{nullptr};
};
