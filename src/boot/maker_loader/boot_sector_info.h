// The few parameters of a file system by which its blocks are found, straight from its boot sector.
#pragma once

#include "boot/views/view_bases.h"

namespace LoaderActivator {

/// A partition view that knows nothing else.
class bootsect_info final : public kel::partition_info_base {
 public:
  bootsect_info(std::uint32_t fileSystemType, std::span<const std::byte> sector);

  std::uint32_t getFileSystemType() const override { return fileSystemType_; }
  std::uint32_t getSectorsPerCluster() const override { return sectorsPerCluster_; }
  std::uint32_t getSectorsPerFat() const override { return sectorsPerFat_; }
  std::uint32_t getFatCount() const override { return fatCount_; }
  std::uint32_t getRootEntryCount() const override { return rootEntryCount_; }
  std::uint32_t getReservedSectors() const override { return reservedSectors_; }

 private:
  const std::uint32_t fileSystemType_;
  std::uint32_t sectorsPerCluster_ = 0, sectorsPerFat_ = 0, fatCount_ = 0, rootEntryCount_ = 0, reservedSectors_ = 0;
};

// The type is one of resizer::FSType: FAT16, FAT32 or NTFS. Of any other nothing more is known. They fail with
// DetectionError::invalidBootSector, or with the disk's own error, and leave no view then.
Common::Error readBootSectorInfo(kel::disk_info& disk, std::uint64_t sector, std::uint32_t fileSystemType,
                                 std::shared_ptr<bootsect_info>& out);
Common::Error parseBootSectorInfo(std::span<const std::byte> sector, std::uint32_t fileSystemType,
                                  std::shared_ptr<bootsect_info>& out);

}  // namespace LoaderActivator
