/*
 * Paints areas, lines, text and pictures on a widget, an image or a printed page. Callers use
 * logical coordinates; toPixels() adds the origin and rounds to real pixels, and most painting
 * then goes through fillPixels() or a Pixels object, which switches the painter to those pixels
 * for a moment. begin() must run before anything is painted, since it takes the device's scaling
 * and sets the first clip. Methods that change the painter's opacity, composition mode or
 * antialiasing put them back, because the next call counts on the defaults.
 */
#include "platform/toolkit/fx_dc.h"

#include <QPagedPaintDevice>
#include <QPolygon>
#include <cmath>

#include "platform/toolkit/fx_options.h"

/// While it lives, the painter's coordinates are the real pixels of the device.
class FXDC::Pixels {
 public:
  explicit Pixels(FXDC& dc) : painter_(dc.painter_), logical_(painter_.worldTransform()) {
    // The device's own scaling still applies after the world transform. Its inverse here cancels
    // it, so one unit is one real pixel.
    painter_.setWorldTransform(dc.fromPixels_);
  }
  ~Pixels() { painter_.setWorldTransform(logical_); }

 private:
  QPainter& painter_;
  QTransform logical_;
};

FXDC::FXDC(QPaintDevice& device, const FXRegion& area) : painter_(&device) { begin(area); }

FXDC::FXDC(FXImage& image) {
  // The painter stays inactive then, and the painting methods test for that.
  if (image.pixels_.isNull()) return;  // nothing to paint on
  painter_.begin(&image.pixels_);
  begin(FXRectangle{0, 0, image.getWidth(), image.getHeight()});
}

FXDC::FXDC(QPagedPaintDevice& printer) : painter_(&printer), printer_(&printer) { begin(getPage()); }

void FXDC::begin(const FXRegion& area) {
  // Taken before an origin is set, so both transforms hold the scaling of the device alone.
  // toPixels() and drawText() add origin_ themselves.
  toPixels_ = painter_.deviceTransform();
  fromPixels_ = toPixels_.inverted();
  // A window that is painted into a picture has the scaling of the picture, not its own.
  if (!printer_) ratio_ = toPixels_.m11();
  firstClip_ = area;
  clearClip();
}

FXRectangle FXDC::getPage() const {
  return {0, 0, printer_ ? printer_->width() : 0, printer_ ? printer_->height() : 0};
}

bool FXDC::nextPage() { return printer_ && printer_->newPage(); }

// What the device makes of a rectangle

QRect FXDC::toPixels(const FXRectangle& rect) const {
  // Edges are rounded, not sizes, so neighbours share an edge. At 125 %, x = 1 with width 1 runs
  // from 1.25 to 2.5 and gets pixels 1 and 2; x = 2 runs from 2.5 to 3.75 and gets pixel 3.
  const auto pixel = [&](std::int64_t x, std::int64_t y) {
    // Widths up to the largest integer stand for "without end".
    constexpr double limit = 1 << 24;
    const QPointF point = toPixels_.map(QPointF(double(x) + origin_.x, double(y) + origin_.y));
    // Halves go up on both sides of zero: -2.5 becomes -2, where std::round() would give -3.
    return QPoint(static_cast<int>(std::floor(std::clamp(point.x(), -limit, limit) + 0.5)),
                  static_cast<int>(std::floor(std::clamp(point.y(), -limit, limit) + 0.5)));
  };
  if (rect.isEmpty()) return {};
  // Added in 64 bits, since x plus a width near the largest integer would overflow an int.
  const QPoint end = pixel(std::int64_t{rect.x} + rect.w, std::int64_t{rect.y} + rect.h);
  // QRect takes its last pixel, not the end behind it, so one is taken off.
  return QRect(pixel(rect.x, rect.y), end - QPoint(1, 1));
}

QBrush FXDC::brush() const { return function_ == BLT_NOT_DST ? QColor(Qt::white) : toQColor(foreground_); }

void FXDC::fillPixels(const QRect& pixels, const QBrush& brush) {
  if (pixels.isEmpty() || !painter_.isActive()) return;
  const Pixels inPixels(*this);
  // The difference from white is the inverse: 200 becomes 55, and painting the same area again
  // brings back 200. brush() gives white in this mode, whatever the foreground is.
  if (function_ == BLT_NOT_DST) painter_.setCompositionMode(QPainter::CompositionMode_Difference);
  painter_.fillRect(pixels, brush);
  painter_.setCompositionMode(QPainter::CompositionMode_SourceOver);
}

