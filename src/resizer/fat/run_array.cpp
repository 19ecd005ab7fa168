#include "resizer/fat/run_array.h"

#include <bit>
#include <limits>

#include "resizer/errors.h"

namespace resizer::Fat {

void RunArray::Page::flip(std::size_t place) {
  const int change = begins(place) ? -1 : 1;
  starts[place / 64] ^= std::uint64_t{1} << place % 64;
  for (std::size_t word = place / 64 + 1; word < runsBefore.size(); ++word) {
    runsBefore[word] = static_cast<std::uint16_t>(runsBefore[word] + change);
  }
}

std::size_t RunArray::Page::runsUpTo(std::size_t place) const {
  return runsBefore[place / 64] + static_cast<unsigned>(std::popcount(starts[place / 64] << (63 - place % 64)));
}

std::size_t RunArray::Page::startOfRun(std::size_t place) const {
  std::size_t word = place / 64;
  std::uint64_t bits = starts[word] & ~std::uint64_t{0} >> (63 - place % 64);
  while (bits == 0) bits = starts[--word];  // the first place begins a run
  return word * 64 + static_cast<unsigned>(std::bit_width(bits)) - 1;
}

std::int32_t RunArray::numberAt(const Page& page, std::size_t place) const {
  return after(page.firsts[page.runsUpTo(place) - 1], place - page.startOfRun(place));
}

void RunArray::Reset(std::uint64_t size, std::int64_t number) {
  size_ = size;
  pages_.clear();
  pages_.resize((size + pageSize - 1) / pageSize, Page(static_cast<std::int32_t>(number)));
}

RunArray::Page& RunArray::pageOf(std::uint64_t index) {
  if (index >= size_) throw internalError("invalid index");
  return pages_[index / pageSize];
}

std::int64_t RunArray::operator[](std::uint64_t index) const {
  if (index >= size_) throw internalError("invalid index");
  return numberAt(pages_[index / pageSize], index % pageSize);
}

void RunArray::append(std::int64_t number) {
  if (size_ % pageSize == 0) pages_.emplace_back(-1);
  set(size_++, number);
}

void RunArray::set(std::uint64_t index, std::int64_t number) {
  if (number < std::numeric_limits<std::int32_t>::min() || number > std::numeric_limits<std::int32_t>::max()) {
    throw internalError("invalid number");
  }
  Page& page = pageOf(index);
  const std::size_t place = index % pageSize;
  const auto wanted = static_cast<std::int32_t>(number), old = numberAt(page, place);
  if (old == wanted) return;

  // What lies behind it stays as it is.
  std::size_t run = page.runsUpTo(place) - 1;
  const auto put = [&](std::size_t at, std::size_t before, std::int32_t value) {
    page.firsts.insert(page.firsts.begin() + static_cast<std::ptrdiff_t>(before), value);
    page.flip(at);
  };
  const auto drop = [&](std::size_t at, std::size_t which) {
    page.firsts.erase(page.firsts.begin() + static_cast<std::ptrdiff_t>(which));
    page.flip(at);
  };
  if (!page.begins(place)) put(place, ++run, old);
  const bool follows = place != 0 && after(numberAt(page, place - 1)) == wanted;
  if (place + 1 < pageSize && !page.begins(place + 1)) {
    if (follows) {
      page.firsts[run] = after(old);
      page.flip(place);
      return page.flip(place + 1);
    }
    put(place + 1, run + 1, after(old));
  } else if (place + 1 < pageSize && page.firsts[run + 1] == after(wanted)) {
    drop(place + 1, run + 1);
  }
  page.firsts[run] = wanted;
  if (follows) drop(place, run);
}

}  // namespace resizer::Fat
