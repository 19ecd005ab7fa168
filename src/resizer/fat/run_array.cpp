/*
 * Stores numbers by index in pages of 1024 places. A page holds each number less its place, so
 * numbers that follow one another share a code, and a bit marks each place where a new run begins.
 * To read, the bits up to a place are counted, which gives the run and its code, and decode adds
 * the place again. To write, a run is split at the page borders, and Page::set then divides or
 * merges the runs it meets, keeping bits, counts and codes in step.
 */
#include "resizer/fat/run_array.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "common/rounding.h"
#include "resizer/errors.h"

namespace resizer::Fat {

void RunArray::Page::flip(std::size_t place) {
  // Has to be asked before the bit changes. The words behind this one then have one run more or
  // less in front of them.
  const int change = begins(place) ? -1 : 1;
  starts_[place / 64] ^= std::uint64_t{1} << place % 64;
  for (std::size_t word = place / 64 + 1; word < runsBefore_.size(); ++word) {
    runsBefore_[word] = static_cast<std::uint16_t>(runsBefore_[word] + change);
  }
}

std::size_t RunArray::Page::runOf(std::size_t place) const {
  // The shift drops the bits behind the place: for place 5 it is 58, which keeps bits 0 to 5.
  // Place 0 always begins a run, so at least one is counted and the subtraction can't go below 0.
  return runsBefore_[place / 64] + static_cast<unsigned>(std::popcount(starts_[place / 64] << (63 - place % 64))) - 1;
}

std::size_t RunArray::Page::endOfRun(std::size_t place) const {
  std::size_t word = place / 64;
  // Two shifts, since a single one by 64, for the last place of a word, would be undefined.
  std::uint64_t bits = starts_[word] >> place % 64 >> 1;
  if (bits != 0) return place + 1 + static_cast<unsigned>(std::countr_zero(bits));
  while (++word < starts_.size()) {
    if (starts_[word] != 0) return word * 64 + static_cast<unsigned>(std::countr_zero(starts_[word]));
  }
  return pageSize;
}

void RunArray::Page::set(std::size_t place, std::size_t end, std::int32_t code) {
  // In a page that is one run of A, setting place 5 to B replaces A by A, B, A, with new
  // beginnings at 5 and 6. Where a neighbour has the code already, no run is added for it, and
  // between two such neighbours the codes shrink. Everything is worked out before codes or bits
  // change.
  const std::size_t first = runOf(place), last = end == place + 1 ? first : runOf(end - 1);
  if (first == last && codes_[first] == code) return;

  // What they replace may begin in front of them and go on behind them. Their neighbours may take them in.
  const bool wasFirst = begins(place), wasLast = end == pageSize || begins(end);
  const bool isFirst = wasFirst ? place == 0 || codes_[first - 1] != code : codes_[first] != code;
  const bool isLast = end == pageSize || codes_[last + wasLast] != code;
  std::array<std::int32_t, 3> runs{};
  std::size_t count = 0;
  if (!wasFirst) runs[count++] = codes_[first];
  if (isFirst) runs[count++] = code;
  if (!wasLast && isLast) runs[count++] = codes_[last];

  const std::size_t replaced = last + 1 - first + (wasLast && !isLast), common = std::min(replaced, count);
  const auto begin = codes_.begin() + static_cast<std::ptrdiff_t>(first);
  std::copy_n(runs.begin(), common, begin);
  if (count > common) {
    codes_.insert(begin + static_cast<std::ptrdiff_t>(common), runs.begin() + common, runs.begin() + count);
  } else {
    codes_.erase(begin + static_cast<std::ptrdiff_t>(common), begin + static_cast<std::ptrdiff_t>(replaced));
  }

  constexpr std::uint64_t both = 3;
  // In one word a beginning goes and another comes, so runsBefore_ stays right untouched. That is
  // why end may not lie in the next word.
  if (end == place + 1 && end % 64 != 0 && wasFirst && !wasLast && !isFirst) {
    starts_[place / 64] ^= both << place % 64;  // only the border moves on: the most frequent case
    return;
  }
  for (std::size_t each = place + 1; each < end; each = endOfRun(each)) {
    if (begins(each)) flip(each);
  }
  if (wasFirst != isFirst) flip(place);
  if (end != pageSize && wasLast != isLast) flip(end);
}

// Numbers below 0 don't grow along a run. They are kept out of the way of those that do.

std::int32_t RunArray::encode(std::int64_t number, std::size_t place) const {
  constexpr std::int64_t least = std::numeric_limits<std::int32_t>::min(),
                         most = std::numeric_limits<std::int32_t>::max();
  if (number < least + std::int64_t{pageSize} || number > most) throw internalError("invalid number");
  // With a step of 1, 5 at place 7 and 6 at place 8 both become -2. The lowest such code is -1023,
  // for 0 at place 1023, while -1 becomes -1025, so decode can tell the two kinds apart.
  return static_cast<std::int32_t>(number - (number < 0 ? std::int64_t{pageSize} : step_ * std::int64_t(place)));
}

std::int64_t RunArray::decode(std::int32_t code, std::size_t place) const {
  return code < -std::int32_t{pageSize} ? code + std::int64_t{pageSize} : code + step_ * std::int64_t(place);
}

void RunArray::Reset(std::uint64_t size, std::int64_t number) {
  size_ = size;
  pages_.clear();
  pages_.resize(Common::divideUp(size, pageSize), Page(encode(number, 0)));
}

std::int64_t RunArray::operator[](std::uint64_t index) const {
  if (index >= size_) throw internalError("invalid index");
  return decode(pages_[index / pageSize].at(index % pageSize), index % pageSize);
}

RunArray::Run RunArray::runFrom(std::uint64_t index) const {
  const std::int64_t number = (*this)[index];
  const std::size_t place = index % pageSize;
  // Stops at the end of the page even if the numbers go on: from index 1000 it is at most 24. The
  // last page may also have places beyond size_, which don't count.
  return {number, std::min<std::uint64_t>(pages_[index / pageSize].endOfRun(place) - place, size_ - index)};
}

void RunArray::append(Run run) {
  const std::uint64_t index = size_;
  // Grows first, because set checks the index against the new size.
  size_ += run.count;
  if (size_ > pages_.size() * pageSize) pages_.resize(Common::divideUp(size_, pageSize), Page(encode(-1, 0)));
  set(index, run);
}

void RunArray::set(std::uint64_t index, Run run) {
  // Subtracts, as the sum of index and count could overflow.
  if (index > size_ || run.count > size_ - index) throw internalError("invalid index");
  while (run.count != 0) {
    const std::size_t place = index % pageSize, count = std::min<std::uint64_t>(run.count, pageSize - place);
    pages_[index / pageSize].set(place, place + count, encode(run.number, place));
    // With a step of 1, 2000 from index 1020 on fills four places, and the next page begins with
    // 2004.
    if (run.number >= 0) run.number += step_ * static_cast<std::int64_t>(count);
    run.count -= count;
    index += count;
  }
}

}  // namespace resizer::Fat
