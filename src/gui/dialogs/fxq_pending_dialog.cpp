#include "gui/dialogs/fxq_pending_dialog.h"

#include "common/steady_time.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "processor/message_format.h"
#include "texts/buttons.h"
#include "texts/commit.h"

namespace {

constexpr unsigned appearDelay = 500;
constexpr int panelWidth = 370;
/// A first guess from less than this says nothing, and a time that goes up again and again only worries.
constexpr std::uint64_t estimateSeconds = 10;

using Dialog = FXQPendingDialog;
constexpr FXMapEntry pendingMap[] = {
    fxMap<&Dialog::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&Dialog::onClose>(SEL_CLOSE, 0),
    fxMap<&Dialog::onClose>(SEL_COMMAND, Dialog::ID_CLOSE),
    fxMap<&Dialog::onCommand>(SEL_COMMAND, Dialog::ID_TEXT, Dialog::ID_ENABLE_CANCEL),
    fxMap<&Dialog::onCommand>(SEL_COMMAND, Dialog::ID_CLEAR_ESTIMATE),
    fxMap<&Dialog::onPosted>(SEL_CHORE, Dialog::ID_TEXT, Dialog::ID_ENABLE_CANCEL),
    fxMap<&Dialog::onCmdOption>(SEL_COMMAND, Dialog::ID_OPTION),
    fxMap<&FXQPendingDialog::onCmdCancel>(SEL_COMMAND, ID_CANCEL),
    fxMap<&FXQPendingDialog::onCmdAnswer>(SEL_COMMAND, FXQPendingDialog::ID_ANSWER),
    fxMap<&FXQPendingDialog::onAnswer>(SEL_CHORE, FXQPendingDialog::ID_ANSWER),
    fxMap<&FXQPendingDialog::onAppear>(SEL_TIMEOUT, FXQPendingDialog::ID_APPEAR),
};

}  // namespace

FXIMPLEMENT(FXQPendingDialog, FXDialogBox, pendingMap)

FXQPendingDialog::FXQPendingDialog() = default;

FXQPendingDialog::FXQPendingDialog(FXWindow* owner, std::uint32_t options)
    : FXDialogBox(owner, catalogueTexts[Text::commitTitle], dialogDecorations | options, {}, {16, 16, 16, 12}, 8) {}

void FXQPendingDialog::create() {
  needContents();
  FXDialogBox::create();
}

void FXQPendingDialog::createButtons(FXQButtonRow& row) {
  cancelButton_ = row.addButton(catalogueTexts[Text::cancel], this, ID_CANCEL);
  if (getOptions() & PENDING_CLOSE) {
    const bool endsProgram = getOwner() == getRoot();
    row.addButton(catalogueTexts[endsProgram ? Text::exitProgram : Text::closeWindow], this, ID_CLOSE, true);
  }
  if (getOptions() & PENDING_HELP) row.addButton(catalogueTexts[Text::help], this, ID_HELP);
}

void FXQPendingDialog::createContents() {
  auto* buttons = new FXQButtonRow(this);
  createButtons(*buttons);

  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  banner_ = new FXLabel(row, {}, getApp()->loadIcon("banner"), LAYOUT_CENTER_Y, 0);
  if (bannerColor_) banner_->setBackColor(bannerColor_);
  auto* panel = new FXVerticalFrame(row, LAYOUT_FILL, 0, 6);
  text_ = new FXQTextView(panel, nullptr, 0, std::uint32_t{TEXTVIEW_PARENT_BACKCOLOR} | LAYOUT_FILL);
  subText_ = new FXLabel(panel, catalogueTexts[Text::thisStep], nullptr, JUSTIFY_LEFT | LAYOUT_FILL_X, flushLabel);
  operationBar_ = new FXProgressBar(panel, nullptr, 0, LAYOUT_FILL_X, flushLabel);
  auto* captions = new FXHorizontalFrame(panel, LAYOUT_FILL_X, {0, 0, 8, 0}, 8);
  new FXLabel(captions, catalogueTexts[Text::allSteps], nullptr, JUSTIFY_LEFT, flushLabel);
  estimate_ = new FXLabel(captions, {}, nullptr, JUSTIFY_RIGHT | LAYOUT_FILL_X, flushLabel);
  overallBar_ = new FXProgressBar(panel, nullptr, 0, LAYOUT_FILL_X, flushLabel);
  overallBar_->setAccessibleName(catalogueTexts[Text::allSteps]);
  if (getOptions() & PENDING_OPTION_CHECK) {
    option_ = new FXCheckButton(panel, catalogueTexts[Text::closeWhenDone], this, ID_OPTION);
  }
  // An Enter that was meant for the window before shall not ask whether to stop.
  setInitialWindow(subText_);
}