// Origin and clip

void FXDC::setOrigin(FXPoint origin) {
  origin_ = origin;
  painter_.setWorldTransform(QTransform::fromTranslate(origin.x, origin.y));
}

void FXDC::setClipRegion(const FXRegion& region) {
  // Kept without the origin, so the clip stays in place when the origin moves. A clip at 10 with
  // the origin at 30 is stored as 40; with the origin at 50, getClipRegion() answers -10.
  clip_ = FXRegion(region).offset(origin_.x, origin_.y);
  if (!painter_.isActive()) return;
  QRegion pixels;
  for (const FXRectangle& rect : region.rectangles()) pixels += toPixels(rect);
  const Pixels inPixels(*this);
  // An empty region would switch clipping off on some devices.
  painter_.setClipRegion(pixels.isEmpty() ? QRegion(-2, -2, 1, 1) : pixels);
}

// setClipRegion() adds the origin again, so it is taken off here first.
void FXDC::clearClip() { setClipRegion(FXRegion(firstClip_).offset(-origin_.x, -origin_.y)); }

// Areas

void FXDC::fillRectangle(const FXRectangle& rect) { fillPixels(toPixels(rect), brush()); }

void FXDC::fillRegion(const FXRegion& region) {
  for (const FXRectangle& rect : region.rectangles()) fillRectangle(rect);
}

void FXDC::fillStippled(const FXRectangle& rect) {
  if (background_) fillPixels(toPixels(rect), toQColor(background_));
  fillPixels(toPixels(rect), QBrush(toQColor(foreground_), Qt::Dense4Pattern));
}

void FXDC::fillPolygon(std::span<const FXPoint> points) {
  if (!painter_.isActive()) return;
  QPolygonF polygon;
  for (const FXPoint& point : points) polygon << QPointF(point.x, point.y);
  painter_.setRenderHint(QPainter::Antialiasing);
  painter_.setPen(Qt::NoPen);
  painter_.setBrush(brush());
  painter_.drawPolygon(polygon);
  painter_.setBrush(Qt::NoBrush);
  painter_.setRenderHint(QPainter::Antialiasing, false);
}

// Lines have the same thickness everywhere, also where a logical pixel is sometimes one real pixel and sometimes two

void FXDC::drawLine(int x1, int y1, int x2, int y2) {
  // Cut down to whole pixels: 1 at 125 and 150 %, 2 at 200 %.
  const int thickness = std::max(1, static_cast<int>(ratio_));
  if (y1 == y2) {
    // From 3 to 8 this covers 3 to 7, and a line with equal ends paints nothing. One logical row
    // may round to one or two pixels, so the height is set afterwards.
    QRect line = toPixels({std::min(x1, x2), y1, std::abs(x2 - x1), 1});
    line.setHeight(thickness);
    fillPixels(line, brush());
  } else if (x1 == x2) {
    QRect line = toPixels({x1, std::min(y1, y2), 1, std::abs(y2 - y1)});
    line.setWidth(thickness);
    fillPixels(line, brush());
  } else if (painter_.isActive()) {
    painter_.setRenderHint(QPainter::Antialiasing);
    painter_.setPen(QPen(brush(), 1));
    // Half a unit leads through the middle of the logical pixels.
    painter_.drawLine(QPointF(x1 + 0.5, y1 + 0.5), QPointF(x2 + 0.5, y2 + 0.5));
    painter_.setRenderHint(QPainter::Antialiasing, false);
  }
}

void FXDC::drawRectangle(int x, int y, int w, int h) {
  const QRect outer = toPixels({x, y, w + 1, h + 1});
  const int thickness = std::max(1, static_cast<int>(ratio_));
  const QRect inner = outer.adjusted(thickness, thickness, -thickness, -thickness);
  // The sides are cut out as a region without overlaps. Painted as four crossing lines, the
  // corners would be covered twice, which shows with a half transparent colour and cancels itself
  // when inverting. With no room for an inside, the whole area is filled.
  for (const QRect& side : QRegion(outer) - QRegion(inner)) fillPixels(side, brush());
}

