// The bytes of a fork: of a file, an attribute, or one of the volume's own files.
#pragma once

#include "fsdrivers/framework/driver.h"
#include "fsdrivers/hfsplus/specialfile/extents.h"

namespace hfsplus {

/// Whatever passes its blocks is FileCorrupt. Its size is its owner's business.
class Fork {
 public:
  Fork(FileSystemDriver& driver, std::uint32_t blockSize, ExtentsDescriptorArray areas)
      : extents(std::move(areas)), driver_(&driver), blockSize_(blockSize) {}

  /// The bytes of the volume from there to the end of the extent.
  AreaLimits<std::uint64_t> MapRun(std::uint64_t offset) const;
  /// The same in sectors.
  SectorRun GetBlockArea(std::uint64_t offset) const;
  std::uint32_t blockSize() const { return blockSize_; }
  std::uint64_t allocatedSize() const { return std::uint64_t{extents.totalBlocks()} * blockSize_; }

  void Read(std::uint64_t offset, std::span<std::byte> buffer) const;
  /// The zeros follow the data.
  void Write(std::uint64_t offset, std::span<const std::byte> data, std::uint64_t zeros = 0) const;
  /// All its blocks, or some, to the same place in the other.
  void copyTo(const Fork& other) const { copyTo(other, {0, extents.totalBlocks()}); }
  void copyTo(const Fork& other, Area blocks) const;

  ExtentsDescriptorArray extents;

 private:
  FileSystemDriver* driver_;
  std::uint32_t blockSize_;
};

}  // namespace hfsplus
