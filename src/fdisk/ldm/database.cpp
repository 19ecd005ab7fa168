/*
 * Reads one disk's copy of the group database in three steps, each using what the one before left
 * in the same object. The private header gives the region, its table of contents gives the places
 * of the log and the record area, and the VMDB at the start of that area tells how many slots to
 * scan. Slots are then gathered into records by group number. Doubts about single records don't
 * fail the reading but clear isWhollyUnderstood. All transfers go through readSectors and
 * writeSectors, which check the range first.
 */
#include "fdisk/ldm/database.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "fdisk/kept_write.h"
#include "fdisk/ldm/store_log.h"

namespace Fdisk::Ldm {

namespace {

/// Windows makes 2,048 sectors. This bounds what a damaged header can have us read.
constexpr std::uint64_t largestPrivateRegion = 1 << 16;
/// The 2,048 sectors have room for 5,900. To compare the records of a group's disks takes ever longer with more.
constexpr std::size_t mostRecords = 1 << 13;

/// A disk that was copied to a smaller one may have lost its database, which the others of its group have, too.
bool isSound(const PrivHead& head, const SimpleDisk& disk) {
  // A header with a right checksum is believed even where its database lies past the end of the
  // disk, so ReadPrivHead still fills in the header and ValidateDatabase refuses the disk
  // afterwards. With a wrong checksum the private region has to fit the disk.
  const std::uint64_t end = hasRightChecksum(head) ? ~std::uint64_t{0} : disk.lastSector() + 1;
  return liesWithin(head.privStart.value(), head.privLen.value(), end) &&
         head.privLen.value() <= largestPrivateRegion &&
         liesWithin(head.pubStart.value(), head.pubLen.value(), ~std::uint64_t{0});
}

/// The newest; one with a wrong checksum only where all have that.
Common::Error chooseToc(SimpleDisk& disk, DatabaseHeads& heads) {
  std::map<std::size_t, TocBlock> copies;
  for (std::size_t i = 0; i < tocBlockSectors.size(); ++i) {
    TocBlock toc;
    ldmTrace("Private Start = %x", static_cast<unsigned>(heads.privHead.privStart.value()));
    const Common::Error error =
        readSigned(disk, heads.privHead.privStart.value() + tocBlockSectors[i], "TOCBLOCK", toc);
    if (error.failed()) {
      const bool isRead = error.code() == ErrorCode::ldmStructureDamaged;
      ldmTrace(isRead ? "TOCBLOCK signature %zu failed" : "Read TOCBLOCK %zu failed", i);
      continue;
    }
    ldmTraceDump("TOC", bytesOf(toc));
    ldmTrace("TOC %zu preloaded", i);
    copies[i] = toc;
  }

  ldmTrace("Scanning database area");
  // Pairs compare the checksum first and the sequence second. Ranks of (wrong, 9), (right, 4) and
  // (right, 4), in this order, select the second copy: a right checksum beats any sequence, and a
  // tie keeps the earlier one.
  std::pair best(false, std::uint64_t{0});
  std::size_t primary = 0;
  for (const auto& [i, toc] : copies) {
    const std::uint64_t sequence = toc.updateSequence.value();
    ldmTrace("Sequence 2 = %x", static_cast<unsigned>(sequence));
    const std::pair rank(hasRightChecksum(toc), sequence);
    if (sequence == 0 || rank <= best) continue;
    primary = i;
    best = rank;
  }
  // A sequence of 0 never gets into best, so 0 here means that no copy was chosen. Without this
  // return, copies.at could throw for an index that was never read.
  if (best.second == 0) return ldmError(ErrorCode::ldmStructureDamaged, "No primary TOC selected");
  ldmTrace("TOC %zu selected as primary", primary);
  heads.toc = copies.at(primary);
  return {};
}

// Takes the first region whose name begins with the given one. The table counts from the start of
// the private region: with privStart 1000, a region at 17 begins at sector 1017 of the disk. An
// empty region or one that leaves the private region gives false, though start and size are set by
// then. As privLen is bounded, this also bounds the memory for the record area.
bool findRegion(const DatabaseHeads& heads, std::string_view name, std::uint64_t& start, std::uint64_t& size) {
  for (const TocBlock::Region& region : heads.toc.regions) {
    if (!region.name.text().starts_with(name)) continue;
    start = heads.privHead.privStart.value() + region.start.value();
    size = region.size.value();
    return liesWithin(region.start.value(), size, heads.privHead.privLen.value());
  }
  return false;
}

/// An unreadable sector holds no records then, and the group can't be stored.
Common::Error readVblkArea(SimpleDisk& disk, Database& database) {
  database.vblkArea.assign(database.vblkAreaSize * sectorSize, std::byte{});
  // One pass for the whole area is the usual case. Only when it fails is each sector tried by
  // itself, to save those around a bad one.
  if (readSectors(disk, database.vblkAreaStart, database.vblkArea).ok()) return {};
  database.isWhollyUnderstood = false;
  std::uint64_t failures = 0;
  for (std::uint64_t i = 0; i < database.vblkAreaSize; ++i) {
    const std::span<std::byte> sector = std::span(database.vblkArea).subspan(i * sectorSize, sectorSize);
    if (readSectors(disk, database.vblkAreaStart + i, sector).ok()) continue;
    ldmTrace("  Error read record %x", static_cast<unsigned>(i * sectorSize / vblkSize));
    // The first pass may have copied this sector before it failed at a later one. Clearing it
    // makes the slots here count as empty.
    std::ranges::fill(sector, std::byte{});
    ++failures;
  }
  // Some sectors that can be read are enough to go on; only the loss of all of them is an error.
  return failures == database.vblkAreaSize ? ldmError(ErrorCode::ldmTransferFailed) : Common::Error();
}

/// The slots of one record, by their places in it.
using Blocks = std::map<std::uint16_t, Common::ByteView>;

// Joins the slots of one group number into a record and unpacks it. A record that is incomplete or
// can't be unpacked is left out and clears isWhollyUnderstood.
void addRecord(Database& database, const Blocks& blocks) {
  const Common::ByteView first = blocks.begin()->second;
  const std::size_t count = first.at<VblkHeader>(0)->blockCount.value();
  // The keys differ from each other, so the right number of them with count - 1 as the highest
  // means that none is missing. For a count of 3, {0, 1, 2} is whole, while {0, 2} has too few and
  // {0, 1, 3} ends too high.
  const bool isWhole = blocks.size() == count && blocks.rbegin()->first == count - 1;
  // Only in a whole record is the first slot sure to be number 0, so the status isn't looked at
  // otherwise. A whole record with a status other than 0 is dropped without any doubt about the
  // rest.
  if (isWhole && first.at<RecordHeader>(sizeof(VblkHeader))->status.value() != 0) return;

  ldmTrace("  Accept Record");
  if (count < 2) {
    ldmTrace("  Single record found");
  } else {
    ldmTrace("  Multiple record, len = %zu", count);
  }
  Vblk record;
  for (const auto& [number, block] : blocks) {
    record.blocks.insert(record.blocks.end(), block.bytes().begin(), block.bytes().end());
  }
  if (!isWhole || !unpackVblk(record)) {
    database.isWhollyUnderstood = false;
    return;
  }
  if (record.holdsMore) database.isWhollyUnderstood = false;
  database.records.add(std::move(record));
}

/// Damage can make a record look like an empty slot.
bool hasAllRecords(const Database& database) {
  const Vmdb::Counts& counts = database.vmdb.committed;
  const Records& records = database.records;
  return records.count(VblkKind::Volume) == counts.volumes.value() &&
         records.count(VblkKind::Plex) == counts.plexes.value() &&
         records.count(VblkKind::Subdisk) == counts.subdisks.value() &&
         records.count(VblkKind::Disk) == counts.disks.value();
}

/// A store that follows one that was cut off first puts the old VMDB back. If the power goes again right then, only the
/// headers and the KLOG still have the stamp and the number of the first.
std::vector<std::uint64_t> formerStoresOf(SimpleDisk& disk, const Database& database) {
  // The header stamp is newer than that of the VMDB, such as 12 against 10, when the later store
  // got as far as the headers and the VMDB was put back since.
  const bool wasPutBack = database.privHead.timestamp.value() > database.vmdb.timestamp.value();
  if (!wasPutBack && !database.isInterrupted) return {};
  std::vector<std::uint64_t> stores = readFormerStores(disk, database);
  Klog log;
  if (wasPutBack && readSigned(disk, database.klogStart, "KLOG", log).ok()) stores.push_back(log.logCommitId.value());
  return stores;
}

}  // namespace

// The size of the span has to be a multiple of the sector size, and an empty span is refused, as
// liesWithin wants a count above 0. After a failed transfer, the pieces before it are already in
// the span.
Common::Error readSectors(SimpleDisk& disk, std::uint64_t first, std::span<std::byte> bytes) {
  const std::uint64_t count = bytes.size() / sectorSize;
  if (disk.sectorSize() != sectorSize || !liesWithin(first, count, disk.lastSector() + 1)) {
    return ldmError(ErrorCode::ldmStructureDamaged, "Sector outside the disk");
  }
  // Memory that is touched for the first time takes longer than the reading itself: little is used, again and again.
  constexpr std::uint64_t atOnce = (64 << 10) / sectorSize;
  AlignedBuffer buffer(std::min(count, atOnce) * sectorSize);
  for (std::uint64_t done = 0; done < count; done += atOnce) {
    // The last piece may be shorter: if atOnce were 128, a count of 300 would be read as 128, 128
    // and 44.
    const std::uint64_t piece = std::min(count - done, atOnce);
    const Common::Error error = disk.readExactly(first + done, buffer.data(), piece);
    if (error.failed()) return ldmError(ErrorCode::ldmTransferFailed, "Error read Ldm Disk").setCause(error);
    std::memcpy(&bytes[done * sectorSize], buffer.data(), piece * sectorSize);
  }
  return {};
}

// Has the same limits as readSectors. Sectors that read back differently also end up as
// ldmTransferFailed, with the error of writeKept as the cause.
Common::Error writeSectors(SimpleDisk& disk, std::uint64_t first, std::span<const std::byte> bytes) {
  const std::uint64_t count = bytes.size() / sectorSize;
  if (disk.sectorSize() != sectorSize || !liesWithin(first, count, disk.lastSector() + 1)) {
    return ldmError(ErrorCode::ldmStructureDamaged, "Sector outside the disk");
  }
  const Common::Error error = writeKept(disk, first, bytes.data(), count);
  return error.ok() ? error : ldmError(ErrorCode::ldmTransferFailed, "Error write Ldm Disk").setCause(error);
}

// The scan in readRecords relies on this limit to stay inside vblkArea. At four slots to a sector,
// 1,000 sectors hold 4,000 slots, even if the VMDB claims 5,000.
std::uint32_t DatabaseHeads::slotCount() const {
  constexpr std::uint64_t slotsPerSector = sectorSize / vblkSize;
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(vmdb.lastVblkIndex.value(), vblkAreaSize * slotsPerSector));
}

