// A window with a frame of the window manager around it: title, icon, decorations and where it opens.
#pragma once

#include "platform/toolkit/fx_shell.h"

class FXIcon;

class FXTopWindow : public FXShell {
  FXDECLARE(FXTopWindow)

 public:
  FXTopWindow() = default;
  /// A width or height of 0 is the default one of what the window holds.
  FXTopWindow(FXApp* app, Common::WStringView title, std::uint32_t options, const FXRectangle& place = {},
              FXPadding padding = 0, FXSpacing spacing = 4);
  FXTopWindow(FXWindow* owner, Common::WStringView title, std::uint32_t options, const FXRectangle& place = {},
              FXPadding padding = 0, FXSpacing spacing = 4);

  const Common::WString& getTitle() const { return title_; }
  virtual void setTitle(Common::WStringView title);
  Common::WString getText() const override { return title_; }
  FXIcon* getIcon() const { return icon_; }
  virtual void setIcon(FXIcon* icon);
  std::uint32_t getDecorations() const { return getOptions() & decorations; }

  void create() override;
  using FXShell::show;
  /// Gives the window its size, never more than the screen has, and its place: over the modal window in front, if there
  /// is one.
  void show(std::uint32_t placement);
  void position(int x, int y, int width, int height) override;
  /// The window stays minimised until the user or restore() brings it back.
  void minimize();
  void restore();

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::dialog; }

  long onClose(FXObject*, FXSelector, void*);
  long onCmdHelp(FXObject*, FXSelector, void*);

 protected:
  static constexpr std::uint32_t decorations =
      DECOR_TITLE | DECOR_MINIMIZE | DECOR_CLOSE | DECOR_BORDER | DECOR_SHRINKABLE | DECOR_STRETCHABLE;

  int windowFlags() const override;

 private:
  void limitSize();

  Common::WString title_;
  FXIcon* icon_ = nullptr;
};
