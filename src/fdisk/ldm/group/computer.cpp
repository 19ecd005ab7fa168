#include "fdisk/ldm/group/computer.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "fdisk/format/whole_disk_member.h"
#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/disk_past.h"
#include "fdisk/ldm/group/old_pieces.h"
#include "fdisk/ldm/group/record_trace.h"
#include "fdisk/ldm/group/returned_disks.h"
#include "fdisk/ldm/group/vblk_image.h"
#include "fdisk/ldm/store_log.h"

namespace Fdisk::Ldm {

namespace {

constexpr std::uint64_t firstNumber = 1028;  // of the RIDs and commit ids of a new group
constexpr std::uint64_t largestNumber = ~std::uint64_t{0} >> 8;

struct Copy {
  std::size_t disk;  // among the group's
  Database database;
};

bool isCorruption(const Common::Error& error) { return error.code() != ErrorCode::ldmVersionUnknown; }

/// Whether the last store of the database left its number with the disks that were there, as other systems don't. Where
/// the record of such a disk is damaged, that number is far from all others.
bool isNoted(const Database& own) {
  constexpr std::uint64_t mostSteps = 16;  // of another system, without a record that tells of them
  const std::uint64_t last = own.vmdb.committedLogId.value();
  return own.records.tellDisksOf(last) || largestCommitId(own.records) + mostSteps < last;
}

/// Of a database without a VMDB. 0 where the last store was cut off, or was another system's: these don't leave their
/// numbers with the disks, and nobody could tell whether the group has heard of them.
std::uint64_t loggedStoreOf(SimpleDisk& disk, Database& database) {
  Klog log;
  const bool hasRegions = database.klogStart != 0 && database.vblkAreaSize <= database.privHead.privLen.value();
  if (!hasRegions || readSigned(disk, database.klogStart, "KLOG", log).failed()) return 0;
  database.vmdb = {};
  database.vmdb.lastVblkIndex = ~std::uint32_t{0};
  database.vmdb.committedLogId = log.logCommitId;
  const bool isWhole = readRecords(disk, database).ok() && !database.isInterrupted;
  return isWhole && isNoted(database) ? log.logCommitId.value() : 0;
}

/// Of every disk that is there. One whose copy can't be read shows it by its type. Where only the VMDB is lost, the
/// remains still tell what lies on the disk.
std::vector<Copy> readCopies(LdmDiskGroup& group, const DM::SectorDisks& disks, std::vector<Copy>& remains) {
  std::vector<Copy> copies;
  std::vector<std::byte> area;  // is large, and takes longer to get from the system than to read
  for (std::size_t i = 0; i < group.disks.size(); ++i) {
    LdmDisk& disk = group.disks[i];
    ldmTrace("Scan Disk = '%s'", disk.diskGuid.c_str());
    Copy copy{i, {}};
    static_cast<DatabaseHeads&>(copy.database) = disk.heads;
    copy.database.vblkArea.swap(area);
    Common::Error error = ValidateDatabase(*disks.at(disk.id), copy.database);
    disk.loggedStore = error.failed() ? loggedStoreOf(*disks.at(disk.id), copy.database) : 0;
    if (error.ok()) error = readRecords(*disks.at(disk.id), copy.database);
    copy.database.vblkArea.swap(area);  // the records are out of it
    disk.dbState = LdmDbState::Invalid;
    if (error.failed()) {
      ldmTrace("Database is invalid");
      disk.hasUnfinishedStore = hasStoreLog(*disks.at(disk.id), copy.database);
      disk.diskType = isCorruption(error) ? LdmDiskType::Corrupted : LdmDiskType::Incompatible;
      if (disk.loggedStore != 0) remains.push_back(std::move(copy));
      continue;
    }
    disk.heads = copy.database;
    const bool isConsistent = copy.database.vmdb.state.value() == Vmdb::consistent;
    disk.dbState = isConsistent ? LdmDbState::Valid : LdmDbState::Inconsistent;
    copies.push_back(std::move(copy));
  }
  return copies;
}

bool contradictsItself(const Copy& copy) {
  const Vmdb& vmdb = copy.database.vmdb;
  if (vmdb.dgGuid.text() != copy.database.privHead.dgGuid.text()) return true;
  const auto countsOf = [](const Vmdb::Counts& counts) {
    return std::tuple(counts.volumes.value(), counts.plexes.value(), counts.subdisks.value());
  };
  return vmdb.state.value() == Vmdb::consistent && (vmdb.committedLogId.value() != vmdb.pendingLogId.value() ||
                                                    countsOf(vmdb.committed) != countsOf(vmdb.pending));
}

/// A VMDB has no checksum, and damage can make it look newer than the others. Then it counts only if all are damaged.
void dropDamagedCopies(LdmDiskGroup& group, std::vector<Copy>& copies) {
  if (std::ranges::all_of(copies, contradictsItself)) return;
  for (const Copy& copy : copies) {
    if (!contradictsItself(copy)) continue;
    group.disks[copy.disk].diskType = LdmDiskType::Corrupted;
    group.disks[copy.disk].dbState = LdmDbState::Invalid;
  }
  std::erase_if(copies, contradictsItself);
}

std::uint64_t stampOf(const Copy& copy) { return copy.database.vmdb.timestamp.value(); }

/// A changed byte in a record can't be seen in one copy alone.
std::ptrdiff_t countEqual(const Copy& copy, const std::vector<Copy>& copies) {
  return std::ranges::count_if(copies, [&](const Copy& other) {
    return std::ranges::equal(copy.database.records, other.database.records, {}, &Vblk::blocks, &Vblk::blocks);
  });
}

/// One that took part in the last finished store, even if it was interrupted there: of those one that is whole, the
/// newest, and one that most others are equal to.
const Copy* choosePrimary(const LdmDiskGroup& group, const std::vector<Copy>& copies) {
  ldmTrace("Default Dg DB Timestamp = %x", static_cast<unsigned>(group.dbTimestamp));
  const auto isValid = [&](const Copy& copy) { return group.disks[copy.disk].dbState == LdmDbState::Valid; };
  std::uint64_t newest = 0;
  for (const Copy& copy : copies) {
    if (isValid(copy)) newest = std::max(newest, stampOf(copy));
  }
  const auto rank = [&](const Copy& copy) {
    return std::tuple(copy.database.tookPartIn(newest), copy.database.isWhollyUnderstood, stampOf(copy),
                      countEqual(copy, copies), !copy.database.isInterrupted);
  };
  const Copy* best = nullptr;
  for (const Copy& copy : copies) {
    const std::uint64_t stamp = stampOf(copy);
    ldmTrace("Disk VMDB timestamp = %x%x", static_cast<unsigned>(stamp >> 32), static_cast<unsigned>(stamp));
    if (!isValid(copy)) continue;
    if (best && stamp == stampOf(*best)) ldmTrace("Disk Timestamp is equal to DB");
    if (best && stamp > stampOf(*best)) ldmTrace("Disk Timestamp is late that DB");
    if (best && rank(copy) <= rank(*best)) continue;
    ldmTrace(best ? "Replace primary disk" : "Select as temp Primary disk");
    best = &copy;
  }
  return best;
}

/// Whether the disk was cut off in the group's last store, and again in a later one that nobody has finished. It has
/// the number of the former then (Target::read in store), but not its records.
bool wasCutOffAgain(const Database& own, const LdmDiskGroup& group) {
  const Vblk *known = group.records.findDiskByGuid(own.privHead.diskGuid.text()), *then = own.ownDisk();
  const std::uint64_t last = own.vmdb.committedLogId.value();
  return known && then && last == group.vmdb.committedLogId.value() && last == known->as<DiskFields>()->LogId &&
         last > then->as<DiskFields>()->LogId;
}

/// A disk takes part in a store from the moment that its VMDB has the store's stamp. One with an older stamp was away.
void stallOldDisks(LdmDiskGroup& group, const std::vector<Copy>& copies) {
  for (const Copy& copy : copies) {
    const bool isCurrent = copy.database.tookPartIn(group.dbTimestamp) || wasCutOffAgain(copy.database, group);
    const bool wasCutOff = copy.database.isFinishedIn(group.records);
    group.disks[copy.disk].lastStore = isCurrent   ? group.dbTimestamp
                                       : wasCutOff ? copy.database.stampOnDisk
                                                   : stampOf(copy);
    if (isCurrent) continue;
    ldmTrace("Disk Timestamp is early that DB");
    ldmTrace("Disk is stalled");
    group.disks[copy.disk].diskType = LdmDiskType::Stalled;
    const Vblk* ownRecord = copy.database.ownDisk();
    group.disks[copy.disk].notedStore = ownRecord ? ownRecord->as<DiskFields>()->LogId : 0;
  }
}

/// Callers know a volume by its number, also when its group was read anew.
void numberVolumes(Records& records, const Records& before) {
  for (Vblk& record : records) {
    const auto* volume = record.as<VolumeFields>();
    if (!volume) continue;
    const Vblk* known = before.findRecordByRid(record.rid);
    const auto* old = known ? known->as<VolumeFields>() : nullptr;
    record.luid = old && old->GUID == volume->GUID ? known->luid : IdObject::nextId();
  }
}

void takeDatabase(LdmDiskGroup& group, const Copy& copy) {
  const Database& database = copy.database;
  group.primaryDisk = group.disks[copy.disk].id;
  group.vmdb = database.vmdb;
  group.dbTimestamp = stampOf(copy);
  group.records = database.records;
  group.isWhollyUnderstood = database.isWhollyUnderstood;
  group.nextLogCommitId = std::max(database.vmdb.committedLogId.value(), database.vmdb.pendingLogId.value());
  group.nextRid = group.records.maxRid() + 1;
  // New numbers must stay above the old ones.
  if (std::max(group.nextLogCommitId, group.nextRid) > largestNumber) group.isWhollyUnderstood = false;
  ldmTrace("Next Log Commit Id = %x", static_cast<unsigned>(group.nextLogCommitId));
  ldmTrace("Next Database RID = %x", static_cast<unsigned>(group.nextRid));
}

/// New records get higher ids than any disk has that was used apart, or cut off in a store that others have finished.
/// So each copy shows whether it has missed a record or given it up.
void skipCommitIds(LdmDiskGroup& group, const std::vector<Copy>& copies) {
  // No disk can have come further apart from the others. The group couldn't count on from a number that is damage.
  const std::uint64_t furthest = std::min(largestNumber, group.nextLogCommitId + (largestNumber >> 8));
  for (const Copy& copy : copies) {
    for (const std::uint64_t last : {copy.database.vmdb.committedLogId.value(), copy.database.storeOnDisk}) {
      if (last <= furthest) group.nextLogCommitId = std::max(group.nextLogCommitId, last);
    }
  }
}

LdmDisk makeMissingDisk(const LdmDiskGroup& group, const DiskFields& record) {
  LdmDisk disk;
  disk.id = group.missingDiskId();
  disk.diskType = LdmDiskType::Missing;
  disk.diskGuid = record.DiskGuid.text;
  disk.hostGuid = group.hostGuid;
  disk.dgGuid = group.dgGuid;
  disk.dgName = group.dgName;
  return disk;
}

/// Of two with one GUID, which are copies of each other, the newer counts. Null without one.
LdmDisk* findDiskForDiskRecord(LdmDiskGroup& group, const DiskFields& record) {
  LdmDisk* match = nullptr;
  for (LdmDisk& disk : group.disks) {
    if (disk.diskRid != 0 || disk.diskGuid != record.DiskGuid.text) continue;
    if (!match || disk.lastStore > match->lastStore) match = &disk;
  }
  return match;
}

bool hasCopyOf(const LdmDiskGroup& group, const LdmDisk& disk) {
  return disk.isUsable() && std::ranges::any_of(group.disks, [&](const LdmDisk& other) {
           return &other != &disk && other.isUsable() && other.lastStore == disk.lastStore &&
                  other.diskGuid == disk.diskGuid;
         });
}

void matchDisks(LdmDiskGroup& group) {
  for (const Vblk& record : group.records) {
    const auto* fields = record.as<DiskFields>();
    if (!fields) continue;
    LdmDisk* match = findDiskForDiskRecord(group, *fields);
    if (!match) {
      group.disks.push_back(makeMissingDisk(group, *fields));
      match = &group.disks.back();
    }
    match->diskRid = record.rid;
    match->hasCopy = hasCopyOf(group, *match);
  }
  // A disk that the group has given up, or a copy of one, mustn't be written to.
  for (LdmDisk& disk : group.disks) {
    if (disk.diskRid == 0 && disk.diskType == LdmDiskType::Dynamic) disk.diskType = LdmDiskType::Stalled;
  }
}

/// Notes the group's pieces on a disk in whose place these records have something else, since a later store of the disk
/// than the group has had with it.
void noteOverwrittenPieces(const LdmDiskGroup& group, LdmDisk& disk, const Records& later) {
  const Vblk &known = *group.records.findRecordByRid(disk.diskRid), *there = later.findDiskByGuid(disk.diskGuid);
  if (!there || there->as<DiskFields>()->LogId <= known.as<DiskFields>()->LogId) return;
  for (const Vblk* piece : group.records.childrenOf(known)) {
    const auto& place = *piece->as<SubdiskFields>();
    const Vblk* same = findPiece(later, *there, group.records, place, &later);
    const auto isInItsPlace = [&](const Vblk* other) {
      const auto& taken = *other->as<SubdiskFields>();
      return other != same && taken.Start < place.Start + place.Size && place.Start < taken.Start + taken.Size;
    };
    if (std::ranges::none_of(later.childrenOf(*there), isInItsPlace)) continue;
    if (same) {  // the volume has only shrunk, and can still be read
      const Vblk& volume = *group.records.parentOf(*group.records.parentOf(*piece));
      disk.formerLayouts.insert(volume.as<VolumeFields>()->GUID);
    } else {
      disk.past.lostPieces.insert(piece->rid);
    }
  }
}

/// The others, and its remains, tell what lies on a disk whose own copy is damaged.
void useDisksWithDamagedCopies(LdmDiskGroup& group, const std::vector<Copy>& copies, const std::vector<Copy>& remains) {
  for (LdmDisk& disk : group.disks) {
    if (disk.diskType != LdmDiskType::Corrupted || disk.diskRid == 0) continue;
    disk.diskType = LdmDiskType::Stalled;
    disk.past.mayHoldMore = disk.past.mayBeNewest = disk.past.mayBeOlder = true;
    for (const Copy& copy : copies) noteOverwrittenPieces(group, disk, copy.database.records);
    for (const Copy& copy : remains) noteOverwrittenPieces(group, disk, copy.database.records);
  }
}

/// Nothing new goes where a stalled disk's own copy has a volume.
void keepOwnPlaces(LdmDisk& disk, const Database& own) {
  const Vblk* record = own.ownDisk();
  if (!record) return;
  for (const Vblk* piece : own.records.childrenOf(*record)) {
    const auto& subdisk = *piece->as<SubdiskFields>();
    if (subdisk.Start < disk.pubLen()) CutRegion(disk.partitionalArea, disk.pubStart() + subdisk.Start, subdisk.Size);
  }
}

void takeCopies(LdmDiskGroup& group, const Copy& primary, const std::vector<Copy>& copies,
                const std::vector<Copy>& remains = {});

/// A store says nothing of a RAID-5 volume that none of its disks has a part of. If all disks of the volume are there,
/// it is what they make of it without the members, as far as the database hasn't learnt of anything later.
void askDisksOfRaid5(LdmDiskGroup& group, const Records& stored, const std::vector<Copy>& copies) {
  const auto knowsItself = [&](const Vblk* piece) {
    const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
    return disk && disk->diskType == LdmDiskType::Stalled && disk->dbState == LdmDbState::Valid &&
           std::ranges::count(group.disks, disk->diskGuid, &LdmDisk::diskGuid) == 1;
  };
  std::vector<const Vblk*> unread;
  for (const Vblk& volume : group.records) {
    if (!hasParity(group.volumeTypeOf(volume))) continue;
    const std::vector<const Vblk*> pieces = group.records.childrenOf(*group.records.childrenOf(volume).front());
    if (std::ranges::all_of(pieces, knowsItself) && group.GetVolumeState(volume) == LdmVolumeState::Failed)
      unread.push_back(&volume);
  }
  if (unread.empty()) return;

  LdmDiskGroup others;
  std::vector<Copy> theirs;
  for (const Copy& copy : copies) {
    if (group.disks[copy.disk].diskType != LdmDiskType::Stalled) continue;
    LdmDisk& disk = others.disks.emplace_back(group.disks[copy.disk]);
    disk.diskType = LdmDiskType::Dynamic;
    disk.diskRid = 0;
    disk.past = {};
    theirs.push_back({others.disks.size() - 1, copy.database});
  }
  // A damaged database may lack the disk that it lies on, which is no member then.
  const Copy* primary = theirs.size() < copies.size() ? choosePrimary(others, theirs) : nullptr;
  if (!primary) return;
  takeCopies(others, *primary, theirs);
  for (const Vblk* volume : unread) {
    const RecordGuid guid = volume->as<VolumeFields>()->GUID;
    const Vblk* there = others.findVolumeByGuid(guid);
    const LdmVolumeState state = there ? others.GetVolumeState(*there) : LdmVolumeState::Unknown;
    if (state != LdmVolumeState::Healthy && state != LdmVolumeState::FailedRedundancy) continue;
    const std::set<std::uint64_t> current = others.currentPieces(*there);
    const std::vector<const Vblk*> pieces = group.records.childrenOf(*group.records.childrenOf(*volume).front());
    const auto fits = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const auto* other = others.records.fieldsOf<SubdiskFields>(piece->rid);
      const auto* disk = group.records.fieldsOf<DiskFields>(place.DiskRID);
      const auto* diskThere = others.records.fieldsOf<DiskFields>(place.DiskRID);
      return other && diskThere && diskThere->DiskGuid.text == disk->DiskGuid.text && diskThere->LogId >= disk->LogId &&
             std::tie(other->DiskRID, other->Start, other->Size, other->PlexIdx) ==
                 std::tie(place.DiskRID, place.Start, place.Size, place.PlexIdx) &&
             !(current.contains(piece->rid) && stored.waitsForData(*stored.findRecordByRid(piece->rid)));
    };
    if (!std::ranges::all_of(pieces, fits)) continue;
    for (const Vblk* piece : pieces) {
      auto& place = *group.records.fieldsOf<SubdiskFields>(piece->rid);
      place.Flags &= ~SubdiskFields::waitsForRebuild;
      if (!current.contains(piece->rid)) place.Flags |= SubdiskFields::waitsForRebuild;
      group.findDiskByRid(place.DiskRID)->past.judgedVolumes.insert(guid);
    }
  }
}

/// Whether the group lacks columns of a RAID-5 volume only for what stalled disks say of them. Either side may have
/// enough of it without the other, once the missing disks are back.
bool areColumnsDisputed(const LdmDiskGroup& group, const Records& stored, const Vblk& volume) {
  if (!lackColumns(group.records, volume) || lackColumns(stored, *stored.findRecordByRid(volume.rid))) return false;
  std::set<std::uint64_t> ofMembers, ofStalled;
  for (const Vblk* piece : stored.piecesOf(volume)) {
    const auto& place = *piece->as<SubdiskFields>();
    const LdmDisk* disk = group.findDiskByRid(place.DiskRID);
    if (disk && disk->diskType == LdmDiskType::Dynamic) ofMembers.insert(place.PlexIdx);
    if (disk && disk->diskType == LdmDiskType::Stalled) ofStalled.insert(place.PlexIdx);
  }
  // Where no member has a part of it, a store takes nothing from the others.
  return !ofMembers.empty() && (ofMembers.size() == 1 || ofStalled.size() < 2);
}

/// A group that doesn't know all disks of a volume can't take it back. What another system has cleared is missing. Its
/// record comes with the volume (adoptOwnVolumes).
void addUnknownPartners(LdmDiskGroup& group) {
  std::set<std::string> guids;
  for (const LdmDisk& disk : group.disks)
    guids.insert(disk.past.unknownPartners.begin(), disk.past.unknownPartners.end());
  for (const std::string& guid : guids) {
    group.disks.push_back(makeMissingDisk(group, {.DiskGuid = {guid}}));
    group.disks.back().diskRid = group.takeRid();
  }
}

/// Whether the group, or another disk, knows of this store of a disk. If none does, the disk was used apart.
bool isHeardOf(std::uint64_t store, const LdmDisk& disk, const LdmDiskGroup& group,
               const std::vector<const Database*>& databases) {
  const auto haveHeardOfIt = [&](const Records& records) {
    // One less stands where the disk has stayed out, or another has told of it (see namesLastStore in disk_past).
    const Vblk* known = records.findDiskByGuid(disk.diskGuid);
    return known && known->as<DiskFields>()->LogId + 1 >= store;
  };
  return haveHeardOfIt(group.records) || std::ranges::any_of(databases, [&](const Database* other) {
           return other->privHead.diskGuid.text() != disk.diskGuid &&
                  (other->storeOnDisk == store || haveHeardOfIt(other->records));
         });
}

/// Halves of its mirrors on other disks. A damaged database may no longer call them old.
std::set<std::uint64_t> halvesBeside(const LdmDisk& disk, const LdmDiskGroup& group) {
  std::set<std::uint64_t> found;
  for (const Vblk* piece : group.records.childrenOf(*group.records.findRecordByRid(disk.diskRid))) {
    const Vblk* plex = group.records.parentOf(*piece);
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    if (!volume || !hasMirrors(group.volumeTypeOf(*volume))) continue;
    for (const Vblk* other : group.records.piecesOf(*volume)) {
      if (other->as<SubdiskFields>()->PlexRID != plex->rid) found.insert(other->rid);
    }
  }
  return found;
}

/// Halves of mirrors that these records call old since a store that the group has never had. They may lack the disks of
/// those.
std::set<std::uint64_t> newlyMarkedHalves(const Records& own, const LdmDiskGroup& group) {
  std::set<std::uint64_t> found;
  for (const Vblk& record : own) {
    const auto* half = record.as<PlexFields>();
    const Vblk* known = half ? group.records.findRecordByRid(record.rid) : nullptr;
    const auto* then = known ? known->as<PlexFields>() : nullptr;
    const auto* volume = then ? own.fieldsOf<VolumeFields>(half->Parent) : nullptr;
    const auto* now = volume ? group.records.fieldsOf<VolumeFields>(then->Parent) : nullptr;
    const bool isMarked = now && now->GUID == volume->GUID && half->LogComId > then->LogComId &&
                          half->PlxFlags & ~then->PlxFlags & PlexFields::waitsForCopy;
    if (!isMarked) continue;
    for (const Vblk* piece : group.records.childrenOf(*known)) found.insert(piece->rid);
  }
  return found;
}

/// Whether the headers of a disk tell of a store that it has finished, and that none of these has heard of. Other
/// systems only stamp them when the disk joins its group.
bool hasUnheardStamp(const LdmDisk& disk, const std::vector<Copy>& copies) {
  return !disk.hasUnfinishedStore && std::ranges::none_of(copies, [&](const Copy& copy) {
    const Database& other = copy.database;
    return std::max(other.stampOnDisk, other.privHead.timestamp.value()) >= disk.heads.privHead.timestamp.value();
  });
}

/// What the stalled disks tell that is old, on others or on themselves.
std::set<std::uint64_t> findOldPieces(const LdmDiskGroup& group, const std::vector<Copy>& copies,
                                      const std::vector<const Database*>& databases) {
  std::set<std::uint64_t> old;
  for (const Copy& copy : copies) {
    const LdmDisk& disk = group.disks[copy.disk];
    const Database& own = copy.database;
    if (disk.diskType != LdmDiskType::Stalled || disk.diskRid == 0 || !disk.past.mayBeNewest) continue;
    old.merge(oldPiecesBy(group, own, databases));
    if (own.isWhollyUnderstood) continue;
    old.merge(newlyMarkedHalves(own.records, group));
    if (isNoted(own) && !isHeardOf(own.vmdb.committedLogId.value(), disk, group, databases))
      old.merge(halvesBeside(disk, group));
  }
  for (const LdmDisk& disk : group.disks) {
    if (disk.diskType != LdmDiskType::Stalled || disk.dbState != LdmDbState::Invalid) continue;
    const bool isUnheard =
        disk.loggedStore != 0 ? !isHeardOf(disk.loggedStore, disk, group, databases) : hasUnheardStamp(disk, copies);
    if (isUnheard) old.merge(halvesBeside(disk, group));
  }
  return old;
}

void judgeStalledDisks(LdmDiskGroup& group, const std::vector<Copy>& copies) {
  const auto forEach = [&](auto&& work) {
    for (const Copy& copy : copies) {
      LdmDisk& disk = group.disks[copy.disk];
      if (disk.diskType == LdmDiskType::Stalled) work(disk, copy.database);
    }
  };
  std::vector<const Database*> databases;
  for (const Copy& copy : copies) databases.push_back(&copy.database);
  const auto judge = [&](LdmDisk& disk, const Database& own) { disk.past = pastOf(disk, own, group, databases); };
  forEach(judge);
  const std::size_t known = group.disks.size();
  addUnknownPartners(group);
  if (group.disks.size() > known) forEach(judge);
  for (const Copy& copy : copies) {
    forEach([&](LdmDisk& disk, const Database& own) {
      if (stampOf(copy) > own.vmdb.timestamp.value()) noteOlderHalves(disk.past, own.records, copy.database.records);
    });
    LdmDisk& disk = group.disks[copy.disk];
    const bool isUnfinished = stampOf(copy) == group.dbTimestamp && disk.dbState == LdmDbState::Inconsistent;
    if (stampOf(copy) < group.dbTimestamp || isUnfinished) disk.formerLayouts = formerLayoutsOf(copy.database, group);
  }
  const std::set<std::uint64_t> old = findOldPieces(group, copies, databases);
  const Records stored = group.records;
  markAsOld(group, old);
  askDisksOfRaid5(group, stored, copies);
  group.hasDisputedColumns =
      std::ranges::any_of(group.records, [&](const Vblk& volume) { return areColumnsDisputed(group, stored, volume); });
  takeDisksBack(group);
  forEach(keepOwnPlaces);
}

void takeCopies(LdmDiskGroup& group, const Copy& primary, const std::vector<Copy>& copies,
                const std::vector<Copy>& remains) {
  takeDatabase(group, primary);
  skipCommitIds(group, copies);
  stallOldDisks(group, copies);
  matchDisks(group);
  useDisksWithDamagedCopies(group, copies, remains);
  judgeStalledDisks(group, copies);
}

/// One that a RAID has taken since is no dynamic disk any more.
LdmDisk readDisk(std::uint32_t id, SimpleDisk& sectors) {
  LdmDisk disk = detectDiskStyle(id, sectors);
  if (disk.diskType != LdmDiskType::Dynamic) return disk;
  const Format::MemberClaim claim = Format::claimOfMember(sectors);
  disk.mayBeInRaid = claim == Format::MemberClaim::doubtful;
  if (claim == Format::MemberClaim::certain) disk.diskType = LdmDiskType::Basic;
  return disk;
}

/// Without its disks, not even this one.
LdmDiskGroup makeDiskGroupFromDisk(const LdmDisk& disk) {
  ldmTrace("Detect Disk Group = '%s'", disk.dgName.c_str());
  LdmDiskGroup group;
  group.hostGuid = disk.hostGuid;
  group.dgGuid = disk.dgGuid;
  group.dgName = disk.dgName;
  return group;
}

/// The group, once the disk is in it; null for a disk that belongs to none. It isn't scanned yet.
LdmDiskGroup* sortIn(LdmComputer& computer, LdmDisk disk) {
  if (disk.diskType != LdmDiskType::Dynamic) {
    computer.others.push_back(std::move(disk));
    return nullptr;
  }
  LdmDiskGroup* group = computer.findGroupForDisk(disk);
  if (!group) {
    group = &computer.groups.emplace_back(makeDiskGroupFromDisk(disk));
    group->groupNumber = static_cast<std::uint32_t>(computer.groups.size());
  }
  group->disks.push_back(std::move(disk));
  return group;
}

void reunite(LdmComputer& computer, const DM::SectorDisks& disks) {
  for (const LdmDiskGroup& group : computer.groups) {
    const bool isPart = std::ranges::count(computer.groups, group.dgGuid, &LdmDiskGroup::dgGuid) > 1;
    if (!isPart || std::ranges::count(computer.reunited, group.dgGuid, &LdmDiskGroup::dgGuid) != 0) continue;
    LdmDiskGroup whole = makeDiskGroupFromDisk(group.disks.front());
    for (const LdmDiskGroup& part : computer.groups) {
      if (part.dgGuid == group.dgGuid) whole.disks.insert(whole.disks.end(), part.disks.begin(), part.disks.end());
    }
    scanDiskGroup(whole, disks);
    computer.reunited.push_back(std::move(whole));
  }
}

}  // namespace

