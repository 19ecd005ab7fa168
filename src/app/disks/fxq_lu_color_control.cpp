/*
 * Shows one colour of the disk map beside its name and keeps the two in step with the settings: a
 * colour picked in the well goes to FXQLuBrowser::setColor(), which schedules an update for all
 * browsers, and refresh() brings the change back to the well. The constructor attaches the control
 * to its browser, and the destructor detaches it.
 */
#include "app/disks/fxq_lu_color_control.h"

#include "app/disks/fxq_lu_browser.h"
#include "texts/disk_views.h"

namespace {

constexpr unsigned ID_WELL = 63;
// In the order of FXQLuBrowser::Color, as one index picks the name and the colour.
constexpr TextId names[FXQLuBrowser::colorCount] = {Text::legendPrimary, Text::legendLogical, Text::legendUnallocated,
                                                    Text::legendOther, Text::legendVolumes};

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
  well_->setTipText(catalogueTexts[Text::legendTip]);
  new FXLabel(this, catalogueTexts[names[index]], nullptr, JUSTIFY_LEFT | LAYOUT_CENTER_Y, 2);
  browser_->handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
}

FXQLuColorControl::~FXQLuColorControl() {
  // The default constructor leaves no browser to detach from.
  if (browser_) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQLuColorControl::refresh(std::uint32_t flags) {
  FXHorizontalFrame::refresh(flags);
  // Read from the shared table, so a change made by another legend shows here too.
  if (flags & FXQBrowser::colorsChanged) well_->setRGBA(FXQLuBrowser::getColor(index_));
}

long FXQLuColorControl::onColorChanged(FXObject*, FXSelector, void* data) {
  FXQLuBrowser::setColor(index_, static_cast<FXColor>(fxValue(data)));
  return 1;
}
