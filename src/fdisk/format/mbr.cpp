/*
 * Reads, changes and follows the partition tables of an MBR and of extended partitions. A change
 * goes through changeMbr or changeExtendedTable: they read the whole sector, hand a copy of its
 * first 512 bytes to the caller's function and leave comparing and writing to changeSector. A
 * partition's type may be split between its entry and the hidden-type record, so typeOf and
 * setType have to keep to the same encoding. readExtendedTables walks the chain of links and notes
 * for each table the end that isGarbage measures against.
 */
#include "fdisk/format/mbr.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <set>

#include "fdisk/buffer.h"
#include "fdisk/kept_write.h"

namespace Fdisk::Format {

namespace {

// Shown in an entry whose own type is kept in the record.
constexpr std::uint8_t hiddenType = 0xBB;
constexpr std::uint8_t hiddenTypeBit = 0x10;

std::uint8_t byteSum(const HiddenTypeRecord& record) {
  std::array<std::uint8_t, sizeof record> bytes;
  std::memcpy(bytes.data(), &record, sizeof record);
  return static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), 0u));
}

}  // namespace

// Needs first >= base and at least one sector; start and count keep only the low 32 bits.
void MbrEntry::place(std::uint64_t first, std::uint64_t sectors, std::uint64_t base, const Geometry& geometry) {
  start = static_cast<std::uint32_t>(first - base);
  count = static_cast<std::uint32_t>(sectors);
  firstChs = encodeChs(first, geometry, false);
  lastChs = encodeChs(first + sectors - 1, geometry, true);
}

bool HiddenTypeRecord::isValid() const { return marker.value() == sizeof *this && byteSum(*this) == 0; }

bool HiddenTypeRecord::isBlank() const {
  static constexpr HiddenTypeRecord blank{};
  return std::memcmp(this, &blank, sizeof blank) == 0;
}

// The marker is part of the sum, so it comes first, and the old checksum must not count. With 0x83
// as the only other byte set, the sum is 0x91 and the checksum 0x6F.
void HiddenTypeRecord::seal() {
  marker = sizeof *this;
  checksum = 0;
  checksum = static_cast<std::uint8_t>(-byteSum(*this));
}

// A stored type counts only while the entry shows 0xBB or 0. Without one, 0x17 is a hidden 0x07,
// but 0x93 is just a visible 0x93, since 0x83 has no hidden form of its own.
MbrType MbrSector::typeOf(unsigned slot) const {
  const std::uint8_t shown = entries[slot].type;
  const std::uint8_t stored = hiddenTypes.isValid() ? hiddenTypes.storedTypes[slot] : 0;
  if (stored != 0 && shown == hiddenType) return {stored, Mbr::Hidden};
  if (stored != 0 && shown == 0) return {stored, Mbr::Blank};
  const auto plain = static_cast<std::uint8_t>(shown & ~hiddenTypeBit);
  if (stored == 0 && plain != shown && Mbr::isWindowsDataType(plain)) return {plain, Mbr::Hidden};
  return {shown, Mbr::Visible};
}

bool MbrSector::setType(unsigned slot, MbrType type) {
  if (typeOf(slot) == type) return true;
  std::uint8_t shown = type.type;
  std::uint8_t stored = 0;
  if (type.mode == Mbr::Hidden && Mbr::isWindowsDataType(type.type)) {
    shown |= hiddenTypeBit;
  } else if (type.mode != Mbr::Visible) {
    shown = type.mode == Mbr::Hidden ? hiddenType : 0;
    stored = type.type;
  }
  const bool hasRecord = hiddenTypes.isValid();
  // Checked before anything is changed, so a refusal leaves the sector as it was.
  if (stored != 0 && !hasRecord && !hiddenTypes.isBlank()) return false;
  entries[slot].type = shown;
  // A valid record is updated even when nothing needs storing: a stale type in it would keep
  // typeOf from taking 0x17 for a hidden 0x07.
  if (hasRecord || stored != 0) {
    hiddenTypes.storedTypes[slot] = stored;
    hiddenTypes.seal();
  }
  return true;
}

bool MbrSector::operator==(const MbrSector& other) const { return std::memcmp(this, &other, sizeof other) == 0; }