void FXQPendingDialog::setBannerColor(FXColor color) {
  if (std::exchange(bannerColor_, color) != color && banner_) banner_->setBackColor(color);
}

// Other threads

void FXQPendingDialog::send(FXQPendingDialog* dialog, unsigned command, const FXWString& text) {
  static_cast<FXQuorvexApp*>(dialog->getApp())->executeChore([&] {
    dialog->handle(dialog, fxSelector(SEL_COMMAND, command), const_cast<FXWString*>(&text));
  });
}

void FXQPendingDialog::post(FXQPendingDialog* dialog, unsigned command, std::uint32_t value) {
  auto* app = static_cast<FXQuorvexApp*>(dialog->getApp());
  if (app->isGuiThread()) {
    dialog->handle(dialog, fxSelector(SEL_COMMAND, command), fxData(value));
  } else {
    app->postChore(dialog, command, value, true);
  }
}

long FXQPendingDialog::onPosted(FXObject* sender, FXSelector selector, void* data) {
  handle(sender, fxSelector(SEL_COMMAND, fxSelectorId(selector)), data);
  return 1;
}

long FXQPendingDialog::onCommand(FXObject*, FXSelector selector, void* data) {
  needContents();
  const auto value = static_cast<std::uint32_t>(fxValue(data));
  switch (fxSelectorId(selector)) {
    case ID_TEXT:
      setText(*static_cast<const FXWString*>(data));
      break;
    case ID_SUBTEXT:
      setSubText(*static_cast<const FXWString*>(data));
      break;
    case ID_CURRENT:
      operationBar_->setProgress(value);
      break;
    case ID_TOTAL:
      operationBar_->setTotal(value);
      break;
    case ID_OVERALL_VALUE:
      setOverallProgress(value);
      break;
    case ID_OVERALL_TOTAL:
      overallBar_->setTotal(value);
      break;
    case ID_ELAPSED:
      updateEstimate(value);
      break;
    case ID_ENABLE_CANCEL:
      enableCancel(value != 0);
      break;
    case ID_CLEAR_ESTIMATE:
      estimate_->setText({});
      break;
    default:
      break;
  }
  return 1;
}

long FXQPendingDialog::onCmdOption(FXObject* sender, FXSelector selector, void* data) {
  optionChanged(sender, selector, data);
  return 1;
}

long FXQPendingDialog::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  return getOptions() & DECOR_CLOSE ? FXDialogBox::onKeyPress(sender, selector, data) : 0;
}

long FXQPendingDialog::onClose(FXObject* sender, FXSelector selector, void* data) {
  if (!(getOptions() & PENDING_CLOSE)) return FXDialogBox::onClose(sender, selector, data);
  getApp()->stopModal(this, 0);
  return 1;
}

FXQPendingDialog::~FXQPendingDialog() { close(); }

void FXQPendingDialog::open() {
  create();
  getApp()->makeModal(this);
  getApp()->addTimeout(this, ID_APPEAR, appearDelay);
}

void FXQPendingDialog::makeRoom() {
  closeQuestion();
  getApp()->removeTimeouts(this, ID_APPEAR);
  if (!shown()) show(PLACEMENT_SCREEN);
}

void FXQPendingDialog::close() {
  if (!getApp()) return;
  closeQuestion();
  getApp()->removeTimeouts(this, ID_APPEAR);
  getApp()->doneModal(this);
  hide();
}

void FXQPendingDialog::closeQuestion() {
  if (!question_) return;
  getApp()->doneModal(question_.get());
  question_.reset();
}

void FXQPendingDialog::showProgress(const Processor::ProgressState& state) {
  using State = Processor::ProgressState;
  needContents();
  if (state.flags & State::hasOverallTotal) overallBar_->setTotal(state.overallTotal);
  if (state.flags & State::hasOverallValue) setOverallProgress(state.overallValue);
  if (state.flags & State::hasTotal) operationBar_->setTotal(state.total);
  if (state.flags & State::hasValue) operationBar_->setProgress(state.value);
  if (state.flags & State::hasText) setText(state.text);
  if (state.flags & State::hasSubText) setSubText(state.subText);
  if (state.flags & State::hasCancelAllowed) enableCancel(state.cancelAllowed);
  if (state.flags & State::hasElapsedSeconds) updateEstimate(state.elapsedSeconds);
}

