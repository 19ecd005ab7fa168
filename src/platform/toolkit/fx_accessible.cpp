/*
 * Tells Qt's accessibility layer about the toolkit's windows and brings presses back from it. The
 * factory wraps each plain host widget in a Window, which reads role, name and state from the
 * FXWindow behind it and makes an Item for a row when asked. Child numbers put the items first and
 * the real child widgets after them, and accessibleFocus() relies on that order. A press is queued
 * by postAccessiblePress() and ends in accessiblePress() with the item's index, or -1 for the
 * window itself.
 */
#include "platform/toolkit/fx_accessible.h"

#include <QAccessibleWidget>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_widget.h"

namespace {

// Role of the window as a whole. Kinds without a case here, such as header and none, are told as a
// plain pane; the columns of a header still get their own role from itemRole().
QAccessible::Role roleOf(FXAccessibleRole role) {
  switch (role) {
    case FXAccessibleRole::text:
      return QAccessible::StaticText;
    case FXAccessibleRole::button:
      return QAccessible::Button;
    case FXAccessibleRole::radioButton:
      return QAccessible::RadioButton;
    case FXAccessibleRole::checkBox:
      return QAccessible::CheckBox;
    case FXAccessibleRole::edit:
      return QAccessible::EditableText;
    case FXAccessibleRole::progress:
      return QAccessible::ProgressBar;
    case FXAccessibleRole::slider:
      return QAccessible::Slider;
    case FXAccessibleRole::list:
      return QAccessible::List;
    case FXAccessibleRole::tree:
      return QAccessible::Tree;
    case FXAccessibleRole::menu:
      return QAccessible::PopupMenu;
    case FXAccessibleRole::dialog:
      return QAccessible::Dialog;
    default:
      return QAccessible::Pane;
  }
}

// Role of one item, chosen by the kind of window it lies in: the items of a tree are tree items,
// those of a text are links. A list has no case and takes the default.
QAccessible::Role itemRole(FXAccessibleRole role) {
  switch (role) {
    case FXAccessibleRole::tree:
      return QAccessible::TreeItem;
    case FXAccessibleRole::header:
      return QAccessible::ColumnHeader;
    case FXAccessibleRole::menu:
      return QAccessible::MenuItem;
    case FXAccessibleRole::text:
      return QAccessible::Link;
    default:
      return QAccessible::ListItem;
  }
}

/// A row or block of a window: it is asked for anew each time, so that it never tells of what is gone.
class Item : public QAccessibleInterface, public QAccessibleActionInterface {
 public:
  Item(FXWindow* window, int index) : window_(window), index_(index) {}

  // An index can outlive its row: with 5 rows Item 4 is valid, with 3 left it is not, and it is
  // valid again when the rows come back.
  bool isValid() const override { return window_ && window_->created() && index_ < window_->accessibleItemCount(); }
  QObject* object() const override { return nullptr; }
  QAccessibleInterface* parent() const override {
    return window_ ? QAccessible::queryAccessibleInterface(window_->widget()) : nullptr;
  }
  QAccessibleInterface* child(int) const override { return nullptr; }
  QAccessibleInterface* childAt(int, int) const override { return nullptr; }
  int childCount() const override { return 0; }
  int indexOfChild(const QAccessibleInterface*) const override { return -1; }

  QString text(QAccessible::Text kind) const override {
    return isValid() && kind == QAccessible::Name ? FXWString(item().text).toQString() : QString();
  }
  void setText(QAccessible::Text, const QString&) override {}
  QRect rect() const override {
    if (!isValid()) return {};
    const FXAccessibleItem shown = item();
    int x = shown.x, y = shown.y;
    // Items give their place in the window's own coordinates while Qt wants those of the screen; x
    // and y are changed in place.
    window_->clientToScreen(x, y);
    return {x, y, shown.width, shown.height};
  }
  QAccessible::Role role() const override {
    return isValid() ? itemRole(window_->accessibleRole()) : QAccessible::NoRole;
  }
  QAccessible::State state() const override {
    QAccessible::State state;
    if (!isValid()) {
      state.invalid = true;
      return state;
    }
    const FXAccessibleItem shown = item();
    state.invisible = shown.width <= 0 || shown.height <= 0;
    state.selectable = shown.selectable;
    state.selected = shown.selected;
    state.focusable = shown.enabled;
    // A row may keep its focus mark while the keyboard is elsewhere, so the window has to have the
    // focus too.
    state.focused = shown.focused && window_->hasFocus();
    state.disabled = !shown.enabled;
    state.checkable = shown.checkable;
    state.checked = shown.checked;
    state.checkStateMixed = shown.partlyChecked;
    state.expandable = shown.expandable;
    // What can't be expanded is neither expanded nor collapsed, or a leaf would be announced as a
    // closed branch.
    state.expanded = shown.expandable && shown.expanded;
    state.collapsed = shown.expandable && !shown.expanded;
    return state;
  }

