// The file with a bit for each block of the volume, and who gets which blocks.
#pragma once

#include "fsdrivers/hfsplus/allocation/bitmap.h"
#include "fsdrivers/hfsplus/specialfile/special_file.h"

namespace hfsplus {

class SpecialFileWithBTree;

class AllocationFile : public SpecialFile {
 public:
  AllocationFile(HFSPlusDriver& driver, ForkData& forkData) : SpecialFile(driver, NodeId::allocationFile, forkData) {}

  /// Before the first change. Throws FileCorrupt where the volume's own blocks count as free.
  void Load();
  /// With those that wait to be freed.
  std::uint64_t available() const;

  // So many blocks, as extents. Empty, and nothing is taken, where there aren't enough.

  /// Behind the fork's last one, if it can be. It finds all free blocks, so no file has to move to grow.
  ExtentsDescriptorArray Allocate(std::uint32_t count, const ExtentsDescriptorArray& fork) {
    return allocate(count, fork, 1);
  }
  /// For the whole fork and so many more. Its old blocks stay in use.
  ExtentsDescriptorArray Reallocate(std::uint32_t count, const ExtentsDescriptorArray& fork) {
    return allocate(std::uint64_t{fork.totalBlocks()} + count, {}, 1);
  }
  // The same for a tree, in runs of whole nodes.
  ExtentsDescriptorArray ExtendSpecialFile(const SpecialFileWithBTree& file, std::uint32_t count);
  ExtentsDescriptorArray ReallocateSpecialFile(const SpecialFileWithBTree& file, std::uint32_t count);

  /// For a moment: until freeNow. It writes nothing back to find them.
  ExtentsDescriptorArray Borrow(const SpecialFileWithBTree& file, std::uint32_t count);

  /// Throws FileCorrupt unless all are in use, and none is the volume's own.
  void checkOwnedByFile(const ExtentsDescriptorArray& extents) const;
  /// They are handed out again once nothing on the disk leads to them.
  void Free(const ExtentsDescriptorArray& extents);
  void freeNow(Area area);

 private:
  ExtentsDescriptorArray allocate(std::uint64_t blocks, const ExtentsDescriptorArray& fork, std::uint32_t unit);
  ExtentsDescriptorArray take(std::uint32_t count, std::uint32_t place, std::uint32_t unit);
  ExtentsDescriptorArray search(std::uint32_t count, std::uint32_t place, std::uint32_t unit);
  void storeBits(Area area, bool areUsed);

  std::optional<Bitmap> bitmap_;
};

}  // namespace hfsplus
