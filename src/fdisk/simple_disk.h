// The one way to a disk's sectors, whatever the disk is: a device, an image, memory, a part of another disk.
#pragma once

#include <cstdint>

#include "common/error.h"

enum class IoOp : std::uint32_t {
  Read = 2,
  Write = 3,
  Invalidate = 6  // the partition table was changed: the system is to look at it again
};

/// Cylinder, head and sector counts. Cylinders is the highest cylinder number.
struct Geometry {
  std::uint8_t sectorsPerTrack = 63;
  std::uint8_t lastHead = 15;
  std::uint64_t cylinders = 0;
};

namespace Fdisk {

class SimpleDisk {
 public:
  virtual ~SimpleDisk() = default;

  virtual std::uint32_t sectorSize() const { return sectorSize_; }
  /// The number of the last sector. The disk has one more.
  virtual std::uint64_t lastSector() const { return lastSector_; }
  virtual const Geometry& geometry() const { return geometry_; }

  /// Transfers count sectors of sectorSize() bytes each. Reports failures, never throws them.
  [[nodiscard]] virtual Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) = 0;
  /// Returns once all that was written would survive a power cut.
  [[nodiscard]] virtual Common::Error sync() { return {}; }
  virtual void reportChanged(std::uint64_t /*first*/, std::uint64_t /*count*/) {}

  /// A read that never takes unreadable sectors for zeros, as io() may. For what a disk is changed by.
  [[nodiscard]] virtual Common::Error readExactly(std::uint64_t first, void* buffer, std::uint64_t count) {
    return io(IoOp::Read, first, buffer, count);
  }

  /// The first sector from here on that may hold anything but zeros; one past the last sector when none does.
  /// Only an image with holes knows better than the sector itself.
  virtual std::uint64_t nextWritten(std::uint64_t sector) { return sector; }
  /// Whether a file system or another volume has the disk as a whole. Only a computer that knows any can tell.
  virtual bool holdsVolume() { return false; }
  /// Whether both write to the same medium. A scan may have replaced the object of a disk that stayed.
  virtual bool isSameDisk(const SimpleDisk& other) const { return this == &other; }

 protected:
  std::uint32_t sectorSize_ = 0;
  std::uint64_t lastSector_ = 0;
  Geometry geometry_;
};

/// The geometry of a disk together with its last sector.
struct AdvancedLocus : Geometry {
  AdvancedLocus() = default;
  AdvancedLocus(std::uint8_t sectors, std::uint8_t highestHead, std::uint64_t last)
      : Geometry{sectors, highestHead, sectors ? last / (highestHead + 1u) / sectors : 0}, lastSector(last) {}
  std::uint64_t lastSector = 0;
};

}  // namespace Fdisk
