// One of the volume's own files that holds a B-tree, and how it grows.
#pragma once

#include "fsdrivers/hfsplus/btree/btree.h"
#include "fsdrivers/hfsplus/specialfile/special_file.h"

namespace hfsplus {

class SpecialFileWithBTree : public SpecialFile, public BTree {
 public:
  /// Before an edit that brings so many bytes of records, beside a few. Answers whether there are nodes for it, and
  /// after it still enough to remove something: a longer key may have to move up then.
  bool makeRoom(std::size_t bytes = 0);
  /// To the disk: in one step where the volume has room for that, else as Flush does.
  void WriteBack();
  /// Makes a change that a power cut finds whole or not at all, and writes it back. False, and nothing is changed,
  /// where the volume has no room for that.
  bool editAtOnce(const std::function<void()>& change);
  std::uint32_t GetBlocksPerNode() const {
    return std::max(1u, static_cast<std::uint32_t>(nodeSize() / fork_.blockSize()));
  }

 protected:
  SpecialFileWithBTree(HFSPlusDriver& driver, std::uint32_t id, ForkData& forkData)
      : SpecialFile(driver, id, forkData), BTree(asDriver(driver), fork_, forkData.logicalSize.value()) {}

 private:
  /// Blocks of the file that stand elsewhere for a moment.
  struct Detour {
    std::vector<Area> blocks;
    ExtentsDescriptorArray places;
    Fork fork;  // the file as it is meanwhile
  };

  static FileSystemDriver& asDriver(HFSPlusDriver& driver);
  /// Answers whether the volume had room.
  bool ExtendTree(std::uint32_t blocks);
  bool extendInPlace(Fork& grown, std::uint32_t blocks);
  bool MoveBlocks(Fork& grown, std::uint32_t blocks);

  // write_at_once.cpp
  std::vector<Area> blocksOf(const std::vector<std::uint32_t>& numbers) const;
  std::optional<Detour> planDetour(std::uint64_t mostBytes);
  void giveBack(const ExtentsDescriptorArray& places);
  void switchTo(const Fork& fork);
  void writeThrough(const Detour& detour);
};

}  // namespace hfsplus
