// Modal windows: who gets the input, and the loops that run for them.
#include <QApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QWindow>

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_root_window.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_widget.h"

namespace {

// Follows the owners upwards, starting with the window itself: a dialog owned by the modal window
// belongs to it, the modal window's own owner doesn't. Null belongs to nothing.
bool belongsTo(const FXWindow* window, const FXWindow* modal) {
  for (; window; window = window->getOwner()) {
    if (window == modal) return true;
  }
  return false;
}

bool isInput(QEvent::Type type) {
  switch (type) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::InputMethod:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Enter:
    case QEvent::Wheel:
    case QEvent::TouchBegin:
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd:
    case QEvent::TabletPress:
    case QEvent::TabletMove:
    case QEvent::TabletRelease:
    case QEvent::ContextMenu:
    case QEvent::Close:
    // Listed only to reach its own branch in dispatchEvent(), which moves the focus but lets the
    // event pass.
    case QEvent::WindowActivate:
      return true;
    default:
      return false;
  }
}

/// A key that is held presses one button, and not those of all the pages and questions that follow.
bool repeatsAPress(const QKeyEvent& event, std::pair<int, std::uint64_t>& released) {
  const std::pair<int, std::uint64_t> now(event.key(), event.timestamp());
  if (event.type() == QEvent::KeyRelease) {
    released = now;
    return false;
  }
  const QWidget* focus = QApplication::focusWidget();
  // In a text field a held space bar types spaces and may repeat; elsewhere it presses a button.
  const bool isTyping = focus && focus->testAttribute(Qt::WA_InputMethodEnabled);
  const bool presses =
      event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter || (event.key() == Qt::Key_Space && !isTyping);
  // X repeats a key as a release and a press at the same time, which Qt misses on a busy machine.
  return presses && (event.isAutoRepeat() || (now == released && event.timestamp() != 0));
}

}  // namespace

// Answers true for what it holds back: repeated presses, and input to windows that don't belong to
// the topmost modal one.
bool FXApp::dispatchEvent(QObject* receiver, QEvent* event) {
  if (receiver == QCoreApplication::instance()) {
    if (event->type() == QEvent::ApplicationPaletteChange || event->type() == QEvent::ApplicationFontChange) {
      guard([this] {
        state_->stock->updateFonts();
        // Counts by index and asks for the size each time, because a handler may open or close
        // shells and so change the vector.
        for (std::size_t i = 0; i < state_->shells.size(); ++i) tellAll(*state_->shells[i], SEL_SETTING_CHANGED);
      });
    }
    return false;
  }
  // Qt gives a key to the QWindow before the widget with the focus, so a repeat is stopped here
  // before any widget sees it.
  if (receiver->isWindowType() && (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease)) {
    return repeatsAPress(static_cast<QKeyEvent&>(*event), state_->releasedKey);
  }
  if (state_->modals.empty() || !isInput(event->type()) || !receiver->isWidgetType()) return false;
  // What Qt's controls open, menus and lists, hangs below the widget of a window.
  FXWindow* window = FXHost::windowOf(static_cast<QWidget*>(receiver));
  if (!window || !isHeldBack(*window)) return false;
  if (event->type() == QEvent::WindowActivate) {
    // If the topmost modal window is hidden, the front one can be this very window, which then
    // needs no focus from here.
    if (FXWindow* front = getShownModalWindow(); front && front != window) front->setFocus();
    return false;
  }
  if (event->type() == QEvent::MouseButtonPress) {
    // A click on a window that is held back brings the modal one forward; the click itself is then
    // dropped.
    if (FXWindow* front = getShownModalWindow()) front->setFocus();
  }
  event->ignore();
  return true;
}

// Puts the window on top of the stack. One that is there already moves up and keeps its result
// slot, so a loop waiting for that slot still gets its answer. Pointer and grab are taken from
// windows outside, whose mouse input is held back from now on.
void FXApp::makeModal(FXWindow* window) {
  std::shared_ptr<std::optional<int>> result;
  if (const auto found = std::ranges::find(state_->modals, window, &State::Modal::window);
      found != state_->modals.end()) {
    result = found->result;
    state_->modals.erase(found);
  }
  state_->modals.push_back({window, result});
  if (state_->pointerWindow && !belongsTo(state_->pointerWindow, window)) state_->pointerWindow = nullptr;
  if (FXWindow* grab = state_->grabWindow; grab && !belongsTo(grab, window)) grab->loseGrab();
}

