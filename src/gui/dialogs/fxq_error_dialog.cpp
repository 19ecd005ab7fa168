/*
 * Shows an unhandled error as a summary with advice, and a full report that can be unfolded and
 * copied. The constructor formats the report once into report_, which serves both the details and
 * the clipboard. The buttons end the modal loop, and showErrorDialog turns the result into whether
 * the program goes on. For a moment after opening, neither buttons nor Escape work.
 */
#include "gui/dialogs/fxq_error_dialog.h"

#include "gui/dialogs/fxq_message_box.h"
#include "gui/text/fxq_text_view.h"
#include "gui/views/fxq_explorer_toolbar.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_text_field.h"
#include "platform/toolkit/fx_wstring.h"
#include "processor/error_format.h"
#include "texts/buttons.h"
#include "texts/dialogs.h"

namespace {

constexpr int wrapWidth = 420, detailsHeight = 180;

constexpr FXMapEntry errorMap[] = {
    fxMap<&FXQErrorDialog::onCmdCancel>(SEL_COMMAND, ID_CANCEL),
    fxMap<&FXQErrorDialog::onCmdDetails>(SEL_COMMAND, FXQErrorDialog::ID_DETAILS),
    fxMap<&FXQErrorDialog::onCmdCopy>(SEL_COMMAND, FXQErrorDialog::ID_COPY),
    fxMap<&FXQErrorDialog::onCmdQuit>(SEL_COMMAND, FXQErrorDialog::ID_QUIT),
    fxMap<&FXQErrorDialog::onClipboardRequest>(SEL_CLIPBOARD_REQUEST, 0),
    fxMap<&FXQErrorDialog::onSwallow>(SEL_CONFIGURE, 0),
};

Common::WString detailsCaption(bool isOpen) {
  return catalogueTexts[Text::errorDetails] + Common::WString(isOpen ? u" <<" : u" >>");
}

}  // namespace

FXIMPLEMENT(FXQErrorDialog, FXDialogBox, errorMap)

FXQErrorDialog::FXQErrorDialog(FXWindow* owner, const Common::Error& error, std::uint32_t options)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), catalogueTexts[Text::errorDialogTitle], options, {},
                  {16, 16, 16, 12}, 8) {
  Processor::String report;
  Processor::ErrorFormat::create()->format(report, error);
  report_ = report.toWString();
  // The report keeps plain line feeds, on screen and in the clipboard.
  std::erase(report_, u'\r');
  const Processor::ErrorDescription description = Processor::describeError(error);
  // An error without advice of its own gets the general one.
  const Common::WString advice = description.advice.isEmpty() ? Common::WString(catalogueTexts[Text::errorAdvice])
                                                              : description.advice.toWString();

  buttons_ = new FXQButtonRow(this);
  toggle_ = buttons_->addButton(detailsCaption(false), this, ID_DETAILS);
  // Whoever quits in the middle of the writing loses data.
  if (!runningCommit(getApp())) buttons_->addButton(catalogueTexts[Text::quit], this, ID_QUIT);
  buttons_->addButton(catalogueTexts[Text::continueOnce], this, ID_ACCEPT, true);
  // Comes after the last button, since guard() switches off those that exist by then.
  buttons_->guard();

  // Also docked to the bottom, but made after the buttons, so it opens above them.
  details_ = new FXVerticalFrame(this, FRAME_LINE | LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X | LAYOUT_FIX_HEIGHT, 0, 0,
                                 {0, 0, 0, detailsHeight});
  auto* commands = new FXQExplorerToolbar(new FXQExplorerToolbarPanel(details_, LAYOUT_FILL_X | TOOLBARPANEL_NO_MENU),
                                          TOOLBAR_OWN_WIDTHS);
  FXIcon* copy = getApp()->loadIcon("copy");
  new FXQExplorerButton(commands, catalogueTexts[Text::copyReport], {copy, copy, copy}, this, ID_COPY,
                        FRAME_RAISED | BUTTON_TOOLBAR, FXQExplorerButton::ALWAYS_TEXT);
  new FXHorizontalSeparator(details_, LAYOUT_FILL_X, {}, 0);
  auto* text = new FXQTextView(details_, nullptr, 0, std::uint32_t{LAYOUT_FILL} | TEXTVIEW_SELECTABLE);
  text->setText(FXQMessageBox::formatMessageText(0, 0, 0, report_, {}));
  // Hidden from the start, so the first size of the dialog leaves it out; onCmdDetails shows it.
  details_->hide();

  // Made last, because it fills the space that the docked parts leave.
  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  new FXLabel(row, {}, getApp()->loadIcon("message_error"), 0, 0);
  auto* summary = new FXQTextView(row, nullptr, 0, TEXTVIEW_PARENT_BACKCOLOR | LAYOUT_FILL_X | LAYOUT_CENTER_Y);
  // The code holds two numbers of 16 bits: 0x00040012 is passed on as 4 and 18.
  summary->setText(FXQMessageBox::formatMessageText(FXQMessageBox::kindError, description.code >> 16,
                                                    description.code & 0xFFFF, description.message, advice));
}

