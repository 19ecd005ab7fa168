// The bitmaps on a volume: of its blocks, and of the nodes of each B-tree.
#pragma once

#include <bit>
#include <optional>
#include <span>

#include "fsdrivers/hfsplus/allocation/area_limits.h"

namespace hfsplus {

/// A set bit is in use. The highest of each byte comes first. Its bytes belong to somebody else, and are const where
/// the bits are only looked at.
template <class Byte>
class Bitset {
 public:
  using Bits = AreaLimits<std::uint64_t>;

  explicit Bitset(std::span<Byte> bytes) : Bitset(bytes, 8 * bytes.size()) {}
  /// Those behind so many bits don't count. FileNotSupported for none.
  Bitset(std::span<Byte> bytes, std::uint64_t count) : bytes_(bytes), count_(count) {
    if (count == 0) throw FileNotSupported();
    if (count > 8 * bytes.size()) throw FileCorrupt();
  }

  std::uint64_t size() const { return count_; }
  Bits GetFullArea() const { return {0, count_}; }
  bool Test(std::uint64_t bit) const {
    if (bit >= count_) throw FileCorrupt();
    return GetAreaBits(bit / 8, {bit, 1}) != std::byte{0};
  }

  // FileCorrupt, and no change, where a bit that is to be used is so already: two would own the same.
  void SetBit(std::uint64_t bit, bool isUsed) const { SetArea({bit, 1}, isUsed); }
  void SetArea(const Bits& area, bool isUsed) const {
    if (area.isEmpty()) return;
    if (area.first >= count_ || area.count > count_ - area.first) throw FileCorrupt();
    if (isUsed && findNext(true, area.first) < area.end()) throw FileCorrupt();
    for (std::uint64_t index = area.first / 8; index <= (area.end() - 1) / 8; ++index) {
      const std::byte mask = GetAreaMask(index, area);
      bytes_[index] = isUsed ? bytes_[index] | mask : bytes_[index] & ~mask;
    }
  }

  /// From that bit on. Without one: size().
  std::uint64_t GetFirstFree(std::uint64_t from) const { return findNext(false, from); }
  /// From that bit on. Empty for none.
  Bits GetFirstFreeRun(std::uint64_t from) const {
    const std::uint64_t first = GetFirstFree(from);
    return Bits::between(first, findNext(true, first));
  }

  // Of single bytes.

  /// The set ones among its first bits.
  static int CountBits(std::byte byte, unsigned bits) {
    if (bits > 8) throw FileNotSupported();
    return std::popcount(std::to_integer<std::uint8_t>(byte >> (8 - bits)));
  }
  static std::optional<int> FirstSetBit(std::byte byte) {
    if (byte == std::byte{0}) return std::nullopt;
    return std::countl_zero(std::to_integer<std::uint8_t>(byte));
  }
  /// Those bits of the byte that lie in the area. An empty area stands for all.
  static std::byte GetAreaMask(std::uint64_t index, const Bits& area) {
    if (area.isEmpty()) return std::byte{0xFF};
    const Bits inByte = Bits::Intersect(area, {8 * index, 8});
    return std::byte(0xFF00 >> inByte.count & 0xFF) >> inByte.first % 8;
  }
  /// The byte with only those. Past the end nothing is set.
  std::byte GetAreaBits(std::uint64_t index, const Bits& area) const {
    return index < bytes_.size() ? bytes_[index] & GetAreaMask(index, area) : std::byte{0};
  }

 private:
  std::uint64_t findNext(bool isUsed, std::uint64_t bit) const {
    for (; bit < count_; bit = (bit / 8 + 1) * 8) {
      const std::byte matching = isUsed ? bytes_[bit / 8] : ~bytes_[bit / 8];
      if (const std::optional<int> found = FirstSetBit(matching & std::byte{0xFF} >> bit % 8))
        return std::min(bit / 8 * 8 + *found, count_);
    }
    return count_;
  }

  const std::span<Byte> bytes_;
  const std::uint64_t count_;
};

}  // namespace hfsplus
