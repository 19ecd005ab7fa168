// The order of two values, as lists that are sorted ask for it.
#pragma once

namespace Common {

/// Below 0 when the first comes first, 0 when they are alike, above 0 else.
template <class T>
int order(const T& a, const T& b) {
  return a < b ? -1 : b < a;
}

}  // namespace Common