  void* interface_cast(QAccessible::InterfaceType type) override {
    // The cast is needed: with two base classes the action part lies at another address, and Qt
    // turns the void pointer straight back into that type.
    return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
  }
  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString& action) override {
    if (isValid() && action == pressAction()) window_->postAccessiblePress(index_);
  }
  QStringList keyBindingsForAction(const QString&) const override { return {}; }

 private:
  FXAccessibleItem item() const { return window_->accessibleItem(index_); }

  FXWatch window_;
  const int index_;
};

class Window : public QAccessibleWidget {
 public:
  explicit Window(QWidget* widget, const FXHost* host) : QAccessibleWidget(widget), host_(host) {}
  ~Window() override {
    // Registered interfaces belong to Qt's cache, so they are deleted by id; otherwise they would
    // stay there after this object.
    for (const QAccessible::Id id : items_) QAccessible::deleteAccessibleInterface(id);
  }

  QAccessible::Role role() const override { return owner() ? roleOf(owner()->accessibleRole()) : QAccessible::NoRole; }

  QString text(QAccessible::Text kind) const override {
    if (!owner()) return {};
    if (kind == QAccessible::Name) return FXWString(owner()->accessibleName()).toQString();
    if (kind == QAccessible::Value) return FXWString(owner()->accessibleValue()).toQString();
    if (kind == QAccessible::Description) {
      const auto* label = dynamic_cast<const FXLabel*>(owner());
      // The tip of a button without a text is its name.
      if (label && !label->getTipText().empty() && label->getTipText() != owner()->accessibleName())
        return FXWString(label->getTipText()).toQString();
      // Without a tip that says more than the name, the description is the help text the shell has
      // for this window; outside a shell it is empty.
      const FXShell* shell = owner()->getShell();
      return shell ? FXWString(shell->getHelpText(owner())).toQString() : QString();
    }
    return {};
  }

  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    if (!owner()) return state;
    state.disabled = !owner()->isEnabled();
    state.focusable = owner()->canFocus();
    state.focused = owner()->hasFocus();
    // Index -1 asks about the window as a whole, not about a row.
    const FXAccessibleItem own = owner()->accessibleItem(-1);
    state.checkable = own.checkable;
    state.checked = own.checked;
    return state;
  }

  int childCount() const override { return itemCount() + QAccessibleWidget::childCount(); }
  // With 3 items and 2 child widgets, index 1 is an item and index 4 is widget 1. Items are
  // registered in order up to the wanted one, so items_[i] is the item with index i: asking first
  // for 2 makes 0, 1 and 2. Ids stay when rows go, and the Item then reports itself as invalid.
  QAccessibleInterface* child(int index) const override {
    if (index < 0) return nullptr;
    if (index >= itemCount()) return QAccessibleWidget::child(index - itemCount());
    while (static_cast<int>(items_.size()) <= index) {
      items_.push_back(QAccessible::registerAccessibleInterface(new Item(owner(), static_cast<int>(items_.size()))));
    }
    return QAccessible::accessibleInterface(items_[index]);
  }
  // The reverse of child(): widget 1 behind 3 items gives 4. Qt's -1 for an unknown child is
  // passed on unchanged, since adding 3 would turn it into item 2.
  int indexOfChild(const QAccessibleInterface* child) const override {
    for (std::size_t i = 0; i < items_.size(); ++i) {
      if (QAccessible::accessibleInterface(items_[i]) == child) return static_cast<int>(i);
    }
    const int index = QAccessibleWidget::indexOfChild(child);
    return index < 0 ? index : index + itemCount();
  }
  // Items are tried before child widgets, and the first whose screen rectangle holds the point
  // wins.
  QAccessibleInterface* childAt(int x, int y) const override {
    for (int i = 0; i < itemCount(); ++i) {
      if (child(i)->rect().contains(x, y)) return child(i);
    }
    return QAccessibleWidget::childAt(x, y);
  }

  QStringList actionNames() const override {
    if (!owner() || !owner()->isEnabled()) return {};
    switch (owner()->accessibleRole()) {
      case FXAccessibleRole::button:
        return {pressAction()};
      case FXAccessibleRole::checkBox:
      case FXAccessibleRole::radioButton:
        return {toggleAction(), pressAction()};
      default:
        return QAccessibleWidget::actionNames();
    }
  }
  void doAction(const QString& action) override {
    // Both names lead to the same queued press, so offering two actions for a check box doesn't
    // mean two behaviours.
    if (owner() && (action == pressAction() || action == toggleAction())) return owner()->postAccessiblePress(-1);
    QAccessibleWidget::doAction(action);
  }

 private:
  // host_ is a bare pointer, so isValid() has to be asked first: Qt answers false once the widget
  // is gone, and the host is then left alone.
  FXWindow* owner() const { return isValid() ? host_->window() : nullptr; }
  int itemCount() const { return owner() ? owner()->accessibleItemCount() : 0; }

  const FXHost* host_;
  mutable std::vector<QAccessible::Id> items_;
};

