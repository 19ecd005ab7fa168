// The extents of forks that have more than eight.
#pragma once

#include "fsdrivers/hfsplus/btree/special_file_with_btree.h"

namespace hfsplus {

class ExtentsOverflowFile : public SpecialFileWithBTree {
 public:
  ExtentsOverflowFile(HFSPlusDriver& driver, ForkData& forkData)
      : SpecialFileWithBTree(driver, NodeId::extentsFile, forkData) {}

  /// From that block of the fork on.
  Found FindFirstExtentRecord(std::uint32_t id, ForkType type, std::uint32_t from = 0);
  /// Appends to the fork's first ones until it has so many blocks.
  void ReadForkExtents(std::uint32_t id, ForkType type, std::uint32_t blocks, ExtentsDescriptorArray& extents);

  /// Before an edit that stores these beside what a fork has.
  bool makeRoomFor(const ExtentsDescriptorArray& added);
  /// Of a fork that had so many records, the one with its first extents among them, and has changed only at its end.
  void StoreOverflowExtents(std::uint32_t id, ForkType type, const ExtentsDescriptorArray& extents,
                            std::size_t oldRecords);
  void InsertExtentRecord(std::uint32_t id, ForkType type, std::uint32_t startBlock, const ExtentRecord& extents);
  /// Those from that block of the fork on.
  void RemoveForkExtents(std::uint32_t id, ForkType type, std::uint32_t from = 0);

 private:
  bool isValidKey(Common::ByteView key) const override { return key.size() == sizeof(ExtentsOverflowFileKey); }
  std::strong_ordering compare(Common::ByteView first, Common::ByteView second) const override;
};

}  // namespace hfsplus
