/*
 * Builds the program's own dialogs with made-up content, for showing them in a gallery.
 * sampleDialogs() pairs the name of a group with a function that makes one dialog; nothing is
 * built before that function is called, and each call gives a new dialog that the caller owns. The
 * functions get the application or its root window from FXApp::instance(), so an FXApp has to
 * exist by then. Some dialogs are first brought into a later state, such as half-done progress,
 * opened details or a certain wizard page.
 */
#include "gallery/dialogs.h"

#include "gui/dialogs/fxq_error_dialog.h"
#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/dialogs/fxq_password_dialog.h"
#include "gui/dialogs/fxq_pending_dialog.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/frame/fxq_progress_dialog.h"
#include "gui/wizard/fxq_wizard_dialog.h"
#include "gui/wizard/fxq_wizard_items.h"
#include "gui/wizard/my_gradient_frame.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_label.h"

namespace {

using Made = std::unique_ptr<FXTopWindow>;

FXWindow* root() { return FXApp::instance()->getRootWindow(); }

// The lambda keeps a copy of the description. The argument is a temporary in the list of
// sampleDialogs() and is long gone when the dialog is made.
SampleDialog message(const FXQMessageBox::Description& description) {
  return {"messages", [description]() -> Made { return FXQMessageBox::makeDialog(description); }};
}

Made makeWait() { return std::make_unique<FXQProgressDialog>(root(), u"Reading the disks…"); }

Made makeLongWait() {
  auto dialog = std::make_unique<FXQProgressDialog>(root(), u"Reading the disks…");
  // With no target and 0 as selector, the Cancel button can be shown enabled though nothing here
  // handles it.
  dialog->setCancel(nullptr, 0);
  dialog->enableCancel(true);
  dialog->setText(u"sdb doesn't answer yet. It may be damaged; you can go on waiting, or go on without it.");
  dialog->setProgress(30);
  return dialog;
}

Made makeCommit() {
  auto dialog = std::make_unique<FXQPendingDialog>(root());
  Processor::ProgressState state;
  state.flags = 0x7F;
  // The two bars differ on purpose in scale and value: 420 of 1000 is 42 % of the whole, 80 of 100
  // is 80 % of the current step.
  state.overallTotal = 1000;
  state.overallValue = 420;
  state.total = 100;
  state.value = 80;
  state.text = u"2 of 3: <b>Restore partition</b> sda2 (Photos), 120 GB, NTFS";
  state.subText = u"Making sure that nothing else changes sda2";
  state.cancelAllowed = true;
  dialog->showProgress(state);
  dialog->updateEstimate(100);
  return dialog;
}

// Static because a reference is handed out. The second holder has no files, so that the dialog
// also shows the case of an empty list.
const std::vector<LockHolder>& holders() {
  static const std::vector<LockHolder> programs = {{1, {u"/home/user/letter.odt", u"/home/user/photos/one.jpg"}},
                                                   {99999999, {}}};
  return programs;
}

constexpr std::uint32_t lockOptions = FXQLuLockDialog::usualOptions | FXQLuLockDialog::offersToFree |
                                      FXQLuLockDialog::optionFor(FXQLuLockDialog::unlocked);
Made makeLock() { return std::make_unique<FXQLuLockDialog>(root(), u"sda2 (Photos)", lockOptions); }

Made makeHolders() { return std::make_unique<FXQLockHoldersDialog>(root(), u"sda2 (Photos)", holders()); }

Made makeFinish() {
  return std::make_unique<FXQFinishDialog>(
      root(), u"Partition recovery",
      u"<b>Your partitions are back.</b>\n\n<b>sda1</b> Ext4, 120 GB, photos\n<b>sda3</b> NTFS, 80 GB, "
      u"music\n\nOpen them as you did before. Copy what matters to another disk soon.");
}

// Keeps the dialog's own type, for makeOpenError() to work on. The angle brackets around sda1
// belong to the message: a dialog that took them for markup would lose the name.
std::unique_ptr<FXQErrorDialog> makeError() {
  return std::make_unique<FXQErrorDialog>(
      root(), Common::ErrorRecord::createWide(0x70022, u"The file system of <sda1> isn't complete."));
}

Made makeOpenError() {
  auto dialog = makeError();
  // Opens the details as a press on their button would, by handing the dialog the command
  // directly. There is no sender and no data, so the handler has to do without both.
  dialog->handle(nullptr, fxSelector(SEL_COMMAND, FXQErrorDialog::ID_DETAILS), nullptr);
  return dialog;
}

Made makePassword() {
  return std::make_unique<FXQPasswordDialog>(root(), u"Sign in",
                                             u"Enter the user name and the password for //server/folder.",
                                             FXQPasswordDialog::asksUserName);
}

// Both pages are added whichever is asked for, since setCurrentPage() goes by their index: 0 is
// the welcome, 1 the question. The pages have to be there before create(), and the choice of one
// comes last.
Made makeWizard(int page) {
  auto wizard = std::make_unique<FXQWizardDialog>(
      FXApp::instance(), u"Salvadex", FXApp::instance()->loadIcon("quorvex"),
      WIZARD_HELP | WIZARD_BACK | WIZARD_NEXT | WIZARD_CANCEL | DECOR_TITLE | DECOR_CLOSE | DECOR_STRETCHABLE,
      FXRectangle{0, 0, 560, 400});
  auto welcome = std::make_unique<FXQWizardVerticalItem>();
  welcome->addSubitem(std::make_unique<FXQWizardTextView>(u"<b>Welcome</b>\n\nNothing is written before you say so."));
  wizard->addPage({0, WIZARDPAGE_WELCOME, std::move(welcome)});

  // Static because the item gets its address and outlives this function; a local variable would
  // leave it dangling. All wizards made here share the value, so a choice made in one is still
  // there in the next. It starts as 1, the number of Quick.
  static std::uint32_t chosen = 1;
  auto question = std::make_unique<FXQWizardVerticalItem>();
  // question owns the item; choice only borrows it, to hang the two radio buttons below it.
  auto* choice = question->addSubitem(std::make_unique<FXQWizardChooseItem>(u"How thoroughly?", &chosen));
  choice->addSubitem(std::make_unique<FXQWizardRadio>(1, u"Quick", u"Looks where partitions usually begin."));
  choice->addSubitem(std::make_unique<FXQWizardRadio>(2, u"Complete", u"Reads every sector. This can take hours."));
  FXQWizardDialog::HistoryEntry method(1, 0, std::move(question));
  method.title = u"Search for lost partitions";
  method.subtitle = u"Choose how the free space of your disks is searched.";
  wizard->addPage(std::move(method));
  wizard->create();
  wizard->setCurrentPage(page);
  return wizard;
}

Made makeGradient() {
  auto dialog = std::make_unique<FXDialogBox>(FXApp::instance(), u"Gradient", DECOR_TITLE | DECOR_CLOSE);
  auto* frame = new MyGradientFrame(dialog.get(), LAYOUT_FILL);
  frame->setBackColor(FXStockColor::follow(FXCOLOR_ACCENT));
  frame->setSecondColor(fxColor(0x60, 0x40, 0x90));
  auto* label = new FXLabel(frame, u"From one colour to another", nullptr, LAYOUT_FILL, 24);
  label->setTextColor(FXStockColor::follow(FXCOLOR_ACCENT_TEXT));
  // The label fills the whole frame, so a background of its own would hide the gradient.
  label->setTransparent();
  return dialog;
}

}  // namespace

