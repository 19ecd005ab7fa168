/*
 * Scrolls contents that are larger than their window. The position of the contents is 0 or
 * negative, while the bars count the same distance from 0 upwards. Wheel, bars, auto-scrolling and
 * showChild() all go through setPosition(), which clamps, updates the bars and calls the virtual
 * moveContents() only on a real change. layout() decides which bars are needed, gives them their
 * ranges and then clamps the position anew. FXScrollWindow applies this to a single child, which
 * it moves as its contents.
 */
#include "platform/toolkit/fx_scroll_area.h"

#include <QApplication>
#include <QScrollBar>
#include <QStyle>

#include "platform/toolkit/fx_widget.h"

namespace {

enum { ID_HORIZONTAL = 12, ID_VERTICAL = 13 };

constexpr FXMapEntry scrollAreaMap[] = {
    fxMap<&FXScrollArea::onScrolled>(SEL_CHANGED, ID_HORIZONTAL, ID_VERTICAL),
    fxMap<&FXScrollArea::onAutoScroll>(SEL_TIMEOUT, ID_AUTOSCROLL),
};

constexpr unsigned autoScrollInterval = 40;  // milliseconds
constexpr int wheelNotch = 120;              // a notch of the wheel turns so many eighths of a degree
constexpr int wheelLines = 3;

}  // namespace

FXIMPLEMENT(FXScrollBar, FXWindow, {})
FXIMPLEMENT(FXScrollArea, FXComposite, scrollAreaMap)
FXIMPLEMENT(FXScrollWindow, FXScrollArea, {})

FXScrollBar::FXScrollBar(FXComposite* parent, FXObject* target, unsigned selector, Direction direction)
    : FXWindow(parent, 0), direction_(direction) {
  setTarget(target);
  setSelector(selector);
}

std::unique_ptr<QWidget> FXScrollBar::makeWidget() {
  auto widget = std::make_unique<FXWidget<QScrollBar>>(this, direction_ == horizontal ? Qt::Horizontal : Qt::Vertical);
  widget->setFocusPolicy(Qt::NoFocus);
  QObject::connect(widget.get(), &QScrollBar::valueChanged, [this](int value) {
    // Values that were set from our side are already in position_, so only moves made in the
    // widget reach the target.
    if (value == position_) return;
    position_ = value;
    callFromQt([this] { tellTarget(SEL_CHANGED, fxData(position_)); });
  });
  return widget;
}

QScrollBar* FXScrollBar::bar() const { return static_cast<QScrollBar*>(static_cast<FXWidget<QScrollBar>*>(widget())); }

void FXScrollBar::applyValues() {
  // The last position is the range less one page: a range of 1000 with a page of 300 ends at 700.
  position_ = std::clamp(position_, 0, std::max(range_ - page_, 0));
  if (!widget()) return;
  bar()->setSingleStep(line_);
  bar()->setPageStep(page_);
  // Kept aside because setRange() may move the bar's old value into the new range, and the handler
  // of valueChanged then overwrites position_.
  const int position = position_;
  bar()->setRange(0, std::max(range_ - page_, 0));
  bar()->setValue(position);
}

void FXScrollBar::setRange(int range) {
  if (range == range_) return;
  range_ = range;
  applyValues();
}

void FXScrollBar::setPage(int page) {
  if (page == page_) return;
  page_ = page;
  applyValues();
}

void FXScrollBar::setLine(int line) {
  if (line == line_) return;
  line_ = line;
  applyValues();
}

void FXScrollBar::setPosition(int position) {
  if (position == position_) return;
  position_ = position;
  applyValues();
}

int FXScrollBar::getDefaultWidth() { return QApplication::style()->pixelMetric(QStyle::PM_ScrollBarExtent); }
int FXScrollBar::getDefaultHeight(int) { return getDefaultWidth(); }

FXScrollArea::FXScrollArea() = default;

