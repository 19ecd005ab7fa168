// The allocation table of a FAT volume: for each cluster, the one that follows it.
#pragma once

#include "fsdrivers/fat/fat_driver.h"

/// Works on the active table, through a window that it holds in the driver's cache.
class FATDriver::FATHandler {
 public:
  static constexpr std::uint32_t free = 0, endOfChain = 0x0FFFFFFF;

  explicit FATHandler(FATDriver& driver);

  /// Whatever is no cluster of the volume ends a chain.
  std::uint32_t GetEntry(std::uint32_t cluster);
  /// Cuts the value to the width of the entries.
  void SetEntry(std::uint32_t cluster, std::uint32_t value);

  /// The piece of a chain that begins at run.next; false when the chain has ended. Long pieces come in parts.
  bool GetRun(ClusterRun& run);
  /// The first free clusters from run.next on, at most so many. False when none begins below the limit.
  bool FindFreeRun(ClusterRun& run, std::uint32_t limit, std::uint32_t most);
  std::uint32_t CountFree();

  /// The mark in the table's second entry. FAT12 has none.
  bool SetCheckMark(bool marked);

 private:
  /// Brings the entry into the window and answers where it is there.
  std::size_t locate(std::uint32_t cluster);
  std::uint32_t wordAt(std::size_t offset) const;
  unsigned shiftOf(std::uint32_t cluster) const { return volume_.entryWidth == 12 && cluster % 2 ? 4 : 0; }

  FATDriver& driver_;
  const resizer::Fat::Geometry& volume_;
  const std::uint32_t mask_;
  const std::uint64_t usedSectors_, windowSectors_;
  BlockRef window_;
  std::uint64_t windowStart_ = 0, windowSize_ = 0;  // in bytes of the table
};
