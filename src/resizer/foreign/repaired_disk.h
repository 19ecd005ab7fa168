// A disk with what began it before in place of what does now, or of what can't be read.
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "fdisk/simple_disk.h"

namespace resizer {

/// For reading only.
class RepairedDisk : public Fdisk::SimpleDisk {
 public:
  /// start: whole sectors.
  RepairedDisk(SimpleDisk& disk, std::string start) : disk_(disk), start_(std::move(start)) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }
  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    const Common::Error error = disk_.io(IoOp::Read, first, buffer, count);
    const std::uint64_t replaced = start_.size() / sectorSize_;
    if (error.ok() && first < replaced)
      std::memcpy(buffer, &start_[first * sectorSize_], std::min(count, replaced - first) * sectorSize_);
    return error;
  }

 private:
  SimpleDisk& disk_;
  const std::string start_;
};

}  // namespace resizer
