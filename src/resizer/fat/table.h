// A copy of the file allocation table, read as it lies on the disk.
#pragma once

#include "fdisk/buffer.h"
#include "resizer/fat/geometry.h"
#include "resizer/framework/fs_processor.h"

namespace resizer::Fat {

/// Says for each cluster which one follows in its file. Clusters count from 2.
class Table {
 public:
  static constexpr std::uint32_t free = 0, bad = 0x0FFFFFF7, endOfFile = 0x0FFFFFF8;
  /// Whole sectors of any size, and whole pairs of 12-bit entries.
  static constexpr std::uint64_t pieceSize = 768 << 10;

  Table(const FSProcessor& volume, const Geometry& geometry, std::uint32_t copy)
      : volume_(volume), geometry_(geometry), start_(geometry.tableStart(copy)) {}

  /// Reads the table in large pieces and keeps the last one. Marks are answered as FAT32 has them.
  std::uint32_t operator[](std::uint32_t cluster) {
    const std::uint64_t place = std::uint64_t{cluster} * geometry_.entryWidth / 8;
    if (place - pieceStart_ >= pieceLength_) load(place);
    return decode(cluster, piece_.data() + (place - pieceStart_));
  }

  const Geometry& geometry() const { return geometry_; }
  /// Whether the first two entries are as a system leaves them that had no trouble and no power cut.
  bool isMarkedSound();

 private:
  std::uint32_t decode(std::uint32_t cluster, const std::byte* place) const;
  void load(std::uint64_t place);

  const FSProcessor& volume_;
  const Geometry& geometry_;
  const std::uint64_t start_;
  std::uint64_t pieceStart_ = 0, pieceLength_ = 0;
  Fdisk::AlignedBuffer piece_{pieceSize};
};

}  // namespace resizer::Fat
