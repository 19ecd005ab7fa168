// ReiserFS 3.6, and 3.5 as far as it can be told.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

class ReiserFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::reiserFs; }
  void ReadSuperblock() override;
  /// The superblock has said all that a quick look wants. A full check is not offered.
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  bool HasRootFolder() const override;
  void SetVolumeLabel(const DestinationOptions& options) override;

 private:
  /// Sets the size. False when the block size or the counts can't be those of a volume.
  bool measure(std::uint32_t blockSize, std::uint32_t blocks, std::uint32_t freeBlocks, std::uint32_t rootBlock);
  bool readOldSuperblock();
};

}  // namespace resizer
