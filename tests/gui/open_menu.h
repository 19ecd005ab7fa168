// Answers the menu that is open over a window.
#pragma once

#include <QAction>
#include <QMenu>

#include "platform/toolkit/fx_wstring.h"
#include "toolkit/window_test.h"

inline void chooseInMenu(Common::WStringView text, const FXTopWindow& window) {
  auto* menu = dynamic_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_NE(menu, nullptr);
  for (QAction* action : menu->actions()) {
    if (action->text() != FXWString(text).toQString()) continue;
    menu->setActiveAction(action);
    QTest::qSleep(2);  // else it may look like a key that is held
    QTest::keyClick(menu, Qt::Key_Return);
  }
  menu->close();
  window.widget()->activateWindow();
  window.getApp()->runWhileEvents();
}