void scanDiskGroup(LdmDiskGroup& group, const DM::SectorDisks& disks) {
  ldmTrace("--------------------------");
  ldmTrace("Scan Dg = '%s'", group.dgName.c_str());
  std::erase_if(group.disks, [&](const LdmDisk& disk) { return !disks.contains(disk.id); });
  for (LdmDisk& disk : group.disks) {
    disk.diskType = LdmDiskType::Dynamic;
    disk.diskRid = 0;
    disk.lastStore = disk.notedStore = 0;
    disk.hasCopy = false;
    disk.past = {};
    disk.formerLayouts.clear();
  }
  const Records before = std::exchange(group.records, {});
  group.newRoom.clear();
  group.hasDisputedColumns = false;

  std::vector<Copy> remains;
  std::vector<Copy> copies = readCopies(group, disks, remains);
  dropDamagedCopies(group, copies);
  const Copy* primary = choosePrimary(group, copies);
  if (!primary) {
    ldmTrace("No primary disk selected");
    group.isWhollyUnderstood = false;
    return;
  }
  ldmTrace("Primary disk selected");
  ldmTrace("Read Database from primary disk");
  takeCopies(group, *primary, copies, remains);
  numberVolumes(group.records, before);
  traceGroup(group);
}

LdmComputer startLdm(const DM::SectorDisks& disks, std::uint32_t platformFlags,
                     const LdmComputer::PrimaryGroup& primary) {
  LdmComputer computer;
  const bool traces = ldmTraceEnabled.exchange(false);  // most disks aren't dynamic, and have nothing to tell
  for (const auto& [id, sectors] : disks) {
    if (sectors && sectors->sectorSize() == sectorSize) sortIn(computer, readDisk(id, *sectors));
  }
  ldmTraceEnabled = traces;
  for (const LdmDisk& disk : computer.others) {
    if (disk.diskType == LdmDiskType::Corrupted) ldmTrace("LDM disk PRIVHEAD sec 6 corrupted");
  }
  for (LdmDiskGroup& group : computer.groups) scanDiskGroup(group, disks);
  reunite(computer, disks);
  computer.markRootGroups(platformFlags, primary);
  traceVolumes(computer.groups);
  ldmTrace("LDM initialization complete");
  return computer;
}

