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

 private:
  void apply();

  bool wanted_ = true, blocked_ = false;
};
