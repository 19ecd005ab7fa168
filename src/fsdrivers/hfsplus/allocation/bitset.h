// The bitmaps on a volume: of its blocks, and of the nodes of each B-tree.
#pragma once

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
  /// Those behind so many bits don't count.
  Bitset(std::span<Byte> bytes, std::uint64_t count) : bytes_(bytes), count_(count) {
    if (count > 8 * bytes.size()) throw FileCorrupt();
  }

  std::uint64_t size() const { return count_; }
  bool Test(std::uint64_t bit) const { return (byteOf(bit) & maskOf(bit)) != std::byte{0}; }

  void SetBit(std::uint64_t bit, bool isUsed) const {
    std::byte& byte = byteOf(bit);
    byte = isUsed ? byte | maskOf(bit) : byte & ~maskOf(bit);
  }
  void SetArea(const Bits& area, bool isUsed) const {
    for (std::uint64_t bit = area.first; bit < area.end(); ++bit) SetBit(bit, isUsed);
  }

  /// From that bit on. Without one: size().
  std::uint64_t GetFirstFree(std::uint64_t from) const { return findNext(false, from); }
  /// From that bit on. Empty for none.
  Bits GetFirstFreeRun(std::uint64_t from) const {
    const std::uint64_t first = GetFirstFree(from);
    return Bits::between(first, findNext(true, first));
  }

 private:
  static std::byte maskOf(std::uint64_t bit) { return std::byte{0x80} >> bit % 8; }

  Byte& byteOf(std::uint64_t bit) const {
    if (bit >= count_) throw FileCorrupt();
    return bytes_[bit / 8];
  }

  std::uint64_t findNext(bool isUsed, std::uint64_t bit) const {
    const std::byte passed{isUsed ? std::uint8_t{0} : std::uint8_t{0xFF}};
    while (bit < count_ && Test(bit) != isUsed) bit = byteOf(bit) == passed ? (bit / 8 + 1) * 8 : bit + 1;
    return std::min(bit, count_);
  }

  const std::span<Byte> bytes_;
  const std::uint64_t count_;
};

}  // namespace hfsplus