// Compares the last store that the group's record of this disk names with the numbers found on the
// disk. With storeOnDisk 8 and formerStores {7}, a LogId of 7 or 8 gives true and 6 gives false. A
// disk that the group doesn't know gives false.
bool Database::isFinishedIn(const Records& group) const {
  const Vblk* known = group.findDiskByGuid(privHead.diskGuid.text());
  const std::uint64_t last = known ? known->as<DiskFields>()->LogId : 0;
  return known && (last == storeOnDisk || std::ranges::count(formerStores, last) != 0);
}

// The disk's own record has to be older than the one the group has. If the disk says 5 and the
// group 7, the 7 must also turn up among the disk's store numbers or as committedLogId; if both
// say 7, nothing was cut off.
bool Database::wasCutOffIn(const Records& group) const {
  const Vblk *known = group.findDiskByGuid(privHead.diskGuid.text()), *then = ownDisk();
  const std::uint64_t last = known ? known->as<DiskFields>()->LogId : 0;
  return then && then->as<DiskFields>()->LogId < last && (isFinishedIn(group) || vmdb.committedLogId.value() == last);
}

// Only the primary header tells where the copy is, so a primary that can't be read ends the
// search. A missing copy is no error. The heads are changed only after the version and the regions
// have passed.
Common::Error ReadPrivHead(SimpleDisk& disk, std::uint64_t sector, DatabaseHeads& heads) {
  const auto wasRead = [](const Common::Error& error) { return error.code() == ErrorCode::ldmStructureDamaged; };
  PrivHead primary, last;
  if (Common::Error error = readSigned(disk, sector, "PRIVHEAD", primary); error.failed()) {
    ldmTrace(wasRead(error) ? "ReadPrivHead: Sector 6 PRIVHEAD signature failed"
                            : "ReadPrivHead: Load PRIVHEAD at sector 6 error");
    return error;
  }
  const std::uint64_t end = primary.privStart.value() + primary.privLen.value();
  // If start and length are both 0, end - 1 wraps to the largest number, which readSectors refuses
  // as outside the disk.
  const Common::Error notLast = readSigned(disk, end - 1, "PRIVHEAD", last);
  const bool hasLast = notLast.ok();
  if (!hasLast) {
    ldmTrace(wasRead(notLast) ? "ReadPrivHead: End DB PRIVHEAD signature failed"
                              : "ReadPrivHead: Load PRIVHEAD at end of DB error");
  }
  // The copy at the end wins if both checksums are right or both are wrong. The primary wins if
  // there is no copy, or if it alone has a right checksum.
  const PrivHead& head = hasLast && (hasRightChecksum(last) || !hasRightChecksum(primary)) ? last : primary;
  if (head.versionMajor.value() != 2 || (head.versionMinor.value() != 11 && head.versionMinor.value() != 12)) {
    return ldmError(ErrorCode::ldmVersionUnknown, "VERITAS LDM disk");
  }
  if (!isSound(head, disk)) return ldmError(ErrorCode::ldmStructureDamaged, "ReadPrivHead: regions outside the disk");
  heads.privHead = head;
  heads.privHeadSector = sector;
  ldmTrace("ReadPrivHead: success");
  return {};
}

