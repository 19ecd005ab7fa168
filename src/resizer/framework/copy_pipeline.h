// Copying that reads the next piece while another thread writes those before it.
//
// A pipeline cuts its caller's buffer into four slots: two wait, one is written, and the caller fills the fourth.
// Without a thread the whole buffer is one slot, written at once. A write that failed is thrown by a later Write or by
// Finish. Until Finish nobody else writes through the destination; a pipeline that ends without it drops what still
// waits.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// What both kinds share. It counts in units: sectors or blocks.
class CopyPipeline {
 public:
  CopyPipeline(const CopyPipeline&) = delete;
  CopyPipeline& operator=(const CopyPipeline&) = delete;

  /// Of the slot that is to be filled next. Slots differ in size.
  std::uint64_t capacity() const { return borders_[current_ + 1] - borders_[current_]; }
  std::byte* buffer() const { return buffer_ + firstUnit() * unitSize_; }
  /// Returns when all is written.
  void Finish();

 protected:
  CopyPipeline(std::uint64_t units, std::size_t unitSize, std::byte* buffer, bool hasThread);
  ~CopyPipeline();

  std::uint64_t firstUnit() const { return borders_[current_]; }
  /// Has the slot written, and goes on to the next.
  void submit(std::function<void()> write);

 private:
  std::byte* const buffer_;
  const std::size_t unitSize_;
  std::vector<std::uint64_t> borders_{0};
  std::size_t current_ = 0;
  std::unique_ptr<JobQueue> queue_;
};

class SectorCopyPipeline : public CopyPipeline {
 public:
  /// On a drive that source and destination share, a thread would only make the heads travel.
  SectorCopyPipeline(std::uint64_t capacity, std::uint32_t sectorSize, std::byte* buffer, FSProcessor& destination,
                     bool noThread);

  /// In sectors of the destination, which may be smaller than those of the capacity.
  void Write(std::uint64_t sector, std::uint64_t count);

 private:
  FSProcessor& destination_;
};

class BlockCopyPipeline : public CopyPipeline {
 public:
  /// The list has room for numbersPerBlock numbers for each block of the capacity.
  BlockCopyPipeline(std::span<std::uint64_t> list, std::uint64_t capacity, std::byte* buffer, FSProcessor& destination,
                    const Fdisk::SimpleDisk* sourceDrive, std::uint32_t numbersPerBlock = 1);

  /// The slot's part of the list. It begins with where its blocks go; what follows is the caller's.
  std::span<std::uint64_t> numbers() const {
    return list_.subspan(firstUnit() * numbersPerBlock_, capacity() * numbersPerBlock_);
  }
  void Write(std::uint64_t count);

 private:
  FSProcessor& destination_;
  const std::span<std::uint64_t> list_;
  const std::uint32_t numbersPerBlock_;
};

}  // namespace resizer
