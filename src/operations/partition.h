// A partition as windows show it.
#pragma once

#include <cstdint>

#include "operations/disk_space.h"

namespace LuProcessor {

/// What can change of a partition while it stays where it is.
struct PartitionDetails {
  std::uint32_t id = 0;      // the engine's, the same after every replay of its queue
  std::uint32_t number = 0;  // 0: none
  std::uint8_t type = 0;     // as an MBR has it
  bool isActive = false;
  bool isHidden = false;
  char16_t letter = 0;                    // 0: none
  char16_t letter95 = 0, letter9x = 0;    // under old systems
  Processor::String linuxName, biosName;  // "sda1", "d(0)p(1)"
  // As they are on the disk, before what is queued; nothing for a partition that the queue makes
  char16_t letter95Before = 0, letter9xBefore = 0;
  Processor::String linuxNameBefore, biosNameBefore;
  Processor::String storedName, volumePath;
  std::uint32_t schemeNumber = 0;             // as the engine numbers partitions at the moment
  bool letterVisible = false;                 // systems with letters give this file system one
  bool isOnDynamic = false, isOnGpt = false;  // the first disk of a volume
  bool becomesCopy = false, holdsLoader = false, computerFlag13 = false;
  bool hasLinuxNames = false;  // the computer shows device names, not letters

  std::uint32_t fileSystem = 0;   // one of resizer::FSType
  Processor::String foreignKind;  // what it holds in place of one of those: "Btrfs", "LUKS"
  std::uint32_t fatWidth = 0;
  Processor::String label;
  std::uint64_t freeSectors = 0;  // never more than there are
  bool isMeasured = false;        // the free sectors are known
  std::uint64_t dataBytes = 0;
  Processor::String problem;  // what is wrong with the file system; empty if nothing

  bool operator==(const PartitionDetails&) const = default;
};

class Partition : public DefineItem<Partition, Processor::DefineInterface<0x19684864, DiskSpace>>,
                  public PartitionDetails {
 public:
  /// Of the engine's current holder.
  Partition();

  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override;
  std::uint32_t getIcon(std::uint32_t variant) override;
  std::uint32_t getStateIcon() override { return problem.isEmpty() ? 0 : 1; }

  std::uint64_t usedSectors() const { return count - freeSectors; }

  std::uint32_t getFileSystemKind() const { return fileSystem; }
  Common::Error getFileSystemError() const { return fileSystemError_; }
  std::uint64_t getFreeSectors() const { return freeSectors; }
  double getFreeBytes() const { return static_cast<double>(freeSectors) * sectorSize; }
  std::uint32_t getId() const { return id; }
  const Processor::String& getLabel() const { return label; }
  const Processor::String& getVolumePath() const { return volumePath; }
  char16_t getLetter() const { return letter; }
  char16_t getLetter95() const { return letter95; }
  char16_t getLetter9x() const { return letter9x; }
  std::uint32_t getPartitionNumber() const { return number; }
  std::uint32_t getSchemeNumber() const { return schemeNumber; }
  std::uint8_t getType() const { return type; }
  bool isLetterVisible() const { return letterVisible; }
  bool getComputerFlag13() const { return computerFlag13; }
  bool getEngineFlag107() const { return becomesCopy; }
  bool getEngineFlag350() const { return holdsLoader; }
  bool isUsedSpaceKnown() const { return isMeasured; }
  bool isPrimary() const { return kind == primaryPartition; }
  bool isTypeBC() const { return type == 0xBC; }
  bool isOnDynamicDisk() const { return isOnDynamic; }
  bool isOnGptDisk() const { return isOnGpt; }
  /// Whether it holds a file system that its type allows and that nothing is wrong with.
  bool isFileSystemUsable() const;

  // On the engine's thread
  bool select() override;
  bool isSelected() const override;
  /// Whether its files can be read now. The engine must stand at it.
  bool canOpenFiles() const;
  /// Keeps the system from it. The engine stands at it afterwards.
  bool lockVolume();

 private:
  Common::Error fileSystemError_;
  std::optional<Processor::String> textOfUse(std::uint32_t column) const;
};

}  // namespace LuProcessor
