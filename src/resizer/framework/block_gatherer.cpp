/*
 * Collects single blocks in memory and hands them to the destination as one ascending list, when
 * capacity_ entries are waiting or when flush is called. An entry's index picks its place in
 * gathered_; flush copies the contents in block order to sorted_, because the write takes one
 * contiguous buffer.
 */
#include "resizer/framework/block_gatherer.h"

namespace resizer {

constexpr std::size_t gatheredBytes = 4 << 20;

BlockGatherer::BlockGatherer(FSProcessor& destination)
    : destination_(destination),
      blockSize_(destination.blockSize()),
      capacity_(gatheredBytes / blockSize_),
      gathered_(gatheredBytes),
      sorted_(gatheredBytes) {}

std::span<std::byte> BlockGatherer::add(std::uint64_t block) {
  addZeros(block, 1);
  // addZeros may have flushed first, so the place follows from the entry it has just pushed: index
  // 0 after a flush.
  const std::span<std::byte> contents = gathered_.bytes().subspan((entries_.size() - 1) * blockSize_, blockSize_);
  std::memset(contents.data(), 0, blockSize_);
  entries_.back().contents = contents.data();
  return contents;
}

void BlockGatherer::addZeros(std::uint64_t first, std::uint64_t count) {
  for (std::uint64_t block = first; block < first + count; ++block) {
    if (entries_.size() == capacity_) flush();
    entries_.push_back({block, nullptr});
  }
}

void BlockGatherer::flush() {
  std::ranges::sort(entries_, {}, &Entry::block);
  std::vector<std::uint64_t> blocks;
  for (const Entry& entry : entries_) {
    std::byte* const place = sorted_.data() + blocks.size() * blockSize_;
    entry.contents ? std::memcpy(place, entry.contents, blockSize_) : std::memset(place, 0, blockSize_);
    blocks.push_back(entry.block);
  }
  entries_.clear();
  destination_.WriteBlocks(blocks, sorted_.data());
}

}  // namespace resizer
