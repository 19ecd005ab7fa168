#include "platform/toolkit/fx_top_window.h"

#include <QIcon>
#include <QWidget>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_help.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_wstring.h"

namespace {

constexpr FXMapEntry topWindowMap[] = {
    fxMap<&FXTopWindow::onClose>(SEL_CLOSE, 0),
    fxMap<&FXTopWindow::onCmdHelp>(SEL_COMMAND, ID_HELP),
};

/// The frame that the window manager will draw isn't known before it has.
constexpr int frameWidth = 8;
constexpr int frameHeight = 40;

}  // namespace

FXIMPLEMENT(FXTopWindow, FXShell, topWindowMap)

FXTopWindow::FXTopWindow(FXApp* app, Common::WStringView title, std::uint32_t options, const FXRectangle& place,
                         FXPadding padding, FXSpacing spacing)
    : FXShell(app, nullptr, options, padding, spacing, place), title_(title) {}

FXTopWindow::FXTopWindow(FXWindow* owner, Common::WStringView title, std::uint32_t options, const FXRectangle& place,
                         FXPadding padding, FXSpacing spacing)
    : FXShell(owner->getApp(), owner, options, padding, spacing, place), title_(title) {}

int FXTopWindow::windowFlags() const {
  int flags = (getOwner() && getOwner() != getRoot() ? Qt::Dialog : Qt::Window) | Qt::CustomizeWindowHint;
  const std::uint32_t options = getOptions();
  if (options & DECOR_TITLE) flags |= Qt::WindowTitleHint | Qt::WindowSystemMenuHint;
  if (options & DECOR_MINIMIZE) flags |= Qt::WindowMinimizeButtonHint;
  if (options & DECOR_CLOSE) flags |= Qt::WindowCloseButtonHint;
  if ((options & DECOR_STRETCHABLE) && (options & DECOR_SHRINKABLE)) flags |= Qt::WindowMaximizeButtonHint;
  if (!(options & (DECOR_TITLE | DECOR_BORDER))) flags |= Qt::FramelessWindowHint;
  return flags;
}

void FXTopWindow::setTitle(Common::WStringView title) {
  title_ = title;
  if (widget()) widget()->setWindowTitle(FXWString(title_).toQString());
}

void FXTopWindow::setIcon(FXIcon* icon) {
  icon_ = icon;
  if (widget()) widget()->setWindowIcon(icon ? icon->toQIcon() : QIcon());
}

void FXTopWindow::create() {
  const bool first = !created();
  FXShell::create();
  if (!first) return;
  setTitle(title_);
  if (icon_) setIcon(icon_);
}

void FXTopWindow::position(int x, int y, int width, int height) {
  const FXRectangle screen = freeScreen();
  // Qt doesn't show a window without a size.
  FXShell::position(x, y, std::clamp(width, 1, screen.w - frameWidth), std::clamp(height, 1, screen.h - frameHeight));
  limitSize();
}

void FXTopWindow::limitSize() {
  if (!widget()) return;
  if (!(getOptions() & (DECOR_SHRINKABLE | DECOR_STRETCHABLE))) return widget()->setFixedSize(getWidth(), getHeight());
  const int width = std::min(getMinimalWidth(), getWidth());
  widget()->setMinimumSize(width, std::min(getMinimalHeight(getWidth()), getHeight()));
}

void FXTopWindow::show(std::uint32_t placement) {
  create();
  if (shown()) return restore();
  FXWindow* front = getApp()->getShownModalWindow();
  if (front && front != this) setOwner(front);

  const FXRectangle screen = freeScreen();
  int width = getWidth(), height = getHeight();
  if (width <= 1) width = std::min(getDefaultWidth(), screen.w - frameWidth);
  if (height <= 1) height = std::min(getDefaultHeight(width), screen.h - frameHeight);
  int x = getX(), y = getY();
  FXWindow* owner = getOwner();
  if (owner && owner->getShell() && owner->getShell()->created() && owner->isVisible()) {
    const FXShell* shell = owner->getShell();
    x = shell->getX() + (shell->getWidth() - width) / 2;
    y = shell->getY() + (shell->getHeight() - height) / 2;
  } else if (placement != PLACEMENT_DEFAULT) {
    x = screen.x + (screen.w - width) / 2;
    y = screen.y + (screen.h - height) / 2;
  }
  x = std::max(std::min(x, screen.x + screen.w - width - frameWidth / 2), screen.x + frameWidth / 2);
  y = std::max(std::min(y, screen.y + screen.h - height - frameWidth / 2), screen.y + frameHeight - frameWidth / 2);
  position(x, y, width, height);
  if (placement == PLACEMENT_MAXIMIZED) widget()->setWindowState(Qt::WindowMaximized);
  FXShell::show();
}

void FXTopWindow::minimize() {
  if (widget()) widget()->showMinimized();
}

void FXTopWindow::restore() {
  if (!widget()) return;
  widget()->setWindowState(widget()->windowState() & ~Qt::WindowMinimized);
  setFocus();
}

long FXTopWindow::onClose(FXObject*, FXSelector, void* data) {
  if (!tellTarget(SEL_CLOSE, data)) hide();
  return 1;
}

long FXTopWindow::onCmdHelp(FXObject*, FXSelector, void*) {
  HelpRequest request;
  request.owner = this;
  handle(this, fxSelector(SEL_COMMAND, ID_HELP_ID), &request.topic);
  return getApp()->showHelp(request);
}
