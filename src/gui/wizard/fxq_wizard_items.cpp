/*
 * Describes the contents of a wizard page as a tree of groups and parts that outlives the windows
 * made from it. createControl() makes the windows inside a given parent and keeps plain pointers
 * to them, so the methods that use control_ allow for null before that. For parts tied to a
 * variable, updateControl() carries its value to the control and updateData() brings it back,
 * answering whether it changed. Groups pass most calls on to their parts in order.
 */
#include "gui/wizard/fxq_wizard_items.h"

#include <algorithm>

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

// Answers where the control itself belongs: in a new row to the right of the label, or straight in
// the parent when there is no label.
FXComposite* FXQWizardBaseSubitem::createLabel(FXComposite* parent) {
  if (label_.empty()) return parent;
  auto* row = new FXHorizontalFrame(parent, LAYOUT_FILL_X, 0, 8);
  new FXLabel(row, label_, nullptr, LAYOUT_CENTER_Y | JUSTIFY_LEFT, FXPadding(0, 0, 2, 2));
  return row;
}

void FXQWizardBaseSubitem::enable() {
  if (control_ && !control_->isEnabled()) control_->enable();
}

void FXQWizardBaseSubitem::disable() {
  if (control_ && control_->isEnabled()) control_->disable();
}

void FXQWizardBaseItem::createControl(FXComposite* parent, FXObject*, unsigned) {
  if (!title_.empty()) createTitle(parent);
  frame_ = createFrame(parent);
  // The frame is also the group's control, so the base class enables and disables it like that of
  // any other part. The parts inside aren't created here.
  control_ = frame_;
}

void FXQWizardBaseItem::createTitle(FXComposite* parent) {
  // A title with this character is shown by a label, any other by a text view.
  constexpr char16_t accessKey = u'\u2382';
  if (title_.find(accessKey) == title_.npos) {
    addText(parent, title_, LAYOUT_FILL_X);
  } else {
    new FXLabel(parent, title_, nullptr, LAYOUT_FILL_X | JUSTIFY_LEFT, FXPadding(0, 0, 2, 2));
  }
}

// Only forgets the pointer and deletes no window.
void FXQWizardBaseItem::release() {
  frame_ = nullptr;
  FXQWizardBaseSubitem::release();
}

void FXQWizardBaseItem::enable() {
  FXQWizardBaseSubitem::enable();
  for (const auto& part : subitems_) part->enable();
}

void FXQWizardBaseItem::disable() {
  FXQWizardBaseSubitem::disable();
  for (const auto& part : subitems_) part->disable();
}

void FXQWizardBaseItem::updateControls() {
  for (const auto& part : subitems_) part->updateControl();
}

void FXQWizardBaseItem::refreshControls() {
  for (const auto& part : subitems_) part->refresh();
}

bool FXQWizardBaseItem::validate() {
  // Stops at the first part that fails, so those after it aren't asked. A group without parts is
  // valid.
  return std::ranges::all_of(subitems_, [](const auto& part) { return part->validate(); });
}

std::vector<FXQWizardBaseSubitem*> FXQWizardBaseItem::parts() const {
  std::vector<FXQWizardBaseSubitem*> all;
  for (const auto& subitem : subitems_) all.push_back(subitem.get());
  return all;
}

// Searches in depth: a group's own parts come before its next neighbour. If a number occurs twice,
// the first in this order is found.
FXQWizardBaseSubitem* FXQWizardBaseItem::findSubitem(std::uint32_t id) const {
  for (const auto& part : subitems_) {
    if (part->getId() == id) return part.get();
    const auto* group = dynamic_cast<const FXQWizardBaseItem*>(part.get());
    if (FXQWizardBaseSubitem* inside = group ? group->findSubitem(id) : nullptr) return inside;
  }
  return nullptr;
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
  // Kept even without a window, so that createFrame() can start with the right side.
  current_ = index;
  if (auto* switcher = static_cast<FXSwitcher*>(control_)) switcher->setCurrent(index);
}

FXComposite* FXQWizardChooseItem::createFrame(FXComposite* parent) {
  return new FXVerticalFrame(parent, style_, padding_, spacing_);
}