std::array<std::uint8_t, 3> encodeChs(std::uint64_t sector, const Geometry& geometry, bool end) {
  // Keeps the divisions below from dividing by zero.
  const std::uint64_t track = std::max<std::uint64_t>(geometry.sectorsPerTrack, 1);
  std::uint64_t cylinder = sector / track / (geometry.lastHead + 1u);
  auto head = static_cast<unsigned>(sector / track % (geometry.lastHead + 1u));
  auto sectorInTrack = static_cast<unsigned>(sector % track + 1);
  if (end && (sectorInTrack != track || head != geometry.lastHead)) {
    head = geometry.lastHead;
    sectorInTrack = static_cast<unsigned>(track);
    cylinder = 1023;
  }
  if (cylinder > 1023 || cylinder > geometry.cylinders) cylinder = 1023;
  // The second byte holds the sector in its low six bits and the cylinder's bits 8 and 9 on top.
  // Head 254, sector 63, cylinder 1023 become FE FF FF.
  return {static_cast<std::uint8_t>(head), static_cast<std::uint8_t>(sectorInTrack | (cylinder >> 8 & 3) << 6),
          static_cast<std::uint8_t>(cylinder)};
}

Common::Error readTable(SimpleDisk& disk, std::uint64_t sector, MbrSector& table) {
  AlignedBuffer buffer(disk.sectorSize());
  Common::Error error = disk.io(IoOp::Read, sector, buffer.data(), 1);
  if (error.ok()) std::memcpy(&table, buffer.data(), sizeof table);
  return error;
}

static Common::Error changeSector(SimpleDisk& disk, std::uint64_t sector, std::byte* bytes, bool isKnown,
                                  MbrSector table, const TableChange& change) {
  Common::Error error = change(table);
  // Compares with what the disk holds, not with the table that the function was given. After a
  // failed read there is nothing to compare with, so the sector is written in any case.
  if (error.failed() || (isKnown && std::memcmp(&table, bytes, sizeof table) == 0)) return error;
  std::memcpy(bytes, &table, sizeof table);
  return writeKept(disk, sector, bytes, 1);
}

Common::Error changeMbr(SimpleDisk& disk, const TableChange& change) {
  AlignedBuffer buffer(disk.sectorSize());
  Common::Error error = disk.io(IoOp::Read, 0, buffer.data(), 1);
  if (error.failed()) return error;
  MbrSector table;
  std::memcpy(&table, buffer.data(), sizeof table);
  return changeSector(disk, 0, buffer.data(), true, table, change);
}

Common::Error changeExtendedTable(SimpleDisk& disk, std::uint64_t sector, const TableChange& change) {
  AlignedBuffer buffer(disk.sectorSize());
  // A sector that can't be read may still be written: the disk gives it a new place then.
  const bool isKnown = disk.io(IoOp::Read, sector, buffer.data(), 1).ok();
  if (!isKnown) std::memset(buffer.data(), 0, disk.sectorSize());
  MbrSector table;
  std::memcpy(&table, buffer.data(), sizeof table);
  // Bytes without a signature are not taken for a table. The empty one has no signature either, so
  // the change must set it, or readExtendedTables will stop there.
  return changeSector(disk, sector, buffer.data(), isKnown, table.isSigned() ? table : MbrSector{}, change);
}

unsigned ExtendedTable::linkSlot() const {
  const auto link =
      std::find_if(table.entries.begin(), table.entries.end(), [](const MbrEntry& e) { return e.isLink(); });
  return static_cast<unsigned>(link - table.entries.begin());
}

// Data entries count from their own table's sector. In a table at 1000 whose link ends at 3000,
// start 63 and count 2500 reach 3563, which is garbage in slot 2 or 3.
bool ExtendedTable::isGarbage(unsigned slot) const {
  const MbrEntry& entry = table.entries[slot];
  const bool isData = entry.count.value() != 0 && !isExtendedType(entry.type);
  return slot >= 2 && isData && sector + entry.start.value() + entry.count.value() > end;
}

std::vector<ExtendedTable> readExtendedTables(SimpleDisk& disk, std::uint64_t first, std::uint64_t count) {
  std::vector<ExtendedTable> tables;
  std::set<std::uint64_t> seen;
  std::uint64_t end = first + count;
  for (std::uint64_t sector = first; tables.size() < maxExtendedTables;) {
    // The set of visited sectors ends a chain that loops.
    if (sector - first >= count || sector > disk.lastSector() || !seen.insert(sector).second) break;
    ExtendedTable next{sector, {}, end};
    if (readTable(disk, sector, next.table).failed() || !next.table.isSigned()) break;
    tables.push_back(next);
    const unsigned slot = next.linkSlot();
    if (slot == next.table.entries.size()) break;
    // Links count from the start of the extended partition, not from the table that holds them:
    // with first 2048, a start of 10000 leads to sector 12048.
    sector = first + next.table.entries[slot].start.value();
    end = std::min(sector + next.table.entries[slot].count.value(), first + count);
  }
  return tables;
}

}  // namespace Fdisk::Format