std::vector<SampleDialog> sampleDialogs() {
  using Box = FXQMessageBox;
  // The functions don't share one signature: message() returns a lambda with a captured
  // description, and makeError() returns a pointer to a derived dialog. SampleDialog therefore has
  // to hold something like std::function; a plain function pointer wouldn't take them. The wizard
  // needs lambdas to fix its page number.
  return {
      {"wizard", [] { return makeWizard(0); }},
      {"wizard", [] { return makeWizard(1); }},
      {"wizard", makeGradient},
      {"waits", makeWait},
      {"waits", makeLongWait},
      message({.flags = Box::kindQuestion,
               .text = u"Do you want to end the program? Nothing was written to your disks. What was found so far will "
                       u"have to be searched for again.",
               .buttons = Box::buttonYes | Box::buttonNo | Box::secondIsDefault}),
      message({.flags = Box::kindInformation, .text = u"Done."}),
      message({.flags = Box::kindWarning | Box::offerDontShow,
               .text = Box::formatMessageText(4, 7, 0x22, u"The disks have changed since they were read.",
                                              u"Nothing was written. Please choose the partitions again."),
               .registryKey = u"x"}),
      message({.flags = Box::kindError,
               .text = u"Sector 123,456,789 of disk 2 can't be read. The disk may be damaged there.",
               .buttons = Box::buttonCancel | Box::buttonTryAgain | Box::buttonContinue | Box::buttonAlwaysContinue}),
      message({.flags = Box::kindQuestion, .text = u"Restart now?", .countdown = 15}),
      {"commit", makeCommit},
      {"locks", makeLock},
      {"locks", makeHolders},
      {"ends", makeFinish},
      {"ends", makeError},
      {"ends", makeOpenError},
      {"ends", makePassword},
  };
}
