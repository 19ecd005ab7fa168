// Blocks, bits or bytes that follow each other.
#pragma once

#include <algorithm>
#include <cstdint>

#include "fsdrivers/framework/errors.h"

namespace hfsplus {

template <class Number>
struct AreaLimits {
  Number first = 0, count = 0;

  std::uint64_t end() const { return std::uint64_t{first} + count; }
  bool isEmpty() const { return count == 0; }
  bool meets(const AreaLimits& other) const { return !Intersect(*this, other).isEmpty(); }

  static AreaLimits between(std::uint64_t first, std::uint64_t end) {
    return first < end ? AreaLimits{static_cast<Number>(first), static_cast<Number>(end - first)} : AreaLimits();
  }
  static AreaLimits Intersect(const AreaLimits& one, const AreaLimits& other) {
    return between(std::max(one.first, other.first), std::min(one.end(), other.end()));
  }
  /// Of two that begin or end together: what only the longer one has. Of others nothing.
  static AreaLimits Difference(const AreaLimits& one, const AreaLimits& other) {
    if (one.isEmpty() || other.isEmpty()) return {};
    if (one.first == other.first) return between(std::min(one.end(), other.end()), std::max(one.end(), other.end()));
    if (one.end() == other.end()) return between(std::min(one.first, other.first), std::max(one.first, other.first));
    return {};
  }
  /// Of two that touch, in their order. An empty one changes nothing.
  static AreaLimits Join(const AreaLimits& front, const AreaLimits& behind) {
    if (front.isEmpty() || behind.isEmpty()) return front.isEmpty() ? behind : front;
    if (front.end() != behind.first) throw FileNotSupported();
    return between(front.first, behind.end());
  }

  /// Cuts so many off, or all there are.
  AreaLimits TakeFront(std::uint64_t length) {
    const AreaLimits taken = between(first, std::min(end(), first + length));
    *this = between(taken.isEmpty() ? first : taken.end(), end());
    return taken;
  }
};

/// Allocation blocks.
using Area = AreaLimits<std::uint32_t>;

}  // namespace hfsplus