LdmDiskGroup* LdmComputer::addDisk(std::uint32_t id, const DM::SectorDisks& disks, std::uint32_t platformFlags,
                                   const PrimaryGroup& primary) {
  std::erase_if(others, [&](const LdmDisk& disk) { return disk.id == id; });
  LdmDiskGroup* group = sortIn(*this, readDisk(id, *disks.at(id)));
  if (!group) {
    if (others.back().diskType == LdmDiskType::Corrupted) ldmTrace("LDM disk PRIVHEADs corrupted");
    return nullptr;
  }
  scanDiskGroup(*group, disks);
  markRootGroups(platformFlags, primary);
  return group;
}

const LdmDisk* LdmComputer::findDiskById(std::uint32_t id) const {
  for (const LdmDiskGroup& group : groups) {
    if (const LdmDisk* disk = group.findDiskById(id)) return disk;
  }
  const auto found = std::ranges::find(others, id, &LdmDisk::id);
  return found == others.end() ? nullptr : &*found;
}

template <class Test>
static LdmDiskGroup* findGroup(std::vector<LdmDiskGroup>& groups, Test&& test) {
  const auto found = std::ranges::find_if(groups, test);
  return found == groups.end() ? nullptr : &*found;
}

LdmDiskGroup* LdmComputer::findGroupForDisk(const LdmDisk& disk) {
  return findGroup(groups, [&](const LdmDiskGroup& group) {
    return group.hostGuid == disk.hostGuid && group.dgGuid == disk.dgGuid && group.dgName == disk.dgName;
  });
}

