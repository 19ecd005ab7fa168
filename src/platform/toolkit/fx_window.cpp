#include "platform/toolkit/fx_window.h"

#include <QApplication>
#include <QCursor>

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_widget.h"

namespace {

Qt::CursorShape cursorShape(int cursor) {
  switch (cursor) {
    case CURSOR_LINK:
      return Qt::PointingHandCursor;
    case CURSOR_HSPLIT:
      return Qt::SplitHCursor;
    case CURSOR_MOVE:
      return Qt::SizeAllCursor;
    case CURSOR_HAND:
      return Qt::OpenHandCursor;
    default:
      return Qt::ArrowCursor;
  }
}

constexpr FXMapEntry windowMap[] = {
    fxMap<&FXWindow::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXWindow::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXWindow::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXWindow::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXWindow::onMiddleBtnPress>(SEL_MIDDLEBUTTONPRESS, 0),
    fxMap<&FXWindow::onMiddleBtnRelease>(SEL_MIDDLEBUTTONRELEASE, 0),
    fxMap<&FXWindow::onRightBtnPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXWindow::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXWindow::onMotion>(SEL_MOTION, 0),
    fxMap<&FXWindow::onEnter>(SEL_ENTER, 0),
    fxMap<&FXWindow::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXWindow::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXWindow::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&FXWindow::onFocusSelf>(SEL_FOCUS_SELF, 0),
    fxMap<&FXWindow::onUngrabbed>(SEL_UNGRABBED, 0),
    fxMap<&FXWindow::onClipboardLost>(SEL_CLIPBOARD_LOST, 0),
    fxMap<&FXWindow::onClipboardGained>(SEL_CLIPBOARD_GAINED, 0),
    fxMap<&FXWindow::onClipboardRequest>(SEL_CLIPBOARD_REQUEST, 0),
    fxMap<&FXWindow::onSelectionLost>(SEL_SELECTION_LOST, 0),
    fxMap<&FXWindow::onSelectionGained>(SEL_SELECTION_GAINED, 0),
    fxMap<&FXWindow::onSelectionRequest>(SEL_SELECTION_REQUEST, 0),
    fxMap<&FXWindow::onUpdate>(SEL_UPDATE, 0),
    fxMap<&FXWindow::onDocumentChanged>(SEL_CHANGED, ID_DOCUMENT),
    fxMap<&FXWindow::onParentShown>(SEL_COMMAND, ID_PARENTSHOWN),
    fxMap<&FXWindow::onDisplayChanged>(SEL_DISPLAY_CHANGED, 0),
    fxMap<&FXWindow::onSettingChanged>(SEL_SETTING_CHANGED, 0),
    fxMap<&FXWindow::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
    fxMap<&FXWindow::onQueryHelpText>(SEL_COMMAND, ID_HELP_TEXT),
    fxMap<&FXWindow::onCmdShow>(SEL_COMMAND, ID_SHOW),
    fxMap<&FXWindow::onCmdHide>(SEL_COMMAND, ID_HIDE),
    fxMap<&FXWindow::onCmdToggleShown>(SEL_COMMAND, ID_TOGGLESHOWN),
    fxMap<&FXWindow::onUpdToggleShown>(SEL_UPDATE, ID_TOGGLESHOWN),
    fxMap<&FXWindow::onCmdEnable>(SEL_COMMAND, ID_ENABLE),
    fxMap<&FXWindow::onCmdDisable>(SEL_COMMAND, ID_DISABLE),
};

}  // namespace

FXIMPLEMENT(FXId, FXObject, {})
FXIMPLEMENT(FXWindow, FXId, windowMap)

FXWatch::FXWatch(FXWindow* window) { *this = window; }

FXWatch::~FXWatch() { *this = nullptr; }

FXWatch& FXWatch::operator=(FXWindow* window) {
  if (window_ == window) return *this;
  if (window_) {
    FXWatch** link = &window_->watches_;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
  }
  window_ = window;
  if (window_) next_ = std::exchange(window_->watches_, this);
  return *this;
}

