/*
 * Allocates the size plus alignment - 1 bytes, so that an aligned start with enough room behind it
 * lies somewhere in the block.
 */
#include "fdisk/buffer.h"

#include <new>

#include "fdisk/error.h"

namespace Fdisk {

void AlignedBuffer::allocate(std::size_t size, std::uint32_t alignment) {
  bytes_.reset();
  aligned_ = nullptr;
  size_ = 0;
  const std::size_t padding = alignment - 1;
  // A sum that would overflow skips the allocation and ends in the same error as a lack of memory.
  if (size <= SIZE_MAX - padding) bytes_.reset(new (std::nothrow) std::byte[size + padding]);
  if (!bytes_) throw Error(Common::ErrorCode::noBufferMemory);
  const auto start = reinterpret_cast<std::uintptr_t>(bytes_.get());
  // With alignment 4096, a start 100 bytes past a multiple skips 3996. The outer remainder turns a
  // full 4096 into 0 for a start that is aligned already.
  const std::size_t skipped = (alignment - start % alignment) % alignment;
  aligned_ = bytes_.get() + skipped;
  size_ = size;
}

}  // namespace Fdisk
