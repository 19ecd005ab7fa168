#include "app/disks/fxq_lu_color_control.h"

#include "app/disks/fxq_lu_browser.h"
#include "common/catalogue.h"

namespace {

constexpr unsigned ID_WELL = 63;
constexpr std::size_t names[FXQLuBrowser::colorCount] = {2188, 2189, 2190, 2192, 2191}, tipText = 2330;

constexpr FXMapEntry controlMap[] = {fxMap<&FXQLuColorControl::onColorChanged>(SEL_COMMAND, ID_WELL)};

}  // namespace

FXIMPLEMENT(FXQLuColorControl, FXHorizontalFrame, controlMap)

FXQLuColorControl::FXQLuColorControl() = default;

FXQLuColorControl::FXQLuColorControl(FXComposite* parent, const Processor::CountedPtr<FXQLuBrowser>& browser,
                                     unsigned index, std::uint32_t options)
    : FXHorizontalFrame(parent, options, 0, 0), browser_(browser), index_(index) {
  constexpr int width = 28, height = 20;
  well_ = new FXColorWell(this, FXQLuBrowser::getColor(index), this, ID_WELL,
                          LAYOUT_CENTER_Y | LAYOUT_FIX_WIDTH | LAYOUT_FIX_HEIGHT, {0, 0, width, height});
  well_->setAccessibleName(catalogueTexts[names[index]]);
  well_->setTipText(catalogueTexts[tipText]);
  new FXLabel(this, catalogueTexts[names[index]], nullptr, JUSTIFY_LEFT | LAYOUT_CENTER_Y, 2);
  browser_->handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
}

FXQLuColorControl::~FXQLuColorControl() {
  if (browser_) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQLuColorControl::refresh(std::uint32_t flags) {
  FXHorizontalFrame::refresh(flags);
  if (flags & FXQBrowser::colorsChanged) well_->setRGBA(FXQLuBrowser::getColor(index_));
}

long FXQLuColorControl::onColorChanged(FXObject*, FXSelector, void* data) {
  FXQLuBrowser::setColor(index_, static_cast<FXColor>(fxValue(data)));
  return 1;
}
