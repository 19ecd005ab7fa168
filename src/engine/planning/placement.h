// Where a lost partition comes back, and as what.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/model/layout.h"
#include "engine/state/volume_records.h"

/// In place of a slot: any will do. Callers get and give it, too.
constexpr std::uint8_t anySlot = 0xFF;

struct Placement {
  std::uint32_t disk = 0;  // the model's number
  std::uint64_t start = 0;
  std::uint64_t length = 0;
  bool isPrimary = true;
  std::uint64_t tableStart = 0;  // the sector for the table of a logical partition
  std::uint8_t mbrType = 0;
  std::uint8_t letter = noLetter;  // on a computer that has letters
};

/// The free area that the sector lies in; null when something else is there.
const holder* findFreeArea(const stddisk& disk, std::uint64_t sector);

/// Whether partitioning programs let partitions begin there: at a MiB, or where they do on cylinders.
bool isUsualStart(std::uint64_t start, std::uint32_t sectorSize);
bool isInExtendedPartition(const stddisk& disk, std::uint64_t sector);
/// Whether the table leaves no choice between a primary and a logical partition there.
bool allowsOneKindOnly(const stddisk& disk, std::uint64_t sector);

/// The place that the file system had, as an old table has it or else as partitioning programs would have chosen it.
/// Another one begins at nextOccupied. isPrimary decides where the partition may be either; without it, an old table
/// does.
Placement choosePlacement(stddisk& disk, const holder& freeArea, const VolumeRecord& found, std::uint64_t nextOccupied,
                          std::optional<bool> isPrimary);

/// Puts the partition into the model, and if direct onto the disk. It becomes a logical one where no primary one is
/// possible, and the other way round; the placement says which. Null when neither is, or when a write failed.
holder* putBack(Placement& placement, bool direct, Common::Error& reason);
/// Whether it could be put back beside all that is there now.
[[nodiscard]] Common::Error tryToPutBack(const Placement& placement);