LdmDiskGroup* LdmComputer::findGroupByGuid(const RecordGuid& guid) {
  return findGroup(groups, [&](const LdmDiskGroup& group) { return group.groupGuidBinary() == guid; });
}

LdmDiskGroup* LdmComputer::findGroupOfDisk(std::uint32_t diskId) {
  return findGroup(groups, [&](const LdmDiskGroup& group) { return group.findDiskById(diskId); });
}

bool LdmComputer::mayHaveNewest(const LdmDiskGroup& part, const RecordGuid& volume) const {
  const auto whole = std::ranges::find(reunited, part.dgGuid, &LdmDiskGroup::dgGuid);
  const Vblk* known = whole == reunited.end() ? nullptr : whole->findVolumeByGuid(volume);
  if (!known || !whole->hasSource(*known)) return true;  // they call each other's data old
  const auto isOnPart = [&](std::uint64_t piece) {
    return part.findDiskById(whole->findDiskByRid(whole->records.fieldsOf<SubdiskFields>(piece)->DiskRID)->id);
  };
  const auto bringsIt = [&](const LdmDisk& disk) {
    return part.findDiskById(disk.id) && disk.past.ownVolumes.findVolumeByGuid(volume);
  };
  // Of a disk and its copy, the whole knows only one.
  const auto isUsedCopy = [&](const LdmDisk& disk) {
    return part.findDiskById(disk.id) && disk.diskRid == 0 && disk.past.mayBeNewest;
  };
  return std::ranges::any_of(whole->currentPieces(*known), isOnPart) || std::ranges::any_of(whole->disks, bringsIt) ||
         std::ranges::any_of(whole->disks, isUsedCopy);
}