void FXQPendingDialog::setText(Common::WStringView markup) {
  needContents();
  text_->setText(markup);
}

void FXQPendingDialog::setSubText(Common::WStringView text) {
  needContents();
  if (!stopping_) subText_->setText(text.empty() ? catalogueTexts[Text::thisStep] : text);
}

void FXQPendingDialog::enableCancel(bool enable) {
  needContents();
  if (!cancelButton_) return;
  if (enable && !stopping_) {
    cancelButton_->enable();
  } else {
    cancelButton_->disable();
  }
}

void FXQPendingDialog::setOverallProgress(std::uint32_t value) {
  needContents();
  overallBar_->setProgress(value);
  const std::uint64_t now = Common::steadyTimeMillis();
  if (start_ == 0) start_ = now;
  if (getOptions() & PENDING_NO_ESTIMATE) return;
  if (value != 0 && value < overallBar_->getTotal()) updateEstimate((now - start_) / 1000);
}

void FXQPendingDialog::updateEstimate(std::uint64_t elapsed) {
  needContents();
  const std::uint64_t done = overallBar_->getProgress(), left = overallBar_->getTotal() - done;
  constexpr std::uint64_t most = 0xFFFFFFFF;
  elapsed = std::min(elapsed, most);
  if (elapsed <= estimateSeconds || done == 0) return;
  showEstimate(std::min(left * elapsed / done + (left * elapsed % done != 0), most));
}

void FXQPendingDialog::showEstimate(std::uint64_t secondsLeft) {
  const std::uint64_t now = Common::steadyTimeMillis();
  if (estimateTime_ != 0 && secondsLeft >= secondsLeft_ && now - estimateTime_ <= estimateSeconds * 1000) return;
  estimateTime_ = now;
  secondsLeft_ = secondsLeft;
  const std::uint64_t days = secondsLeft / 86400, hours = secondsLeft / 3600 % 24, minutes = secondsLeft / 60 % 60,
                      seconds = secondsLeft % 60;
  const auto part = [](TextId pattern, std::uint64_t number) {
    return Processor::formatMessageArg(catalogueTexts[pattern], number);
  };
  estimate_->setText(FXWString(Processor::formatMessage(
      catalogueTexts[Text::commitTimeLeft],
      {days, hours, minutes, seconds, part(Text::shortDays, days), part(Text::shortHours, hours),
       part(Text::shortMinutes, minutes), part(Text::shortSeconds, seconds)})));
}

int FXQPendingDialog::getDefaultWidth() {
  needContents();
  const FXWindow* panel = text_->getParent();
  return FXDialogBox::getDefaultWidth() - text_->getParent()->getDefaultWidth() +
         std::max(panelWidth, panel->children().back()->getDefaultWidth());
}

long FXQPendingDialog::onAppear(FXObject*, FXSelector, void*) {
  show(PLACEMENT_SCREEN);
  return 1;
}

long FXQPendingDialog::onCmdCancel(FXObject*, FXSelector, void*) {
  if (question_ || (cancelButton_ && !cancelButton_->isEnabled())) return 1;
  question_ = FXQMessageBox::makeDialog(
      {.owner = this,
       .flags = FXQMessageBox::kindQuestion,
       .text = catalogueTexts[Text::stopCommitQuestion],
       .caption = catalogueTexts[Text::stopCommitCaption],
       .buttons = FXQMessageBox::buttonYes | FXQMessageBox::buttonNo | FXQMessageBox::secondIsDefault});
  question_->setTarget(this);
  question_->setSelector(ID_ANSWER);
  // No loop of its own: the writing goes on, and its progress is shown.
  question_->FXTopWindow::show(PLACEMENT_SCREEN);
  getApp()->makeModal(question_.get());
  return 1;
}

long FXQPendingDialog::onCmdAnswer(FXObject*, FXSelector, void* answer) {
  // The question's button is still at work: the question can't go yet.
  static_cast<FXQuorvexApp*>(getApp())->postChore(this, ID_ANSWER, fxValue(answer));
  return 1;
}

long FXQPendingDialog::onAnswer(FXObject*, FXSelector, void* answer) {
  closeQuestion();
  if (fxValue(answer) != FXQMessageBox::buttonYes || stopping_) return 1;
  setSubText(catalogueTexts[Text::stoppingWhenSafe]);
  stopping_ = true;
  enableCancel(false);
  cancel();
  return 1;
}
