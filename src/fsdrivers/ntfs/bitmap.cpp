#include "fsdrivers/ntfs/bitmap.h"

#include <bit>

#include "fsdrivers/ntfs/attributes/attribute.h"

namespace ntfs {

namespace {

// Most searches end in their first bytes; one that doesn't may have to cross a full terabyte.
constexpr std::uint64_t smallestWindow = 64, largestWindow = 64 << 10;
constexpr std::byte allUsed{0xFF};

std::byte maskOf(std::uint64_t bit) { return std::byte{1} << bit % 8; }

/// The next bit in that state, or the end. The window is of whole words.
std::uint64_t findBit(ByteSpan window, std::uint64_t from, std::uint64_t end, bool isUsed) {
  constexpr unsigned wordBits = 64;
  for (std::uint64_t bit = from; bit < end; bit += wordBits - bit % wordBits) {
    const std::uint64_t word = load<u64>(window, bit / wordBits * sizeof(u64)).value();
    const std::uint64_t wanted = (isUsed ? word : ~word) >> bit % wordBits;
    if (wanted) return std::min(bit + static_cast<unsigned>(std::countr_zero(wanted)), end);
  }
  return end;
}

}  // namespace

Bitmap::Bitmap(AttributeRef attribute, std::uint64_t limit) : attribute_(std::move(attribute)), limit_(limit) {
  if (!attribute_) throw FileCorrupt();
}

Bitmap::~Bitmap() = default;

std::uint64_t Bitmap::end() const { return attribute_->GetSize() > limit_ / 8 ? limit_ : attribute_->GetSize() * 8; }

/// Answers the first bit that it hasn't looked at.
std::uint64_t Bitmap::ScanAndTake(std::vector<BitRun>& runs, std::uint64_t& wanted, std::uint64_t from,
                                  bool stopsAtUsed) {
  std::uint64_t bit = from;
  Bytes window;
  for (std::uint64_t size = smallestWindow; wanted && bit < end(); size = std::min(2 * size, largestWindow)) {
    const std::uint64_t start = bit / 8, stop = std::min(end(), (start + size) * 8);
    window.resize(divideUp(stop, 8) - start);
    attribute_->ReadExactly(start, window);
    while (wanted && bit < stop) {
      const std::byte byte = window[bit / 8 - start];
      const bool isUsed = (byte & maskOf(bit)) != std::byte{0};
      if (isUsed || IsExcluded(bit)) {
        if (stopsAtUsed) return bit;
        bit = std::min(byte == allUsed ? bit / 8 * 8 + 8 : isUsed ? bit + 1 : EndOfExcluded(bit), stop);
        continue;
      }
      if (runs.empty() || runs.back().first + runs.back().count != bit) runs.push_back({bit, 0});
      ++runs.back().count;
      ++bit;
      --wanted;
    }
  }
  return bit;
}

std::optional<BitRun> Bitmap::FindUnbroken(std::uint64_t count, std::uint64_t from) {
  while (from < end()) {
    std::vector<BitRun> next, run;
    std::uint64_t wanted = 1;
    ScanAndTake(next, wanted, from, false);
    if (next.empty()) break;
    wanted = count;
    from = ScanAndTake(run, wanted, next.front().first, true);
    if (wanted == 0) return run.front();
  }
  return std::nullopt;
}

std::vector<BitRun> Bitmap::Allocate(std::uint64_t count, const BitWish& wish) {
  std::vector<BitRun> runs, others;
  if (wish.unbroken && count > 1) {
    std::optional<BitRun> found = FindUnbroken(count, std::max(position_, wish.near.value_or(0)));
    if (!found && wish.near) found = FindUnbroken(count, position_);
    if (found) {
      Set(*found, true);
      return {*found};
    }
  }
  if (wish.near && wish.write) {
    ScanAndTake(runs, count, *wish.near, true);
    if (!runs.empty()) Set(runs.front(), true);
  }
  position_ = ScanAndTake(others, count, position_, false);
  while (wish.grow && count > 0 && end() < limit_) {
    Extend(end() + 1);
    position_ = ScanAndTake(others, count, position_, false);
  }
  for (const BitRun& run : others) {
    if (wish.write) Set(run, true);
    runs.push_back(run);
  }
  return runs;
}

void Bitmap::Set(BitRun run, bool isUsed) {
  const std::uint64_t last = std::min(run.first + run.count, end());
  Bytes window;
  for (std::uint64_t bit = run.first; bit < last;) {
    const std::uint64_t start = bit / 8, stop = std::min(last, (start + largestWindow) * 8);
    window.resize(divideUp(stop, 8) - start);
    attribute_->ReadExactly(start, window);
    std::uint64_t changed = 0;
    for (; bit < stop; ++bit) {
      std::byte& byte = window[bit / 8 - start];
      if (((byte & maskOf(bit)) != std::byte{0}) == isUsed) continue;
      byte ^= maskOf(bit);
      ++changed;
    }
    attribute_->WriteExactly(start, window);
    if (freeCount_) *freeCount_ = isUsed ? *freeCount_ - changed : *freeCount_ + changed;
  }
}

bool Bitmap::IsUsed(std::uint64_t bit) {
  std::byte byte;
  attribute_->ReadExactly(bit / 8, {&byte, 1});
  return (byte & maskOf(bit)) != std::byte{0};
}

bool Bitmap::IsClear(std::uint64_t place, std::size_t size) const {
  Bytes bytes(size);
  attribute_->Read(place, bytes);
  return std::ranges::all_of(bytes, [](std::byte each) { return each == std::byte{0}; });
}

void Bitmap::MarkUsed(std::uint64_t bit) {
  if (bit >= end()) throw FileCorrupt();
  Set({bit, 1}, true);
}

void Bitmap::Free(std::uint64_t first, std::uint64_t count) {
  Set({first, count}, false);
  position_ = std::min(position_, first);
}

void Bitmap::FreeRuns(const std::vector<BitRun>& runs) {
  for (const BitRun& run : runs) Free(run.first, run.count);
}

std::uint64_t Bitmap::GetFreeCount() {
  if (!freeCount_) freeCount_ = CountFree();
  return *freeCount_;
}

std::uint64_t Bitmap::CountFree() {
  std::uint64_t clear = 0;
  BitRun run;  // it may go on in the next window
  const auto endRun = [&] {
    if (run.count) OnFreeRun(run.first, run.count);
    clear += run.count;
  };
  Bytes window;
  for (std::uint64_t start = 0; start < end(); start += 8 * largestWindow) {
    const std::uint64_t count = std::min(8 * largestWindow, end() - start);
    window.resize(roundUp(divideUp(count, 8), sizeof(u64)));
    attribute_->ReadExactly(start / 8, std::span(window).first(divideUp(count, 8)));
    for (std::uint64_t first = 0, last = 0; (first = findBit(window, last, count, false)) < count;) {
      last = findBit(window, first, count, true);
      if (run.first + run.count != start + first) {
        endRun();
        run = {start + first, 0};
      }
      run.count += last - first;
    }
  }
  endRun();
  return clear;
}

void Bitmap::Extend(std::uint64_t bits) {
  const std::uint64_t size = attribute_->GetSize(), needed = roundUp(divideUp(bits, 8), sizeof(u64));
  if (needed <= size) return;
  attribute_->WriteExactly(size, Bytes(needed - size));
  freeCount_.reset();
}

void Bitmap::SetLimit(std::uint64_t limit) {
  limit_ = limit;
  freeCount_.reset();
}

}  // namespace ntfs
