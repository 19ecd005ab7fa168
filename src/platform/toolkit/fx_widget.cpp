#include "platform/toolkit/fx_widget.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QStyleHints>
#include <QWheelEvent>

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_window.h"
#include "platform/toolkit/fx_wstring.h"

namespace {

std::uint32_t keyCode(const QKeyEvent& event) {
  struct Key {
    int qt;
    std::uint32_t code, keypad;
  };
  static constexpr Key keys[] = {
      {Qt::Key_Escape, KEY_Escape, KEY_Escape},
      {Qt::Key_Tab, KEY_Tab, KEY_Tab},
      {Qt::Key_Backtab, KEY_Tab, KEY_Tab},
      {Qt::Key_Backspace, KEY_BackSpace, KEY_BackSpace},
      {Qt::Key_Return, KEY_Return, KEY_KP_Enter},
      {Qt::Key_Enter, KEY_KP_Enter, KEY_KP_Enter},
      {Qt::Key_Insert, KEY_Insert, KEY_KP_Insert},
      {Qt::Key_Delete, KEY_Delete, KEY_KP_Delete},
      {Qt::Key_Home, KEY_Home, KEY_KP_Home},
      {Qt::Key_End, KEY_End, KEY_KP_End},
      {Qt::Key_Left, KEY_Left, KEY_KP_Left},
      {Qt::Key_Up, KEY_Up, KEY_KP_Up},
      {Qt::Key_Right, KEY_Right, KEY_KP_Right},
      {Qt::Key_Down, KEY_Down, KEY_KP_Down},
      {Qt::Key_PageUp, KEY_Page_Up, KEY_KP_Page_Up},
      {Qt::Key_PageDown, KEY_Page_Down, KEY_KP_Page_Down},
      {Qt::Key_Menu, KEY_Menu, KEY_Menu},
      {Qt::Key_Shift, KEY_Shift_L, KEY_Shift_L},
      {Qt::Key_Control, KEY_Control_L, KEY_Control_L},
      {Qt::Key_Alt, KEY_Alt_L, KEY_Alt_L},
      {Qt::Key_Plus, '+', KEY_KP_Add},
      {Qt::Key_Minus, '-', KEY_KP_Subtract},
      {Qt::Key_Asterisk, '*', KEY_KP_Multiply},
      {Qt::Key_Slash, '/', KEY_KP_Divide},
  };
  const bool keypad = event.modifiers() & Qt::KeypadModifier;
  for (const Key& key : keys) {
    if (key.qt == event.key()) return keypad ? key.keypad : key.code;
  }
  if (event.key() >= Qt::Key_F1 && event.key() <= Qt::Key_F12) return KEY_F1 + (event.key() - Qt::Key_F1);
  return event.key() < 0x10000 ? QChar(event.key()).toLower().unicode() : 0;
}

}  // namespace

std::uint32_t fxStateOf(Qt::KeyboardModifiers modifiers, Qt::MouseButtons buttons) {
  std::uint32_t state = 0;
  if (modifiers & Qt::ShiftModifier) state |= SHIFTMASK;
  if (modifiers & Qt::ControlModifier) state |= CONTROLMASK;
  if (modifiers & Qt::AltModifier) state |= ALTMASK;
  if (buttons & Qt::LeftButton) state |= LEFTBUTTONMASK;
  if (buttons & Qt::MiddleButton) state |= MIDDLEBUTTONMASK;
  if (buttons & Qt::RightButton) state |= RIGHTBUTTONMASK;
  return state;
}

FXWindow* FXHost::windowOf(QWidget* widget) {
  for (; widget; widget = widget->parentWidget()) {
    if (const FXHost* host = of(widget); host && host->window_) return host->window_;
  }
  return nullptr;
}

bool FXHost::deliver(QEvent* event) {
  if (!window_) return false;
  bool done = false;
  ++depth_;
  ++total_;
  window_->getApp()->guard([&] { done = dispatch(event); });
  --depth_;
  --total_;
  return done;
}