Common::Error ValidateDatabase(SimpleDisk& disk, DatabaseHeads& heads) {
  ldmTrace("Validate Database for disk '%s'", std::string(heads.privHead.diskGuid.text()).c_str());
  if (!liesWithin(heads.privHead.privStart.value(), heads.privHead.privLen.value(), disk.lastSector() + 1)) {
    return ldmError(ErrorCode::ldmStructureDamaged, "The disk ends before its database");
  }
  if (Common::Error error = chooseToc(disk, heads); error.failed()) return error;
  if (!findRegion(heads, "config", heads.vblkAreaStart, heads.vblkAreaSize) ||
      !findRegion(heads, "log", heads.klogStart, heads.klogSize)) {
    return ldmError(ErrorCode::ldmStructureDamaged, "Error in primary TOC Block");
  }
  Vmdb& vmdb = heads.vmdb;
  // Even a failed transfer counts as a damaged structure here; the cause keeps the original error.
  if (Common::Error error = readSigned(disk, heads.vblkAreaStart, "VMDB", vmdb); error.failed()) {
    const bool isRead = error.code() == ErrorCode::ldmStructureDamaged;
    return ldmError(ErrorCode::ldmStructureDamaged, isRead ? "VMDB Signature failed" : "Error read VMDB")
        .setCause(error);
  }
  if (vmdb.versionMajor.value() != 4 || vmdb.versionMinor.value() != 10) {
    // Where the VMDB names the same group as the header, it was read properly and is of another
    // version. Otherwise the version number is taken for damage.
    const bool isOfGroup = vmdb.dgGuid.text() == heads.privHead.dgGuid.text();
    return ldmError(isOfGroup ? ErrorCode::ldmVersionUnknown : ErrorCode::ldmStructureDamaged,
                    "VMDB database version mismatch");
  }
  // An inconsistent VMDB doesn't fail here, since readRecords can still go back to the state
  // before the interrupted store.
  ldmTrace(vmdb.state.value() == Vmdb::consistent ? "Database is valid" : "VMDB is inconsistent");
  return {};
}

