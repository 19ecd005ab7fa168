// What lies on a disk beside partitions: free space, tables, and space that belongs to something else.
#pragma once

#include "operations/holder.h"

namespace LuProcessor {

class DiskSpace : public DefineItem<DiskSpace, Processor::DefineInterface<0x23289864, Holder>> {
 public:
  /// Of the engine's current holder, which may be a partition.
  DiskSpace();

  bool select() override;
  bool isSelected() const override;
  ItemKind getKind() const override { return kind; }
  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  /// What was in out is gone also where the space shows nothing, as in a row that is filled anew.
  bool getText(std::uint32_t column, Processor::String& out, std::uint32_t options) override;
  /// Spaces are the same as long as nothing that is shown of them changes.
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override;
  std::uint32_t getIcon(std::uint32_t variant) override;

  double getSize() const { return static_cast<double>(count) * sectorSize; }
  std::uint64_t last() const { return first + count - 1; }
  std::uint64_t getFirstSector() const { return first; }
  std::uint32_t getDiskNumber() const { return disk; }
  std::uint64_t getSectorCount() const { return count; }
  std::uint32_t getSectorSize() const { return sectorSize; }
  std::uint32_t getDiskSpecialType() const { return coveringType; }
  bool isDiskUsable() const { return isUsable; }

  ItemKind kind = unknownSpace;
  std::uint32_t disk = 0;  // the engine's number
  std::uint64_t first = 0, count = 0;
  std::uint32_t sectorSize = 512;
  std::uint8_t coveringType = 0;  // the type that covers the whole disk; 0 for ordinary disks
  bool isUsable = false;          // the disk can be read
  bool isOnVolumeDisk = false;    // the disk holds volumes, which may span disks
  Processor::String lostKind;     // what a search has found in unallocated space, and can't bring back: "LUKS"

 protected:
  std::uint32_t computer = 0;  // the engine's number
};

// What a space is can be asked for as well: each of these is one by its kind.

class FreeSpace : public DefineItem<FreeSpace, Processor::DefineInterface<0x23289064, DiskSpace>> {
 public:
  std::uint32_t compareTree(Processor::Interface* other) override;
};
class Table : public DefineItem<Table, Processor::DefineInterface<0x1C01D864, DiskSpace>> {};
class MBR : public DefineItem<MBR, Processor::DefineInterface<0x21003C64, DiskSpace>> {};
class UnknownDiskSpace : public DefineItem<UnknownDiskSpace, Processor::DefineInterface<0x22665C64, DiskSpace>> {};

}  // namespace LuProcessor
