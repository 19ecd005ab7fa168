/*
 * Gives the root window the primary screen's geometry, or leaves it alone when there is none.
 */
#include "platform/toolkit/fx_root_window.h"

#include <QGuiApplication>
#include <QScreen>

#include "platform/toolkit/fx_rectangle.h"

FXIMPLEMENT(FXRootWindow, FXComposite, {})

void FXRootWindow::measure() {
  if (const QScreen* screen = QGuiApplication::primaryScreen()) setPlace(FXRectangle::fromQRect(screen->geometry()));
}
