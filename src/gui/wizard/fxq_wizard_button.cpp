/*
 * Derives the button's state from three flags: what the wizard's logic wants, a block, and a
 * guard's waiting time. The setters store their flag and call apply(), so a wish expressed during
 * a block or a wait takes effect afterwards.
 */
#include "gui/wizard/fxq_wizard_button.h"

#include "gui/dialogs/dialog_parts.h"
#include "platform/toolkit/fx_app.h"

namespace {

constexpr FXMapEntry buttonMap[] = {
    fxMap<&FXQWizardButton::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQWizardButton::onGuardOver>(SEL_TIMEOUT, 0),
};

}  // namespace

FXIMPLEMENT(FXQWizardButton, FXButton, buttonMap)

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

void FXQWizardButton::setGuarded(bool guarded) {
  guarded_ = waiting_ = guarded;
  // Without this, an earlier timeout could end the new wait too soon.
  getApp()->removeTimeouts(this, 0);
  if (guarded) getApp()->addTimeout(this, 0, guardTime);
  apply();
}

long FXQWizardButton::onGuardOver(FXObject*, FXSelector, void*) {
  waiting_ = false;
  apply();
  return 1;
}

long FXQWizardButton::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (guarded_ && static_cast<const FXEvent*>(data)->clickCount > 1) return 1;
  return FXButton::onLeftBtnPress(sender, selector, data);
}

void FXQWizardButton::apply() { wanted_ && !blocked_ && !waiting_ ? FXButton::enable() : FXButton::disable(); }
