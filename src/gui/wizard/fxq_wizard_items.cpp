#include "gui/wizard/fxq_wizard_items.h"

#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_progress_bar.h"

namespace {

constexpr int belowRadio = 24;  // a description stands under the name, not under the button

FXQTextView* addText(FXComposite* parent, Common::WStringView text, std::uint32_t options, FXObject* target = nullptr,
                     unsigned selector = 0) {
  auto* view = new FXQTextView(parent, target, selector,
                               options | HSCROLLER_NEVER | VSCROLLER_NEVER | TEXTVIEW_PARENT_BACKCOLOR);
  view->setText(text);
  return view;
}

}  // namespace

void FXQWizardBaseItem::createControl(FXComposite* parent, FXObject*, unsigned) {
  if (!title_.empty()) addText(parent, title_, LAYOUT_FILL_X);
  frame_ = createFrame(parent);
  control_ = frame_;
}

std::vector<FXQWizardBaseSubitem*> FXQWizardBaseItem::parts() {
  std::vector<FXQWizardBaseSubitem*> all;
  for (const auto& subitem : subitems_) all.push_back(subitem.get());
  return all;
}

FXComposite* FXQWizardHorizontalItem::createFrame(FXComposite* parent) {
  return new FXHorizontalFrame(parent, style_, padding_, spacing_);
}

FXComposite* FXQWizardVerticalItem::createFrame(FXComposite* parent) {
  return new FXVerticalFrame(parent, style_, padding_, spacing_);
}

FXComposite* FXQWizardSwitcher::createFrame(FXComposite* parent) {
  auto* switcher = new FXSwitcher(parent, style_);
  switcher->setCurrent(current_);
  return switcher;
}

void FXQWizardSwitcher::setCurrent(int index) {
  current_ = index;
  if (auto* switcher = static_cast<FXSwitcher*>(control_)) switcher->setCurrent(index);
}

FXComposite* FXQWizardChooseItem::createFrame(FXComposite* parent) {
  return new FXVerticalFrame(parent, style_, padding_, spacing_);
}

void FXQWizardRadio::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  auto* button = new FXRadioButton(parent, name_, target, selector);
  button->setFont(FXApp::instance()->getStockFont(FXFONT_BOLD));
  control_ = button;
  if (description_.empty()) return;
  auto* frame = new FXVerticalFrame(parent, LAYOUT_FILL_X, FXPadding(belowRadio, 0, 0, 12), 0);
  addText(frame, description_, LAYOUT_FILL_X);
}

bool FXQWizardRadio::updateData() {
  const auto* button = static_cast<FXRadioButton*>(control_);
  if (!data_ || !button || button->getCheck() != FXCheckButton::on || *data_ == id_) return false;
  *data_ = id_;
  return true;
}

void FXQWizardRadio::updateControl() {
  if (auto* button = static_cast<FXRadioButton*>(control_); button && data_) {
    button->setCheck(*data_ == id_ ? FXCheckButton::on : FXCheckButton::off);
  }
}

void FXQWizardProgressBar::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  control_ = new FXProgressBar(parent, target, selector, style_);
}

FXProgressBar* FXQWizardProgressBar::getBar() const { return static_cast<FXProgressBar*>(control_); }

void FXQWizardStatic::createControl(FXComposite* parent, FXObject*, unsigned) {
  control_ = new FXLabel(parent, text_, icon_, style_, FXPadding(0, 0, 2, 2));
}

void FXQWizardTextView::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  control_ = addText(parent, text_, style_, target, selector);
}

void FXQWizardTextView::setText(Common::WStringView text) {
  if (text_ == text) return;
  text_ = text;
  if (auto* view = static_cast<FXQTextView*>(control_)) view->setText(text_);
}
