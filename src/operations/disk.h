// A disk, with all that lies on it.
#pragma once

#include <cstdint>
#include <vector>

#include "operations/disk_space.h"

namespace LuProcessor {

class Disk : public DefineItem<Disk, Processor::DefineInterface<0x13159864, Holder>> {
 public:
  /// The engine's current disk.
  Disk();

  bool select() override;
  bool isSelected() const override;
  ItemKind getKind() const override { return kind; }
  bool hasChildren() const override { return true; }
  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  /// The same disk, or a space on it.
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override { return 3; }
  std::uint32_t getIcon(std::uint32_t variant) override;

  double getCapacity() const { return static_cast<double>(sectorCount) * sectorSize; }
  std::uint32_t getNumber() const { return number; }
  std::uint32_t getOrdinal() const { return ordinal; }
  std::uint64_t getSectorCount() const { return sectorCount; }
  std::uint32_t getSectorSize() const { return sectorSize; }
  /// The one in which windows show its capacity, a Processor::SizeUnit.
  std::uint32_t getSizeUnit() const;
  std::uint32_t getComputerNumber() const { return computer_; }
  bool isInArchive() const { return isInArchive_; }
  bool isDynamic() const { return kind == dynamicDisk; }
  bool isVolumeDisk() const { return kind == volumeDisk; }
  bool hasDiskManagerEntry() const { return kind == managedDisk || kind == dynamicDisk; }
  bool isGpt() const { return kind == gptDisk; }

  // On the engine's thread, which stands at the disk afterwards
  /// Keeps the system from all partitions of the disk, until the engine's next commit. Whether it could.
  bool lockPartitions();
  /// Keeps other programs from the disk.
  bool lockDisk();
  bool unlockDisk();
  /// Makes the engine stand at what lies there. Whether anything does.
  bool selectSector(std::uint64_t sector);

  ItemKind kind = plainDisk;
  std::uint32_t number = 0;   // the engine's
  std::uint32_t ordinal = 0;  // the system's, as users know it
  bool isReadable = true;     // it could be opened
  std::uint32_t sectorSize = 512;
  std::uint64_t sectorCount = 0;
  Processor::String deviceName;  // "sda"; may be empty
  Processor::String modelText;
  Processor::String letters;  // "C:, D:"
  bool hasLinuxNames = false;

  struct Connection {
    std::uint32_t bus = 0;
    std::uint64_t port = 0, channel = 0, device = 0;
  };
  Connection connection;

  /// In the order in which they lie on the disk. Partitions are among them.
  std::vector<Processor::CountedPtr<DiskSpace>> spaces;

 private:
  const std::uint32_t computer_;
  const bool isInArchive_;
  const std::uint64_t archiveIndex_;
};

}  // namespace LuProcessor
