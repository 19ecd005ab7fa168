#include "resizer/fat/run_array.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "resizer/errors.h"

namespace resizer::Fat {

void RunArray::Page::flip(std::size_t place) {
  const int change = begins(place) ? -1 : 1;
  starts_[place / 64] ^= std::uint64_t{1} << place % 64;
  for (std::size_t word = place / 64 + 1; word < runsBefore_.size(); ++word) {
    runsBefore_[word] = static_cast<std::uint16_t>(runsBefore_[word] + change);
  }
}

std::size_t RunArray::Page::runOf(std::size_t place) const {
  return runsBefore_[place / 64] + static_cast<unsigned>(std::popcount(starts_[place / 64] << (63 - place % 64))) - 1;
}

void RunArray::Page::set(std::size_t place, std::int32_t code) {
  const std::size_t run = runOf(place), next = place + 1;
  const std::int32_t old = codes_[run];
  if (old == code) return;

  // The run that it was in may go on in front of it, behind it, or both. Its neighbours may take it in.
  const bool wasFirst = begins(place), wasLast = next == pageSize || begins(next);
  const bool isFirst = !wasFirst || place == 0 || codes_[run - 1] != code;
  const bool joinsNext = wasLast && next != pageSize && codes_[run + 1] == code;
  std::array<std::int32_t, 3> runs{};
  std::size_t count = 0;
  if (!wasFirst) runs[count++] = old;
  if (isFirst) runs[count++] = code;
  if (!wasLast) runs[count++] = old;

  const std::size_t replaced = 1 + joinsNext, common = std::min(replaced, count);
  const auto begin = codes_.begin() + static_cast<std::ptrdiff_t>(run),
             end = begin + static_cast<std::ptrdiff_t>(common);
  std::copy_n(runs.begin(), common, begin);
  if (count > common) {
    codes_.insert(end, runs.begin() + common, runs.begin() + count);
  } else {
    codes_.erase(end, begin + static_cast<std::ptrdiff_t>(replaced));
  }

  const bool changesFirst = wasFirst != isFirst, changesNext = !wasLast || joinsNext;
  if (changesFirst && changesNext && isFirst == joinsNext && next % 64 != 0) {
    constexpr std::uint64_t both = 3;
    starts_[place / 64] ^= both << place % 64;  // the border only moves on
  } else {
    if (changesFirst) flip(place);
    if (changesNext) flip(next);
  }
}

// Numbers below 0 don't grow along a run. They are kept out of the way of those that do.

std::int32_t RunArray::encode(std::int64_t number, std::size_t place) const {
  constexpr std::int64_t least = std::numeric_limits<std::int32_t>::min(),
                         most = std::numeric_limits<std::int32_t>::max();
  if (number < least + std::int64_t{pageSize} || number > most) throw internalError("invalid number");
  return static_cast<std::int32_t>(number - (number < 0 ? std::int64_t{pageSize} : step_ * std::int64_t(place)));
}

std::int64_t RunArray::decode(std::int32_t code, std::size_t place) const {
  return code < -std::int32_t{pageSize} ? code + std::int64_t{pageSize} : code + step_ * std::int64_t(place);
}

void RunArray::Reset(std::uint64_t size, std::int64_t number) {
  size_ = size;
  pages_.clear();
  pages_.resize((size + pageSize - 1) / pageSize, Page(encode(number, 0)));
}

std::int64_t RunArray::operator[](std::uint64_t index) const {
  if (index >= size_) throw internalError("invalid index");
  return decode(pages_[index / pageSize].at(index % pageSize), index % pageSize);
}

void RunArray::append(std::int64_t number) {
  if (size_ % pageSize == 0) pages_.emplace_back(encode(-1, 0));
  set(size_++, number);
}

void RunArray::set(std::uint64_t index, std::int64_t number) {
  if (index >= size_) throw internalError("invalid index");
  pages_[index / pageSize].set(index % pageSize, encode(number, index % pageSize));
}

}  // namespace resizer::Fat
