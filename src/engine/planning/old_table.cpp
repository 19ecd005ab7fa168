#include "engine/planning/old_table.h"

#include <cstring>

#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"

std::optional<OldTable> findOldTable(stddisk& disk, std::uint64_t start) {
  // No partitioning program leaves more room between table and partition. Sector 0 is no table of a logical one.
  const std::uint32_t sectorSize = disk.sectorSize();
  const std::uint64_t count = std::min<std::uint64_t>((1 << 20) / sectorSize, start - 1);
  if (count == 0) return std::nullopt;
  Fdisk::AlignedBuffer sectors(count * sectorSize);
  if (disk.io(IoOp::Read, start - count, sectors.data(), count).failed()) return std::nullopt;
  for (std::uint64_t distance = 1; distance <= count; ++distance) {
    Fdisk::Format::MbrSector table;
    std::memcpy(&table, sectors.data() + (count - distance) * sectorSize, sizeof table);
    const Fdisk::Format::MbrEntry& entry = table.entries[0];
    if (!table.isSigned() || entry.start.value() != distance || entry.count.value() == 0) continue;
    if (entry.type == 0 || Fdisk::Format::isExtendedType(entry.type)) continue;
    return OldTable{start - distance, entry.count.value(), entry.type};
  }
  return std::nullopt;
}