FXWindow::FXWindow(FXComposite* parent, std::uint32_t options, int x, int y, int width, int height)
    : FXId(parent->getApp()),
      parent_(parent),
      owner_(parent),
      options_(options),
      x_(x),
      y_(y),
      width_(width),
      height_(height) {
  flags_ |= FLAG_SHOWN;
  parent_->children_.push_back(this);
  parent_->recalc();
}

FXWindow::FXWindow(FXApp* app, FXWindow* owner, std::uint32_t options, int x, int y, int width, int height)
    : FXId(app), owner_(owner), options_(options), x_(x), y_(y), width_(width), height_(height) {}

FXWindow::~FXWindow() {
  while (!children_.empty()) delete children_.back();
  // Only this class's own part is left of the object: derived classes have taken their things down themselves.
  FXWindow::destroy();
  if (parent_) {
    std::erase(parent_->children_, this);
    parent_->recalc();
  }
  if (getApp()) getApp()->windowGone(this);
  while (watches_) *watches_ = nullptr;
}

FXShell* FXWindow::getShell() {
  FXWindow* window = this;
  while (window->parent_) window = window->parent_;
  return dynamic_cast<FXShell*>(window);
}

FXWindow* FXWindow::getRoot() const { return getApp() ? getApp()->getRootWindow() : nullptr; }

FXWindow* FXWindow::getNext() const {
  if (!parent_) return nullptr;
  const auto i = std::ranges::find(parent_->children_, this);
  return i + 1 == parent_->children_.end() ? nullptr : i[1];
}

FXWindow* FXWindow::getPrev() const {
  if (!parent_ || parent_->children_.front() == this) return nullptr;
  return std::ranges::find(parent_->children_, this)[-1];
}

bool FXWindow::isChildOf(const FXWindow* other) const {
  const FXWindow* window = parent_;
  while (window && window != other) window = window->parent_;
  return window != nullptr;
}

std::unique_ptr<QWidget> FXWindow::makeWidget() { return std::make_unique<FXWidget<QWidget>>(this); }

void FXWindow::create() {
  // Its parent creates it too, when its time comes.
  if (!getApp() || (parent_ && !parent_->created())) return;
  if (!created()) {
    widget_ = makeWidget();
    widget_->setMouseTracking(true);
    widget_->setCursor(cursorShape(defaultCursor_));
    if (parent_) {
      widget_->setParent(parent_->widget());
      applyGeometry();
    }
    flags_ |= FLAG_CREATED;
  }
  for (std::size_t i = 0; i < children_.size(); ++i) children_[i]->create();
  // Left to itself, Qt shows a widget with its parent, and not at all when the parent got it later.
  if (parent_) widget_->setVisible(shown());
}

void FXWindow::destroy() {
  if (!created()) return;
  writeSettings();
  for (std::size_t i = children_.size(); i > 0; --i) children_[i - 1]->destroy();
  getApp()->destroyWindow(this);
  flags_ &= ~(FLAG_CREATED | FLAG_FOCUSED);
  auto* host = dynamic_cast<FXHost*>(widget_.get());
  host->detach();
  if (host->busy() || (!parent_ && FXHost::anyBusy())) {
    // An event of the widget or of one inside it is under way: Qt still holds them.
    widget_->hide();
    widget_->setParent(nullptr);
    widget_.release()->deleteLater();
  }
  widget_.reset();
}

void FXWindow::show() {
  if (shown()) return;
  flags_ |= FLAG_SHOWN;
  if (widget_ && parent_) widget_->show();
  tellChildrenShown(true);
  if (getApp()) getApp()->refresh();
}

void FXWindow::hide() {
  if (!shown()) return;
  if (created()) getApp()->keepClipboard(this);
  flags_ &= ~FLAG_SHOWN;
  if (widget_) widget_->hide();
  tellChildrenShown(false);
}

void FXWindow::tellChildrenShown(bool shown) {
  for (std::size_t i = 0; i < children_.size(); ++i) {
    children_[i]->handle(this, fxSelector(SEL_COMMAND, ID_PARENTSHOWN), fxData(shown));
  }
}

bool FXWindow::isVisible() const {
  for (const FXWindow* window = this; window; window = window->parent_) {
    if (!window->shown()) return false;
  }
  return true;
}

