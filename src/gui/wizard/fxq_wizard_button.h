// A button of the wizard's own row.
#pragma once

#include "platform/toolkit/fx_button.h"

/// The wizard's logic enables and disables it; while the wizard goes to another page it is blocked besides.
class FXQWizardButton : public FXButton {
  FXDECLARE(FXQWizardButton)

 public:
  using FXButton::FXButton;
  FXQWizardButton() = default;

  void enable() override;
  void disable() override;
  void setBlocked(bool blocked);
  /// For a press that ends the program or can't be taken back. It must not be one that was meant for the page before:
  /// the button is off for a moment, and takes no second half of a double click.
  void setGuarded(bool guarded);

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onGuardOver(FXObject*, FXSelector, void*);

 private:
  void apply();

  bool wanted_ = true, blocked_ = false, guarded_ = false, waiting_ = false;
};
