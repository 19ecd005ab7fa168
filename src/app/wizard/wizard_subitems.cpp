#include "app/wizard/wizard_subitems.h"

#include "app/disks/fxq_lu_color_control.h"
#include "app/disks/fxq_lu_graph_view.h"
#include "gui/frame/fx_quorvex_app.h"
#include "texts/dialogs.h"

void FXQWizardDeletedPartitionList::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  auto* frame = new FXVerticalFrame(parent, style_ | FRAME_LINE, 0, 0);
  control_ = new FXQDeletedPartitionList(frame, target, selector, style_);
  getList()->setShownColumns(columns_);
  getList()->setChecks(isTicking_);
}

void FXQWizardDeletedPartitionList::release() {
  columns_ = getList()->getShownColumns();
  FXQWizardBaseSubitem::release();
}

void FXQWizardDeletedPartitionList::setTicking(bool ticking) {
  isTicking_ = ticking;
  if (getList()) getList()->setChecks(ticking);
}

void FXQWizardLuGraphView::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  const std::uint32_t options = isSelectable_ ? style_ : style_ | BROWSERVIEW_DISPLAY_ONLY;
  control_ = new FXQLuGraphView(parent, browser_, options);
  browser_->setTarget(target, selector);
  follower_.emplace(browser_);
}

void FXQWizardLuGraphView::release() {
  follower_.reset();
  browser_->setTarget(nullptr, 0);
  FXQWizardBaseSubitem::release();
}

void FXQWizardLUBaseSubitem::updateControl() {
  const auto operations = FXQuorvexApp::instance()->runEngineJob<std::vector<LuProcessor::OperationTextLine>>(
      catalogueTexts[Text::readingDisks], [review = review_] { return LuProcessor::describeQueuedOperations(review); },
      true);
  if (operations) setText(describe(*operations));
}

Common::WString FXQWizardLUSchedule::describe(const std::vector<LuProcessor::OperationTextLine>& operations) const {
  Common::WString text;
  for (const LuProcessor::OperationTextLine& line : operations) text += operationLineText(line).toWString() + u"\n";
  return text;
}

void FXQWizardLuColorPanel::createControl(FXComposite* parent, FXObject*, unsigned) {
  control_ = new FXHorizontalFrame(parent, style_, 0, 12);
  for (const auto color : {FXQLuBrowser::primaryColor, FXQLuBrowser::logicalColor, FXQLuBrowser::freeColor,
                           FXQLuBrowser::volumeColor, FXQLuBrowser::unsupportedColor}) {
    new FXQLuColorControl(static_cast<FXComposite*>(control_), browser_, color, LAYOUT_CENTER_Y);
  }
}
