// A stretch of a disk, read and written as a disk of its own.
#pragma once

#include "fdisk/simple_disk.h"

namespace Fdisk {

class ContiguousDisk : public SimpleDisk {
 public:
  /// An empty window has last sector 0, too, but refuses it.
  ContiguousDisk(SimpleDisk& base, std::uint64_t start, std::uint64_t count);

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error readExactly(std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return base_.sync(); }

 private:
  bool holds(std::uint64_t first, std::uint64_t count) const { return first <= count_ && count <= count_ - first; }

  SimpleDisk& base_;
  std::uint64_t start_;
  std::uint64_t count_;
};

}  // namespace Fdisk