void FXDC::drawFrame(const FXRectangle& rect, std::uint32_t frame) {
  // Flat: a frame is one quiet line, whatever it was to look like in relief. The thick ones keep their second line
  // free.
  if (!(frame & (FRAME_SUNKEN | FRAME_RAISED | FRAME_THICK)) || rect.isEmpty()) return;
  const FXColor foreground = foreground_;
  const bool raised = (frame & FRAME_LINE) == FRAME_RAISED;
  setForeground(FXStockColor::follow(raised ? FXCOLOR_MID : FXCOLOR_BORDER));
  drawRectangle(rect.x, rect.y, rect.w - 1, rect.h - 1);
  setForeground(foreground);
}

void FXDC::drawRaisedRectangle(int x, int y, int w, int h) { drawFrame({x, y, w, h}, FRAME_RAISED); }
void FXDC::drawSunkenRectangle(int x, int y, int w, int h) { drawFrame({x, y, w, h}, FRAME_SUNKEN); }

void FXDC::drawFocusRectangle(int x, int y, int w, int h) {
  const FXColor foreground = foreground_;
  // Keeps the colour and makes it half transparent: 0xFF102030 becomes 0x80102030.
  setForeground((foreground & 0xFFFFFF) | 0x80000000);
  drawRectangle(x, y, w - 1, h - 1);
  setForeground(foreground);
}

// Text

void FXDC::drawText(int x, int y, Common::WStringView text) {
  if (!painter_.isActive() || text.empty()) return;
  if (font_) painter_.setFont(font_->toQFont());
  painter_.setPen(toQColor(foreground_));
  // Letters stand on a real pixel, so that lines of one text look alike.
  QPointF baseline = toPixels_.map(QPointF(x + origin_.x, y + origin_.y));
  // At 125 %, a baseline at 5 lies at pixel 6.25, is moved to 6 and goes back as 4.8. The origin
  // is taken off when drawing, as the painter adds it itself.
  baseline = fromPixels_.map(QPointF(std::round(baseline.x()), std::round(baseline.y())));
  painter_.drawText(
      baseline - QPointF(origin_.x, origin_.y),
      QString::fromRawData(reinterpret_cast<const QChar*>(text.data()), static_cast<qsizetype>(text.size())));
}

void FXDC::drawImageText(int x, int y, Common::WStringView text) {
  if (font_ && background_) {
    // y is the baseline, so the area begins one ascent above it.
    fillPixels(toPixels({x, y - font_->getFontAscent(), font_->getTextWidth(text), font_->getFontHeight()}),
               toQColor(background_));
  }
  drawText(x, y, text);
}

// Pictures

void FXDC::drawImage(const FXImage& image, int x, int y, unsigned alpha) {
  drawArea(image, {0, 0, image.getWidth(), image.getHeight()}, x, y, alpha);
}

void FXDC::drawArea(const FXImage& image, const FXRectangle& part, int x, int y, unsigned alpha) {
  drawStretched(image, part, {x, y, part.w, part.h}, alpha);
}

void FXDC::drawStretched(const FXImage& image, const FXRectangle& part, const FXRectangle& to, unsigned alpha,
                         FXImageLook look) {
  const QRect pixels = toPixels(to);
  if (pixels.isEmpty() || !painter_.isActive()) return;
  if (image.getOptions() & IMAGE_OPAQUE && background_) fillPixels(pixels, toQColor(background_));
  // A page has real pixels only when it is printed.
  constexpr int printedDetail = 4;
  // On a page, 100 by 50 units get a picture of 400 by 200 pixels, drawn into the same place, so
  // that the printer has more detail to work with.
  const QImage drawn = image.getPixels(part, printer_ ? pixels.size() * printedDetail : pixels.size(), look);
  const Pixels inPixels(*this);
  // Only the picture is faded; the background under an opaque one was filled above at full
  // strength.
  painter_.setOpacity(alpha / 255.0);
  painter_.drawImage(pixels, drawn);
  painter_.setOpacity(1);
}

void FXDC::drawIcon(const FXIcon& icon, int x, int y, FXImageLook look) {
  const FXRectangle state = icon.getState(look);
  drawStretched(icon, state, {x, y, state.w, state.h}, 255, look);
}
