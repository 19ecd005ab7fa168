/*
 * Builds Qt's menus from our entries each time they open. FXMenuPane::popup() creates the widget,
 * and fill() empties it, refreshes the entries and lets each visible one add itself by addTo(); a
 * cascade fills its own pane in the same way. The QActions last only until the next fill(), so
 * text, mark and data stay in the entries. A chosen action goes back to its entry, which tells the
 * target.
 */
#include "platform/toolkit/fx_menu.h"

#include <QActionGroup>
#include <QMenu>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_qt_label.h"
#include "platform/toolkit/fx_widget.h"
#include "platform/toolkit/fx_word_layout.h"

namespace {

constexpr FXMapEntry commandMap[] = {
    fxMap<&FXMenuCommand::onCmdCheck>(SEL_COMMAND, ID_CHECK),
    fxMap<&FXMenuCommand::onCmdUncheck>(SEL_COMMAND, ID_UNCHECK),
    fxMap<&FXMenuCommand::onCmdSetText>(SEL_COMMAND, ID_SETSTRINGVALUE),
};

constexpr FXMapEntry paneMap[] = {
    fxMap<&FXMenuPane::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXMenuPane::onKeyPress>(SEL_KEYRELEASE, 0),
};

}  // namespace

FXIMPLEMENT(FXMenuCommand, FXWindow, commandMap)
FXIMPLEMENT(FXMenuCascade, FXMenuCommand, {})
FXIMPLEMENT(FXMenuSeparator, FXMenuCommand, {})
FXIMPLEMENT(FXMenuPane, FXPopup, paneMap)

QString fxToQtLabel(Common::WStringView text) {
  QString label = FXWString(text).toQString();
  // Real ampersands are doubled before the mark becomes one. The other way round the hot key's own
  // ampersand would be doubled too and show as text.
  label.replace(QLatin1Char('&'), QLatin1String("&&"));
  return label.replace(QChar(fxHotKeyMark), QLatin1Char('&'));
}

FXMenuCommand::FXMenuCommand(FXComposite* pane, Common::WStringView text, FXIcon* icon, FXObject* target,
                             unsigned selector, std::uint32_t options)
    : FXWindow(pane, options), text_(text), icon_(icon) {
  setTarget(target);
  setSelector(selector);
}

void FXMenuCommand::addTo(QMenu& menu) {
  QAction* action = menu.addAction(fxToQtLabel(text_));
  action->setEnabled(isEnabled());
  if (icon_) action->setIcon(icon_->toQIcon());
  // Qt toggles a checkable action when it is chosen, but mark_ stays as it is and decides again at
  // the next fill().
  if (isChecked()) {
    action->setCheckable(true);
    action->setChecked(true);
    // An exclusive group makes Qt draw a radio mark. The group is the action's child and goes with
    // it.
    if (mark_ == Mark::radio) (new QActionGroup(action))->addAction(action);
  }
  // The action may outlive its entry, so the watch is asked before the entry is touched.
  QObject::connect(action, &QAction::triggered, [this, watch = std::make_shared<FXWatch>(this)] {
    if (*watch) callFromQt([this] { tellTarget(SEL_COMMAND, data_); });
  });
}

long FXMenuCommand::onCmdCheck(FXObject*, FXSelector, void*) {
  check();
  return 1;
}

long FXMenuCommand::onCmdUncheck(FXObject*, FXSelector, void*) {
  uncheck();
  return 1;
}

long FXMenuCommand::onCmdSetText(FXObject*, FXSelector, void* data) {
  setText(*static_cast<const Common::WString*>(data));
  return 1;
}

void FXMenuCascade::addTo(QMenu& menu) {
  if (!popup_) return;
  // fill() needs the widget that create() makes. It also descends into cascades, so a pane must
  // never hang below itself.
  popup_->create();
  QMenu* inner = popup_->fill();
  inner->setTitle(fxToQtLabel(getText()));
  menu.addMenu(inner)->setEnabled(isEnabled());
}

void FXMenuSeparator::addTo(QMenu& menu) { menu.addSeparator(); }

std::unique_ptr<QWidget> FXMenuPane::makeWidget() {
  auto widget = std::make_unique<FXWidget<QMenu>>(this);
  QObject::connect(widget.get(), &QMenu::aboutToHide, [this] {
    setFlag(FLAG_SHOWN, false);
    getApp()->refresh();  // its button looks different now
  });
  return widget;
}

QMenu* FXMenuPane::fill() {
  auto* menu = dynamic_cast<QMenu*>(widget());
  menu->clear();
  // Must come before the loop: addTo() copies text, mark and enabled state into the actions.
  refresh(~std::uint32_t{0});
  for (FXWindow* child : children()) {
    auto* command = dynamic_cast<FXMenuCommand*>(child);
    if (command && command->shown()) command->addTo(*menu);
  }
  return menu;
}

void FXMenuPane::popup(int x, int y, int, int) {
  create();
  QMenu* menu = fill();
  // An empty menu must not set FLAG_SHOWN, as there would be no aboutToHide to clear it.
  if (menu->isEmpty()) return;
  setFlag(FLAG_SHOWN);
  menu->popup(QPoint(x, y));
}

void FXMenuPane::popdown() {
  if (widget()) widget()->close();
}

void FXMenuPane::show() {
  int x = 0, y = 0;
  std::uint32_t state = 0;
  getRoot()->getCursorPosition(x, y, state);
  popup(x, y);
}

long FXMenuPane::onKeyPress(FXObject*, FXSelector, void* data) {
  passToQt(static_cast<const FXEvent*>(data));
  return 1;
}
