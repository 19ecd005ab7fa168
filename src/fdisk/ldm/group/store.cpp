#include "fdisk/ldm/group/store.h"

#include <algorithm>
#include <cstring>
#include <tuple>

#include "fdisk/core_errors.h"
#include "fdisk/ldm/group/changes.h"
#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/ldm/group/disk_past.h"
#include "fdisk/ldm/group/new_room.h"
#include "fdisk/ldm/group/returned_disks.h"
#include "fdisk/ldm/group/store_marks.h"
#include "fdisk/ldm/group/vblk_image.h"
#include "fdisk/ldm/store_log.h"

namespace Fdisk::Ldm {

namespace {

constexpr std::uint16_t beingChanged = 2;  // state of a VMDB

/// Whether volumes on the database's disk are smaller in these records, or gone.
bool volumesLoseRoom(const Database& old, const Records& now) {
  const Vblk *before = old.ownDisk(), *after = now.findDiskByGuid(old.privHead.diskGuid.text());
  return before && after && std::ranges::any_of(old.records.childrenOf(*before), [&](const Vblk* piece) {
           const auto& place = *piece->as<SubdiskFields>();
           const Vblk* left = findPiece(now, *after, old.records, place);
           return !left || left->as<SubdiskFields>()->Size < place.Size;
         });
}

/// A disk that gets the new database.
///
/// Those that hold the group's state, or a whole older one, keep what is overwritten in a log until the new VMDB is
/// there. First all disks get the new records, and a VMDB that says so; then each gets the final VMDB. Whoever reads
/// after a cut finds the new state on some disk, or restores the old one on all, and knows which disks took part.
class Target {
 public:
  Target(LdmDisk& disk, SimpleDisk& sectors) : disk_(disk), sectors_(sectors) {}

  Common::Error read(const LdmDiskGroup& group);
  std::uint32_t slotCount() const { return disk_.heads.slotCount(); }
  std::uint64_t newestStamp() const { return std::max(old_.stampOnDisk, old_.vmdb.timestamp.value()); }
  const Database& old() const { return old_; }
  bool isCurrent() const { return isCurrent_; }
  bool givesRoom() const { return givesRoom_; }
  bool takesRoom() const { return takesRoom_; }
  bool isUpToDate() const { return isNew() || hasStore_; }

  /// Draws what will be written. Fails when there is no room to keep what stands there.
  Common::Error plan(const LdmDiskGroup& group, const Vmdb& vmdb, std::uint64_t updateSequence);
  Common::Error writeRecords();
  Common::Error commit();
  /// As far as it goes. What is left is put right when the disk is read.
  void takeBack();
  void finish();

 private:
  bool isNew() const { return disk_.dbState == LdmDbState::NotWritten; }
  Common::Error write(std::uint64_t place, std::span<const std::byte> bytes) {
    return writeSectors(sectors_, place, bytes);
  }
  Vmdb changingVmdb() const;
  Common::Error mendInterruptedStore();
  Common::Error checkSectorOfHeader();
  Common::Error writeFresh();
  Common::Error writeChanges(std::span<const std::byte> from, std::span<const std::byte> to);
  Common::Error writeVmdb(const Vmdb& vmdb);
  Common::Error stampHeads();

