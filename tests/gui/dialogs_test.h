// Dialogs that are answered from inside their own loops, with keys and the mouse.
#pragma once

#include <optional>

#include "gui/app_test.h"
#include "gui/dialogs/fxq_message_box.h"
#include "toolkit/listener.h"

class DialogsTest : public AppTestOf<FXQuorvexApp> {
 protected:
  using Steps = std::vector<std::function<void()>>;

  /// Runs something that doesn't come back before the last step has answered it.
  template <class F>
  auto answer(const F& function, Steps steps) {
    Listener driver;
    std::size_t next = 0;
    std::optional<FXWindow*> busy;  // the dialog that a step is still working on
    driver.answer = [&](unsigned, unsigned, void*) {
      pump();
      FXWindow* const front = app.getShownModalWindow();
      const bool hasFocus = !front || front->widget()->isActiveWindow();  // under X it comes later
      if (!hasFocus || (busy && (!front || front == *busy))) {
        // The keys of that step are on their way. Only a dialog that they have opened may be answered meanwhile.
        app.addTimeout(&driver, 1, 5);
        return 1;
      }
      const std::size_t step = next++;
      if (next < steps.size()) app.addTimeout(&driver, 1, 5);
      const auto before = std::exchange(busy, front);
      steps[step]();
      busy = before;
      return 1;
    };
    app.addTimeout(&driver, 1, 5);
    return function();
  }
  void press(Qt::Key code, Qt::KeyboardModifiers modifiers = {}) {
    ASSERT_NE(QGuiApplication::focusWindow(), nullptr);
    strikeKey(QGuiApplication::focusWindow(), code, modifiers);
  }
  std::function<void()> pressing(Qt::Key code, Qt::KeyboardModifiers modifiers = {}) {
    return [=, this] { press(code, modifiers); };
  }
  void waitFor(const std::function<bool()>& what) {
    while (!what()) app.runOneEvent();
  }

  static FXButton* findButton(const FXWindow& window, Common::WStringView text) {
    for (FXWindow* child : window.children()) {
      auto* button = dynamic_cast<FXButton*>(child);
      if (button && button->getText() == text) return button;
      if (FXButton* inside = findButton(*child, text)) return inside;
    }
    return nullptr;
  }
};
