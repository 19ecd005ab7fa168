// What lies on a disk beside partitions: free space, tables, and space that belongs to something else.
#pragma once

#include "operations/holder.h"

namespace LuProcessor {

class DiskSpace : public DefineItem<DiskSpace, Processor::DefineInterface<0x23289864, Holder>> {
 public:
  /// Of the engine's current holder, which may be a partition.
  DiskSpace();

  ItemKind getKind() const override { return kind; }
  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  /// Spaces are the same as long as nothing that is shown of them changes.
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override;
  std::uint32_t getIcon(std::uint32_t variant) override;

  double size() const { return static_cast<double>(count) * sectorSize; }
  std::uint64_t last() const { return first + count - 1; }

  ItemKind kind = unknownSpace;
  std::uint32_t disk = 0;  // the engine's number
  std::uint64_t first = 0, count = 0;
  std::uint32_t sectorSize = 512;
  std::uint8_t coveringType = 0;  // the type that covers the whole disk; 0 for ordinary disks
};

}  // namespace LuProcessor
