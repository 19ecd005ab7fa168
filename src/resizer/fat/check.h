// The check of a FAT volume: its files and directories against the table. It measures them as it goes.
#pragma once

#include <map>

#include "resizer/fat/fat_processor.h"

namespace resizer {

/// Throws at damage that could cost data. What a system repairs by itself only sets a flag, and is repaired in memory:
/// afterwards each used cluster is bad, unusable, or in exactly one chain that has an end.
class FATProcessor::Check {
 public:
  enum class Mode {
    quick,      // reads only the root directory; what lies deeper counts by whole clusters
    full,       // and notes what a copy needs
    announcing  // reads all directories, and tells a snapshot of each sector that is in use
  };

  Check(FATProcessor& volume, Mode mode) : volume_(volume), chains_(volume.chains_), mode_(mode) {}

  void run(bool comparesTables);

 private:
  void readTables(bool compares);
  void claim(std::uint64_t rank);
  void claimBadClusters();
  /// Answers the number of its clusters.
  std::uint64_t claimDirectory(std::uint32_t cluster);
  void EnqueueDirectory(std::uint32_t cluster, std::uint32_t parent);
  void checkSubdirectory(std::uint32_t cluster, std::uint32_t parent);
  /// Answers how many of them a copy keeps.
  std::uint32_t checkEntries(std::span<const Fat::DirectoryEntry> entries, std::uint32_t directory);
  void checkEntry(const Fat::DirectoryEntry& entry, std::uint32_t directory);
  void claimFile(const Fat::DirectoryEntry& entry);
  void claimLostChains();
  /// Without a rank: the root directory.
  void StoreFileSize(std::optional<std::uint64_t> rank, std::uint64_t bytes, bool isDirectory);
  void announce(std::uint64_t rank);
  void announceDirectory(std::uint32_t cluster);
  void finishAnnouncing();

  FATProcessor& volume_;
  Fat::Chains& chains_;
  const Mode mode_;
  Bitmap claimed_;                                  // by rank
  std::map<std::uint32_t, std::uint32_t> parents_;  // of the directories that are still to be read, by cluster
  std::optional<std::uint32_t> consoleDirectory_;
  std::uint64_t runStart_ = 0, runEnd_ = 0;  // positions that are still to be announced
};

}  // namespace resizer
