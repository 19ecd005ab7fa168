// The allocation table of a FAT volume: for each cluster, the one that follows it.
#pragma once

#include "fsdrivers/fat/fat_driver.h"

/// Works on the active table, through a window that it holds in the driver's cache.
class FATDriver::FATHandler {
 public:
  static constexpr std::uint32_t free = 0, endOfChain = 0x0FFFFFFF;

  /// The one for the width of the volume's entries.
  static std::unique_ptr<FATHandler> Create(FATDriver& driver);
  virtual ~FATHandler() = default;

  /// Whatever is no cluster of the volume ends a chain.
  virtual std::uint32_t GetEntry(std::uint32_t cluster) = 0;
  /// Cuts the value to the width of the entries.
  virtual void SetEntry(std::uint32_t cluster, std::uint32_t value) = 0;

  /// The piece of a chain that begins at run.next; false when the chain has ended. Long pieces come in parts.
  bool GetRun(ClusterRun& run);
  /// The first free clusters from run.next on, at most so many. False when none begins below the limit.
  bool FindFreeRun(ClusterRun& run, std::uint32_t limit, std::uint32_t most);
  std::uint32_t CountFree();

  // The mark in the table's second entry
  virtual bool HasCheckMark() = 0;
  virtual void SetCheckMark(bool marked) = 0;

 protected:
  FATHandler(FATDriver& driver, std::uint64_t windowSectors);

  // The word in which a cluster's entry begins. Bits outside the mask stay.
  template <class Word>
  std::uint32_t loadWord(std::uint32_t cluster) {
    const std::size_t offset = locate(cluster);
    return window_.load<Word>(offset).value();
  }
  template <class Word>
  void storeBits(std::uint32_t cluster, std::uint32_t mask, std::uint32_t bits) {
    driver_.PrepareBlockWrite();  // may move the window
    const auto word = static_cast<typename Word::value_type>((loadWord<Word>(cluster) & ~mask) | (bits & mask));
    window_.store(locate(cluster), Word(word), WritePhase::allocation);
  }

 private:
  /// Brings the entry into the window and answers where it is there.
  std::size_t locate(std::uint32_t cluster);

  FATDriver& driver_;
  const resizer::Fat::Geometry& volume_;
  const std::uint64_t usedSectors_, windowSectors_;
  BlockRef window_;
  std::uint64_t windowStart_ = 0, windowSize_ = 0;  // in bytes of the table
};