  LdmDisk& disk_;
  SimpleDisk& sectors_;
  Database old_;
  bool isCurrent_ = false;  // it has missed nothing
  bool hasStore_ = false;   // nor was it cut off in the last store
  bool givesRoom_ = false;  // to volumes that are new or grow
  bool takesRoom_ = false;  // from those that shrink or are deleted
  bool keepsLog_ = false;   // it holds the group's state, or a whole older one
  std::vector<std::byte> newArea_;
  StoreLog log_;
  Vmdb newVmdb_{};
  std::uint64_t updateSequence_ = 0;
};

Common::Error Target::read(const LdmDiskGroup& group) {
  static_cast<DatabaseHeads&>(old_) = disk_.heads;
  if (isNew()) {
    old_.vblkArea.resize(disk_.heads.vblkAreaSize * sectorSize);
    return checkSectorOfHeader();
  }
  Common::Error error = ValidateDatabase(sectors_, old_);
  if (error.ok()) error = readRecords(sectors_, old_);
  if (error.failed()) return error;
  if (std::memcmp(&old_.vmdb, &disk_.heads.vmdb, sizeof old_.vmdb) != 0) return coreError(ErrorCode::tablesChanged);
  const std::uint64_t stamp = group.dbTimestamp;
  isCurrent_ = old_.tookPartIn(stamp);
  keepsLog_ = old_.vmdb.state.value() == Vmdb::consistent;
  hasStore_ = keepsLog_ && old_.vmdb.timestamp.value() == stamp;
  // A disk that was cut off before must still be known for it if that happens again.
  if (old_.isFinishedIn(group.records)) {
    const Vblk& known = *group.records.findDiskByGuid(old_.privHead.diskGuid.text());
    old_.vmdb.committedLogId = old_.vmdb.pendingLogId = known.as<DiskFields>()->LogId;
    std::memcpy(old_.vblkArea.data(), &old_.vmdb, sizeof old_.vmdb);
  } else if (old_.isInterrupted) {
    // A disk that is away may have finished that store, and know this one from there.
    old_.formerStores.push_back(old_.storeOnDisk);
  }
  return {};
}

/// What stands there may be a boot loader.
Common::Error Target::checkSectorOfHeader() {
  std::array<std::byte, sectorSize> sector;
  if (Common::Error error = readSectors(sectors_, disk_.heads.privHeadSector, sector); error.failed()) return error;
  return isFreeForHeader(sector) || disk_.isGpt
             ? Common::Error()
             : ldmError(ErrorCode::ldmNoRoomForDatabase, "Something else lies where the header belongs");
}

Common::Error Target::plan(const LdmDiskGroup& group, const Vmdb& vmdb, std::uint64_t updateSequence) {
  newVmdb_ = vmdb;
  newVmdb_.lastVblkIndex = disk_.heads.vmdb.lastVblkIndex;
  newArea_ = drawVblkArea(group.records, old_.vblkArea, slotCount());
  std::memcpy(newArea_.data(), &newVmdb_, sizeof newVmdb_);
  updateSequence_ = updateSequence;
  givesRoom_ = !volumesWithNewRoom(old_, group.records).empty();
  takesRoom_ = volumesLoseRoom(old_, group.records);
  if (!keepsLog_) return {};
  Common::Error error =
      drawStoreLog(disk_.heads, changingVmdb().timestamp.value(), old_.vblkArea, newArea_, log_, old_.formerStores);
  // After a long time away too much may differ. The others have it all.
  return hasStore_ ? error : Common::Error();
}

/// As it is until all disks have the new records.
Vmdb Target::changingVmdb() const {
  Vmdb changing = old_.vmdb;
  changing.state = beingChanged;
  changing.pendingLogId = newVmdb_.pendingLogId;
  // A disk that has missed something counts as old until it has everything.
  if (isCurrent_) changing.timestamp = newVmdb_.timestamp;
  return changing;
}

Common::Error Target::writeVmdb(const Vmdb& vmdb) {
  Common::Error error = write(disk_.heads.vblkAreaStart, bytesOf(vmdb));
  return error.ok() ? sectors_.sync() : error;
}

/// In runs, and never the VMDB.
Common::Error Target::writeChanges(std::span<const std::byte> from, std::span<const std::byte> to) {
  const auto differs = [&](std::size_t sector) {
    return std::memcmp(&from[sector * sectorSize], &to[sector * sectorSize], sectorSize) != 0;
  };
  const std::size_t sectors = to.size() / sectorSize;
  for (std::size_t first = 1; first < sectors; ++first) {
    if (!differs(first)) continue;
    std::size_t end = first + 1;
    while (end < sectors && differs(end)) ++end;
    Common::Error error =
        write(disk_.heads.vblkAreaStart + first, to.subspan(first * sectorSize, (end - first) * sectorSize));
    if (error.failed()) return error;
    first = end;
  }
  return {};
}

/// The log is still needed until the old state stands on the disk itself.
Common::Error Target::mendInterruptedStore() {
  std::vector<std::byte> onDisk(old_.vblkArea.size());
  Common::Error error = readSectors(sectors_, disk_.heads.vblkAreaStart, onDisk);
  if (error.ok()) error = writeChanges(onDisk, old_.vblkArea);
  if (error.ok()) error = sectors_.sync();
  return error.ok() ? writeVmdb(old_.vmdb) : error;
}

Common::Error Target::writeRecords() {
  if (isNew()) return writeFresh();
  std::vector<std::byte> onDisk = old_.vblkArea;
  Common::Error error;
  if (keepsLog_ && old_.isInterrupted) error = mendInterruptedStore();
  if (!keepsLog_) error = readSectors(sectors_, disk_.heads.vblkAreaStart, onDisk);
  if (error.ok() && keepsLog_) {
    error = log_.sectors.empty() ? eraseStoreLog(sectors_, disk_.heads) : write(log_.place, log_.sectors);
    if (error.ok()) error = sectors_.sync();
  }
  if (error.failed()) return error;

  error = writeVmdb(changingVmdb());
  if (error.ok()) error = stampHeads();
  // Last, for until the new VMDB is there other programs refuse the group: its VMDB has to count all records.
  if (error.ok()) error = writeChanges(onDisk, newArea_);
  return error.ok() ? sectors_.sync() : error;
}

Common::Error Target::commit() {
  Common::Error error = writeVmdb(newVmdb_);
  if (error.failed()) ldmTrace("PackAndStoreDB: Update VMDB failed");
  if (error.ok() && isNew()) error = resetKlog(disk_, sectors_);
  return error.ok() && keepsLog_ ? eraseStoreLog(sectors_, disk_.heads) : error;
}

void Target::takeBack() {
  if (isNew() || !keepsLog_) return;
  std::vector<std::byte> onDisk(old_.vblkArea.size());
  if (readSectors(sectors_, disk_.heads.vblkAreaStart, onDisk).failed()) return;
  if (writeChanges(onDisk, old_.vblkArea).failed() || sectors_.sync().failed()) return;
  if (writeVmdb(old_.vmdb).failed()) return;
  disk_.heads.vmdb = old_.vmdb;
  std::ignore = eraseStoreLog(sectors_, disk_.heads);
}

/// Nothing leads there before the partition table does.
Common::Error Target::writeFresh() {
  DatabaseHeads& heads = disk_.heads;
  PrivHead& head = heads.privHead;
  head.timestamp = newVmdb_.timestamp;
  head.updateSequence = updateSequence_;
  head.checksum = checksumOf(head);
  heads.toc.updateSequence = updateSequence_;
  heads.toc.checksum = checksumOf(heads.toc);

  Common::Error error = write(heads.vblkAreaStart + 1, std::span(newArea_).subspan(sectorSize));
  if (error.failed()) ldmTrace("Failed to init VBLK");
  for (std::uint32_t i = 0; error.ok() && i < 2; ++i) {
    Klog log{};
    std::memcpy(log.signature.data(), "KLOG", 4);
    log.reserved = {0, 0, 0, 0, 0, 0, 4, 4};
    log.kept = {0, 0, 0, 2, 0, 0, 0, static_cast<std::uint8_t>(i)};
    log.state = Klog::rewritten;
    error = write(heads.klogStart + i, bytesOf(log));
  }
  for (const std::uint64_t place : tocBlockSectors) {
    if (error.ok()) error = write(disk_.privStart() + place, bytesOf(heads.toc));
  }
  for (const std::uint64_t place : disk_.privHeadSectors()) {
    if (error.ok()) error = write(place, bytesOf(head));
  }
  return error.ok() ? sectors_.sync() : error;
}

/// Each gets the numbers of the new state where it stands, and nothing else does.
Common::Error Target::stampHeads() {
  ldmTrace("ReplicateDB: Update Disk Timestamp");
  Common::Error error = UpdatePrivHeadTimestamp(disk_, sectors_, newVmdb_.timestamp.value(), updateSequence_);
  if (error.ok()) error = writeToc(disk_, sectors_, updateSequence_);
  return error.ok() ? writeKlog(disk_, sectors_, newVmdb_.committedLogId.value()) : error;
}

void Target::finish() {
  disk_.heads.vmdb = newVmdb_;
  disk_.heads.privHead.updateSequence = updateSequence_;
  disk_.heads.privHead.timestamp = newVmdb_.timestamp;
  disk_.dbState = LdmDbState::Valid;
  disk_.lastStore = newVmdb_.timestamp.value();
  disk_.formerLayouts.clear();
}

/// Room that the database on the disks still gives to something else mustn't be filled before they know better. What
/// a disk says that was away doesn't count. Nor may a forged record lead out of the region for volumes.
bool isInUse(const LdmDiskGroup& group, const std::vector<Target>& targets) {
  for (const NewRoom& room : group.newRoom) {
    for (const RoomOnDisk& place : placesOf(group, room)) {
      const LdmDisk* disk = group.findDiskByRid(place.diskRid);
      const bool isThere = disk && disk->isUsable();
      if (isThere && !liesWithin(place.sectors.start, place.sectors.size, disk->pubLen())) return true;
      for (const Target& target : targets) {
        if (!target.isCurrent()) continue;
        for (const Vblk& record : target.old().records) {
          const auto* subdisk = record.as<SubdiskFields>();
          if (!subdisk || record.rid == place.subdiskRid || subdisk->DiskRID != place.diskRid) continue;
          if (subdisk->Start < place.sectors.end() && place.sectors.start < subdisk->Start + subdisk->Size) return true;
        }
      }
    }
  }
  return false;
}

Common::Error collectTargets(LdmDiskGroup& group, const DM::SectorDisks& disks, std::vector<Target>& targets) {
  for (LdmDisk& disk : group.disks) {
    if (disk.diskType != LdmDiskType::Dynamic || disk.diskRid == 0) continue;
    const auto found = disks.find(disk.id);
    if (found == disks.end() || !found->second) return ldmError(ErrorCode::ldmDiskMissing);
    targets.emplace_back(disk, *found->second);
    if (Common::Error error = targets.back().read(group); error.failed()) return error;
  }
  return {};
}

/// Newer than all that may ever come back, whatever the clock says; 0 when nothing can be. Where the clock is behind,
/// the stamp ends in the ticks that it shows. So of disks that were used apart, the last one still has the newest.
std::uint64_t makeStamp(const LdmDiskGroup& group, const std::vector<Target>& targets) {
  constexpr std::uint64_t tick = 1 << 14;       // under two milliseconds
  constexpr std::uint64_t mostSteps = 1 << 30;  // under two minutes, and 20 days of ticks
  constexpr std::uint64_t sameTime = 1 << 6;    // stores may follow each other within a tick
  // After a forged one from the end of time there would be no next. A century is more than clocks differ by.
  constexpr std::uint64_t century = std::uint64_t{100} * 366 * 24 * 60 * 60 * 10'000'000;
  const std::uint64_t known = std::max(group.dbTimestamp, ldmNow());
  const std::uint64_t furthest = known + std::min(century, ~known);
  std::uint64_t newest = group.dbTimestamp;
  const auto note = [&](std::uint64_t stamp) {
    if (stamp <= furthest) newest = std::max(newest, stamp);
  };
  for (const Target& target : targets) note(target.newestStamp());
  for (const LdmDisk& disk : group.disks) note(disk.heads.vmdb.timestamp.value());
  const std::uint64_t now = ldmNow();
  if (now > newest) return now;
  const std::uint64_t ahead = (newest - now / tick) % mostSteps;
  const std::uint64_t steps = ahead < sameTime ? 1 : mostSteps - ahead;
  return newest > ~std::uint64_t{0} - steps ? 0 : newest + steps;
}

/// Of the headers. One that no disk can have counted to is damage: after the largest there is 0, which says that a
/// table of contents isn't in use.
std::uint64_t nextSequenceOf(const LdmDiskGroup& group) {
  constexpr std::uint64_t implausible = std::uint64_t{1} << 40;
  std::uint64_t last = 0;
  for (const LdmDisk& disk : group.disks) {
    const std::uint64_t sequence = disk.heads.privHead.updateSequence.value();
    if (sequence < implausible) last = std::max(last, sequence);
  }
  return last + 1;
}

Common::Error writeAll(std::vector<Target>& targets) {
  for (Target& target : targets) {
    Common::Error error = target.writeRecords();
    if (error.ok()) continue;
    const bool isFirst = &target == &targets.front();
    ldmTrace(isFirst ? "PackAndStoreDB: Error write VBLK" : "ReplicateDB: Error write target disk sector");
    for (Target& written : targets) {
      written.takeBack();
      if (&written == &target) break;
    }
    return error;
  }
  // Disks that had missed something come first: until they are done they count as old. Then those that were cut off in
  // the last store: by themselves, they have the state from before it. Then those that give room to a volume: if the
  // power goes between them and the others, nobody takes it for free (LdmDisk::formerLayouts). Then those that take
  // some: used alone, they would still show it, and what is written there would be lost with the others back.
  std::vector<Target*> order;
  for (Target& target : targets) order.push_back(&target);
  std::ranges::stable_sort(order, {}, [](const Target* target) {
    return std::tuple(target->isCurrent(), target->isUpToDate(), !target->givesRoom(), !target->takesRoom());
  });
  Common::Error first;
  for (Target* target : order) {
    const Common::Error error = target->commit();
    if (first.ok()) first = error;
  }
  return first;
}

/// Brings what the disks have to those that a cut kept from it, and to those that were away and are used again. These
/// learn what of theirs is old.
Common::Error bringUpToDate(LdmDiskGroup& group, const DM::SectorDisks& disks) {
  LdmDiskGroup onDisk = group;
  scanDiskGroup(onDisk, disks);
  for (const LdmDisk& wanted : group.disks) {
    if (wanted.diskType != LdmDiskType::Dynamic || wanted.dbState == LdmDbState::NotWritten) continue;
    const LdmDisk* disk = onDisk.findDiskById(wanted.id);
    if (!disk || disk->diskRid != wanted.diskRid) return coreError(ErrorCode::tablesChanged);
    // What the change itself has settled may still keep the disk out here.
    if (reactivateStalledDisk(onDisk, disk->diskRid).failed()) makeDynamic(onDisk, {disk->diskRid});
  }
  if (Common::Error error = storeDatabase(onDisk, disks); error.failed()) return error;
  for (LdmDisk& disk : group.disks) {
    const LdmDisk* stored = onDisk.findDiskById(disk.id);
    if (!stored || disk.dbState == LdmDbState::NotWritten) continue;
    disk.heads = stored->heads;
    disk.lastStore = stored->lastStore;
  }
  group.vmdb = onDisk.vmdb;
  group.dbTimestamp = onDisk.dbTimestamp;
  group.nextLogCommitId = std::max(group.nextLogCommitId, onDisk.nextLogCommitId);  // the next store needs a higher one
  return {};
}

}  // namespace

Common::Error storeDatabase(LdmDiskGroup& group, const DM::SectorDisks& disks) {
  if (Common::Error error = group.checkChangeable(); error.failed()) return error;
  std::vector<Target> targets;
  targets.reserve(group.disks.size());
  if (Common::Error error = collectTargets(group, disks, targets); error.failed()) return error;
  if (targets.empty()) {
    ldmTrace("PackAndStoreDB: No primary disk in this dg, pack cancelled");
    return group.disks.empty() ? Common::Error() : ldmError(ErrorCode::ldmDiskMissing);
  }

  // Where the last store was cut off, a disk that is away may have finished it, and count on what lies in the room.
  const auto isWhole = [](const Target& target) { return target.isUpToDate() && !target.old().isInterrupted; };
  if (!group.newRoom.empty() && !std::ranges::all_of(targets, isWhole)) {
    Common::Error error = bringUpToDate(group, disks);
    return error.ok() ? storeDatabase(group, disks) : error;
  }
  if (isInUse(group, targets)) return ldmError(ErrorCode::ldmBadParameter, "New room is still in use on the disks");

  const std::uint64_t stamp = makeStamp(group, targets);
  if (stamp == 0) return ldmError(ErrorCode::ldmGroupNotUnderstood);
  noteMembers(group, stamp);
  ldmTrace("PackAndStoreDB: Pack database");
  Records packed = group.records;
  std::uint32_t slots = targets.front().slotCount();
  for (const Target& target : targets) slots = std::min(slots, target.slotCount());
  if (Common::Error error = packRecords(packed, slots); error.failed()) return error;
  if (Common::Error error = fillNewRoom(group, disks); error.failed()) return error;

  Vmdb vmdb = group.vmdb;
  vmdb.state = Vmdb::consistent;
  vmdb.committedLogId = std::max(largestCommitId(packed), vmdb.committedLogId.value());
  vmdb.pendingLogId = vmdb.committedLogId;
  countRecords(packed, vmdb);
  vmdb.timestamp = stamp;

  const std::uint64_t sequence = nextSequenceOf(group);
  group.records = std::move(packed);
  for (Target& target : targets) {
    if (Common::Error error = target.plan(group, vmdb, sequence); error.failed()) return error;
  }
  if (Common::Error error = writeAll(targets); error.failed()) return error;

  for (Target& target : targets) target.finish();
  group.vmdb = vmdb;
  group.dbTimestamp = vmdb.timestamp.value();
  group.newRoom.clear();
  ldmTrace("PackAndStoreDB: Complete");
  return {};
}

Common::Error checkUnchanged(const LdmDiskGroup& group, const DM::SectorDisks& disks) {
  for (LdmDisk disk : group.disks) {
    const auto found = disks.find(disk.id);
    if (disk.diskType != LdmDiskType::Dynamic || disk.dbState == LdmDbState::NotWritten) continue;
    if (found == disks.end() || !found->second) return ldmError(ErrorCode::ldmDiskMissing);
    if (Common::Error error = Target(disk, *found->second).read(group); error.failed()) return error;
  }
  return {};
}

}  // namespace Fdisk::Ldm