void FXWindow::enable() {
  if (isEnabled()) return;
  flags_ |= FLAG_ENABLED;
  update();
}

void FXWindow::disable() {
  if (!isEnabled()) return;
  flags_ &= ~FLAG_ENABLED;
  if (grabbed()) loseGrab();
  update();
}

int FXWindow::getDefaultWidth() { return 1; }
int FXWindow::getDefaultHeight(int) { return 1; }
int FXWindow::getMinimalWidth() { return getDefaultWidth(); }
int FXWindow::getMinimalHeight(int width) { return getDefaultHeight(width); }
int FXWindow::getMaxWidth() { return 0x7FFFFFFF; }

void FXWindow::applyGeometry() {
  if (widget_) widget_->setGeometry(x_, y_, std::max(width_, 0), std::max(height_, 0));
}

void FXWindow::setPlace(const FXRectangle& place) {
  x_ = place.x;
  y_ = place.y;
  width_ = place.w;
  height_ = place.h;
}

void FXWindow::move(int x, int y) {
  x_ = x;
  y_ = y;
  applyGeometry();
}

void FXWindow::resize(int width, int height) { position(x_, y_, width, height); }

void FXWindow::position(int x, int y, int width, int height) {
  const bool resized = width != width_ || height != height_;
  x_ = x;
  y_ = y;
  width_ = width;
  height_ = height;
  applyGeometry();
  if (resized || hasFlag(FLAG_DIRTY)) layout();
  if (resized) update();
}

void FXWindow::recalc() {
  flags_ |= FLAG_DIRTY;
  if (parent_) parent_->recalc();
}

void FXWindow::layout() { flags_ &= ~FLAG_DIRTY; }

void FXWindow::raise() {
  if (widget_) widget_->raise();
}

void FXWindow::lower() {
  if (widget_) widget_->lower();
}

void FXWindow::clientToScreen(int& x, int& y) const {
  if (widget_) {
    const QPoint point = widget_->mapToGlobal(QPoint(x, y));
    x = point.x();
    y = point.y();
    return;
  }
  for (const FXWindow* window = this; window; window = window->parent_) {
    x += window->x_;
    y += window->y_;
  }
}

void FXWindow::screenToClient(int& x, int& y) const {
  int left = 0, top = 0;
  clientToScreen(left, top);
  x -= left;
  y -= top;
}

void FXWindow::update() {
  if (widget_) widget_->update();
}

void FXWindow::update(int x, int y, int width, int height) {
  if (widget_) widget_->update(x, y, width, height);
}

void FXWindow::paint(FXDC& dc, const FXRectangle& area) {
  if (isTransparent()) return;
  dc.setForeground(backColor_);
  dc.fillRectangle(area);
}

void FXWindow::paintProc(FXDC& dc, const FXRectangle& area) {
  if (const FXHost* host = FXHost::of(widget_.get()); host && !host->isPlain()) {
    widget_->render(&dc.painter(), QPoint(), QRegion(), QWidget::DrawChildren);
    return;
  }
  paint(dc, area);
  for (FXWindow* child : children_) {
    const FXRectangle place{child->x_, child->y_, child->width_, child->height_};
    const FXRectangle part = area.intersect(place);
    if (!child->shown() || part.isEmpty()) continue;
    dc.moveOrigin(child->x_, child->y_);
    child->paintProc(dc, part.offset(-child->x_, -child->y_));
    dc.moveOrigin(-child->x_, -child->y_);
  }
}

void FXWindow::doPrint(FXDC& dc) { paintProc(dc, {0, 0, width_, height_}); }

void FXWindow::scroll(int x, int y, int width, int height, int, int) { update(x, y, width, height); }

void FXWindow::setBackColor(const FXStockColor& color) {
  backColor_ = color;
  update();
}

void FXWindow::setTransparent(bool transparent) {
  setFlag(FLAG_TRANSPARENT, transparent);
  update();
}

void FXWindow::refresh(std::uint32_t) { handle(this, fxSelector(SEL_UPDATE, 0), nullptr); }

void FXWindow::addRefreshFlags(std::uint32_t flags) {
  refreshFlags_ |= flags;
  if (getApp()) getApp()->refresh();
}

