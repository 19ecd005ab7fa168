// exFAT: its boot sector, and from its directory the label and the bitmap of used clusters.
#pragma once

#include <vector>

#include "resizer/framework/fs_processor.h"

namespace resizer {

class ExFATProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::exFat; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override;
  bool HasRootFolder() const override;
  std::optional<FilePlace> FindFileAt(std::uint64_t sector) override;
  std::optional<FileBirths> ReadFileBirths() const override;
  std::optional<std::uint64_t> ReadLastWrite() const override;
  bool HasValidChecksums() const override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void MarkUnsound() override;

 private:
  class Chain;

  void ReadRootFolder();
  /// As far as it lies in one piece, and no farther than 64 KiB.
  std::vector<std::byte> readStartOfRoot() const;
  void countFreeClusters(std::uint64_t bytes);

  std::uint64_t volumeLength_ = 0;  // the partition's length as the boot sector states it
  std::uint64_t fatStart_ = 0, heapStart_ = 0;
  std::uint32_t rootCluster_ = 0, bitmapCluster_ = 0, activeFat_ = 0;
};

}  // namespace resizer
