#include "gui/wizard/fxq_wizard_button.h"

FXIMPLEMENT(FXQWizardButton, FXButton, {})

void FXQWizardButton::enable() {
  wanted_ = true;
  apply();
}

void FXQWizardButton::disable() {
  wanted_ = false;
  apply();
}

void FXQWizardButton::setBlocked(bool blocked) {
  blocked_ = blocked;
  apply();
}

void FXQWizardButton::apply() { wanted_ && !blocked_ ? FXButton::enable() : FXButton::disable(); }