void FXWindow::updatePass() {
  if (!wantsUpdate()) return;
  const FXWatch self(this);
  if (const std::uint32_t flags = std::exchange(refreshFlags_, 0)) refresh(flags);
  if (self && hasFlag(FLAG_UPDATE)) handle(this, fxSelector(SEL_UPDATE, 0), nullptr);
  for (std::size_t i = 0; self && i < children_.size(); ++i) children_[i]->updatePass();
}

bool FXWindow::canFocus() const { return false; }

void FXWindow::setFocus() {
  if (widget_) widget_->setFocus(Qt::OtherFocusReason);
}

void FXWindow::grab() { getApp()->state_->grabWindow = this; }

void FXWindow::ungrab() {
  if (grabbed()) getApp()->state_->grabWindow = nullptr;
}

bool FXWindow::grabbed() const { return getApp() && getApp()->state_->grabWindow == this; }

void FXWindow::loseGrab() {
  ungrab();
  FXEvent event;
  event.type = SEL_UNGRABBED;
  handle(this, fxSelector(SEL_UNGRABBED, 0), &event);
}

void FXWindow::getCursorPosition(int& x, int& y, std::uint32_t& state) const {
  const QPoint point = QCursor::pos();
  x = point.x();
  y = point.y();
  if (this != getRoot()) screenToClient(x, y);
  state = fxStateOf(QGuiApplication::queryKeyboardModifiers(), QGuiApplication::mouseButtons());
}

bool FXWindow::underCursor() const { return getApp() && getApp()->state_->pointerWindow == this; }

void FXWindow::pointerOver(bool over) {
  FXWindow*& pointer = getApp()->state_->pointerWindow;
  if (over) {
    pointer = this;
  } else if (pointer == this) {
    // Qt says nothing to a parent into which the pointer goes back.
    pointer = parent_ && parent_->widget_ && parent_->widget_->underMouse() ? parent_ : nullptr;
  }
  getApp()->refresh();
}

void FXWindow::setDefaultCursor(int cursor) {
  if (defaultCursor_ == cursor) return;
  defaultCursor_ = cursor;
  if (widget_) widget_->setCursor(cursorShape(cursor));
}

void FXWindow::setDragCursor(int cursor) { dragCursor_ = cursor; }

long FXWindow::tellTarget(unsigned type, void* data) {
  return target_ ? target_->handle(this, fxSelector(type, selector_), data) : 0;
}

void FXWindow::setOptions(std::uint32_t options) {
  if (options_ == options) return;
  options_ = options;
  recalc();
  update();
}

Common::WString FXWindow::getText() const { return {}; }

bool FXWindow::readSettings() { return getApp() != nullptr; }
void FXWindow::writeSettings() {}

bool FXWindow::passToQt(const FXEvent* source) {
  auto* host = dynamic_cast<FXHost*>(widget_.get());
  return source && source->source && host && host->passOn(source->source);
}

void FXWindow::callFromQt(const std::function<void()>& function) {
  getApp()->refresh();
  getApp()->guard(function);
}

bool FXWindow::scrollWheel(int, int) { return false; }
bool FXWindow::frameEvent(QEvent*) { return false; }

long FXWindow::onKeyPress(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  return isEnabled() ? tellTarget(SEL_KEYPRESS, data) : 0;
}

long FXWindow::onKeyRelease(FXObject*, FXSelector, void* data) {
  return isEnabled() ? tellTarget(SEL_KEYRELEASE, data) : 0;
}

long FXWindow::onLeftBtnPress(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  if (!isEnabled()) return 0;
  grab();
  return tellTarget(SEL_LEFTBUTTONPRESS, data);
}

long FXWindow::onLeftBtnRelease(FXObject*, FXSelector, void* data) {
  if (!isEnabled()) return 0;
  ungrab();
  return tellTarget(SEL_LEFTBUTTONRELEASE, data);
}

long FXWindow::onMiddleBtnPress(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  return isEnabled() ? tellTarget(SEL_MIDDLEBUTTONPRESS, data) : 0;
}

