// The window over a commit of the application.
#pragma once

#include "gui/dialogs/fxq_pending_dialog.h"

class FXQLuApp;

/// A Cancel that the user has confirmed cancels the commit.
class FXQLuPendingDialog : public FXQPendingDialog {
  FXDECLARE(FXQLuPendingDialog)

 public:
  explicit FXQLuPendingDialog(FXQLuApp& app);
  void cancel() override;

 private:
  FXQLuApp& app_;
};
