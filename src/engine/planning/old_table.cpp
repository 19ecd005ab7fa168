#include "engine/planning/old_table.h"

#include <algorithm>
#include <cstring>

#include "fdisk/buffer.h"
#include "fdisk/format/remains.h"

using Fdisk::Format::MbrSector;

/// Programs that delete the first logical partition empty its table, or give it to the second.
static bool isEmptied(const MbrSector& table) {
  return looksLikeTable(table) && std::ranges::count(table.bootCode, 0) == std::ssize(table.bootCode);
}

std::optional<OldTable> findOldTable(stddisk& disk, std::uint64_t start) {
  // No partitioning program leaves more room between table and partition. Sector 0 is no table of a logical one.
  const std::uint32_t sectorSize = disk.sectorSize();
  const std::uint64_t count = std::min<std::uint64_t>((1 << 20) / sectorSize, start - 1);
  if (count == 0) return std::nullopt;
  Fdisk::AlignedBuffer sectors(count * sectorSize);
  if (disk.io(IoOp::Read, start - count, sectors.data(), count).failed()) return std::nullopt;
  std::optional<OldTable> emptied;
  for (std::uint64_t distance = 1; distance <= count; ++distance) {
    MbrSector table;
    std::memcpy(&table, sectors.data() + (count - distance) * sectorSize, sizeof table);
    if (!table.isSigned() || isTableOfDisk(table)) continue;
    const Fdisk::Format::MbrEntry& entry = table.entries[0];
    const bool isData = entry.type != 0 && entry.count.value() != 0 && !entry.isLink();
    if (isData && entry.start.value() == distance) return OldTable{start - distance, entry.count.value(), entry.type};
    // Elsewhere such a sector may be the last of a FAT32's or an exFAT's boot code.
    constexpr std::uint64_t track = 63;
    const bool isUsualDistance = distance <= 2 || distance == track || distance == (1 << 20) / sectorSize;
    if (!emptied && isUsualDistance && isEmptied(table)) emptied = OldTable{start - distance};
  }
  return emptied;
}
