// A partition as a backup keeps it.
#pragma once

#include "fdisk/simple_disk.h"

/// An image that may hold only some of the volume's files, and keeps sectors in other places than the volume did.
class PartitionImage : public Fdisk::SimpleDisk {
 public:
  /// See VolumeSource. Null when the image is whole.
  virtual const std::uint8_t* bitmap() const = 0;
  virtual std::uint64_t bitmapSize() const = 0;
  virtual std::uint64_t translate(std::uint64_t sector) const = 0;
};