FXScrollArea::FXScrollArea(FXComposite* parent, std::uint32_t options, int x, int y, int width, int height)
    : FXComposite(parent, options, x, y, width, height),
      horizontal_(new FXScrollBar(this, this, ID_HORIZONTAL, FXScrollBar::horizontal)),
      vertical_(new FXScrollBar(this, this, ID_VERTICAL, FXScrollBar::vertical)) {
  horizontal_->hide();
  vertical_->hide();
}

int FXScrollArea::getContentWidth() { return 1; }
int FXScrollArea::getContentHeight() { return 1; }

int FXScrollArea::getViewportWidth() {
  return std::max(getWidth() - (hasVertical_ ? vertical_->getDefaultWidth() : 0), 0);
}

int FXScrollArea::getViewportHeight() {
  return std::max(getHeight() - (hasHorizontal_ ? horizontal_->getDefaultHeight() : 0), 0);
}

void FXScrollArea::layout() {
  FXWindow::layout();
  if (!vertical_) return;
  // Without bars there may be room for all. One of them takes some, after which the other may be needed as well.
  hasVertical_ = hasHorizontal_ = false;
  // Contents of 310 by 190 in a window of 300 by 200 with bars of 16 first need only the
  // horizontal bar. That leaves a height of 184, so the second pass adds the vertical one.
  for (int pass = 0; pass < 2; ++pass) {
    hasVertical_ = hasVertical_ || (!(getOptions() & VSCROLLER_NEVER) && getContentHeight() > getViewportHeight());
    hasHorizontal_ = hasHorizontal_ || (!(getOptions() & HSCROLLER_NEVER) && getContentWidth() > getViewportWidth());
  }
  hasVertical_ ? vertical_->show() : vertical_->hide();
  hasHorizontal_ ? horizontal_->show() : horizontal_->hide();
  const int width = getViewportWidth(), height = getViewportHeight();
  vertical_->setRange(getContentHeight());
  vertical_->setPage(height);
  horizontal_->setRange(getContentWidth());
  horizontal_->setPage(width);
  vertical_->position(width, 0, vertical_->getDefaultWidth(), height);
  horizontal_->position(0, height, getWidth(), horizontal_->getDefaultHeight());  // with the corner
  vertical_->raise();
  horizontal_->raise();
  // The room or the contents may have changed, so the old position has to be clamped to the new
  // limits.
  setPosition(positionX_, positionY_);
}

void FXScrollArea::setPosition(int x, int y) {
  // A viewport of 300 over contents of 1000 allows -700 to 0. Contents that fit are held at 0.
  x = std::clamp(x, std::min(getViewportWidth() - getContentWidth(), 0), 0);
  y = std::clamp(y, std::min(getViewportHeight() - getContentHeight(), 0), 0);
  if (horizontal_) horizontal_->setPosition(-x);
  if (vertical_) vertical_->setPosition(-y);
  if (x != positionX_ || y != positionY_) moveContents(x, y);
}

void FXScrollArea::moveContents(int x, int y) {
  positionX_ = x;
  positionY_ = y;
  update();
}

void FXScrollArea::showChild(const FXWindow& child) {
  int left = 0, top = 0;
  // Adds up the places from the child to this area. They already include the current scrolling, as
  // the contents themselves are moved.
  for (const FXWindow* window = &child; window && window != this; window = window->getParent()) {
    left += window->getX();
    top += window->getY();
  }
  // Gives the nearest start at which the child is in view: at 280 with a size of 50 in a room of
  // 300 it becomes 250. One larger than the room is put with its start at the edge.
  const auto shift = [](int start, int size, int room) {
    if (start + size > room) start -= std::min(start + size - room, start);
    return std::max(start, 0);
  };
  const int x = shift(left, child.getWidth(), getViewportWidth()),
            y = shift(top, child.getHeight(), getViewportHeight());
  setPosition(positionX_ + x - left, positionY_ + y - top);
}

