// How many units hold a size.
#pragma once

#include <cstdint>

namespace Common {

constexpr std::uint64_t divideUp(std::uint64_t value, std::uint64_t unit) { return value / unit + (value % unit != 0); }
constexpr std::uint64_t roundUp(std::uint64_t value, std::uint64_t unit) { return divideUp(value, unit) * unit; }

}  // namespace Common
