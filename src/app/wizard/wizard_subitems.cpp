/*
 * Builds the controls that the wizard's pages show: the list of deleted partitions, the disk map,
 * the queued operations and the colour legend. The page items outlive their controls, so
 * createControl() applies what an item remembers and release() saves or detaches it before the
 * base class lets go. Rows and PageMap adapt the layout to narrow or crowded pages.
 */
#include "app/wizard/wizard_subitems.h"

#include <algorithm>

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
  // Has to be read while the list still exists; createControl() gives the columns to the next one.
  columns_ = getList()->getShownColumns();
  FXQWizardBaseSubitem::release();
}

void FXQWizardDeletedPartitionList::setTicking(bool ticking) {
  isTicking_ = ticking;
  // Without a control the wish is only remembered, and createControl() applies it.
  if (getList()) getList()->setChecks(ticking);
}

/// The map of many disks scrolls, rather than that the page does: its legend and notes stay in view.
class PageMap : public FXQLuGraphView {
 public:
  using FXQLuGraphView::FXQLuGraphView;
  int getDefaultHeight(int width) override {
    constexpr int enough = 200;
    // A map that wants 350 gets 200, one that wants 150 keeps its 150.
    return std::min(FXQLuGraphView::getDefaultHeight(width), enough);
  }
};

void FXQWizardLuGraphView::createControl(FXComposite* parent, FXObject* target, unsigned selector) {
  const std::uint32_t options = isSelectable_ ? style_ : style_ | BROWSERVIEW_DISPLAY_ONLY;
  control_ = new PageMap(parent, browser_, options);
  browser_->setTarget(target, selector);
  follower_.emplace(browser_);
}

void FXQWizardLuGraphView::release() {
  // The follower and the target are taken off first, since the browser stays when the control goes
  // and would go on reporting to a page that is left.
  follower_.reset();
  browser_->setTarget(nullptr, 0);
  FXQWizardBaseSubitem::release();
}

void FXQWizardLUBaseSubitem::updateControl() {
  const auto operations = FXQuorvexApp::instance()->runEngineJob<std::vector<LuProcessor::OperationTextLine>>(
      catalogueTexts[Text::readingDisks], [review = review_] { return LuProcessor::describeQueuedOperations(review); },
      true);
  // Without an answer the former text stays.
  if (operations) setText(describe(*operations));
}

Common::WString FXQWizardLUSchedule::describe(const std::vector<LuProcessor::OperationTextLine>& operations) const {
  Common::WString text;
  for (const LuProcessor::OperationTextLine& line : operations) text += operationLineText(line).toWString() + u"\n";
  return text;
}

/// Children beside each other, which go on in another row where there is no room for all.
class Rows : public FXHorizontalFrame {
 public:
  using FXHorizontalFrame::FXHorizontalFrame;

 protected:
  int contentWidth(bool minimal) override {
    if (!minimal) return FXHorizontalFrame::contentWidth(false);
    int widest = 0;
    // At worst every child has a row of its own, so the widest one sets the limit.
    for (FXWindow* child : shownChildren()) widest = std::max(widest, child->getMinimalWidth());
    return widest;
  }
  int contentHeight(int width) override {
    // Goes through the same arrangement as place() but moves nothing, so the height asked for
    // matches the rows that are made later.
    return arrange(width, [](FXWindow&, const FXRectangle&) {});
  }
  void place(const FXRectangle& inner) override {
    arrange(inner.w, [&](FXWindow& child, const FXRectangle& at) {
      child.position(inner.x + at.x, inner.y + at.y, at.w, at.h);
    });
  }

 private:
  // Hands each child and its rectangle, relative to the inner area, to put and returns the height
  // of all rows.
  template <class Put>
  int arrange(int width, Put put) {
    FXRectangle at;
    int rowHeight = 0;
    for (FXWindow* child : shownChildren()) {
      at.w = child->getDefaultWidth();
      at.h = child->getDefaultHeight(at.w);
      // The first child of a row stays even if it is too wide, or an empty row would come before
      // it. With a width of 200, a spacing of 12 and children of 90, the second ends at 192 and
      // the third would end at 294, so it starts the next row.
      if (at.x > 0 && at.x + at.w > width) {
        at.x = 0;
        at.y += rowHeight + getSpacing().vertical;
        rowHeight = 0;
      }
      put(*child, at);
      at.x += at.w + getSpacing().horizontal;
      // The tallest child sets how far down the next row begins.
      rowHeight = std::max(rowHeight, at.h);
    }
    return at.y + rowHeight;
  }
};

void FXQWizardLuColorPanel::createControl(FXComposite* parent, FXObject*, unsigned) {
  control_ = new Rows(parent, style_, 0, FXSpacing(12, 4));
  for (const auto color : {FXQLuBrowser::primaryColor, FXQLuBrowser::logicalColor, FXQLuBrowser::freeColor,
                           FXQLuBrowser::volumeColor, FXQLuBrowser::unsupportedColor}) {
    new FXQLuColorControl(static_cast<FXComposite*>(control_), browser_, color, LAYOUT_CENTER_Y);
  }
}
