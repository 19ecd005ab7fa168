// Points and rectangles in logical pixels: what the user's scaling makes of them is the device's affair.
#pragma once

#include <QRect>
#include <algorithm>
#include <cstdint>

struct FXPoint {
  std::int32_t x = 0;
  std::int32_t y = 0;

  bool operator==(const FXPoint&) const = default;
};

struct FXRectangle {
  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t w = 0;
  std::int32_t h = 0;

  bool operator==(const FXRectangle&) const = default;

  bool isEmpty() const { return w <= 0 || h <= 0; }
  bool contains(std::int32_t px, std::int32_t py) const {
    return px >= x && py >= y && px - std::int64_t{x} < w && py - std::int64_t{y} < h;
  }
  /// The common part; (0, 0, 0, 0) when there is none.
  FXRectangle intersect(const FXRectangle& other) const { return fromQRect(toQRect() & other.toQRect()); }
  /// The smallest rectangle around both; an empty one doesn't count.
  FXRectangle unite(const FXRectangle& other) const { return fromQRect(toQRect() | other.toQRect()); }
  FXRectangle offset(std::int32_t dx, std::int32_t dy) const { return {x + dx, y + dy, w, h}; }

  /// Layouts measure in widths up to the largest integer: right and bottom stay in range.
  QRect toQRect() const {
    const auto end = [](std::int32_t start, std::int32_t size) {
      return static_cast<int>(std::min<std::int64_t>(std::int64_t{start} + size - 1, INT32_MAX - 1));
    };
    return isEmpty() ? QRect() : QRect(QPoint(x, y), QPoint(end(x, w), end(y, h)));
  }
  static FXRectangle fromQRect(const QRect& rect) {
    return rect.isEmpty() ? FXRectangle() : FXRectangle{rect.x(), rect.y(), rect.width(), rect.height()};
  }
};
