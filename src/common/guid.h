// Globally unique identifiers, as they lie on disks.
#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>

namespace Common {

struct LittleEndian;

/// Memory and disk layout are the same. The text form has upper-case digits and no braces.
template <class Order>
struct GuidTemplate {
  std::uint32_t data1{};
  std::uint16_t data2{}, data3{};
  std::array<std::uint8_t, 8> data4{};

  /// A random GUID of version 4.
  static bool createRandom(GuidTemplate& out, unsigned flags = 0);
  /// Takes either case and ignores what follows the 36 characters; null is false.
  static bool fromString(GuidTemplate& out, const char* text);
  std::string toString() const;

  bool isZero() const { return *this == GuidTemplate{}; }
  auto operator<=>(const GuidTemplate&) const = default;
};

using Guid = GuidTemplate<LittleEndian>;
static_assert(sizeof(Guid) == 16);

/// Fills memory from the system's random source.
void randomBytes(void* out, std::size_t n);

}  // namespace Common
