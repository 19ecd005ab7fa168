// How long something takes, whatever is done to the time of day meanwhile.
#pragma once

#include <chrono>
#include <cstdint>

namespace Common {

/// Only goes forward, from a moment that means nothing.
inline std::uint64_t steadyTimeMillis() {
  using namespace std::chrono;
  return static_cast<std::uint64_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

}  // namespace Common
