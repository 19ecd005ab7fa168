// One bit per block: which blocks are used.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace resizer {

// Bits in bytes as they came from a disk. Those behind the last byte count as clear.

/// The set ones in [first, last).
std::uint64_t CountSetBits(std::span<const std::byte> bytes, std::uint64_t first, std::uint64_t last);
inline std::uint64_t CountSetBits(std::span<const std::byte> bytes, std::uint64_t count) {
  return CountSetBits(bytes, 0, count);
}
/// The n-th clear bit, from 0, of those from first on. From end on all count as clear: in a full bitmap the answer is
/// end + n. All ones only where the answer needs more than 64 bits.
std::uint64_t FindNthClearBit(std::span<const std::byte> bytes, std::uint64_t first, std::uint64_t end,
                              std::uint64_t n);
/// Both change [first, last), and throw when that passes the last byte.
void SetBits(std::span<std::byte> bytes, std::uint64_t first, std::uint64_t last);
void ClearBits(std::span<std::byte> bytes, std::uint64_t first, std::uint64_t last);

/// The logarithm to base 2, rounded down; 0 for 0.
constexpr unsigned HighestBitIndex(std::uint64_t value) { return 63 - std::countl_zero(value | 1); }

/// Bit i is bit i % 8 of byte i / 8, as most file systems store it. Bits past the last one stay clear.
class Bitmap {
 public:
  static constexpr std::uint64_t notFound = ~std::uint64_t{0};

  explicit Bitmap(std::uint64_t bits = 0) { Resize(bits); }

  /// Clears every bit. bytes() gets at least minimumBytes, for whoever reads whole sectors into them.
  void Resize(std::uint64_t bits, std::size_t minimumBytes = 0);
  void Assign(const Bitmap& other) { *this = other; }
  /// Leaves it without bits, but with that many bytes.
  void Reallocate(std::size_t bytes) { Resize(0, bytes); }
  [[noreturn]] static void ThrowInvalidIndex();

  std::uint64_t size() const { return bits_; }
  /// Padded to whole words of 64 bits. Whoever fills them from a disk calls trim() afterwards.
  std::span<std::byte> bytes() { return std::as_writable_bytes(std::span(words_)); }
  std::span<const std::byte> bytes() const { return std::as_bytes(std::span(words_)); }
  void trim();

  bool test(std::uint64_t bit) const { return bit < bits_ && words_[bit / 64] >> bit % 64 & 1; }
  /// The 64 bits from this one on.
  std::uint64_t wordFrom(std::uint64_t bit) const;
  /// Sets or clears [first, last). Throws when last lies past the end.
  void SetRange(std::uint64_t first, std::uint64_t last, bool value);
  /// The set bits in [first, last).
  std::uint64_t CountSet(std::uint64_t first, std::uint64_t last) const;
  std::uint64_t CountSet() const { return CountSet(0, bits_); }
  /// The n-th set bit, from 0, of those in [first, last).
  std::uint64_t FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const;
  /// The n-th clear bit from first on. All past the last one count as clear.
  std::uint64_t FindNthClear(std::uint64_t first, std::uint64_t n) const {
    return FindNthClearBit(bytes(), first, bits_, n);
  }
  /// The blocks that a volume needs when it is packed to its start, and as many more as that has to move.
  std::uint64_t MinimalSizeEstimate() const;

 private:
  std::uint64_t bits_ = 0;
  std::vector<std::uint64_t> words_;
};

/// Calls with the first bit and the end of each run of set bits in [first, last).
template <class Use>
void forEachSetRun(const Bitmap& bits, std::uint64_t first, std::uint64_t last, Use use) {
  while ((first = bits.FindNthSet(first, 0, last)) != Bitmap::notFound) {
    const std::uint64_t end = FindNthClearBit(bits.bytes(), first, last, 0);
    use(first, end);
    first = end;
  }
}

/// Calls with lists of the set bits, ascending, none longer than that. It may change them.
template <class Use>
void forEachBatch(const Bitmap& bits, std::size_t most, Use use) {
  std::vector<std::uint64_t> batch;
  forEachSetRun(bits, 0, bits.size(), [&](std::uint64_t bit, std::uint64_t end) {
    for (; bit < end; ++bit) {
      batch.push_back(bit);
      if (batch.size() < most) continue;
      use(std::span(batch));
      batch.clear();
    }
  });
  if (!batch.empty()) use(std::span(batch));
}

/// Answers as its bitmap does, however far apart the bits are, without looking at those between. The bitmap outlives it
/// and doesn't change meanwhile.
class CountedBitmap {
 public:
  explicit CountedBitmap(const Bitmap& bitmap);

  std::uint64_t CountSet(std::uint64_t first, std::uint64_t last) const;
  std::uint64_t FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const;
  std::uint64_t FindNthClear(std::uint64_t first, std::uint64_t n) const;

 private:
  static constexpr std::uint64_t groupSize = 128;

  std::uint64_t setBefore(std::uint64_t bit) const;

  const Bitmap* bitmap_;
  std::vector<std::uint64_t> counts_;  // of the set bits in front of each group
};

}  // namespace resizer
