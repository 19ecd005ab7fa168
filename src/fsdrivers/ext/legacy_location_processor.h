// The map of ext2 and ext3: twelve pointers to data, then three that lead through one, two and three blocks of
// pointers.
#pragma once

#include "fsdrivers/ext/location_processor.h"

namespace extfs {

class LegacyLocationProcessor final : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;

  std::uint64_t GetMaxBlocks() const override;
  unsigned GetMaxDepth() const override { return 3; }
  void InitializeMap(BlockMap map) const override { std::ranges::fill(map, std::byte{0}); }
  std::uint64_t GetFirstBlock(ConstBlockMap map) const override;
  Mapping Lookup(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const override;
  Mapped MapForWrite(BlockMap map, std::uint64_t logical, std::uint64_t count, bool isUnwritten,
                     MappingPathCache& path) override;
  std::uint64_t RemoveRange(BlockMap map, std::uint64_t first, std::uint64_t count, MappingPathCache& path) override;

 private:
  struct Slot;
  struct Removal;

  std::uint64_t pointersPerBlock() const;
  Slot TopSlot(std::uint64_t logical) const;
  /// The pointer to a block's data, or the first on the way there that is 0.
  Slot Descend(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const;
  Mapping MappingAt(ConstBlockMap map, const Slot& slot, std::uint64_t logical) const;
  void SetPointer(BlockMap map, const Slot& slot, std::uint64_t block);
  void Remove(BlockMap map, const Slot& slot, Removal& removal, bool clearsPointer);
};

}  // namespace extfs
