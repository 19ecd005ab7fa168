// One bit per block: which blocks are used.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace resizer {

/// The set ones among the first count bits, in bytes as they came from a disk.
std::uint64_t CountSetBits(std::span<const std::byte> bytes, std::uint64_t count);

/// Bit i is bit i % 8 of byte i / 8, as most file systems store it. Bits past the last one stay clear.
class Bitmap {
 public:
  static constexpr std::uint64_t notFound = ~std::uint64_t{0};

  explicit Bitmap(std::uint64_t bits = 0) { Resize(bits); }

  /// Clears every bit.
  void Resize(std::uint64_t bits);
  std::uint64_t size() const { return bits_; }
  /// Padded to whole words of 64 bits. Whoever fills them from a disk calls trim() afterwards.
  std::span<std::byte> bytes() { return std::as_writable_bytes(std::span(words_)); }
  void trim();

  bool test(std::uint64_t bit) const { return bit < bits_ && words_[bit / 64] >> bit % 64 & 1; }
  /// Sets or clears [first, last). Throws when last lies past the end.
  void SetRange(std::uint64_t first, std::uint64_t last, bool value);
  /// The set bits in [first, last).
  std::uint64_t CountSet(std::uint64_t first, std::uint64_t last) const;
  std::uint64_t CountSet() const { return CountSet(0, bits_); }
  /// The n-th set bit, from 0, of those in [first, last).
  std::uint64_t FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const;
  /// The blocks that a volume needs when it is packed to its start, and as many more as that has to move.
  std::uint64_t MinimalSizeEstimate() const;

 private:
  std::uint64_t bits_ = 0;
  std::vector<std::uint64_t> words_;
};

}  // namespace resizer
