// The sectors of one volume.
#pragma once

#include "fdisk/simple_disk.h"

/// Counts from the volume's start and lets nothing past its end, whatever a damaged structure asks for.
class VolumeDevice final : public Fdisk::SimpleDisk {
 public:
  VolumeDevice(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count);

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;

  bool holds(std::uint64_t first, std::uint64_t count) const { return first <= count_ && count <= count_ - first; }
  /// Tells the disk if anything was written, and never touches it again.
  void close();

 private:
  Fdisk::SimpleDisk* disk_;
  const std::uint64_t first_, count_;
  bool wasWritten_ = false;
};
