#include "resizer/fat/table.h"

namespace resizer::Fat {

namespace {

/// Whole sectors of any size, and whole pairs of 12-bit entries.
constexpr std::uint64_t normalPiece = 768 << 10;

std::uint64_t roundUp(std::uint64_t value, std::uint64_t unit) { return (value + unit - 1) / unit * unit; }

}  // namespace

Table::Table(const FSProcessor& volume, std::uint32_t sectorSize, std::uint64_t start, unsigned width,
             std::uint32_t clusterCount)
    : volume_(volume),
      sectorSize_(sectorSize),
      start_(start),
      width_(width),
      clusterCount_(clusterCount),
      pieceSize_(normalPiece),
      piece_(normalPiece) {}

void Table::keepWhole() {
  pieceSize_ = roundUp((std::uint64_t{end()} * width_ + 7) / 8, normalPiece);
  pieceLength_ = 0;
  piece_.allocate(pieceSize_);
}

void Table::load(std::uint64_t place) {
  pieceLength_ = 0;
  pieceStart_ = place / pieceSize_ * pieceSize_;
  const std::uint64_t length = std::min(pieceSize_, (std::uint64_t{end()} * width_ + 7) / 8 - pieceStart_);
  volume_.ReadSectors(start_ + pieceStart_ / sectorSize_, roundUp(length, sectorSize_) / sectorSize_, piece_.data());
  pieceLength_ = length;
}

std::uint32_t Table::decode(std::uint32_t cluster, const std::byte* place) const {
  if (width_ == 32) {
    std::uint32_t value;
    std::memcpy(&value, place, sizeof value);
    return value & 0x0FFFFFFF;
  }
  std::uint16_t value;
  std::memcpy(&value, place, sizeof value);
  // The marks at the upper end look like those of FAT32.
  if (width_ == 16) return value >= 0xFFF7 ? value | 0x0FFF0000u : value;
  const std::uint32_t half = cluster % 2 ? value >> 4 : value & 0xFFF;
  return half >= 0xFF7 ? half | 0x0FFFF000u : half;
}

std::uint32_t Table::countFree() {
  std::uint32_t count = 0;
  for (std::uint32_t cluster = firstCluster; cluster < end(); ++cluster) count += (*this)[cluster] == free;
  return count;
}

bool Table::isMarkedSound() {
  // All bits are set, but for the lowest of the first entry, which repeats the media byte.
  const std::uint32_t media = width_ == 32 ? 0x0FFFFFF0 : (1u << width_) - 0x10;
  return ((*this)[0] & media) == media && (*this)[1] == 0x0FFFFFFF;
}

}  // namespace resizer::Fat
