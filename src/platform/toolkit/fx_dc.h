// The device context: what windows, pictures and printed pages are painted with.
#pragma once

#include <QPainter>
#include <memory>
#include <span>

#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_region.h"
#include "platform/toolkit/fx_stock_color.h"

class QPagedPaintDevice;

enum FXFunction : int { BLT_SRC = 3, BLT_NOT_DST = 10 };

/// Coordinates are logical and count from the origin. At 125 or 150 % an area ends where its neighbour begins, to the
/// real pixel: what is painted piece by piece has no seams. Clips are given and answered in the coordinates of the
/// moment, and stay in place when the origin moves.
class FXDC {
 public:
  /// For a paint event: the area is the first clip.
  FXDC(QPaintDevice& device, const FXRegion& area);
  explicit FXDC(FXImage& image);
  /// For pages of 96 dots per inch.
  explicit FXDC(QPagedPaintDevice& printer);
  static std::unique_ptr<FXDC> create(FXImage& image) { return std::make_unique<FXDC>(image); }

  void setForeground(FXColor color) { foreground_ = color; }
  FXColor getForeground() const { return foreground_; }
  void setBackground(FXColor color) { background_ = color; }
  FXColor getBackground() const { return background_; }
  /// The font must outlive its use here.
  void setFont(const FXFont* font) { font_ = font; }
  const FXFont* getFont() const { return font_; }
  /// BLT_NOT_DST inverts what fills, lines and points cover.
  void setFunction(FXFunction function) { function_ = function; }
  FXFunction getFunction() const { return function_; }

  FXPoint getOrigin() const { return origin_; }
  void setOrigin(FXPoint origin);
  void moveOrigin(int dx, int dy) { setOrigin({origin_.x + dx, origin_.y + dy}); }

  FXRegion getClipRegion() const { return FXRegion(clip_).offset(-origin_.x, -origin_.y); }
  void setClipRegion(const FXRegion& region);
  void setClipRectangle(const FXRectangle& rect) { setClipRegion(rect); }
  /// Back to the first clip.
  void clearClip();

  void fillRectangle(int x, int y, int w, int h) { fillRectangle({x, y, w, h}); }
  void fillRectangle(const FXRectangle& rect);
  void fillRegion(const FXRegion& region);
  /// A grid of foreground points on the background.
  void fillStippled(const FXRectangle& rect);
  void fillPolygon(std::span<const FXPoint> points);

  void drawPoint(int x, int y) { fillRectangle(x, y, 1, 1); }
  /// The end point is left out.
  void drawLine(int x1, int y1, int x2, int y2);
  /// The outline takes in column x + w and row y + h.
  void drawRectangle(int x, int y, int w, int h);

  /// These stay within the rectangle. The frame is one of the FRAME_ options.
  void drawFrame(const FXRectangle& rect, std::uint32_t frame);
  void drawRaisedRectangle(int x, int y, int w, int h);
  void drawSunkenRectangle(int x, int y, int w, int h);
  /// In the foreground colour, lighter than a frame.
  void drawFocusRectangle(int x, int y, int w, int h);

  /// y is the baseline.
  void drawText(int x, int y, Common::WStringView text);
  void drawText(int x, int y, const char16_t* text, std::size_t length) { drawText(x, y, {text, length}); }
  /// On the background colour, over the height of a line.
  void drawImageText(int x, int y, Common::WStringView text);

  void drawImage(const FXImage& image, int x, int y, unsigned alpha = 255);
  /// A part of the picture in its own size.
  void drawArea(const FXImage& image, const FXRectangle& part, int x, int y, unsigned alpha = 255);
  /// A part of the picture stretched over a rectangle.
  void drawStretched(const FXImage& image, const FXRectangle& part, const FXRectangle& to, unsigned alpha = 255,
                     FXImageLook look = FXImageLook::normal);
  void drawIcon(const FXIcon& icon, int x, int y, FXImageLook look = FXImageLook::normal);
  void drawIconShaded(const FXIcon& icon, int x, int y) { drawIcon(icon, x, y, FXImageLook::hovered); }
  void drawIconSunken(const FXIcon& icon, int x, int y) { drawIcon(icon, x, y, FXImageLook::disabled); }

  /// Whether it paints on pages. nextPage() ends one and begins another.
  bool isPrinting() const { return printer_ != nullptr; }
  bool nextPage();
  FXRectangle getPage() const;

  /// Real pixels in a logical one.
  double getPixelRatio() const { return ratio_; }
  /// For what only Qt can do. It paints from the origin and in the clip of the moment; set it back as it was.
  QPainter& painter() { return painter_; }

 private:
  class Pixels;
  void begin(const FXRegion& area);
  QRect toPixels(const FXRectangle& rect) const;
  void fillPixels(const QRect& pixels, const QBrush& brush);
  QBrush brush() const;

  QPainter painter_;
  QTransform toPixels_, fromPixels_;  // to and from logical coordinates without an origin
  double ratio_ = 1;
  QPagedPaintDevice* printer_ = nullptr;

  FXPoint origin_;
  FXRegion clip_, firstClip_;  // without an origin
  FXColor foreground_ = 0xFF000000;
  FXColor background_ = 0;  // none: opaque pictures and texts stay transparent
  FXFunction function_ = BLT_SRC;
  const FXFont* font_ = nullptr;
};
