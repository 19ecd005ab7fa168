// Every dialog, in the order in which somebody may meet them.
#include "common/error_codes.h"
#include "gallery/gallery.h"
#include "gui/dialogs/fxq_error_dialog.h"
#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/dialogs/fxq_password_dialog.h"
#include "gui/dialogs/fxq_pending_dialog.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/frame/fxq_progress_dialog.h"
#include "platform/toolkit/fx_stock.h"

namespace {

/// Puts dialogs beside and below each other, each under a title bar as a window manager would draw it.
class Desk {
 public:
  Desk(FXDC& dc, int width) : dc_(dc), width_(width) {}

  void put(FXTopWindow& dialog) {
    dialog.create();
    const int w = dialog.getWidth() > 1 ? dialog.getWidth() : dialog.getDefaultWidth();
    const int h = dialog.getHeight() > 1 ? dialog.getHeight() : dialog.getDefaultHeight(w);
    if (x_ + w + gap > width_) {
      x_ = gap;
      y_ += rowHeight_ + gap;
      rowHeight_ = 0;
    }
    rowHeight_ = std::max(rowHeight_, h + titleHeight);
    dialog.FXTopWindow::position(0, 0, w, h);
    dialog.layout();
    if (FXWindow* focus = dialog.getFocusWindow()) focus->setFocus();
    dc_.setForeground(fxMix(FXStockColor::follow(FXCOLOR_FACE), FXStockColor::follow(FXCOLOR_TEXT), 60));
    dc_.fillRectangle(x_ - 1, y_ - 1, w + 2, h + titleHeight + 2);
    dc_.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
    dc_.drawText(x_ + 8, y_ + 17, dialog.getTitle());
    dialog.widget()->render(&dc_.painter(), QPoint(x_, y_ + titleHeight));
    x_ += w + gap;
  }

 private:
  static constexpr int gap = 16, titleHeight = 24;
  FXDC& dc_;
  const int width_;
  int x_ = gap, y_ = gap, rowHeight_ = 0;
};

void paintMessages(FXDC& dc, int width, int) {
  Desk desk(dc, width);
  const auto box = [&](FXQMessageBox::Description description) {
    desk.put(*FXQMessageBox::createDialog(std::move(description)));
  };
  box({.flags = FXQMessageBox::kindQuestion,
       .text = u"Do you want to end the program? Nothing was written to your disks. What was found so far will have to "
               u"be searched for again.",
       .buttons = FXQMessageBox::buttonYes | FXQMessageBox::buttonNo | FXQMessageBox::secondIsDefault});
  box({.flags = FXQMessageBox::kindInformation, .text = u"Done."});
  box({.flags = FXQMessageBox::kindWarning | FXQMessageBox::offerDontShow,
       .text = FXQMessageBox::formatMessageText(4, 7, 0x22, u"The disks have changed since they were read.",
                                                u"Nothing was written. Please choose the partitions again."),
       .registryKey = u"x"});
  box({.flags = FXQMessageBox::kindError,
       .text = u"Sector 123,456,789 of disk 2 can't be read. The disk may be damaged there.",
       .buttons = FXQMessageBox::buttonCancel | FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonContinue |
                  FXQMessageBox::buttonAlwaysContinue});
  box({.flags = FXQMessageBox::kindQuestion, .text = u"Restart now?", .countdown = 15});
}

void paintCommit(FXDC& dc, int width, int) {
  Desk desk(dc, width);
  FXQPendingDialog dialog(FXApp::instance()->getRootWindow());
  Processor::ProgressState state;
  state.flags = 0x7F;
  state.overallTotal = 1000;
  state.overallValue = 420;
  state.total = 100;
  state.value = 80;
  state.text = u"2 of 3: <b>Restore partition</b> sda2 (Photos), 120 GB, NTFS";
  state.subText = u"Making sure that nothing else changes sda2";
  state.cancelAllowed = true;
  dialog.showProgress(state);
  dialog.updateEstimate(100);
  desk.put(dialog);
}

void paintEnds(FXDC& dc, int width, int) {
  Desk desk(dc, width);
  FXWindow* root = FXApp::instance()->getRootWindow();
  FXQFinishDialog finish(
      root, u"Partition recovery",
      u"<b>Your partitions are back.</b>\n\n<b>sda1</b> Ext4, 120 GB, photos\n<b>sda3</b> NTFS, 80 GB, "
      u"music\n\nOpen them as you did before. Copy what matters to another disk soon.");
  desk.put(finish);
  const Common::Error error = Common::ErrorRecord::createWide(0x70022, u"The file system of <sda1> isn't complete.");
  FXQErrorDialog closed(root, error), open(root, error);
  desk.put(closed);
  open.handle(nullptr, fxSelector(SEL_COMMAND, FXQErrorDialog::ID_DETAILS), nullptr);
  desk.put(open);
  FXQPasswordDialog password(root, u"Sign in", u"Enter the user name and the password for //server/folder.",
                             FXQPasswordDialog::asksUserName);
  desk.put(password);
}

void paintWaits(FXDC& dc, int width, int) {
  Desk desk(dc, width);
  FXWindow* root = FXApp::instance()->getRootWindow();
  FXQProgressDialog plain(root, u"Reading the disks…"), longer(root, u"Reading the disks…");
  desk.put(plain);
  longer.setCancel(nullptr, 0);
  longer.enableCancel(true);
  longer.setText(u"sdb doesn't answer yet. It may be damaged; you can go on waiting, or go on without it.");
  longer.setProgress(30);
  desk.put(longer);
}

void paintLocks(FXDC& dc, int width, int) {
  Desk desk(dc, width);
  FXWindow* root = FXApp::instance()->getRootWindow();
  const std::vector<LockHolder> holders = {{1, {u"/home/user/letter.odt", u"/home/user/photos/one.jpg"}},
                                           {99999999, {}}};
  FXQLuLockDialog lock(root, u"sda2 (Photos)", holders, FXQLuLockDialog::unlocked, true);
  desk.put(lock);
  FXQLockHoldersDialog programs(root, u"sda2 (Photos)", holders);
  desk.put(programs);
}

const Sheet ends("dialogs_ends", 1040, 640, paintEnds);
const Sheet waits("dialogs_waits", 800, 220, paintWaits);
const Sheet locks("dialogs_locks", 1040, 460, paintLocks);
const Sheet commit("dialogs_commit", 620, 360, paintCommit);
const Sheet messages("dialogs_messages", 1100, 620, paintMessages);

}  // namespace
