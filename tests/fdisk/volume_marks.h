// What a test writes into dynamic volumes: each sector tells whose it is, and how new.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace Marks {

/// Enough of a sector to tell it from all others. Its first word is readable.
using Mark = std::array<std::uint64_t, 8>;

Mark markOf(unsigned volume, unsigned version, std::uint64_t sector);
bool holdsMark(const std::byte* sector, const Mark& mark);

/// How the data are spread over columns.
struct Shape {
  std::uint64_t columns = 1, chunk = 0;  // one column without chunks: one after the other
  bool hasParity = false;
  auto operator<=>(const Shape&) const = default;

  std::uint64_t dataColumns() const { return columns - hasParity; }
  Mark markAt(unsigned volume, unsigned version, std::uint64_t column, std::uint64_t offset) const;
};

/// Where some of a volume lies or has once lain.
struct Place {
  Shape shape;
  std::uint64_t column = 0, offset = 0;  // in the column
  unsigned disk = 0;
  std::uint64_t start = 0, size = 0;
  auto operator<=>(const Place&) const = default;
};

std::string nameOf(unsigned volume);

/// What was read from a volume, in runs.
std::string describe(const std::vector<std::byte>& data);
bool hasDataOfAnother(unsigned volume, const std::vector<std::byte>& data);
/// Of any version.
bool holdsOnly(unsigned volume, const std::vector<std::byte>& data);

}  // namespace Marks
