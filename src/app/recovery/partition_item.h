// What a list of partitions shows of one, as plain data: windows may keep it while the engine goes on.
#pragma once

#include <array>
#include <cstdint>

#include "common/error.h"
#include "common/text.h"

struct FXQPartitionItem {
  enum Flag : std::uint32_t {
    isPartition = 0x1,
    isActive = 0x2,
    isPrimary = 0x4,
    isHidden = 0x8,
    isFreeSpace = 0x10,
    isVerified = 0x20,
    hasFreeSpace = 0x40,  // the file system was measured
    isRootTable = 0x80,
    isContainer = 0x100
  };

  /// Reads the engine's current place: a holder or, without one, the partition being prepared. That may be told as it
  /// was asked for, or as it will be placed.
  void fill(bool asPlaced = false);

  /// Whether both have the same serial number: one is a copy of the other, or of its first sectors.
  bool isSameVolume(const FXQPartitionItem& other) const;
  bool has(Flag flag) const { return flags & flag; }
  std::uint64_t usedSectors() const { return length - free; }

  std::uint64_t id = 0;  // of the current holder; 0: none
  std::uint64_t disk = 0;
  std::uint32_t number = 0;
  std::uint32_t holderId = 0;
  char16_t letter = 0;
  std::uint64_t start = 0, length = 0, free = 0;   // in sectors; never more free than there is
  std::uint64_t firstFree = 0;                     // the first free sector, if the file system had no gaps
  std::uint64_t maximumSize = 0, minimumSize = 0;  // that the operation being prepared could give it
  std::uint32_t sectorSize = 512;
  std::uint8_t type = 0;
  std::uint32_t fileSystem = 0;
  std::uint32_t fatWidth = 16;  // 12 for a FAT12, which is of the same kind
  std::uint32_t flags = 0;
  bool hasState = false;    // changed since it was read, or with a value of its caller's
  std::uint8_t scheme = 0;  // the type that covers the whole disk; 0 for ordinary disks
  Common::WString label, diskName, name;
  Common::WString foreignKind;  // what a partition holds that has no file system of ours: "Btrfs", "LUKS"
  std::array<std::uint8_t, 16> serialNumber{};
  Common::Error error;  // what is wrong with the file system
};
