// The clusters of one file or directory of a FAT volume.
#pragma once

#include "fsdrivers/fat/fat_driver.h"

/// Follows the table only as far as it is asked to, and remembers the way. A chain that runs in a circle is
/// FileCorrupt.
class FATDriver::Chain {
 public:
  Chain(FATDriver& driver, std::uint32_t firstCluster) : driver_(driver), next_(firstCluster) {}

  /// 0 for an empty one.
  std::uint32_t firstCluster() { return reaches(1) ? pieces_.front().run.first : 0; }
  /// Whether it has so many clusters.
  bool reaches(std::uint32_t count);
  /// As far as it was followed.
  std::uint32_t knownLength() const { return length_; }
  /// From the cluster at this index to the end of what is known to follow it on the disk. FileCorrupt past the end.
  ClusterRun from(std::uint32_t index);

  /// To so many clusters, or as many as the volume has left. Answers whether that was enough.
  bool grow(std::uint32_t count);
  /// A chain of its own becomes the end of this one.
  void append(const ClusterRun& run);
  /// All from this index on, in order. FileCorrupt when they run into the root directory, which must never be freed.
  std::vector<ClusterRun> tail(std::uint32_t index);
  /// Frees all but so many clusters.
  void cut(std::uint32_t count);

 private:
  struct Piece {
    std::uint32_t index;  // of its first cluster in the chain
    ClusterRun run;
  };

  void add(const ClusterRun& run);
  std::vector<Piece>::iterator pieceOf(std::uint32_t index);

  FATDriver& driver_;
  std::vector<Piece> pieces_;
  std::uint32_t length_ = 0;
  std::uint32_t next_;
  // In a circle the walk comes back to where it was when its steps last doubled.
  std::uint32_t steps_ = 0, milestone_ = 0;
};
