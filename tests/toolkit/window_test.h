// Real windows on Qt's offscreen platform, with keys and a mouse.
#pragma once

#include <gtest/gtest.h>

#include <QClipboard>
#include <QTest>
#include <QWindow>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_top_window.h"

/// Without a display of its own choice a test draws into memory.
inline const bool offscreen = qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qputenv("QT_QPA_PLATFORM", "offscreen");

/// Moves to a place in a window and presses there, the whole way through Qt's event system.
struct TestMouse {
  static QPoint place(const FXWindow& window, int x, int y) {
    return window.widget()->mapTo(window.widget()->window(), QPoint(x, y));
  }
  static QWindow* frame(const FXWindow& window) { return window.widget()->window()->windowHandle(); }

  static void click(const FXWindow& window, int x, int y, Qt::MouseButton button = Qt::LeftButton) {
    QTest::mouseClick(frame(window), button, {}, place(window, x, y));
  }
  static void click(const FXWindow& window) { click(window, window.getWidth() / 2, window.getHeight() / 2); }
  static void move(const FXWindow& window, int x, int y) { QTest::mouseMove(frame(window), place(window, x, y)); }
  static void press(const FXWindow& window, int x, int y) {
    QTest::mousePress(frame(window), Qt::LeftButton, {}, place(window, x, y));
  }
  static void release(const FXWindow& window, int x, int y) {
    QTest::mouseRelease(frame(window), Qt::LeftButton, {}, place(window, x, y));
  }
};

/// Not in the same millisecond as the key before: that is how a held key looks.
inline void strikeKey(QWindow* window, Qt::Key code, Qt::KeyboardModifiers modifiers = {}) {
  QTest::qSleep(2);
  QTest::keyClick(window, code, modifiers);
}

template <class App>
class WindowTestOf : public testing::Test {
 protected:
  WindowTestOf() { app.init(1, arguments_); }

  /// Lets everything happen that is due.
  void pump() {
    constexpr int most = 1000;
    int events = 0;
    while (events < most && app.runOneEvent(false)) ++events;
    EXPECT_LT(events, most) << "a window never comes to rest";
  }
  /// Shows a window and waits until it has the focus: under X that is the window manager's affair.
  void open(FXTopWindow& window) {
    window.create();
    window.show(PLACEMENT_SCREEN);
    for (int i = 1; !window.widget()->isActiveWindow(); ++i) {
      if (!app.runOneEvent(false)) QTest::qSleep(5);
      // Managers don't always believe a program that the user wants its window in front.
      if (i % 100 == 0) window.setFocus();
    }
    pump();
  }
  /// To the window that has the focus, or gets it yet.
  void key(Qt::Key code, Qt::KeyboardModifiers modifiers = {}) {
    const FXWindow* front = app.getShownModalWindow();
    while (!QGuiApplication::focusWindow() || (front && !front->widget()->isActiveWindow())) {
      if (!app.runOneEvent(false)) QTest::qSleep(5);
    }
    strikeKey(QGuiApplication::focusWindow(), code, modifiers);
    pump();
  }
  void click(const FXWindow& window) {
    TestMouse::click(window);
    pump();
  }

 private:
  char name_[5] = "test";
  char* arguments_[2] = {name_, nullptr};

 public:
  App app{u"Salvadex", u"Quorvex"};
};

using WindowTest = WindowTestOf<FXApp>;