void FXApp::doneModal(FXWindow* window) {
  std::erase_if(state_->modals, [&](const State::Modal& modal) { return modal.window == window; });
  if (FXWindow* front = getShownModalWindow()) front->getShell()->setFocus();
}

// Only the top of the stack counts. With dialog A and then its dialog B modal, A is held back as
// well until B is done.
bool FXApp::isHeldBack(const FXWindow& window) const {
  return !state_->modals.empty() && !belongsTo(&window, getModalWindow());
}

FXWindow* FXApp::getModalWindow() const { return state_->modals.empty() ? nullptr : state_->modals.back().window; }

// Unlike getModalWindow() this skips windows that are hidden or have no shell, since the focus
// can't go to them.
FXWindow* FXApp::getShownModalWindow() const {
  for (auto i = state_->modals.rbegin(); i != state_->modals.rend(); ++i) {
    if (i->window->shown() && i->window->getShell()) return i->window;
  }
  return nullptr;
}

// Runs a nested event loop until stopModal() stores an answer, the window is destroyed or the
// application exits. The last two give 0.
int FXApp::runModalForStub(FXWindow* window) {
  makeModal(window);
  const auto result = std::make_shared<std::optional<int>>();
  // makeModal() has just put this window last, so back() is its entry. The slot is shared because
  // the entry may be erased while the loop still reads it.
  state_->modals.back().result = result;
  // The window may be deleted meanwhile, which ends the loop as well.
  const FXWatch alive(window);
  // A destructor does the clean-up so that it also happens when an event throws. For a deleted
  // window there is nothing left to do.
  struct End {
    FXApp* app;
    const FXWatch& alive;
    ~End() {
      if (alive) app->doneModal(alive);
    }
  } end{this, alive};
  while (!*result && !state_->exiting) runOneEvent();
  return result->value_or(0);
}

// Here hiding the window ends the loop; stopModal() doesn't.
int FXApp::runModalWhileShown(FXWindow* window) {
  makeModal(window);
  const FXWatch alive(window);
  while (alive && window->shown() && !state_->exiting) runOneEvent();
  if (alive) doneModal(window);
  return 0;
}

void FXApp::stopModal(FXWindow* window, int result) {
  const auto found = std::ranges::find(state_->modals, window, &State::Modal::window);
  if (found == state_->modals.end()) return;
  // The first answer stays: a second call before the loop has ended changes nothing.
  if (found->result && !*found->result) *found->result = result;
  // The loop tests its condition only between events, so it is woken in case none is coming.
  wakeEventLoop();
}

void FXApp::beginSuperModeStub() {}
void FXApp::endSuperModeStub() {}

void FXApp::addShell(FXWindow* shell) { state_->shells.push_back(shell); }

void FXApp::destroyWindow(FXWindow* window) {
  if (window->grabbed()) window->ungrab();
  if (state_->pointerWindow == window) state_->pointerWindow = nullptr;
  if (state_->hotKeyWindow == window) state_->hotKeyWindow = nullptr;
  for (FXWindow*& owner : state_->clipboardOwner) {
    if (owner == window) owner = nullptr;
  }
  std::erase_if(state_->modals, [&](const State::Modal& modal) {
    if (modal.window != window) return false;
    // Without an answer the loop in runModalForStub() would go on waiting for a window that is
    // gone.
    if (modal.result && !*modal.result) *modal.result = 0;
    return true;
  });
}

void FXApp::windowGone(FXWindow* window) {
  FXApp::destroyWindow(window);
  std::erase(state_->shells, window);
  std::erase_if(state_->hotKeys, [&](const State::HotKey& key) { return key.window == window; });
  if (state_->mainWindow == window) state_->mainWindow = nullptr;
  // Shells that the window owned stay open without an owner; belongsTo() would otherwise follow a
  // dangling pointer.
  for (FXWindow* shell : state_->shells) {
    if (shell->getOwner() == window) shell->setOwner(nullptr);
  }
}

void FXApp::tellAll(FXWindow& window, unsigned type) {
  const FXWatch self(&window);
  for (std::size_t i = 0; i < window.children().size(); ++i) tellAll(*window.children()[i], type);
  if (self) window.handle(this, fxSelector(type, 0), nullptr);
  // The message may have deleted the window, so the watch is asked again. Only a window without
  // parent recalculates, once everything below it has been told.
  if (self && !window.getParent()) window.recalc();
}
