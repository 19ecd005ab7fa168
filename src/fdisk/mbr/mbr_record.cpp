/*
 * Keeps an entry's type, count and absolute start in step with the bytes that a table shows for
 * them. Setters of type, place and size rebuild the entry through updateEntry(). putEntry() copies
 * the result into a holder's table, so later changes reach the holder only when the record is put
 * there again. tableClass is derived from the slots and the garbage flags, and table changes stay
 * in memory until writeTable().
 */
#include "fdisk/mbr/mbr_record.h"

#include <algorithm>
#include <cstring>

#include "fdisk/core/chs.h"
#include "fdisk/core_errors.h"

namespace Fdisk {

using Format::MbrEntry;
using Format::MbrSector;

namespace {

// The last sector that CHS can address, as its cylinder number ends at 1023. With 63 sectors per
// track, last head 254 and cylinder 1023 that is (1023 * 255 + 254) * 63 + 62 = 16450559.
std::uint64_t lastChsSector(const Geometry& geometry) {
  constexpr std::uint64_t lastChsCylinder = 1023;
  return Chs::toLba({geometry.sectorsPerTrack, geometry.lastHead, std::min(geometry.cylinders, lastChsCylinder)},
                    geometry);
}

std::uint32_t formOf(std::uint32_t type, bool needsLba, std::uint32_t sectors) {
  enum : std::uint32_t { smallFat16 = 4, extended = 5, fat16 = 6, fat32 = 0xB, fat32Lba, fat16Lba = 0xE, extendedLba };
  constexpr std::uint32_t smallFat16Limit = 65536;
  if (needsLba) return type == smallFat16 ? fat16Lba : type == extended ? extendedLba : type == fat32 ? fat32Lba : type;
  // Going back from LBA, the FAT16 form depends on the size: 65535 sectors give 4, 65536 give 6.
  if (type == fat16Lba) return sectors < smallFat16Limit ? smallFat16 : fat16;
  return type == extendedLba ? extended : type == fat32Lba ? fat32 : type;
}

}  // namespace

MbrRecord::MbrRecord(SimpleDisk* onDisk, std::uint64_t first, std::uint32_t sectors) : disk(onDisk), start(first) {
  setCount(sectors);
}

MbrRecord MbrRecord::fromEntry(SimpleDisk& onDisk, const MbrSector& holder, unsigned inSlot) {
  MbrRecord record;
  record.disk = &onDisk;
  record.entry = holder.entries[inSlot];
  record.slot = static_cast<int>(inSlot);
  record.type = holder.typeOf(inSlot).type;
  record.hiddenMode = holder.typeOf(inSlot).mode;
  return record;
}

MbrRecord MbrRecord::makeRoot(SimpleDisk& onDisk) {
  MbrRecord root(&onDisk, 0, static_cast<std::uint32_t>(std::min<std::uint64_t>(onDisk.lastSector(), UINT32_MAX)));
  root.primary = true;
  root.setType(extendedType);
  return root;
}

MbrRecord MbrRecord::makeLink(std::uint64_t first, std::uint32_t sectors, MbrRecord& previous, MbrRecord* next) {
  MbrRecord link(previous.disk, first, sectors);
  link.extendedBase = previous.extendedBase;
  link.setType(previous.type);
  // The link takes over next's slot in the previous table. That slot has to be read here, because
  // putting next into the new table below overwrites it.
  previous.putEntry(link, next ? next->slot : anySlot);
  if (next) link.putEntry(*next);
  return link;
}

// Encodes type and mode in a throwaway sector and keeps only the type byte. A refusal is ignored
// here; putEntry() repeats the call on the real table and throws.
void MbrRecord::showType() {
  MbrSector scratch{};
  std::ignore = scratch.setType(0, {static_cast<std::uint8_t>(type), hiddenMode});
  entry.type = scratch.entries[0].type;
}

void MbrRecord::updateEntry() {
  if (disk) {
    // With this difference as the base, the entry's relative start stays as it is, even after
    // setStart() has moved the record.
    entry.place(start, count(), start - entry.start.value(), disk->geometry());
    // end() is one past the last sector, hence the + 1. A record that isn't primary falls back to
    // the CHS form: setType(0xF) on a link leaves 5.
    type = formOf(type, primary && end() > lastChsSector(disk->geometry()) + 1, count());
  }
  showType();
}

void MbrRecord::setType(std::uint32_t newType) {
  if (newType > UINT8_MAX) throw Mbr::Error(ErrorCode::badPartitionType);
  type = newType;
  updateEntry();
}

void MbrRecord::setHiddenMode(Mbr::HiddenMode mode) {
  if (mode > Mbr::Blank) throw Mbr::Error(ErrorCode::mbrHiddenTypeRefused);
  hiddenMode = mode;
  showType();
}

void MbrRecord::setPrimary(bool isPrimary) {
  primary = isPrimary;
  updateEntry();
}

void MbrRecord::setCount(std::uint32_t sectors) {
  entry.count = sectors;
  updateEntry();
}

void MbrRecord::setStart(std::uint64_t first) {
  start = first;
  updateEntry();
}

void MbrRecord::setExtendedBase(std::uint64_t base) {
  const std::uint64_t oldBase = std::exchange(extendedBase, base);
  if (!isExtended()) return;
  setPrimary(base == start);
  entry.start = static_cast<std::uint32_t>(primary ? base : start - base);
  for (MbrEntry& link : ownTable().entries) {
    if (!link.isLink()) continue;
    // Keeps the link's absolute place: 5000 from base 2048 is sector 7048, which is 6024 from base
    // 1024. Partitions count from their own table and need no change.
    link.start = static_cast<std::uint32_t>(link.start.value() + oldBase - base);
    changed = true;
  }
}

MbrSector& MbrRecord::ownTable() {
  if (!table) table.emplace().bootSignature = MbrSector::goodSignature;
  return *table;
}

void MbrRecord::putEntry(MbrRecord& other, int inSlot) {
  MbrSector& sector = ownTable();
  // Some systems look for a table's partition in its first slot only, and for its link in the second.
  for (int tried = 0, next = other.isData() ? 0 : 1; inSlot == anySlot; ++tried, next = (next + 1) % 4) {
    if (tried == 4) throw Mbr::Error(ErrorCode::mbrTableFull);
    const bool coversImage = start == 0 && sector.entries[next].coversImage();
    if (sector.entries[next].isFree() && !coversImage && sector.typeOf(next).type == 0) inSlot = next;
  }
  // A refused type is thrown before the other record is touched. The encoded type goes back into
  // that record's entry below, since the whole entry then overwrites the slot.
  if (!sector.setType(inSlot, {static_cast<std::uint8_t>(other.type), other.hiddenMode})) {
    throw Mbr::Error(ErrorCode::mbrHiddenTypeRefused);
  }
  // In the MBR starts count from 0; in an extended table links count from the extended partition,
  // partitions from the table. With the table at 10000 and the base at 2048, a partition at 10063
  // gets 63 and a link at 20000 gets 17952.
  const std::uint64_t base = start != 0 && other.isExtended() ? other.extendedBase : start;
  other.entry.start = static_cast<std::uint32_t>(other.start - base);
  other.entry.type = sector.entries[inSlot].type;
  other.slot = inSlot;
  other.tableSector = start;
  sector.entries[inSlot] = other.entry;
  isGarbage[inSlot] = false;
  reclassify();
  changed = true;
}

void MbrRecord::clearSlot(int inSlot) {
  std::ignore = ownTable().setType(inSlot, {});
  table->entries[inSlot] = {};
  isGarbage[inSlot] = false;
  reclassify();
  changed = true;
}

void MbrRecord::parseTail(std::span<const std::byte, tailSize> tail) {
  std::memcpy(reinterpret_cast<std::byte*>(&ownTable()) + sizeof(MbrSector) - tailSize, tail.data(), tailSize);
  reclassify();
}

bool MbrRecord::readTable() {
  MbrSector sector;
  if (Common::Error reason = Format::readTable(*disk, start, sector); reason.failed()) {
    throw coreError(ErrorCode::mbrTableUnreadable).setCause(std::move(reason));
  }
  if (!sector.isSigned()) throw Mbr::Error(ErrorCode::mbrTableUnsigned);
  // Reached only after both checks, so a failed read leaves the earlier table in place.
  table = sector;
  reclassify();
  return tableClass != ordinaryTable;
}

// Judges slots 2 and 3 only, up to the record's end or the extended partition's, whichever comes
// first. The flags must be set before reclassify(), because classify() passes marked slots over.
void MbrRecord::markGarbage(std::uint64_t extendedEnd) {
  const Format::ExtendedTable own{start, ownTable(), std::min(end(), extendedEnd)};
  for (unsigned inSlot = 2; inSlot < isGarbage.size(); ++inSlot) {
    const MbrEntry& held = own.table.entries[inSlot];
    isGarbage[inSlot] = own.isGarbage(inSlot) || (held.count.value() == 0 && !held.isFree());
  }
  reclassify();
}

void MbrRecord::writeTable() {
  writeTableSector(*disk, start, ownTable());
  changed = false;
}

MbrRecord::TableClass MbrRecord::classify(const MbrSector& sector) const {
  if (start == 0 || !disk) return ordinaryTable;
  const std::uint64_t nextCylinder = Chs::aligned(Chs::Mode::nextCylinderStart, start + 1, disk->geometry());
  const std::uint64_t distance = Chs::aligned(Chs::Mode::nextTrackStart, nextCylinder, disk->geometry()) - (start + 1);
  unsigned links = 0, partitions = 0;
  bool isNear = false;
  for (unsigned inSlot = 0; inSlot < sector.entries.size(); ++inSlot) {
    const MbrEntry& held = sector.entries[inSlot];
    if (held.isFree() || isGarbage[inSlot]) continue;
    const bool isLink = Mbr::isExtendedType(held.type);
    ++(isLink ? links : partitions);
    isNear |= !isLink && held.start.value() < distance;
  }
  // Two links without a partition aren't empty: nothing is near, so they make a farTable. One near
  // partition is enough for ordinaryTable.
  if (partitions == 0 && links <= 1) return emptyTable;
  return isNear ? ordinaryTable : farTable;
}

void writeTableSector(SimpleDisk& disk, std::uint64_t sector, const MbrSector& table) {
  const auto replace = [&](MbrSector& old) {
    old = table;
    return Common::Error();
  };
  Common::Error reason =
      sector == 0 ? Format::changeMbr(disk, replace) : Format::changeExtendedTable(disk, sector, replace);
  if (reason.ok()) reason = disk.sync();  // tables rely on the order in which they reach the disk
  if (reason.ok()) return;
  // A failed sync() is thrown like a failed write, so after an error the sector may already hold
  // the new table.
  throw coreError(sector == 0 ? ErrorCode::mbrNotWritten : ErrorCode::mbrTableNotWritten).setCause(std::move(reason));
}

}  // namespace Fdisk
