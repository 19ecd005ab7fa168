// The file with a bit for each block of the volume, and who gets which blocks.
#pragma once

#include "fsdrivers/hfsplus/bitmap.h"
#include "fsdrivers/hfsplus/fork.h"

namespace hfsplus {

class HFSPlusDriver;

class AllocationFile {
 public:
  AllocationFile(HFSPlusDriver& driver, Fork file) : driver_(driver), file_(std::move(file)) {}

  const Fork& fork() const { return file_; }
  /// Before the first change. Throws FileCorrupt where the volume's own blocks count as free.
  void Load();
  /// With those that wait to be freed.
  std::uint64_t available() const;

  /// So many blocks, if it can be behind the fork's last, in runs of whole units. Empty, and nothing is taken, where
  /// there aren't enough.
  ExtentsDescriptorArray Allocate(std::uint32_t count, const ExtentsDescriptorArray& fork, std::uint32_t unit = 1);
  /// Throws FileCorrupt unless all are in use, and none is the volume's own.
  void checkOwnedByFile(const ExtentsDescriptorArray& extents) const;
  /// They are handed out again once nothing on the disk leads to them.
  void Free(const ExtentsDescriptorArray& extents);
  void freeNow(Area area);

 private:
  ExtentsDescriptorArray search(std::uint32_t count, std::uint32_t place, std::uint32_t unit);
  void storeBits(Area area, bool areUsed);

  HFSPlusDriver& driver_;
  const Fork file_;
  std::optional<Bitmap> bitmap_;
};

}  // namespace hfsplus
