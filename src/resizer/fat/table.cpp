/*
 * Reads a FAT in pieces and gives entries of 12, 16 and 32 bits the same form. A lookup outside
 * the piece at hand goes through load first, then decode takes the entry from the buffer.
 */
#include "resizer/fat/table.h"

namespace resizer::Fat {

void Table::load(std::uint64_t place) {
  // Stays 0 should the read throw, so that no later lookup trusts a half-filled buffer.
  pieceLength_ = 0;
  pieceStart_ = place / pieceSize * pieceSize;
  const std::uint32_t sectorSize = geometry_.sectorSize;
  const std::uint64_t length = std::min(pieceSize, std::uint64_t{geometry_.GetFATSectors()} * sectorSize - pieceStart_);
  volume_.ReadSectors(start_ + pieceStart_ / sectorSize, length / sectorSize, piece_.data());
  pieceLength_ = length;
}

std::uint32_t Table::decode(std::uint32_t cluster, const std::byte* place) const {
  if (geometry_.isFat32()) {
    u32 value;
    std::memcpy(&value, place, sizeof value);
    return value.value() & 0x0FFFFFFF;
  }
  u16 stored;
  std::memcpy(&stored, place, sizeof stored);
  const std::uint32_t value = stored.value();
  if (geometry_.entryWidth == 16) return value >= 0xFFF7 ? value | 0x0FFF0000u : value;
  // Cluster 3 begins at byte 4, and its entry is the upper 12 of the 16 bits there.
  const std::uint32_t half = cluster % 2 ? value >> 4 : value & 0xFFF;
  return half >= 0xFF7 ? half | 0x0FFFF000u : half;
}

bool Table::isMarkedSound() {
  // All bits are set, but for the lowest of the first entry, which repeats the media byte.
  const std::uint32_t media = geometry_.isFat32() ? 0x0FFFFFF0 : (1u << geometry_.entryWidth) - 0x10;
  return ((*this)[0] & media) == media && (*this)[1] == 0x0FFFFFFF;
}

}  // namespace resizer::Fat
