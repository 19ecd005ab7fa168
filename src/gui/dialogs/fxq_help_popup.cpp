#include "gui/dialogs/fxq_help_popup.h"

#include "gui/text/fxq_text_view.h"

namespace {

constexpr int widest = 300, distance = 10;

using Popup = FXQHelpPopup;
constexpr FXMapEntry popupMap[] = {
    fxMap<&Popup::onPress>(SEL_LEFTBUTTONPRESS, Popup::ID_VIEW),
    fxMap<&Popup::onRelease>(SEL_LEFTBUTTONRELEASE, Popup::ID_VIEW),
    fxMap<&Popup::onPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&Popup::onRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&Popup::onPress>(SEL_MIDDLEBUTTONPRESS, 0),
    fxMap<&Popup::onRelease>(SEL_MIDDLEBUTTONRELEASE, 0),
    fxMap<&Popup::onPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&Popup::onRelease>(SEL_RIGHTBUTTONRELEASE, 0),
};

/// Tells its target of clicks, too.
class HelpText : public FXQTextView {
  FXDECLARE(HelpText)

 public:
  using FXQTextView::FXQTextView;

  long onPress(FXObject* sender, FXSelector selector, void* data) {
    return FXQTextView::onLeftBtnPress(sender, selector, data) | tellTarget(SEL_LEFTBUTTONPRESS, data);
  }
  long onRelease(FXObject* sender, FXSelector selector, void* data) {
    return FXQTextView::onLeftBtnRelease(sender, selector, data) | tellTarget(SEL_LEFTBUTTONRELEASE, data);
  }
};
constexpr FXMapEntry helpTextMap[] = {
    fxMap<&HelpText::onPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&HelpText::onRelease>(SEL_LEFTBUTTONRELEASE, 0),
};
FXIMPLEMENT_ABSTRACT(HelpText, FXQTextView, helpTextMap)

}  // namespace

FXIMPLEMENT(FXQHelpPopup, FXPopup, popupMap)

FXQHelpPopup::FXQHelpPopup(FXWindow* owner) : FXPopup(owner, FRAME_LINE) {
  view_ = new HelpText(this, this, ID_VIEW, LAYOUT_FILL);
  view_->setBackColor(FXStockColor::follow(FXCOLOR_TIP_BACK));
  view_->setTextColor(FXStockColor::follow(FXCOLOR_TIP_TEXT));
}

long FXQHelpPopup::onPress(FXObject* sender, FXSelector selector, void* data) {
  setFlag(FLAG_PRESSED);
  return fxSelectorId(selector) == ID_VIEW ? 1 : FXPopup::onLeftBtnPress(sender, selector, data);
}

long FXQHelpPopup::onRelease(FXObject*, FXSelector, void*) {
  if (!hasFlag(FLAG_PRESSED)) return 1;
  setFlag(FLAG_PRESSED, false);
  return handle(this, fxSelector(SEL_COMMAND, ID_UNPOST), nullptr);
}

void FXQHelpPopup::setText(Common::WStringView text) { view_->setText(text); }

int FXQHelpPopup::getDefaultWidth() { return std::min(view_->getDefaultWidth(), widest) + 2 * getBorder(); }

void FXQHelpPopup::popup(int x, int y, int width, int height) {
  if (width <= 0) width = getDefaultWidth();
  if (height <= 0) height = getDefaultHeight(width);
  FXPopup::popup(x - distance, y - height - distance, width, height);
}
