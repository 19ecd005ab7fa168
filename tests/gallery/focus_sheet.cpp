// Each control as it looks with the focus.
#include <QWidget>

#include "gallery/gallery.h"

namespace {

// Takes the window of the sheet named "controls", gives the focus to one control after the other
// and copies each with its surroundings onto this sheet. The controls are gathered from the tree
// of windows, a parent before its children, and those that are hidden, disabled or can't have the
// focus are left out. Their pictures fill rows from left to right.
void collectControls(const FXWindow& window, std::vector<FXWindow*>& out) {
  for (FXWindow* child : window.children()) {
    if (child->canFocus() && child->isEnabled() && child->shown()) out.push_back(child);
    collectControls(*child, out);
  }
}

void paintFocus(FXDC& dc, int width, int) {
  constexpr int gap = 16, around = 4;
  // Looked up while painting, when the sheets of all sources are registered. There must be one of
  // this name that makes a window.
  const auto controls = std::ranges::find(Sheet::all(), "controls", &Sheet::name);
  const std::unique_ptr<FXTopWindow> window = (*controls)->make(*FXApp::instance());
  showForPicture(*window);
  std::vector<FXWindow*> all;
  collectControls(*window, all);
  int x = gap, y = gap, rowHeight = 0;
  for (FXWindow* control : all) {
    control->setFocus();
    // Lets the control react to the focus before its picture is taken.
    FXApp::instance()->runWhileEvents();
    const QPoint place = control->widget()->mapTo(window->widget(), QPoint());
    // Four pixels more on each side take in what is drawn around a control.
    const QRect part = QRect(place, control->widget()->size()).adjusted(-around, -around, around, around);
    if (x + part.width() + gap > width) {
      x = gap;
      y += rowHeight + gap;
      rowHeight = 0;
    }
    window->widget()->render(&dc.painter(), QPoint(x, y), part);
    x += part.width() + gap;
    rowHeight = std::max(rowHeight, part.height());
  }
}

const Sheet focus("focus", 700, 330, paintFocus);

}  // namespace
