// Areas made of rectangles: what is still to be painted, or what painting is limited to.
#pragma once

#include <QRegion>
#include <vector>

#include "platform/toolkit/fx_rectangle.h"

// A thin layer over QRegion that speaks in FXRectangle. The operations change the region in place
// and return it, so calls can be chained.
class FXRegion {
 public:
  FXRegion() = default;
  // Not explicit, so a rectangle can be passed where a region is expected. An empty rectangle
  // gives an empty region.
  FXRegion(const FXRectangle& rect) : region_(rect.toQRect()) {}
  FXRegion(std::int32_t x, std::int32_t y, std::int32_t w, std::int32_t h) : FXRegion(FXRectangle{x, y, w, h}) {}
  explicit FXRegion(const QRegion& region) : region_(region) {}

  bool operator==(const FXRegion&) const = default;

  bool isEmpty() const { return region_.isEmpty(); }
  bool contains(std::int32_t x, std::int32_t y) const { return region_.contains(QPoint(x, y)); }
  bool intersects(const FXRegion& other) const { return region_.intersects(other.region_); }

  FXRegion& unite(const FXRegion& other) {
    region_ += other.region_;
    return *this;
  }
  FXRegion& intersect(const FXRegion& other) {
    region_ &= other.region_;
    return *this;
  }
  // Taking (0, 0, 10, 4) from (0, 0, 10, 10) leaves (0, 4, 10, 6).
  FXRegion& subtract(const FXRegion& other) {
    region_ -= other.region_;
    return *this;
  }
  FXRegion& offset(std::int32_t dx, std::int32_t dy) {
    region_.translate(dx, dy);
    return *this;
  }

  // May cover points that aren't in the region; (0, 0, 0, 0) when it is empty.
  FXRectangle bounds() const { return FXRectangle::fromQRect(region_.boundingRect()); }
  /// They don't overlap, and lie in order from top to bottom.
  std::vector<FXRectangle> rectangles() const {
    std::vector<FXRectangle> out;
    for (const QRect& rect : region_) out.push_back(FXRectangle::fromQRect(rect));
    return out;
  }

  const QRegion& toQRegion() const { return region_; }

 private:
  QRegion region_;
};
