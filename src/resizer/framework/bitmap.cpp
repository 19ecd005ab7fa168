/*
 * Counts, finds and changes bits in byte spans a 64-bit word at a time, masking the words at both
 * ends of a range so that bits outside it stay out. Bitmap hands its words to these functions as
 * bytes, limited to its size in bits. CountedBitmap keeps running totals per group of bits, so
 * that a count or search needn't start at the front. It points to the bitmap and takes the totals
 * at construction: the bitmap has to outlive it, and a later change would leave the totals wrong.
 */
#include "resizer/framework/bitmap.h"

#include <algorithm>
#include <cstring>

#include "common/rounding.h"
#include "resizer/errors.h"

namespace resizer {

static_assert(std::endian::native == std::endian::little, "bytes and words of a bitmap number their bits alike");

namespace {

/// The bits of the word that lie in [first, last), where the word holds the bits from start on.
std::uint64_t maskOf(std::uint64_t start, std::uint64_t first, std::uint64_t last) {
  // With start 64, first 70 and last 100, this keeps bits 6 to 35. Callers pass words that overlap
  // the range, which holds both shifts below 64, where they are defined.
  std::uint64_t mask = ~std::uint64_t{0};
  if (first > start) mask <<= first - start;
  if (last < start + 64) mask &= (std::uint64_t{1} << (last - start)) - 1;
  return mask;
}

/// The 64 bits from start on, a multiple of 8 that lies in the bytes.
std::uint64_t wordAt(std::span<const std::byte> bytes, std::uint64_t start) {
  // Past the end of the bytes the word has zeros. A search for clear bits inverts them to ones, so
  // its range must end within the bytes.
  std::uint64_t word = 0;
  const std::size_t left = bytes.size() - start / 8;
  left >= sizeof word ? std::memcpy(&word, &bytes[start / 8], sizeof word)
                      : std::memcpy(&word, &bytes[start / 8], left);
  return word;
}

/// Looks in [first, last). Where it doesn't find, n has lost the bits that were there.
std::uint64_t findNth(std::span<const std::byte> bytes, bool value, std::uint64_t first, std::uint64_t last,
                      std::uint64_t& n) {
  if (first >= last) return Bitmap::notFound;
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    const std::uint64_t bits = wordAt(bytes, start);
    std::uint64_t word = (value ? bits : ~bits) & maskOf(start, first, last);
    const auto count = static_cast<unsigned>(std::popcount(word));
    // n counts from 0: with n = 5 and 3 matches here, the search goes on for number 2 in the next
    // word.
    if (n >= count) {
      n -= count;
      continue;
    }
    while (n--) word &= word - 1;
    // Each round of the loop dropped the lowest match, so the lowest one left is the one wanted.
    return start + static_cast<unsigned>(std::countr_zero(word));
  }
  return Bitmap::notFound;
}

void fillBits(std::span<std::byte> bytes, std::uint64_t first, std::uint64_t last, bool value) {
  if (first >= last) return;
  // An empty range has returned by now, so it never throws, wherever it lies.
  if (last > 8 * bytes.size()) Bitmap::ThrowInvalidIndex();
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    const std::uint64_t mask = maskOf(start, first, last);
    const std::uint64_t word = value ? wordAt(bytes, start) | mask : wordAt(bytes, start) & ~mask;
    std::memcpy(&bytes[start / 8], &word, std::min<std::size_t>(sizeof word, bytes.size() - start / 8));
  }
}

std::uint64_t sumOrNotFound(std::uint64_t a, std::uint64_t b) { return a + b < a ? Bitmap::notFound : a + b; }

}  // namespace

std::uint64_t CountSetBits(std::span<const std::byte> bytes, std::uint64_t first, std::uint64_t last) {
  last = std::min<std::uint64_t>(last, 8 * bytes.size());
  if (first >= last) return 0;
  std::uint64_t set = 0;
  for (std::uint64_t start = first / 64 * 64; start < last; start += 64) {
    set += static_cast<unsigned>(std::popcount(wordAt(bytes, start) & maskOf(start, first, last)));
  }
  return set;
}

std::uint64_t FindNthClearBit(std::span<const std::byte> bytes, std::uint64_t first, std::uint64_t end,
                              std::uint64_t n) {
  end = std::min<std::uint64_t>(end, 8 * bytes.size());
  const std::uint64_t found = findNth(bytes, false, first, end, n);
  // Everything from end on counts as clear. For the single byte 0x0F and n = 6, the four clear
  // bits leave n = 2, and the result is 8 + 2 = 10.
  return found != Bitmap::notFound ? found : sumOrNotFound(std::max(first, end), n);
}

