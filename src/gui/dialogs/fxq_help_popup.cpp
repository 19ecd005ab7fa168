#include "gui/dialogs/fxq_help_popup.h"

#include "gui/text/fxq_text_view.h"

namespace {

constexpr int widest = 300, distance = 10;

}  // namespace

FXIMPLEMENT(FXQHelpPopup, FXPopup, {})

FXQHelpPopup::FXQHelpPopup(FXWindow* owner) : FXPopup(owner, FRAME_LINE) {
  view_ = new FXQTextView(this, nullptr, 0, LAYOUT_FILL);
  view_->setBackColor(FXStockColor::follow(FXCOLOR_TIP_BACK));
  view_->setTextColor(FXStockColor::follow(FXCOLOR_TIP_TEXT));
}

void FXQHelpPopup::setText(Common::WStringView text) { view_->setText(text); }

int FXQHelpPopup::getDefaultWidth() { return std::min(view_->getDefaultWidth(), widest) + 2 * getBorder(); }

void FXQHelpPopup::popup(int x, int y, int width, int height) {
  if (width <= 0) width = getDefaultWidth();
  if (height <= 0) height = getDefaultHeight(width);
  FXPopup::popup(x - distance, y - height - distance, width, height);
}