Common::Error readRecords(SimpleDisk& disk, Database& database) {
  database.records = {};
  database.dirtyRegionMark = 0;
  database.isWhollyUnderstood = true;
  if (Common::Error error = readVblkArea(disk, database); error.failed()) return error;
  // Stamp and number have to be kept now: after an interrupted store, vmdb is replaced below by
  // the one from the restored area.
  database.stampOnDisk = database.vmdb.timestamp.value();
  database.storeOnDisk = database.vmdb.pendingLogId.value();
  database.isInterrupted = database.vmdb.state.value() != Vmdb::consistent &&
                           applyStoreLog(disk, database, database.stampOnDisk, database.vblkArea);
  const Common::ByteView area(database.vblkArea);
  // Has to come before vmdb is replaced, because it compares the header with the VMDB that lies on
  // the disk.
  database.formerStores = formerStoresOf(disk, database);
  if (database.isInterrupted) {
    // Older versions of this program kept the number of a former store in the VMDB.
    Vmdb& vmdb = database.vmdb = *area.at<Vmdb>(0);
    // With 7 pending and 6 committed, 7 joins the former stores and pending becomes 6, so the VMDB
    // in memory describes a finished store.
    if (vmdb.pendingLogId.value() != vmdb.committedLogId.value())
      database.formerStores.push_back(vmdb.pendingLogId.value());
    vmdb.pendingLogId = vmdb.committedLogId;
  }

  // The views point into vblkArea, which must not change until addRecord has copied the slots.
  std::map<std::uint32_t, Blocks> groups;
  for (std::uint32_t slot = firstVblkIndex; slot < database.slotCount(); ++slot) {
    const Common::ByteView block = area.part(std::uint64_t{slot} * vblkSize, vblkSize);
    const VblkHeader header = *block.at<VblkHeader>(0);
    if (header.signature.text() != "VBLK" || header.blockCount.value() == 0) continue;
    ldmTrace("Scanning Records %x", slot);
    database.dirtyRegionMark = slot;
    // Of two slots with the same group and record number the first is kept. A duplicate, or a slot
    // that names another place than its own, may still be read but forbids storing over it.
    const bool isNew = groups[header.groupNumber.value()].try_emplace(header.recordNumber.value(), block).second;
    if (!isNew || header.slot.value() != slot) database.isWhollyUnderstood = false;
  }
  ldmTrace("Dirty Region Mark = %x", database.dirtyRegionMark);

  if (groups.size() > mostRecords)
    return ldmError(ErrorCode::ldmStructureDamaged, "More records than a group can have");
  for (const auto& [number, blocks] : groups) addRecord(database, blocks);
  if (!hasAllRecords(database)) database.isWhollyUnderstood = false;
  return {};
}

// Stops at the first error, with the results of the earlier steps left in the database: after a
// failed ValidateDatabase, privHead still tells which disk and group it is.
Common::Error readDatabase(SimpleDisk& disk, std::uint64_t privHeadSector, Database& database) {
  Common::Error error = ReadPrivHead(disk, privHeadSector, database);
  if (error.ok()) error = ValidateDatabase(disk, database);
  return error.ok() ? readRecords(disk, database) : error;
}

}  // namespace Fdisk::Ldm