LdmDiskGroup* LdmComputer::firstRootGroup() {
  return findGroup(groups, [](const LdmDiskGroup& group) { return group.isRootDg; });
}

LdmDiskGroup* LdmComputer::groupForNewDisks() {
  // Its next store would make what the older of two has of their volumes the newer state.
  const auto isOutdated = [&](const LdmDiskGroup& group) {
    return std::ranges::any_of(groups, [&](const LdmDiskGroup& other) {
      return other.dgGuid == group.dgGuid && other.dbTimestamp > group.dbTimestamp;
    });
  };
  return findGroup(groups, [&](const LdmDiskGroup& group) {
    const bool hasMembers = std::ranges::count(group.disks, LdmDiskType::Dynamic, &LdmDisk::diskType) != 0;
    return group.isWhollyUnderstood && hasMembers && !isOutdated(group);
  });
}

void LdmComputer::markRootGroups(std::uint32_t platformFlags, const PrimaryGroup& primary) {
  if (platformFlags & everyGroupIsRoot) {
    ldmTrace("Mark All groups as Root Like Dgs");
  } else if (primary.name.empty()) {
    ldmTrace("None Information about Root Dg available in registry\n");
  }
  for (LdmDiskGroup& group : groups) {
    const bool isNamed = !primary.name.empty() && group.dgName == primary.name && group.dgGuid == primary.guid;
    if (isNamed) ldmTrace("Group '%s' is Root Dg (from registry)", group.dgName.c_str());
    group.isRootDg = platformFlags & everyGroupIsRoot || isNamed;
  }
}

