// The Qt widget under a window. It turns Qt's events into messages; what the window doesn't take goes on to Qt's class.
#pragma once

#include <QEvent>
#include <QWidget>

class FXWindow;

/// The keys and buttons held, by FXModifier.
std::uint32_t fxStateOf(Qt::KeyboardModifiers modifiers, Qt::MouseButtons buttons);

class FXHost {
 public:
  FXHost(FXWindow* window, bool plain) : window_(window), plain_(plain) {}
  virtual ~FXHost() = default;

  /// The host of a widget; null for one that Qt made itself.
  static FXHost* of(QObject* widget) { return dynamic_cast<FXHost*>(widget); }
  /// The nearest window around a widget: for the parts of Qt's controls, and for what they open.
  static FXWindow* windowOf(QWidget* widget);

  FXWindow* window() const { return window_; }
  bool isPlain() const { return plain_; }
  /// The window is gone, and the widget waits for Qt to delete it.
  void detach() { window_ = nullptr; }
  bool busy() const { return depth_ > 0; }
  static bool anyBusy() { return total_ > 0; }
  /// Lets Qt's class handle the event, and says whether it did.
  virtual bool passOn(QEvent* event) = 0;

 protected:
  /// Whether the event is dealt with.
  bool deliver(QEvent* event);

 private:
  bool dispatch(QEvent* event);
  bool key(QEvent* event);
  bool mouse(QEvent* event);
  void paint(QEvent* event);

  FXWindow* window_;
  const bool plain_;  // the window paints itself and sees the mouse; else Qt's class does
  int depth_ = 0;
  static inline int total_ = 0;
};

template <class Base>
class FXWidget final : public Base, public FXHost {
 public:
  template <class... Args>
  explicit FXWidget(FXWindow* window, Args&&... args)
      : Base(std::forward<Args>(args)...), FXHost(window, std::is_same_v<Base, QWidget>) {}

  bool passOn(QEvent* event) override {
    event->accept();
    return Base::event(event) && event->isAccepted();
  }

 protected:
  bool event(QEvent* event) override { return deliver(event) || Base::event(event); }
};
