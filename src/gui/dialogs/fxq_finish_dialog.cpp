/*
 * Shows the closing message of a piece of work: pictures in a panel on the left, the text beside
 * it and a single button below. The button and Escape are held back for a moment by the guard of
 * the button row, so the message isn't closed unread.
 */
#include "gui/dialogs/fxq_finish_dialog.h"

#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_app.h"
#include "texts/buttons.h"

namespace {

constexpr int wrapWidth = 470;

}  // namespace

constexpr FXMapEntry finishMap[] = {fxMap<&FXQFinishDialog::onCmdCancel>(SEL_COMMAND, ID_CANCEL)};
FXIMPLEMENT(FXQFinishDialog, FXDialogBox, finishMap)

FXQFinishDialog::FXQFinishDialog(FXWindow* owner, Common::WStringView title, Common::WStringView text, FXIcon* banner,
                                 bool saysOk)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), title, dialogDecorations, {}, {16, 16, 16, 12}, 8) {
  FXApp* app = getApp();
  buttons_ = new FXQButtonRow(this);
  buttons_->addButton(catalogueTexts[saysOk ? Text::ok : Text::close], this, ID_ACCEPT, true);
  buttons_->guard();
  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  panel_ = new FXVerticalFrame(row, 0, 0, 12);
  // Without a banner from the caller the stock picture is used.
  new FXLabel(panel_, {}, banner ? banner : app->loadIcon("congratulation"), LAYOUT_CENTER_X, 0);
  new FXLabel(panel_, {}, app->loadIcon("quorvex"), LAYOUT_CENTER_X, 0);
  auto* view = new FXQTextView(row, nullptr, 0, TEXTVIEW_PARENT_BACKCOLOR | LAYOUT_FILL_X | LAYOUT_CENTER_Y);
  view->setText(text);
}

void FXQFinishDialog::setBackColor(const FXStockColor& color) {
  // Until the panel exists, the colour goes to the dialog itself. Later it goes to the panel and
  // its labels, which have backgrounds of their own, and the side with the text keeps its colour.
  if (!panel_) return FXDialogBox::setBackColor(color);
  panel_->setBackColor(color);
  for (FXWindow* child : panel_->children()) child->setBackColor(color);
}

long FXQFinishDialog::onCmdCancel(FXObject* sender, FXSelector selector, void* data) {
  // While the guard lasts, the message counts as handled and the dialog stays open.
  return buttons_->isGuarding() || FXDialogBox::onCmdCancel(sender, selector, data);
}

int FXQFinishDialog::getDefaultWidth() {
  // Long texts wrap at 470, unless the button row needs more room.
  return wrappedWidth(*this, FXDialogBox::getDefaultWidth(), wrapWidth, buttons_);
}
