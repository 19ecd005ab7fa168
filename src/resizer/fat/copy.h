// Fills a FAT volume from a source that it may overlap.
//
// It runs twice over the same blocks: first only to give each its place, then to move them. So the directories can be
// rewritten on their way, and what can't be done is refused before anything is written. No cluster is written while it
// holds something that the source has not handed out; what has no free place yet waits in the buffer.
#pragma once

#include "resizer/fat/fat_processor.h"

namespace resizer {

/// The buffer is full, and nothing in it can be written.
class GetBlocksError : public Common::Error {
 public:
  GetBlocksError() : Common::Error(internalError("error during second pass")) {}
};

class FATProcessor::Copy {
 public:
  Copy(FATProcessor& destination, FATSourceProcessor& source);

  void run();

 private:
  enum class Pass { placing, moving };

  std::uint64_t sectorOnDrive(std::uint64_t position) const { return to_.start_ + to_.sectorOfPosition(position); }
  void tryTables();
  /// Answers how many clusters stay where they are.
  std::uint64_t findFixedClusters();
  void runPass(Pass pass);
  /// Answers whether it got anything.
  bool fillBuffer(Pass pass);
  void takeRoot(std::span<const std::byte> contents, Pass pass);

  bool mayBeWritten(std::uint64_t position) const;
  // Both answer how many of the first waiting clusters they are done with.
  std::size_t place(bool hasMore);
  std::size_t WriteClusters();

  void linkClusters();
  std::uint64_t TranslateSector(std::uint64_t sector) const;
  bool UpdateBootSectorCopy(std::uint64_t sector);

  FATProcessor& to_;
  FATSourceProcessor& source_;
  const bool isOneDrive_;
  const std::uint64_t rootIndex_, rootClusters_;  // in the map they follow the source's first blocks
  const std::size_t capacity_;                    // of the buffer, in clusters
  Fdisk::AlignedBuffer buffer_;
  std::vector<Fat::Block> list_;
  std::vector<std::uint64_t> waiting_;  // the map's index for each cluster in the buffer
  Fat::RunArray map_;
  Bitmap taken_, staying_;  // by position
  std::uint64_t sourceSector_ = 0;
  std::uint64_t behind_ = 0;  // all positions in front of it are taken
  std::uint64_t ahead_ = 0;   // looks for gaps between what the source still has
};

}  // namespace resizer
