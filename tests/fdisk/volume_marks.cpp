/*
 * Makes marks for sectors, works out where a striped or parity layout puts them, and recognizes
 * them in data read back. A mark is 64 bytes: its first word holds volume, version and sector, and
 * the other seven follow from it by mixing. The checks therefore read the first word, build the
 * whole mark again from it and compare, so that chance bytes don't pass for a mark. Data must come
 * in whole sectors of 512 bytes.
 */
#include "volume_marks.h"

#include <cstring>

namespace Marks {

static constexpr std::size_t bytesPerSector = 512;

Mark markOf(unsigned volume, unsigned version, std::uint64_t sector) {
  Mark mark;
  // 16 bits of volume, 16 of version and 32 of sector: 1, 2 and 3 give 0x0001000200000003. A
  // larger version or sector would spill into its neighbour.
  std::uint64_t word = std::uint64_t{volume} << 48 | std::uint64_t{version} << 32 | sector;
  for (std::uint64_t& each : mark) {
    each = word;
    word = (word + 0x9E3779B97F4A7C15) * 0xBF58476D1CE4E5B9;
    word ^= word >> 31;
  }
  return mark;
}
bool holdsMark(const std::byte* sector, const Mark& mark) { return std::memcmp(sector, mark.data(), sizeof mark) == 0; }

Mark Shape::markAt(unsigned volume, unsigned version, std::uint64_t column, std::uint64_t offset) const {
  // A single column has chunk 0, by which the next line would divide.
  if (columns == 1) return markOf(volume, version, offset);
  const std::uint64_t row = offset / chunk, inChunk = offset % chunk;
  const auto dataAt = [&](std::uint64_t number) {
    return markOf(volume, version, (row * dataColumns() + number) * chunk + inChunk);
  };
  if (!hasParity) return dataAt(column);
  // Parity starts in the last column and moves one to the left with each row; data begin right
  // behind it and wrap around. With 3 columns and chunk 8, offset 11 is row 1, parity is in column
  // 1, and column 2 holds data chunk 0: sector (1 * 2 + 0) * 8 + 3 = 19.
  const std::uint64_t parity = columns - 1 - row % columns;
  if (column != parity) return dataAt((column + columns - parity - 1) % columns);
  Mark mark{};
  for (std::uint64_t number = 0; number < dataColumns(); ++number) {
    const Mark data = dataAt(number);
    for (std::size_t i = 0; i < mark.size(); ++i) mark[i] ^= data[i];
  }
  return mark;
}

std::string nameOf(unsigned volume) { return "V" + std::to_string(volume); }

std::string describe(const std::vector<std::byte>& data) {
  std::string text, last;
  for (std::size_t i = 0; i < data.size(); i += bytesPerSector) {
    std::uint64_t word;
    std::memcpy(&word, &data[i], sizeof word);
    const auto volume = static_cast<unsigned>(word >> 48), version = static_cast<unsigned>(word >> 32 & 0xFFFF);
    // The sector in the mark isn't compared with the position, so data in the wrong place are
    // still named.
    const bool isMark = volume != 0 && holdsMark(&data[i], markOf(volume, version, word & 0xFFFFFFFF));
    const std::string now = isMark ? nameOf(volume) + " version " + std::to_string(version) : "nothing known";
    if (now != last) text += (text.empty() ? "" : ", ") + now + " from sector " + std::to_string(i / bytesPerSector);
    last = now;
  }
  return text;
}

bool hasDataOfAnother(unsigned number, const std::vector<std::byte>& data) {
  for (std::size_t i = 0; i < data.size(); i += bytesPerSector) {
    std::uint64_t word;
    std::memcpy(&word, &data[i], sizeof word);
    const auto volume = static_cast<unsigned>(word >> 48), version = static_cast<unsigned>(word >> 32 & 0xFFFF);
    if (volume != 0 && volume != number && holdsMark(&data[i], markOf(volume, version, word & 0xFFFFFFFF))) return true;
  }
  return false;
}

bool holdsOnly(unsigned number, const std::vector<std::byte>& data) {
  for (std::size_t i = 0; i < data.size(); i += bytesPerSector) {
    std::uint64_t word;
    std::memcpy(&word, &data[i], sizeof word);
    const auto version = static_cast<unsigned>(word >> 32 & 0xFFFF);
    // Here the position counts too: the data must begin at the volume's first sector. Empty data
    // pass.
    if (!holdsMark(&data[i], markOf(number, version, i / bytesPerSector))) return false;
  }
  return true;
}

}  // namespace Marks
