// Reads of a volume's blocks that take those which a journal holds from there.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// unescape undoes what the journal has changed in a block to keep it.
void readReplayed(const FSProcessor& volume, const RemapTable& replayMap, std::uint64_t first, std::uint64_t count,
                  std::byte* buffer, Content content, void (*unescape)(std::byte* block) = nullptr);

/// Calls with the index, the length and the content of each run of blocks that follow one another and hold the same.
template <class ContentOf, class Read>
void forEachReadOf(std::span<const std::uint64_t> blocks, ContentOf contentOf, Read read) {
  for (std::size_t first = 0, end = 0; first < blocks.size(); first = end) {
    const Content content = contentOf(blocks[first]);
    while (end < blocks.size() && blocks[end] == blocks[first] + (end - first) && contentOf(blocks[end]) == content)
      ++end;
    read(first, end - first, content);
  }
}

}  // namespace resizer