long FXWindow::onMiddleBtnRelease(FXObject*, FXSelector, void* data) {
  return isEnabled() ? tellTarget(SEL_MIDDLEBUTTONRELEASE, data) : 0;
}

long FXWindow::onRightBtnPress(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  return isEnabled() ? tellTarget(SEL_RIGHTBUTTONPRESS, data) : 0;
}

long FXWindow::onRightBtnRelease(FXObject*, FXSelector, void* data) {
  return isEnabled() ? tellTarget(SEL_RIGHTBUTTONRELEASE, data) : 0;
}

long FXWindow::onMotion(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP);
  return isEnabled() ? tellTarget(SEL_MOTION, data) : 0;
}

long FXWindow::onEnter(FXObject*, FXSelector, void*) {
  setFlag(FLAG_TIP);
  return 1;
}

long FXWindow::onLeave(FXObject*, FXSelector, void*) {
  setFlag(FLAG_TIP, false);
  return 1;
}

long FXWindow::onFocusIn(FXObject*, FXSelector, void* data) {
  update();
  tellTarget(SEL_FOCUSIN, data);
  return 1;
}

long FXWindow::onFocusOut(FXObject*, FXSelector, void* data) {
  update();
  tellTarget(SEL_FOCUSOUT, data);
  return 1;
}

long FXWindow::onFocusSelf(FXObject*, FXSelector, void*) {
  if (!canFocus() || !isEnabled()) return 0;
  setFocus();
  return 1;
}

long FXWindow::focusBehind(void* event) {
  for (FXWindow* next = getNext(); next; next = next->getNext()) {
    if (next->shown() && next->canFocus()) return next->handle(this, fxSelector(SEL_FOCUS_SELF, 0), event);
  }
  return 1;
}

long FXWindow::onUngrabbed(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_PRESSED, false);
  setFlag(FLAG_UPDATE);
  update();
  tellTarget(SEL_UNGRABBED, data);
  return 1;
}

long FXWindow::onUpdate(FXObject*, FXSelector, void*) { return tellTarget(SEL_UPDATE); }

long FXWindow::onDocumentChanged(FXObject*, FXSelector, void* data) {
  addRefreshFlags(static_cast<std::uint32_t>(fxValue(data)));
  return 1;
}

long FXWindow::onParentShown(FXObject*, FXSelector, void* data) {
  if (shown()) tellChildrenShown(data != nullptr);
  return 1;
}

long FXWindow::onDisplayChanged(FXObject*, FXSelector, void*) {
  update();
  return 1;
}

long FXWindow::onSettingChanged(FXObject*, FXSelector, void*) {
  flags_ |= FLAG_DIRTY;
  update();
  return 1;
}

long FXWindow::onQueryTip(FXObject* sender, FXSelector, void*) {
  const FXShell* shell = getShell();
  Common::WString text = shell ? shell->getHelpText(this) : Common::WString();
  return text.empty() ? 0 : sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
}

long FXWindow::onQueryHelpText(FXObject*, FXSelector, void* data) {
  const FXShell* shell = getShell();
  Common::WString text = shell ? shell->getHelpText(this) : Common::WString();
  if (text.empty()) return 0;
  *static_cast<Common::WString*>(data) = std::move(text);
  return 1;
}

long FXWindow::onCmdShow(FXObject*, FXSelector, void*) {
  if (!shown()) {
    show();
    recalc();
  }
  return 1;
}

long FXWindow::onCmdHide(FXObject*, FXSelector, void*) {
  if (shown()) {
    hide();
    recalc();
  }
  return 1;
}

long FXWindow::onCmdToggleShown(FXObject* sender, FXSelector selector, void* data) {
  return shown() ? onCmdHide(sender, selector, data) : onCmdShow(sender, selector, data);
}

long FXWindow::onUpdToggleShown(FXObject* sender, FXSelector, void*) {
  sender->handle(this, fxSelector(SEL_COMMAND, shown() ? ID_CHECK : ID_UNCHECK), nullptr);
  return 1;
}

long FXWindow::onCmdEnable(FXObject*, FXSelector, void*) {
  enable();
  return 1;
}

long FXWindow::onCmdDisable(FXObject*, FXSelector, void*) {
  disable();
  return 1;
}