// A long message would otherwise make the dialog as wide as its longest line. The limit gives way
// if the buttons need more.
int FXQErrorDialog::getDefaultWidth() {
  return wrappedWidth(*this, FXDialogBox::getDefaultWidth(), wrapWidth, buttons_);
}

int FXQErrorDialog::getMinimalWidth() { return std::max(360, FXDialogBox::getMinimalWidth()); }
int FXQErrorDialog::getMinimalHeight(int width) { return std::max(130, FXDialogBox::getMinimalHeight(width)); }

long FXQErrorDialog::onCmdCancel(FXObject* sender, FXSelector selector, void* data) {
  // A result other than 0 marks the message as handled, so during the guard Escape and the close
  // button end here.
  return buttons_->isGuarding() || FXDialogBox::onCmdCancel(sender, selector, data);
}

long FXQErrorDialog::onCmdDetails(FXObject*, FXSelector, void*) {
  // Read before the change, because the caption and the frame must both follow the new state.
  const bool opens = !details_->shown();
  opens ? details_->show() : details_->hide();
  toggle_->setText(detailsCaption(opens));
  recalc();
  // Place and width stay, and the height is worked out anew for that width. Before the window is
  // created there is nothing to move, and the first layout takes care of it.
  if (created()) position(getX(), getY(), getWidth(), getDefaultHeight(getWidth()));
  return 1;
}

long FXQErrorDialog::onCmdCopy(FXObject*, FXSelector, void*) {
  // This just claims the clipboard. The text is handed over in onClipboardRequest, when somebody
  // pastes.
  acquireClipboard();
  return 1;
}

long FXQErrorDialog::onClipboardRequest(FXObject* sender, FXSelector selector, void* data) {
  // The base class goes first; the report is supplied if it leaves the request open.
  if (FXDialogBox::onClipboardRequest(sender, selector, data)) return 1;
  setDNDText(DNDOrigin::clipboard, report_);
  return 1;
}

long FXQErrorDialog::onCmdQuit(FXObject*, FXSelector, void*) {
  // ID_QUIT becomes the result of execute(), by which showErrorDialog tells quitting from all
  // other ways to close.
  getApp()->stopModal(this, ID_QUIT);
  hide();
  return 1;
}

bool showErrorDialog(const Common::Error& error, FXApp* app) {
  FXWindow* main = app->getMainWindow();
  // The constructor asks its owner for the application, so it must not be null: without a main
  // window the root stands in.
  FXQErrorDialog dialog(main ? main : app->getRootWindow(), error);
  return dialog.execute(PLACEMENT_SCREEN) != FXQErrorDialog::ID_QUIT;
}
