/*
 * Runs a top-level window on a Qt widget: it opens it, moves the focus among its controls and
 * turns window system events into messages. Tab stops aren't stored but collected from the tree
 * each time, in the order of their places, so a layout has to come before they are asked for.
 * show() relies on this and lays out a dirty window before it chooses the first focus. In the
 * other direction, frameEvent() takes over the place that the widget was given, lays out after a
 * change of size and then calls configured().
 */
#include "platform/toolkit/fx_shell.h"

#include <QApplication>
#include <QScreen>
#include <QWindow>

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "platform/toolkit/fx_widget.h"

namespace {

constexpr FXMapEntry shellMap[] = {
    fxMap<&FXShell::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXShell::onFocusNext>(SEL_FOCUS_NEXT, 0),
};

/// Row by row as the eye reads, whatever the order in which the windows were made.
void sortByPlace(std::vector<FXWindow*>& windows) {
  // Stable, as is the sort by x below, so windows at the same place stay in the order of their
  // parent's list.
  std::ranges::stable_sort(windows, {}, [](const FXWindow* window) { return window->getY(); });
  for (auto row = windows.begin(); row != windows.end();) {
    const int bottom = (*row)->getY() + (*row)->getHeight();
    // A window belongs to the row while its middle is above the bottom of the row's first window.
    // If that one is at 10 and 20 high, the bottom is 30: a window of the same height at 18 has
    // its middle at 28 and joins, one at 22 has it at 32 and starts the next row.
    const auto end = std::find_if(row + 1, windows.end(), [&](const FXWindow* window) {
      return window->getY() + window->getHeight() / 2 >= bottom;
    });
    std::stable_sort(row, end, [](const FXWindow* a, const FXWindow* b) { return a->getX() < b->getX(); });
    row = end;
  }
}

// Depth first, each window before its children. A hidden window takes its whole subtree out, while
// one that is disabled or no tab stop is only left out itself.
void collectTabStops(const FXWindow& window, std::vector<FXWindow*>& out) {
  std::vector<FXWindow*> children;
  std::ranges::copy_if(window.children(), std::back_inserter(children),
                       [](const FXWindow* child) { return child->shown(); });
  sortByPlace(children);
  for (FXWindow* child : children) {
    if (child->isEnabled() && child->isTabStop()) out.push_back(child);
    collectTabStops(*child, out);
  }
}

}  // namespace

FXIMPLEMENT(FXShell, FXPacker, shellMap)

FXShell::FXShell(FXApp* app, FXWindow* owner, std::uint32_t options, FXPadding padding, FXSpacing spacing,
                 const FXRectangle& place)
    : FXPacker(app, owner, options, padding, spacing, place) {
  app->addShell(this);
}

std::unique_ptr<QWidget> FXShell::makeWidget() {
  auto widget = std::make_unique<FXWidget<QWidget>>(this);
  widget->setWindowFlags(Qt::WindowFlags(windowFlags()));
  return widget;
}

int FXShell::windowFlags() const { return Qt::Window; }

void FXShell::create() {
  FXPacker::create();
  // show() on a window without a widget only passes the call to the base class, so the widget is
  // shown here.
  if (shown()) widget()->show();
}

// Layout is put off, so that several changes can share one. If the window opens before that,
// show() sees the flag and does it.
void FXShell::recalc() {
  setFlag(FLAG_DIRTY);
  if (getApp()) getApp()->scheduleLayout();
}

void FXShell::show() {
  if (!created() || shown()) return FXPacker::show();
  if (hasFlag(FLAG_DIRTY)) layout();
  // A focus on a visible window is kept. Otherwise the initial window gets it, and without one the
  // first tab stop.
  if (!getFocusWindow() || !getFocusWindow()->isVisible()) {
    if (initial_) {
      initial_->setFocus();
    } else {
      std::vector<FXWindow*> stops;
      collectTabStops(*this, stops);
      if (!stops.empty()) stops.front()->setFocus();
    }
  }
  // The widget of the owner: window managers keep this one in front of it.
  FXWindow* owner = getOwner() ? getOwner()->getShell() : nullptr;
  // Called for its effect: it makes the native window, without which windowHandle() is null.
  widget()->winId();
  widget()->windowHandle()->setTransientParent(
      owner && owner != this && owner->widget() ? owner->widget()->windowHandle() : nullptr);
  FXPacker::show();
  widget()->show();
  // A window that was hidden for a moment has never lost the focus, so nobody tells Qt's widgets that it has it.
  if (QGuiApplication::focusWindow() == widget()->windowHandle()) QApplication::setActiveWindow(widget());
}