// Tells whether anything moved, so it returns false when the contents are already at their end.
bool FXScrollArea::scrollWheel(int dx, int dy) {
  const int x = positionX_, y = positionY_;
  const auto distance = [](int turn, const FXScrollBar* bar) {
    // With lines of up to 10 pixels, one notch scrolls 120 * 3 * 10 / 120 = 30 pixels.
    return turn * wheelLines * std::max(bar->getLine(), 10) / wheelNotch;
  };
  if (vertical_) setPosition(x + distance(dx, horizontal_), y + distance(dy, vertical_));
  return x != positionX_ || y != positionY_;
}

bool FXScrollArea::startAutoScroll(const FXEvent& event) {
  // The timer is given the address of this copy, so a later event changes the speed and direction
  // of scrolling that is already running.
  autoScrollEvent_ = event;
  autoScrollEvent_.source = nullptr;
  const bool outside = event.x < 0 || event.y < 0 || event.x >= getViewportWidth() || event.y >= getViewportHeight();
  if (!outside) {
    stopAutoScroll();
  } else if (!autoScroll_) {
    autoScroll_ = getApp()->addTimeout(this, ID_AUTOSCROLL, autoScrollInterval, &autoScrollEvent_);
  }
  return outside;
}

void FXScrollArea::stopAutoScroll() { autoScroll_ = getApp()->removeTimeout(autoScroll_); }

long FXScrollArea::onAutoScroll(FXObject*, FXSelector, void*) {
  // Cleared before scrolling, so that startAutoScroll() can set a new timer once this one has not
  // been renewed.
  autoScroll_ = 0;
  const FXEvent& event = autoScrollEvent_;
  // The further out the pointer is, the larger the step: -5 gives 5 towards the start, 310 in a
  // room of 300 gives -11.
  const auto beyond = [](int at, int room) { return at < 0 ? -at : at >= room ? room - 1 - at : 0; };
  const int x = positionX_, y = positionY_;
  setPosition(x + beyond(event.x, getViewportWidth()), y + beyond(event.y, getViewportHeight()));
  // Goes on only while the contents still move, and so ends by itself at the edge.
  if (x != positionX_ || y != positionY_) {
    autoScroll_ = getApp()->addTimeout(this, ID_AUTOSCROLL, autoScrollInterval, &autoScrollEvent_);
  }
  return 1;
}

long FXScrollArea::onScrolled(FXObject*, FXSelector, void*) {
  setPosition(-horizontal_->getPosition(), -vertical_->getPosition());
  return 1;
}

FXWindow* FXScrollWindow::content() const {
  // The bars are children as well and have to be left out. Of several shown children the first one
  // counts.
  for (FXWindow* child : children()) {
    if (child != horizontalScrollBar() && child != verticalScrollBar() && child->shown()) return child;
  }
  return nullptr;
}

int FXScrollWindow::getContentWidth() {
  // At least as wide as the viewport, so the child fills it; a bar is needed only when its minimal
  // width is larger.
  return content() ? std::max(content()->getMinimalWidth(), getViewportWidth()) : 0;
}
int FXScrollWindow::getContentHeight() {
  // Measured at the width it will have, which shrinks when the vertical bar appears.
  return content() ? std::max(content()->getDefaultHeight(getContentWidth()), getViewportHeight()) : 0;
}
int FXScrollWindow::getDefaultWidth() { return content() ? content()->getDefaultWidth() : 1; }
int FXScrollWindow::getDefaultHeight(int width) { return content() ? content()->getDefaultHeight(width) : 1; }

void FXScrollWindow::layout() {
  FXScrollArea::layout();
  // Comes after the base class, which settles the bars, and with them the viewport, and the
  // position.
  if (content()) content()->position(getXPosition(), getYPosition(), getContentWidth(), getContentHeight());
}

void FXScrollWindow::moveContents(int x, int y) {
  FXScrollArea::moveContents(x, y);
  // Scrolling only moves the child; its size stays as layout() set it.
  if (content()) content()->move(x, y);
}
