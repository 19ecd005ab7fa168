/*
 * Packs numbers of a fixed bit width back to back into 64-bit words. getField and setField do the
 * shifting for both classes: NumberArray keeps one run of words, while PackedPairArray adds pages
 * of 4096 pairs, each pair with its first number in the lower bits. Widths come from the largest
 * value, and a width of 0 takes no words and reads as 0.
 */
#include "resizer/framework/number_array.h"

#include <bit>
#include <new>

#include "resizer/errors.h"

using resizer::internalError;

namespace {

using Words = std::vector<std::uint64_t>;

unsigned widthOf(std::uint64_t value) { return static_cast<unsigned>(std::bit_width(value)); }
// Shifting a 64-bit number by 64 is undefined, so the full width has its own case.
std::uint64_t maskOf(unsigned width) { return width < 64 ? (std::uint64_t{1} << width) - 1 : ~std::uint64_t{0}; }

std::uint64_t getField(const Words& words, std::uint64_t bit, unsigned width) {
  if (width == 0) return 0;
  const unsigned shift = bit % 64;
  std::uint64_t value = words[bit / 64] >> shift;
  // A field can run into the next word. With width 10 at bit 60, the low word gives 4 bits and the
  // next one 6, moved up by 4.
  if (shift + width > 64) value |= words[bit / 64 + 1] << (64 - shift);
  return value & maskOf(width);
}

// The value must fit the width, as its excess bits would be mixed into the neighbouring field. The
// callers check that.
void setField(Words& words, std::uint64_t bit, unsigned width, std::uint64_t value) {
  if (width == 0) return;
  const unsigned shift = bit % 64;
  std::uint64_t& low = words[bit / 64];
  low = (low & ~(maskOf(width) << shift)) | value << shift;
  if (shift + width <= 64) return;
  std::uint64_t& high = words[bit / 64 + 1];
  high = (high & ~(maskOf(width) >> (64 - shift))) | value >> (64 - shift);
}

}  // namespace

void NumberArray::Reset(std::uint64_t count, std::uint64_t maximum) {
  if (count == 0) maximum = 0;
  const unsigned width = widthOf(maximum);
  // Keeps count * width from overflowing, which would allocate too few words.
  if (width != 0 && count > words_.max_size() / width) throw std::bad_alloc();
  // Rounds up to whole words: 10 values of 7 bits are 70 bits and take 2. The other members change
  // only after this allocation has succeeded.
  words_ = Words((count * width + 63) / 64);
  count_ = count;
  maximum_ = maximum;
  width_ = width;
}

void NumberArray::Shrink(std::uint64_t count) {
  if (count > count_) throw internalError("NumberArray::Shrink only shrinks");
  // Words, width and maximum stay as they are, so the remaining values keep their places.
  count_ = count;
}

std::uint64_t NumberArray::Get(std::uint64_t index) const {
  if (index >= count_) {
    throw internalError(count_ ? "invalid array index to get" : "attempt to get element from empty array");
  }
  return getField(words_, index * width_, width_);
}

void NumberArray::Set(std::uint64_t index, std::uint64_t value) {
  if (index >= count_) {
    throw internalError(count_ ? "invalid array index to set" : "attempt to set element in empty array");
  }
  // The limit is the maximum itself, not what its bits can hold: with a maximum of 5, a 6 is
  // refused though it fits 3 bits.
  if (value > maximum_) throw internalError("invalid array value to set");
  setField(words_, index * width_, width_, value);
}

namespace resizer {

PackedPairArray::PackedPairArray(std::uint64_t capacity, std::uint64_t largestFirst, std::uint64_t largestSecond)
    : capacity_(capacity), firstWidth_(widthOf(largestFirst)), secondWidth_(widthOf(largestSecond)) {}

void PackedPairArray::checkValues(std::uint64_t first, std::uint64_t second) const {
  // Only the widths are kept here, so a largest value of 5 lets 7 pass.
  if (first > maskOf(firstWidth_) || second > maskOf(secondWidth_)) throw internalError("value out of range");
}

std::uint64_t PackedPairArray::firstBitOf(std::uint64_t index) const {
  if (index >= size_) throw internalError("index out of bounds");
  return index % pairsPerPage * (firstWidth_ + secondWidth_);
}

void PackedPairArray::PushBack(std::uint64_t first, std::uint64_t second) {
  if (size_ == capacity_) throw internalError("size limit exceeded");
  // Checked before a page is added or the size grows, so a refused pair leaves the array
  // unchanged.
  checkValues(first, second);
  // A page has 64 words for each bit of a pair, so it is filled exactly and no pair crosses into
  // another page.
  if (size_ % pairsPerPage == 0) pages_.emplace_back(pairsPerPage / 64 * (firstWidth_ + secondWidth_));
  // The size has already grown when Set runs, or firstBitOf would refuse the new index.
  Set(size_++, first, second);
}

void PackedPairArray::Set(std::uint64_t index, std::uint64_t first, std::uint64_t second) {
  const std::uint64_t bit = firstBitOf(index);
  checkValues(first, second);
  Words& page = pages_[index / pairsPerPage];
  setField(page, bit, firstWidth_, first);
  setField(page, bit + firstWidth_, secondWidth_, second);
}

std::uint64_t PackedPairArray::get(std::uint64_t index, unsigned offset, unsigned width) const {
  const std::uint64_t bit = firstBitOf(index) + offset;
  return getField(pages_[index / pairsPerPage], bit, width);
}

}  // namespace resizer
