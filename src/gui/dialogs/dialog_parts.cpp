/*
 * Builds rows of buttons and settles the width and the owner of dialogs. A guarded row switches
 * its buttons off and starts a timer, whose message comes back through rowMap to onGuardOver and
 * switches them on again. The owner is found by walking up chains of windows, and a running commit
 * is asked to make room first.
 */
#include "gui/dialogs/dialog_parts.h"

#include "gui/dialogs/fxq_pending_dialog.h"
#include "platform/toolkit/fx_app.h"

constexpr FXMapEntry rowMap[] = {fxMap<&FXQButtonRow::onGuardOver>(SEL_TIMEOUT, 0)};
FXIMPLEMENT(FXQButtonRow, FXHorizontalFrame, rowMap)

namespace {

constexpr int smallestButton = 80;

class RowButton : public FXButton {
 public:
  using FXButton::FXButton;
  int getDefaultWidth() override { return std::max(FXButton::getDefaultWidth(), smallestButton); }
};

}  // namespace

FXQButtonRow::FXQButtonRow(FXComposite* parent, std::uint32_t options)
    : FXHorizontalFrame(parent, options | PACK_UNIFORM_WIDTH | PACK_UNIFORM_HEIGHT, {0, 0, 8, 0}, 8) {}

FXButton* FXQButtonRow::addButton(Common::WStringView text, FXObject* target, unsigned command, bool isDefault) {
  const std::uint32_t options = FRAME_RAISED | FRAME_THICK | (isDefault ? BUTTON_DEFAULT | BUTTON_INITIAL : 0);
  return new RowButton(this, text, nullptr, target, command, options, {8, 8, 2, 2});
}

// Call it after the last addButton: a button added later would not be switched off.
void FXQButtonRow::guard() {
  guarding_ = true;
  for (FXWindow* button : children()) button->disable();
  getApp()->addTimeout(this, 0, guardTime);
}

long FXQButtonRow::onGuardOver(FXObject*, FXSelector, void*) {
  guarding_ = false;
  for (FXWindow* button : children()) button->enable();
  return 1;
}

int wrappedWidth(const FXPacker& dialog, int naturalWidth, int limit, FXWindow* buttons) {
  if (naturalWidth <= limit) return naturalWidth;
  // With a limit of 420, a padding of 32 and buttons 450 wide, a natural width of 900 becomes 482:
  // the buttons may go past the limit, the texts may not.
  return std::max(limit, buttons ? buttons->getDefaultWidth() + dialog.getPadding().width() : 0);
}

FXQPendingDialog* runningCommit(const FXApp* app) {
  // Other modal windows may stand in front of the commit, so the owners are searched as well.
  for (FXWindow* window = app->getModalWindow(); window; window = window->getOwner()) {
    if (auto* commit = dynamic_cast<FXQPendingDialog*>(window)) return commit;
  }
  return nullptr;
}

FXWindow* dialogOwner(FXApp* app, FXWindow* wanted) {
  // Done before the front window is looked up, so that the choice fits the state afterwards.
  if (FXQPendingDialog* commit = runningCommit(app)) commit->makeRoom();
  if (FXWindow* front = app->getShownModalWindow()) return front;
  while (wanted && !wanted->isVisible()) wanted = wanted->getOwner();
  return wanted ? wanted : app->getRootWindow();
}
