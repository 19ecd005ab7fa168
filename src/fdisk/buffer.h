// Owned memory for sectors. Unbuffered transfers need an aligned start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace Fdisk {

class ByteBuffer {
 public:
  virtual ~ByteBuffer() = default;

 protected:
  std::unique_ptr<std::byte[]> bytes_;
};

/// Memory whose start is a multiple of the alignment, a power of two.
class AlignedBuffer : public ByteBuffer {
 public:
  explicit AlignedBuffer(std::size_t size, std::uint32_t alignment = 4096) { allocate(size, alignment); }

  /// Frees the old memory first. Throws 0x100405 when there isn't enough; the buffer is empty then.
  void allocate(std::size_t size, std::uint32_t alignment = 4096);

  std::byte* data() { return aligned_; }
  const std::byte* data() const { return aligned_; }
  std::size_t size() const { return size_; }
  std::span<std::byte> bytes() { return {aligned_, size_}; }
  std::span<const std::byte> bytes() const { return {aligned_, size_}; }

 private:
  std::byte* aligned_ = nullptr;
  std::size_t size_ = 0;
};

}  // namespace Fdisk
