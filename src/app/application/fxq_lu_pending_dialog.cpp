/*
 * Joins the progress window to the application's commit: cancel() lets the base dialog act first
 * and then cancels the commit.
 */
#include "app/application/fxq_lu_pending_dialog.h"

#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"

FXIMPLEMENT_ABSTRACT(FXQLuPendingDialog, FXQPendingDialog, {})

FXQLuPendingDialog::FXQLuPendingDialog(FXQLuApp& app)
    : FXQPendingDialog(dialogOwner(&app, app.getMainWindow())), app_(app) {}

void FXQLuPendingDialog::cancel() {
  FXQPendingDialog::cancel();
  app_.getCommit().cancel();
}