bool FXHost::dispatch(QEvent* event) {
  switch (event->type()) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      return key(event);
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove:
      return mouse(event);
    case QEvent::Wheel: {
      const auto& wheel = static_cast<const QWheelEvent&>(*event);
      if (!plain_ && passOn(event)) return true;
      for (FXWindow* window = window_; window; window = window->getParent()) {
        if (window->scrollWheel(wheel.angleDelta().x(), wheel.angleDelta().y())) break;
      }
      return true;
    }
    case QEvent::Enter:
    case QEvent::Leave: {
      const bool enter = event->type() == QEvent::Enter;
      window_->pointerOver(enter);
      FXEvent out;
      out.type = enter ? SEL_ENTER : SEL_LEAVE;
      window_->handle(window_, fxSelector(out.type, 0), &out);
      return plain_;
    }
    case QEvent::FocusIn:
    case QEvent::FocusOut: {
      const bool in = event->type() == QEvent::FocusIn;
      window_->setFlag(FLAG_FOCUSED, in);
      FXEvent out;
      out.type = in ? SEL_FOCUSIN : SEL_FOCUSOUT;
      window_->handle(window_, fxSelector(out.type, 0), &out);
      return plain_;
    }
    case QEvent::Paint:
      if (!plain_) return false;
      paint(event);
      return true;
    case QEvent::Hide:
      if (window_->grabbed()) window_->loseGrab();
      return false;
    case QEvent::Close:
    case QEvent::Move:
    case QEvent::Resize:
    case QEvent::ScreenChangeInternal:
      return window_->frameEvent(event);
    case QEvent::ContextMenu:
    case QEvent::ToolTip:
      // The press of the right button and the update pass have their own way.
      return plain_ || event->type() == QEvent::ToolTip;
    default:
      return false;
  }
}

bool FXHost::key(QEvent* event) {
  const auto& source = static_cast<const QKeyEvent&>(*event);
  FXEvent out;
  out.type = event->type() == QEvent::KeyPress ? SEL_KEYPRESS : SEL_KEYRELEASE;
  out.time = static_cast<std::uint32_t>(source.timestamp());
  out.state = fxStateOf(source.modifiers(), QGuiApplication::mouseButtons());
  if (source.key() == Qt::Key_Backtab) out.state |= SHIFTMASK;
  out.code = keyCode(source);
  out.text = FXWString(source.text());
  out.source = event;

  window_->getApp()->refresh();
  if (window_->pressHotKey(out)) return true;
  // Whom a handler destroys hears no more.
  FXWatch window(window_);
  while (window && window->handle(window_, fxSelector(out.type, 0), &out) == 0) {
    if (!window) break;
    window = window->getParent();
  }
  return true;
}

bool FXHost::mouse(QEvent* event) {
  const auto& source = static_cast<const QMouseEvent&>(*event);
  FXApp* app = window_->getApp();
  FXEvent out;
  out.time = static_cast<std::uint32_t>(source.timestamp());
  out.state = fxStateOf(source.modifiers(), source.buttons());
  out.x = source.position().toPoint().x();
  out.y = source.position().toPoint().y();
  out.rootX = source.globalPosition().toPoint().x();
  out.rootY = source.globalPosition().toPoint().y();
  out.source = event;

  FXClick& click = app->state_->click;
  const bool press = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
  const int button = source.button() == Qt::LeftButton     ? 0
                     : source.button() == Qt::MiddleButton ? 1
                     : source.button() == Qt::RightButton  ? 2
                                                           : -1;
  if (press) {
    const bool near = std::abs(click.rootX - out.rootX) < 5 && std::abs(click.rootY - out.rootY) < 5;
    const bool soon =
        out.time - click.time < static_cast<std::uint32_t>(QGuiApplication::styleHints()->mouseDoubleClickInterval());
    // Qt reports the second press as a double click and the third as a first one.
    if (event->type() == QEvent::MouseButtonDblClick) {
      click.count = 2;
    } else {
      click.count = click.count == 2 && click.window == window_ && click.button == button && near && soon ? 3 : 1;
    }
    click.window = window_;
    click.button = button;
    click.time = out.time;
    click.x = out.x;
    click.y = out.y;
    click.rootX = out.rootX;
    click.rootY = out.rootY;
    click.moved = false;
  } else if (std::abs(click.rootX - out.rootX) + std::abs(click.rootY - out.rootY) >=
             QGuiApplication::styleHints()->startDragDistance()) {
    click.moved = true;
  }
  out.clickX = click.x;
  out.clickY = click.y;
  out.clickCount = click.count;
  out.moved = click.moved;

  if (event->type() == QEvent::MouseMove) {
    out.type = SEL_MOTION;
    if (!window_->underCursor()) window_->pointerOver(true);
    app->refresh();
    if (!plain_) return false;
    window_->handle(window_, fxSelector(SEL_MOTION, 0), &out);
    return true;
  }
  app->refresh();
  if (button < 0 || !plain_) return plain_;
  out.code = button + 1;
  out.type = SEL_LEFTBUTTONPRESS + 2 * button + (press ? 0 : 1);
  const FXWatch window(window_);
  window_->handle(window_, fxSelector(out.type, 0), &out);
  if (!press && window && source.buttons() == Qt::NoButton) window->ungrab();
  return true;
}

void FXHost::paint(QEvent* event) {
  auto* widget = dynamic_cast<QWidget*>(this);
  const QRegion& region = static_cast<QPaintEvent*>(event)->region();
  FXDC dc(*widget, FXRegion(region));
  window_->paint(dc, FXRectangle::fromQRect(region.boundingRect()));
}