// Qt asks this about objects of many kinds. Null leaves the object to other factories and to Qt's
// own handling.
QAccessibleInterface* makeInterface(const QString&, QObject* object) {
  const FXHost* host = FXHost::of(object);
  return host && host->isPlain() ? new Window(static_cast<QWidget*>(object), host) : nullptr;
}

}  // namespace

void fxInstallAccessibility() { QAccessible::installFactory(makeInterface); }

FXAccessibleRole FXWindow::accessibleRole() const { return FXAccessibleRole::none; }

Common::WString FXWindow::accessibleName() const {
  if (!accessibleName_.empty()) return accessibleName_;
  if (Common::WString text = getText(); !text.empty()) return text;
  return canFocus() ? captionName() : Common::WString();
}

// Looks through the earlier siblings, nearest first, for a shown text that can't take the focus.
// With label A, label B and then the field, B wins, or A if B is hidden or empty. Because a
// candidate can't take the focus, the accessibleName() above doesn't send it back here, so the
// search can't run in circles.
Common::WString FXWindow::captionName() const {
  if (!accessibleName_.empty()) return accessibleName_;
  // The caption stands in front, or in front of the frame that begins with the control or scrolls it.
  for (const FXWindow* window = this; window; window = window->parent_) {
    for (const FXWindow* before = window->getPrev(); before; before = before->getPrev()) {
      if (before->accessibleRole() != FXAccessibleRole::text || before->canFocus() || !before->shown()) continue;
      if (Common::WString caption = before->accessibleName(); !caption.empty()) return caption;
    }
    // Goes up a level when nothing stands before the window or its parent scrolls it. For the
    // second control in a frame the search ends here, as a caption before the frame would belong
    // to the first.
    if (window->getPrev() && !dynamic_cast<const FXScrollArea*>(window->parent_)) break;
  }
  return {};
}

FXAccessibleItem FXWindow::accessibleItem(int) const { return {}; }
void FXWindow::accessiblePress(int) {}

// The reader waits until its call is back, and a press may open a dialog.
void FXWindow::postAccessiblePress(int index) {
  // The window may be destroyed before the queued call runs, so the call holds a watch, and the
  // conditions are tested then, not now.
  const auto pressed = std::make_shared<FXWatch>(this);
  const auto press = [pressed, index] {
    FXWindow* window = *pressed;
    if (!window || !window->isEnabled() || !window->isVisible() || window->getApp()->isHeldBack(*window)) return;
    // -1 for the window itself passes even without items; a row that has gone since is dropped, as
    // index 4 is with 3 items left.
    if (index < window->accessibleItemCount()) window->callFromQt([=] { window->accessiblePress(index); });
  };
  QMetaObject::invokeMethod(QCoreApplication::instance(), press, Qt::QueuedConnection);
}

void FXWindow::accessibleFocus(int item) {
  if (!QAccessible::isActive() || !widget_) return;
  QAccessibleEvent event(widget_.get(), QAccessible::Focus);
  // The item's index serves as child number as it is, because Window counts its items first.
  event.setChild(item);
  QAccessible::updateAccessibility(&event);
}

void FXWindow::accessibleValueChanged() {
  if (!QAccessible::isActive() || !widget_) return;
  // The value is read here, so this has to be called after the change.
  QAccessibleValueChangeEvent event(widget_.get(), FXWString(accessibleValue()).toQString());
  QAccessible::updateAccessibility(&event);
}