void FXQWizardChooseItem::adjustFrame(FXComposite* frame) {
  constexpr int roomOfAll = 45;
  const std::size_t answers = parts().size();
  auto* packer = dynamic_cast<FXPacker*>(frame);
  // Applies only when each answer made exactly one window. A radio button with a description makes
  // two, and then the spacing stays as it was, as it does when none was asked for. Two answers get
  // 45 / 3 = 15 between them, four get 45 / 5 = 9.
  if (packer && spacing_.vertical != 0 && frame->children().size() == answers) {
    packer->setSpacing({packer->getSpacing().horizontal, roomOfAll / static_cast<int>(answers + 1)});
  }
}

bool FXQWizardChoose::updateData() {
  std::int32_t shown = 0;
  // A control that doesn't answer the question leaves the variable untouched.
  if (!data_ || !control_ || !control_->handle(nullptr, fxSelector(SEL_COMMAND, ID_GETINTVALUE), &shown)) return false;
  const auto value = static_cast<std::uint32_t>(shown);
  return std::exchange(*data_, value) != value;
}

void FXQWizardChoose::updateControl() {
  if (data_ && control_) control_->handle(nullptr, fxSelector(SEL_COMMAND, ID_SETINTVALUE), data_);
}

void FXQWizardRadio::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  auto* button = new FXRadioButton(parent, name_, target, selector);
  button->setFont(FXApp::instance()->getStockFont(FXFONT_BOLD));
  button->setPadding(FXPadding(2, 5, 2, 2));  // the frame of the focus stays off the letters
  control_ = button;
  if (description_.empty()) return;
  auto* frame = new FXVerticalFrame(parent, LAYOUT_FILL_X, FXPadding(belowRadio, 0, 0, 12), 0);
  addText(frame, description_, LAYOUT_FILL_X);
}

bool FXQWizardRadio::updateData() {
  const auto* button = static_cast<FXRadioButton*>(control_);
  // Only the button that is on writes its number; the others leave the variable alone. If it holds
  // 2 and button 3 is on, that one stores 3 and reports a change, and asking again reports none.
  if (!data_ || !button || button->getCheck() != FXCheckButton::on || *data_ == getId()) return false;
  *data_ = getId();
  return true;
}

void FXQWizardRadio::updateControl() {
  if (auto* button = static_cast<FXRadioButton*>(control_); button && data_) {
    button->setCheck(*data_ == getId() ? FXCheckButton::on : FXCheckButton::off);
  }
}

void FXQWizardProgressBar::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  control_ = new FXProgressBar(parent, target, selector, style_);
}

// Null until createControl() has run.
FXProgressBar* FXQWizardProgressBar::getBar() const { return static_cast<FXProgressBar*>(control_); }

void FXQWizardStatic::createControl(FXComposite* parent, FXObject*, unsigned) {
  auto* label = new FXLabel(parent, text_, icon_, style_, FXPadding(0, 0, 2, 2));
  if (colors_) {
    label->setTextColor(colors_->text);
    label->setBackColor(colors_->back);
  }
  control_ = label;
}

void FXQWizardTextView::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  constexpr std::uint32_t frames = FRAME_SUNKEN | FRAME_RAISED;
  std::uint32_t style = style_;
  // A framed text gets an outer frame with a thin line in place of the relief. The view inside
  // loses its own relief bits and fills that frame, so no second border is drawn.
  if (style & frames) {
    parent = new FXVerticalFrame(parent, (style & ~std::uint32_t{FRAME_RIDGE}) | FRAME_LINE, 0, 0);
    style = (style & ~std::uint32_t{FRAME_RIDGE}) | LAYOUT_FILL;
  }
  control_ = addText(parent, text_, style, target, selector);
}

void FXQWizardTextView::updateControl() {
  if (source_) setText(*source_);
}

void FXQWizardTextView::setText(Common::WStringView text) {
  // An unchanged text leaves the view as it is, so updateControl() can be called often. Without a
  // view the text is only stored, and createControl() shows it later.
  if (text_ == text) return;
  text_ = text;
  if (auto* view = static_cast<FXQTextView*>(control_)) view->setText(text_);
}