void FXShell::setFocus() {
  if (!widget()) return;
  widget()->raise();
  widget()->activateWindow();
}

void FXShell::appendHelpAssoc(std::uint32_t id, FXWindow* window, Common::WStringView text) {
  // An empty text leaves the one that the id already has, so the text may be set before or after
  // the window.
  help_[id].window = window;
  if (!text.empty()) help_[id].text = text;
}

void FXShell::setHelpPopupText(std::uint32_t id, Common::WStringView text) { help_[id].text = text; }

Common::WString FXShell::getHelpPopupText(std::uint32_t id) const {
  const auto found = help_.find(id);
  return found == help_.end() ? Common::WString() : found->second.text;
}

Common::WString FXShell::getHelpText(const FXWindow* window) const {
  for (const auto& [id, help] : help_) {
    // With several ids for one window the lowest counts. The text comes from the virtual method,
    // so a derived class can supply it.
    if (help.window == window) return getHelpPopupText(id);
  }
  return {};
}

FXWindow* FXShell::getFocusWindow() const {
  // Qt remembers this widget even while the window isn't active.
  QWidget* focus = widget() ? widget()->focusWidget() : nullptr;
  FXWindow* window = FXHost::windowOf(focus);
  return window == this ? nullptr : window;
}

void FXShell::focusNext(bool backward) {
  std::vector<FXWindow*> stops;
  collectTabStops(*this, stops);
  if (stops.empty()) return;
  FXWindow* current = getFocusWindow();
  auto found = std::ranges::find(stops, current);
  std::size_t next = backward ? stops.size() - 1 : 0;
  if (found != stops.end()) {
    // Goes round at both ends. With 4 stops, forward from the last is (3 + 1) % 4 = 0, and
    // backward from the first is (0 + 3) % 4 = 3. A focus outside the list starts at the first
    // stop, or at the last when going backward.
    next = (found - stops.begin() + (backward ? stops.size() - 1 : 1)) % stops.size();
  }
  FXWindow* window = stops[next];
  window->setFocus();
  window->tabbedInto(backward);
  // From the inside out, so that an outer area works with the place that the window has after the
  // inner ones have scrolled.
  for (FXWindow* parent = window->getParent(); parent; parent = parent->getParent()) {
    if (auto* area = dynamic_cast<FXScrollArea*>(parent)) area->showChild(*window);
  }
}

FXRectangle FXShell::freeScreen() const {
  const QScreen* screen = nullptr;
  // The nearest visible window in the chain of owners decides, then the primary screen; the fixed
  // size serves when there is no screen at all.
  for (const FXWindow* window = this; window && !screen; window = window->getOwner()) {
    if (window->widget() && window->isVisible()) screen = window->widget()->screen();
  }
  if (!screen) screen = QGuiApplication::primaryScreen();
  return screen ? FXRectangle::fromQRect(screen->availableGeometry()) : FXRectangle{0, 0, 1024, 768};
}

long FXShell::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  // The controls' own use of the key comes first. Tab with Control or Alt is left to others.
  if (FXPacker::onKeyPress(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  if (event.code != KEY_Tab || event.state & (CONTROLMASK | ALTMASK)) return 0;
  focusNext(event.state & SHIFTMASK);
  return 1;
}

long FXShell::onFocusNext(FXObject*, FXSelector, void*) {
  focusNext();
  return 1;
}

void FXShell::configured(bool) {
  FXEvent event;
  event.type = SEL_CONFIGURE;
  handle(this, fxSelector(SEL_CONFIGURE, 0), &event);
}

bool FXShell::frameEvent(QEvent* event) {
  if (event->type() == QEvent::Close) {
    // Qt must not close the widget by itself; what happens is up to the handler of SEL_CLOSE.
    event->ignore();
    handle(this, fxSelector(SEL_CLOSE, 0), nullptr);
    return true;
  }
  if (event->type() == QEvent::ScreenChangeInternal) {
    getApp()->tellAll(*this, SEL_DISPLAY_CHANGED);
    return false;
  }
  const QRect place = widget()->geometry();
  const bool resized = place.width() != getWidth() || place.height() != getHeight();
  // Other events get here too, so only a real difference counts. The new place is stored before
  // the layout, which needs it, and a mere move causes none.
  if (resized || place.x() != getX() || place.y() != getY()) {
    setPlace(FXRectangle::fromQRect(place));
    if (resized) layout();
    configured(resized);
  }
  return false;
}
