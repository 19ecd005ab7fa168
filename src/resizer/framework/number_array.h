// Tables with a number or two for each block of a volume, in no more bits than the largest number needs.
#pragma once

#include <cstdint>
#include <vector>

/// An index or a value out of range throws.
class NumberArray {
 public:
  /// All values are 0 afterwards.
  void Reset(std::uint64_t count, std::uint64_t maximum);
  void Shrink(std::uint64_t count);
  std::uint64_t size() const { return count_; }
  unsigned width() const { return width_; }

  std::uint64_t Get(std::uint64_t index) const;
  void Set(std::uint64_t index, std::uint64_t value);

  /// For values from -3 on, which are kept as 0 and up. The maximum is that of what is kept.
  std::int64_t GetBiased(std::uint64_t index) const { return static_cast<std::int64_t>(Get(index) - bias); }
  void SetBiased(std::uint64_t index, std::int64_t value) { Set(index, static_cast<std::uint64_t>(value) + bias); }

 private:
  static constexpr std::uint64_t bias = 3;

  std::uint64_t count_ = 0, maximum_ = 0;
  unsigned width_ = 0;
  std::vector<std::uint64_t> words_;
};

namespace resizer {

/// Takes memory only as pairs are added, so its capacity may be generous. An index or a value out of range throws.
class PackedPairArray {
 public:
  PackedPairArray(std::uint64_t capacity, std::uint64_t largestFirst, std::uint64_t largestSecond);

  std::uint64_t size() const { return size_; }
  void PushBack(std::uint64_t first, std::uint64_t second);
  void Set(std::uint64_t index, std::uint64_t first, std::uint64_t second);
  std::uint64_t GetFirst(std::uint64_t index) const { return get(index, 0, firstWidth_); }
  std::uint64_t GetSecond(std::uint64_t index) const { return get(index, firstWidth_, secondWidth_); }

 private:
  static constexpr std::uint64_t pairsPerPage = 4096;

  void checkValues(std::uint64_t first, std::uint64_t second) const;
  /// In its page.
  std::uint64_t firstBitOf(std::uint64_t index) const;
  std::uint64_t get(std::uint64_t index, unsigned offset, unsigned width) const;

  std::uint64_t capacity_, size_ = 0;
  unsigned firstWidth_, secondWidth_;
  std::vector<std::vector<std::uint64_t>> pages_;
};

}  // namespace resizer
