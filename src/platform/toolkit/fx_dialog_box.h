// A window that asks something: Enter presses its default button, Escape and the close box cancel it.
#pragma once

#include "platform/toolkit/fx_top_window.h"

class FXDialogBox : public FXTopWindow {
  FXDECLARE(FXDialogBox)

 public:
  enum { ID_CANCEL = ::ID_CANCEL, ID_ACCEPT = ::ID_ACCEPT };

  using FXTopWindow::FXTopWindow;
  FXDialogBox() = default;

  /// Shows the dialog and comes back with its result: 1 accepted, 0 cancelled, or what stopModal() was given.
  virtual int execute(std::uint32_t placement = PLACEMENT_SCREEN);

  long onKeyPress(FXObject*, FXSelector, void*);
  long onClose(FXObject*, FXSelector, void*);
  long onCmdAccept(FXObject*, FXSelector, void*);
  long onCmdCancel(FXObject*, FXSelector, void*);
};
