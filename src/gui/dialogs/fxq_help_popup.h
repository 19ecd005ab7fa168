// A short explanation beside what it explains. A click anywhere closes it.
#pragma once

#include "platform/toolkit/fx_popup.h"

class FXQTextView;

class FXQHelpPopup : public FXPopup {
  FXDECLARE(FXQHelpPopup)

 public:
  FXQHelpPopup() = default;
  explicit FXQHelpPopup(FXWindow* owner);

  /// Mark-up.
  void setText(Common::WStringView text);
  /// Above and to the left of the place.
  void popup(int x, int y, int width = 0, int height = 0) override;
  int getDefaultWidth() override;

 private:
  FXQTextView* view_ = nullptr;
};
