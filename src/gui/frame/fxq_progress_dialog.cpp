#include "gui/frame/fxq_progress_dialog.h"

#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "texts/buttons.h"

namespace {

constexpr FXMapEntry dialogMap[] = {fxMap<&FXQProgressDialog::onCmdCancel>(SEL_COMMAND, FXDialogBox::ID_CANCEL)};

}  // namespace

FXIMPLEMENT_ABSTRACT(FXQProgressDialog, FXDialogBox, dialogMap)

FXQProgressDialog::FXQProgressDialog(FXWindow* owner, Common::WStringView title, std::uint32_t options, int width)
    : FXDialogBox(owner, title, options, {0, 0, width, 0}, 10, 4), FXQProgressBase(owner->getApp(), options) {
  auto* frame = new FXVerticalFrame(this, LAYOUT_FILL, 0, 8);
  auto* row = new FXHorizontalFrame(frame, LAYOUT_FILL_X | LAYOUT_CENTER_Y, 0, 8);
  animation_ = new FXQIconAnimation(row, LAYOUT_CENTER_Y);
  animation_->FXWindow::hide();
  label_ = new FXLabel(row, title, nullptr, LAYOUT_FILL_X | LAYOUT_CENTER_Y | JUSTIFY_LEFT);
  bar_ = new FXProgressBar(frame, nullptr, 0, LAYOUT_FILL_X, FXPadding(0, 0, 2, 2));
  bar_->setAccessibleName(title);
  bar_->hide();
}

void FXQProgressDialog::setCancel(FXObject* target, unsigned selector) {
  setTarget(target);
  setSelector(selector);
  if (cancel_) return;
  cancel_ = new FXButton(getFirst() ? static_cast<FXComposite*>(getFirst()) : this, catalogueTexts[Text::cancel],
                         nullptr, this, ID_CANCEL, FRAME_RAISED | FRAME_THICK | LAYOUT_RIGHT, {20, 20, 2, 2});
  cancel_->hide();
  // Not the button: whoever presses Enter once more because nothing seems to happen doesn't want to give up.
  setInitialWindow(label_);
}

void FXQProgressDialog::enableCancel(bool enable) {
  if (!cancel_ || cancel_->shown() == enable) return;
  if (enable) {
    cancel_->show();
  } else {
    cancel_->hide();
  }
  recalc();
}

void FXQProgressDialog::setText(Common::WStringView text) {
  bar_->setAccessibleName(text);
  FXQProgressBase::setText(text);
}

Common::WString FXQProgressDialog::getWaitText() const { return label_->getText(); }

void FXQProgressDialog::recalc() { FXDialogBox::recalc(); }

void FXQProgressDialog::create() {
  if (!animation_->getImage()) setAnimation(nullptr);
  FXDialogBox::create();
  if (shown()) return;
  // Its text may be another one than when it was last in view.
  const int width = getWidth() > 1 ? getWidth() : getDefaultWidth();
  resize(width, getDefaultHeight(width));
}

void FXQProgressDialog::layout() {
  FXDialogBox::layout();
  // The text has become longer, or a bar has come. It may need more than the screen has.
  if (const int needed = getDefaultHeight(getWidth()); shown() && needed > getHeight()) {
    position(getX(), getY(), getWidth(), needed);
  }
}

long FXQProgressDialog::onCmdCancel(FXObject*, FXSelector, void* data) {
  if (cancel_ && cancel_->shown()) tellTarget(SEL_COMMAND, data);
  return 1;
}
