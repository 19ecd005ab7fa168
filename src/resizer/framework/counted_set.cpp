/*
 * Counts members and finds the n-th one in a set known only through a test of 64 positions at a
 * time. The constructor tests the whole range once and keeps in prefix_ the number of members in
 * front of each chunk; countBelow and Find look there first and scan single chunks for the rest.
 */
#include "resizer/framework/counted_set.h"

#include <algorithm>
#include <bit>

namespace resizer {

static std::uint64_t lowest(std::uint64_t word, std::uint64_t bits) {
  // A shift by 64 is undefined, so from 64 bits on the word is kept whole.
  return bits < 64 ? word & ((std::uint64_t{1} << bits) - 1) : word;
}

std::uint64_t PredicateSet::membersFrom(std::uint64_t position) const {
  return position < to ? lowest(test(position), to - position) : 0;
}

std::uint64_t ScanCount(const PredicateSet& set, std::uint64_t first, std::uint64_t last) {
  std::uint64_t count = 0;
  last = std::min(last, set.to);
  for (first = std::max(first, set.from); first < last; first += 64) {
    count += static_cast<unsigned>(std::popcount(lowest(set.test(first), last - first)));
  }
  return count;
}

std::uint64_t ScanFind(const PredicateSet& set, std::uint64_t first, std::uint64_t n, std::uint64_t last) {
  last = std::min(last, set.to);
  for (first = std::max(first, set.from); first < last; first += 64) {
    std::uint64_t word = lowest(set.test(first), last - first);
    const auto count = static_cast<unsigned>(std::popcount(word));
    // Each round of the loop clears the lowest member: with members at bits 1, 2 and 4 and n = 2,
    // bits 1 and 2 go and 4 is found.
    if (n < count) {
      while (n--) word &= word - 1;
      return first + static_cast<unsigned>(std::countr_zero(word));
    }
    n -= count;
  }
  return PredicateSet::notFound;
}

CountedSet::CountedSet(PredicateSet set) : set_(std::move(set)) {
  set_.from = std::min(set_.from, set_.to);
  // The extra entries let countBelow ask for the end of the range: 256 positions give 4 entries,
  // and position 256 falls into the empty chunk 2, which reads prefix_[2] and prefix_[3].
  prefix_.resize((set_.to - set_.from) / chunkSize + 2);
  for (std::size_t chunk = 0; chunk + 1 < prefix_.size(); ++chunk) {
    const std::uint64_t start = set_.from + chunk * chunkSize;
    prefix_[chunk + 1] = prefix_[chunk] + ScanCount(set_, start, start + chunkSize);
  }
  if (size() != 0) return;
  set_.to = set_.from;
  prefix_ = std::vector<std::uint64_t>(2);
}

std::uint64_t CountedSet::membersFrom(std::uint64_t position) const {
  if (position >= set_.from) return set_.membersFrom(position);
  // The rule isn't asked about positions in front of from. With from = 100 and position = 90, the
  // members from 100 on move up by 10 bits.
  return set_.from - position < 64 ? set_.membersFrom(set_.from) << (set_.from - position) : 0;
}

std::uint64_t CountedSet::countBelow(std::uint64_t position) const {
  position = std::clamp(position, set_.from, set_.to);
  const std::uint64_t chunk = (position - set_.from) / chunkSize, inChunk = (position - set_.from) % chunkSize;
  const std::uint64_t members = prefix_[chunk + 1] - prefix_[chunk];
  if (members == 0) return prefix_[chunk];
  return prefix_[chunk] + (members == chunkSize ? inChunk : ScanCount(set_, position - inChunk, position));
}

std::uint64_t CountedSet::Count(std::uint64_t first, std::uint64_t last) const {
  return first < last ? countBelow(last) - countBelow(first) : 0;
}

std::uint64_t CountedSet::Find(std::uint64_t first, std::uint64_t n, std::uint64_t last) const {
  const std::uint64_t before = countBelow(first);
  // Also keeps before + n below size(), so the sum can't overflow and the chunk found has an entry
  // behind it.
  if (n >= size() - before) return PredicateSet::notFound;
  // The last entry not above the rank skips empty chunks: with prefix_ 0, 5, 5, 9 and rank 5 it is
  // chunk 2.
  const auto chunk = static_cast<std::size_t>(std::ranges::upper_bound(prefix_, before + n) - prefix_.begin()) - 1;
  const std::uint64_t start = set_.from + chunk * chunkSize, inChunk = before + n - prefix_[chunk];
  const bool isFull = prefix_[chunk + 1] - prefix_[chunk] == chunkSize;
  const std::uint64_t found = isFull ? start + inChunk : ScanFind(set_, start, inChunk, start + chunkSize);
  return found < last ? found : PredicateSet::notFound;
}

std::uint64_t CountedSet::runFrom(std::uint64_t position, std::uint64_t most) const {
  std::uint64_t length = 0;
  for (unsigned more = 64; more == 64 && length < most; length += more) {
    more = static_cast<unsigned>(std::countr_one(membersFrom(position + length)));
  }
  return std::min(length, most);
}

}  // namespace resizer
