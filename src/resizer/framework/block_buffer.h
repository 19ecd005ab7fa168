// Memory for transfers whose bytes are exactly those that were asked for: those of an AlignedBuffer run on a little.
#pragma once

#include "fdisk/buffer.h"

namespace resizer {

class BlockBuffer {
 public:
  explicit BlockBuffer(std::size_t size) : memory_(size), size_(size) {}

  std::byte* data() { return memory_.data(); }
  std::span<std::byte> bytes() { return {memory_.data(), size_}; }

 private:
  Fdisk::AlignedBuffer memory_;
  std::size_t size_;
};

}  // namespace resizer
