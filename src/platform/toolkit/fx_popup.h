// A window without a frame that stays open until the user presses beside it.
#pragma once

#include "platform/toolkit/fx_shell.h"

class FXPopup : public FXShell {
  FXDECLARE(FXPopup)

 public:
  FXPopup() = default;
  explicit FXPopup(FXWindow* owner, std::uint32_t options = 0, FXPadding padding = 0, FXSpacing spacing = 0)
      : FXShell(owner->getApp(), owner, options, padding, spacing) {}

  /// At a place on the screen, moved as far as it needs to be seen. Comes back at once. A size of 0 is the default one.
  virtual void popup(int x, int y, int width = 0, int height = 0);
  virtual void popdown();

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onClose(FXObject*, FXSelector, void*);
  long onCmdUnpost(FXObject*, FXSelector, void*);

 protected:
  int windowFlags() const override;
};
