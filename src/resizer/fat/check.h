// The full check of a FAT volume: every file and directory against the table.
#pragma once

#include "resizer/fat/fat_processor.h"
#include "resizer/framework/bitmap.h"

namespace resizer {

/// Counts files, directories and bytes as it goes. Throws at damage that could cost data; what a system repairs by
/// itself only sets a flag.
class FATProcessor::Check {
 public:
  Check(FATProcessor& volume, Fat::Table& table);

  void run();

 private:
  using Directory = std::vector<Fat::DirectoryEntry>;

  void compareTables();
  void claim(std::uint32_t cluster);
  void claimDirectory(std::uint32_t cluster);
  void claimFile(const Fat::DirectoryEntry& entry);
  void checkDirectory(std::uint32_t cluster, std::uint32_t parent);
  void checkEntry(const Fat::DirectoryEntry& entry, std::uint32_t directory);
  void claimLostFiles();

  FATProcessor& volume_;
  Fat::Table& table_;
  Bitmap claimed_;                                  // by cluster number
  std::map<std::uint32_t, std::uint32_t> parents_;  // of the directories that are still to be read, by cluster
};

}  // namespace resizer
