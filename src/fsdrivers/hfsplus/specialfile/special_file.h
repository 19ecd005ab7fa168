// A file that the volume header describes.
#pragma once

#include "fsdrivers/hfsplus/specialfile/fork.h"

namespace hfsplus {

class HFSPlusDriver;

class SpecialFile {
 public:
  const Fork& fork() const { return fork_; }
  const ForkData& GetForkData() const { return forkData_; }
  std::uint64_t GetSize() const { return forkData_.logicalSize.value(); }
  /// Whether it has all the blocks that the header gives it.
  bool IsValid() const { return fork_.extents.totalBlocks() == forkData_.totalBlocks.value(); }
  /// The sectors from there to the end of the extent. FileCorrupt past the file's end and inside a sector.
  SectorRun GetBlockArea(std::uint64_t position) const;

 protected:
  SpecialFile(HFSPlusDriver& driver, std::uint32_t id, ForkData& forkData);

  HFSPlusDriver& driver_;
  const std::uint32_t id_;
  ForkData& forkData_;  // in the header
  Fork fork_;
};

}  // namespace hfsplus
