// The file allocation table.
#pragma once

#include "fdisk/buffer.h"
#include "resizer/framework/fs_processor.h"

namespace resizer::Fat {

/// Says for each cluster which one follows in its file. Clusters count from 2.
class Table {
 public:
  static constexpr std::uint32_t free = 0, firstCluster = 2, bad = 0x0FFFFFF7, endOfFile = 0x0FFFFFF8;

  /// width: bits of an entry, 12, 16 or 32.
  Table(const FSProcessor& volume, std::uint32_t sectorSize, std::uint64_t start, unsigned width,
        std::uint32_t clusterCount);

  /// Reads the table in large pieces and keeps the last one, or all of it once keepWhole() was called.
  std::uint32_t operator[](std::uint32_t cluster) {
    const std::uint64_t place = std::uint64_t{cluster} * width_ / 8;
    if (place - pieceStart_ >= pieceLength_) load(place);
    return decode(cluster, piece_.data() + (place - pieceStart_));
  }
  /// For following chains from everywhere to everywhere.
  void keepWhole();

  bool isCluster(std::uint32_t number) const { return number >= firstCluster && number - firstCluster < clusterCount_; }
  std::uint32_t end() const { return clusterCount_ + firstCluster; }
  std::uint32_t countFree();
  /// Whether the first two entries are as a system leaves them that had no trouble and no power cut.
  bool isMarkedSound();

 private:
  std::uint32_t decode(std::uint32_t cluster, const std::byte* place) const;
  void load(std::uint64_t place);

  const FSProcessor& volume_;
  const std::uint32_t sectorSize_;
  const std::uint64_t start_;
  const unsigned width_;
  const std::uint32_t clusterCount_;
  std::uint64_t pieceSize_;
  std::uint64_t pieceStart_ = 0, pieceLength_ = 0;
  Fdisk::AlignedBuffer piece_;
};

}  // namespace resizer::Fat