void SetBits(std::span<std::byte> bytes, std::uint64_t first, std::uint64_t last) {
  fillBits(bytes, first, last, true);
}

void ClearBits(std::span<std::byte> bytes, std::uint64_t first, std::uint64_t last) {
  fillBits(bytes, first, last, false);
}

// Bitmap.

void Bitmap::ThrowInvalidIndex() { throw internalError("invalid bitmap index"); }

void Bitmap::Resize(std::uint64_t bits, std::size_t minimumBytes) {
  // All bits start clear. minimumBytes can add words beyond the last valid bit.
  words_.assign(std::max(Common::divideUp(bits, 64), Common::divideUp(minimumBytes, 8)), 0);
  bits_ = bits;
}

// wordFrom doesn't mask its result, so bits set beyond the size would show up there.
void Bitmap::trim() { ClearBits(bytes(), bits_, 64 * words_.size()); }

std::uint64_t Bitmap::wordFrom(std::uint64_t bit) const {
  if (bit >= bits_) return 0;
  const std::uint64_t index = bit / 64, shift = bit % 64;
  // Without a shift the word is complete, and shifting the next one by 64 would be undefined.
  const bool hasUpperPart = shift != 0 && index + 1 < words_.size();
  return words_[index] >> shift | (hasUpperPart ? words_[index + 1] << (64 - shift) : 0);
}

void Bitmap::SetRange(std::uint64_t first, std::uint64_t last, bool value) {
  // Checked against the size in bits, as fillBits knows only the length of the words, which may be
  // greater.
  if (first < last && last > bits_) ThrowInvalidIndex();
  fillBits(bytes(), first, last, value);
}

std::uint64_t Bitmap::CountSet(std::uint64_t first, std::uint64_t last) const {
  return CountSetBits(bytes(), first, std::min(last, bits_));
}

std::uint64_t Bitmap::FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const {
  return findNth(bytes(), true, first, std::min(last, bits_), n);
}

std::uint64_t Bitmap::MinimalSizeEstimate() const {
  const std::uint64_t used = CountSet();
  // Set bits at or behind position used count twice: 40 set bits, 10 of them there, give 50.
  return used + CountSet(used, bits_);
}

// CountedBitmap.

CountedBitmap::CountedBitmap(const Bitmap& bitmap) : bitmap_(&bitmap), counts_(bitmap.size() / groupSize + 1) {
  for (std::size_t group = 1; group < counts_.size(); ++group) {
    counts_[group] = counts_[group - 1] + bitmap.CountSet((group - 1) * groupSize, group * groupSize);
  }
}

std::uint64_t CountedBitmap::setBefore(std::uint64_t bit) const {
  bit = std::min(bit, bitmap_->size());
  return counts_[bit / groupSize] + bitmap_->CountSet(bit - bit % groupSize, bit);
}

std::uint64_t CountedBitmap::CountSet(std::uint64_t first, std::uint64_t last) const {
  return first < last ? setBefore(last) - setBefore(first) : 0;
}

std::uint64_t CountedBitmap::FindNthSet(std::uint64_t first, std::uint64_t n, std::uint64_t last) const {
  const std::uint64_t rank = sumOrNotFound(setBefore(first), n);
  // The last group with a total not above rank holds the bit. With totals 0, 5, 5, 9 and rank 6,
  // that is group 2, searched for its number 1.
  const auto group = static_cast<std::size_t>(std::ranges::upper_bound(counts_, rank) - counts_.begin()) - 1;
  return bitmap_->FindNthSet(group * groupSize, rank - counts_[group], last);
}

std::uint64_t CountedBitmap::FindNthClear(std::uint64_t first, std::uint64_t n) const {
  const std::uint64_t rank = sumOrNotFound(first - setBefore(first), n);
  // The group's index comes from the address of count, so this must get a reference into counts_,
  // not a copy.
  const auto clearBefore = [&](const std::uint64_t& count) {
    return static_cast<std::uint64_t>(&count - counts_.data()) * groupSize - count;
  };
  const auto behind = std::ranges::upper_bound(counts_, rank, {}, clearBefore);
  const auto group = static_cast<std::size_t>(behind - counts_.begin()) - 1;
  return bitmap_->FindNthClear(group * groupSize, rank - clearBefore(counts_[group]));
}

}  // namespace resizer
