#include "resizer/framework/bitmap.h"

#include <algorithm>
#include <bit>

#include "resizer/errors.h"

namespace resizer {

static_assert(std::endian::native == std::endian::little, "bytes and words of a bitmap number their bits alike");

namespace {

/// The bits of the word that lie in [first, last), where the word holds the bits from start on.
std::uint64_t maskOf(std::uint64_t start, std::uint64_t first, std::uint64_t last) {
  std::uint64_t mask = ~std::uint64_t{0};
  if (first > start) mask <<= first - start;
  if (last < start + 64) mask &= (std::uint64_t{1} << (last - start)) - 1;
  return mask;
}

}  // namespace

std::uint64_t CountSetBits(std::span<const std::byte> bytes, std::uint64_t count) {
  count = std::min<std::uint64_t>(count, 8 * bytes.size());
  std::uint64_t set = 0;
  for (std::uint64_t first = 0; first < count; first += 64) {
    std::uint64_t word = 0;
    std::memcpy(&word, bytes.data() + first / 8, std::min<std::size_t>(sizeof word, bytes.size() - first / 8));
    set += static_cast<unsigned>(std::popcount(word & maskOf(first, first, count)));
  }
  return set;
}

void Bitmap::Resize(std::uint64_t bits) {
  words_.assign(bits / 64 + (bits % 64 != 0), 0);
  bits_ = bits;
}

void Bitmap::trim() {
  if (bits_ % 64) words_.back() &= maskOf(0, 0, bits_ % 64);
}

void Bitmap::SetRange(std::uint64_t first, std::uint64_t last, bool value) {
  if (first >= last) return;
  if (last > bits_) throw internalError("invalid bitmap index");
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    const std::uint64_t mask = maskOf(start, first, last);
    std::uint64_t& word = words_[start / 64];
    word = value ? word | mask : word & ~mask;
  }
}

std::uint64_t Bitmap::CountSet(std::uint64_t first, std::uint64_t last) const {
  last = std::min(last, bits_);
  std::uint64_t count = 0;
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    count += static_cast<unsigned>(std::popcount(words_[start / 64] & maskOf(start, first, last)));
  }
  return count;
}

std::uint64_t Bitmap::FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const {
  last = std::min(last, bits_);
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    std::uint64_t word = words_[start / 64] & maskOf(start, first, last);
    const auto count = static_cast<unsigned>(std::popcount(word));
    if (n >= count) {
      n -= count;
      continue;
    }
    while (n--) word &= word - 1;
    return start + static_cast<unsigned>(std::countr_zero(word));
  }
  return notFound;
}

std::uint64_t Bitmap::MinimalSizeEstimate() const {
  const std::uint64_t used = CountSet();
  return used + CountSet(used, bits_);
}

}  // namespace resizer
