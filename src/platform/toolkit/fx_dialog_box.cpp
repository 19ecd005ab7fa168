/*
 * Runs a window as a modal question. execute() shows it and waits in runModalFor() until
 * onCmdAccept() or onCmdCancel() ends the wait with 1 or 0 and hides the window. Escape and the
 * close box send the cancel command to the dialog itself, so they end where that command does.
 */
#include "platform/toolkit/fx_dialog_box.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_button.h"

namespace {

constexpr FXMapEntry dialogMap[] = {
    fxMap<&FXDialogBox::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXDialogBox::onClose>(SEL_CLOSE, 0),
    fxMap<&FXDialogBox::onCmdAccept>(SEL_COMMAND, FXDialogBox::ID_ACCEPT),
    fxMap<&FXDialogBox::onCmdCancel>(SEL_COMMAND, FXDialogBox::ID_CANCEL),
};

// Searches depth first, in the order of the children, and the first match wins. A hidden child is
// passed over with all that is inside it.
FXButton* findDefaultButton(const FXWindow& window) {
  for (FXWindow* child : window.children()) {
    if (!child->shown()) continue;
    // Enter on a choice goes on; it doesn't choose.
    auto* button = dynamic_cast<FXCheckButton*>(child) ? nullptr : dynamic_cast<FXButton*>(child);
    if (button && button->isDefault()) return button;
    if (FXButton* inside = findDefaultButton(*child)) return inside;
  }
  return nullptr;
}

}  // namespace

FXIMPLEMENT(FXDialogBox, FXTopWindow, dialogMap)

int FXDialogBox::execute(std::uint32_t placement) {
  create();
  show(placement);
  return getApp()->runModalFor(this);
}

long FXDialogBox::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  // The top window goes first: a key it has used up neither presses the default button nor
  // cancels.
  if (FXTopWindow::onKeyPress(sender, selector, data)) return 1;
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Return:
    case KEY_KP_Enter:
      if (FXButton* button = findDefaultButton(*this); button && button->isEnabled()) button->press();
      // Enter counts as handled even when there is no default button or it is disabled.
      return 1;
    case KEY_Escape:
      handle(this, fxSelector(SEL_COMMAND, ID_CANCEL), nullptr);
      return 1;
    default:
      return 0;
  }
}

long FXDialogBox::onClose(FXObject*, FXSelector, void*) {
  handle(this, fxSelector(SEL_COMMAND, ID_CANCEL), nullptr);
  return 1;
}

long FXDialogBox::onCmdAccept(FXObject*, FXSelector, void*) {
  getApp()->stopModal(this, 1);
  hide();
  return 1;
}

long FXDialogBox::onCmdCancel(FXObject*, FXSelector, void*) {
  getApp()->stopModal(this, 0);
  hide();
  return 1;
}
