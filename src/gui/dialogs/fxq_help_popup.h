// A short explanation beside what it explains. A click anywhere closes it; a link in it is followed all the same.
#pragma once

#include "platform/toolkit/fx_popup.h"

class FXQTextView;

class FXQHelpPopup : public FXPopup {
  FXDECLARE(FXQHelpPopup)

 public:
  static constexpr unsigned ID_VIEW = 1064;

  FXQHelpPopup() = default;
  explicit FXQHelpPopup(FXWindow* owner);

  /// Mark-up.
  void setText(Common::WStringView text);
  /// Above and to the left of the place.
  void popup(int x, int y, int width = 0, int height = 0) override;
  int getDefaultWidth() override;

  long onPress(FXObject*, FXSelector, void*);
  long onRelease(FXObject*, FXSelector, void*);

 private:
  FXQTextView* view_ = nullptr;
};
