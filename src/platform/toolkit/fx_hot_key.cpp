/*
 * Finds the letter behind a caption's mark and passes Alt with that letter to a window that
 * registered it. The registrations lie in the application's state, as does the window that took
 * the last press, so that the release reaches the same one.
 */
#include "platform/toolkit/fx_hot_key.h"

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_word_layout.h"

std::uint32_t fxparsehotkey(Common::WStringView text) {
  const std::size_t mark = text.find(fxHotKeyMark);
  // A mark at the very end has no letter behind it.
  if (mark == Common::npos || mark + 1 >= text.size()) return 0;
  return QChar(text[mark + 1]).toLower().unicode();
}

void FXWindow::addHotKey(std::uint32_t code) { getApp()->state_->hotKeys.push_back({this, code}); }

// Takes out equal entries together, so a key added twice is gone after one call.
void FXWindow::removeHotKey(std::uint32_t code) {
  std::erase_if(getApp()->state_->hotKeys,
                [&](const FXApp::State::HotKey& key) { return key.window == this && key.code == code; });
}

bool FXWindow::pressHotKey(FXEvent& event) {
  FXWindow*& pressed = getApp()->state_->hotKeyWindow;
  if (event.type == SEL_KEYRELEASE) {
    // Alt may be released first.
    FXWindow* window = std::exchange(pressed, nullptr);
    return window && window->handle(this, fxSelector(SEL_KEYRELEASE, ID_HOTKEY), &event);
  }
  if (!(event.state & ALTMASK) || event.state & CONTROLMASK) return false;
  for (const FXApp::State::HotKey& key : getApp()->state_->hotKeys) {
    if (key.code != event.code || key.window->getShell() != getShell()) continue;
    if (!key.window->isVisible() || !key.window->isEnabled()) continue;
    pressed = key.window;
    pressed->handle(this, fxSelector(SEL_KEYPRESS, ID_HOTKEY), &event);
    return true;
  }
  return false;
}