LdmDiskGroup LdmComputer::makeNewDiskGroup(const std::string& name, const std::string& hostGuid) {
  LdmDiskGroup group;
  group.dgName = name.substr(0, longestName);
  group.dgGuid = guidText(makeRandomGuid());
  group.hostGuid = hostGuid;
  group.nextRid = group.nextLogCommitId = firstNumber;
  constexpr std::uint32_t allCopies = 0xFFFFFFFF;
  const std::uint64_t rid = group.takeRid();
  group.records.add(
      {.rid = rid,
       .name = group.dgName,
       .fields = DgFields{
           .DgGUID = {group.dgGuid}, .LogId = group.takeCommitId(), .Ncopy1 = allCopies, .Ncopy2 = allCopies}});
  return group;
}

LdmDiskGroup LdmComputer::makeDefaultGroup() const {
  const auto nameOf = [](std::size_t number) { return "CorvaneDg" + std::to_string(number); };
  std::size_t number = 0;
  while (std::ranges::count(groups, nameOf(number), &LdmDiskGroup::dgName) != 0) ++number;
  LdmDiskGroup group = makeNewDiskGroup(nameOf(number), "");
  group.groupNumber = static_cast<std::uint32_t>(groups.size() + 1);
  group.isRootDg = true;
  return group;
}

}  // namespace Fdisk::Ldm
