// A window onto some sectors of a disk.
#pragma once

#include <cstdint>
#include <utility>

#include "boot/views/errors.h"
#include "fdisk/simple_disk.h"

namespace kel {

/// Pointer is anything that points to an Fdisk::SimpleDisk; a plain one must outlive the window.
template <class Pointer>
class simple_disk final : public Fdisk::SimpleDisk {
 public:
  /// The last sector is counted from the window's first.
  simple_disk(Pointer disk, std::uint64_t firstSector, std::uint64_t lastSector)
      : disk_(std::move(disk)), firstSector_(firstSector) {
    sectorSize_ = disk_->sectorSize();
    lastSector_ = lastSector;
    geometry_ = disk_->geometry();
  }

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (first > lastSector_ || (count && count - 1 > lastSector_ - first)) {
      return Common::ErrorRecord::create(sectorOutOfRange);
    }
    return disk_->io(operation, firstSector_ + first, buffer, count);
  }
  [[nodiscard]] Common::Error sync() override { return disk_->sync(); }

 private:
  Pointer disk_;
  std::uint64_t firstSector_;
};

}  // namespace kel
