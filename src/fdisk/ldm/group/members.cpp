// Disks that join a group or leave it.
#include <tuple>

#include "fdisk/ldm/group/edit.h"
#include "fdisk/ldm/group/old_pieces.h"

namespace Fdisk::Ldm {

namespace {

// Of a new database: where its parts lie in the private region, which has 2,048 sectors.
constexpr std::uint64_t privateSectors = 2048;
constexpr std::uint64_t configStart = 17, configSize = 1481, logSize = 224;
constexpr std::array<std::uint64_t, 2> copyPlaces = {2047, 1856};

template <std::size_t length>
void put(FixedText<length>& field, std::string_view text) {
  field.fill('\0');
  std::ranges::copy(text.substr(0, length), field.begin());
}

PrivHead makePrivHead(const LdmDiskGroup& group, const LdmDisk& disk, const NewDiskPlace& place) {
  PrivHead head{};
  put(head.signature, "PRIVHEAD");
  head.versionMajor = 2;
  head.versionMinor = 11;
  head.copyOffsets = {Big64(copyPlaces[0]), Big64(copyPlaces[1])};
  put(head.diskGuid, disk.diskGuid);
  put(head.hostGuid, group.hostGuid);
  put(head.dgGuid, group.dgGuid);
  put(head.dgName, group.dgName);
  head.bytesPerSector = sectorSize;
  head.pubStart = place.publicRegion.start;
  head.pubLen = place.publicRegion.size;
  head.privStart = place.privStart;
  head.privLen = privateSectors;
  head.tocOffsets = {Big64(tocBlockSectors[1]), Big64(tocBlockSectors[3])};
  head.regionCounts = {Big32(1), Big32(1)};
  head.configSize = configSize;
  head.logSize = logSize;
  return head;
}

TocBlock makeToc() {
  constexpr std::array<std::uint8_t, 8> attributes = {0, 6, 0, 1};
  TocBlock toc{};
  put(toc.signature, "TOCBLOCK");
  toc.regions = {{{{}, Big64(configStart), Big64(configSize), attributes},
                  {{}, Big64(configStart + configSize), Big64(logSize), attributes}}};
  put(toc.regions[0].name, "config");
  put(toc.regions[1].name, "log");
  return toc;
}

Vmdb makeVmdb(const LdmDiskGroup& group) {
  Vmdb vmdb{};
  put(vmdb.signature, "VMDB");
  vmdb.lastVblkIndex = configSize * sectorSize / vblkSize;
  vmdb.vblkSize = vblkSize;
  vmdb.firstVblkOffset = sectorSize;
  vmdb.state = Vmdb::consistent;
  vmdb.versionMajor = 4;
  vmdb.versionMinor = 10;
  put(vmdb.dgName, group.dgName);
  put(vmdb.dgGuid, group.dgGuid);
  return vmdb;
}

bool usesDisk(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t diskRid) {
  return std::ranges::any_of(subdisksOf(group, plexRid), [&](std::uint64_t rid) {
    return group.records.fieldsOf<SubdiskFields>(rid)->DiskRID == diskRid;
  });
}

/// Whether a RAID-5 volume loses no more than one column with the disk.
bool canDoWithout(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t diskRid) {
  std::set<std::uint64_t> lost = group.lostColumns(*group.records.findRecordByRid(plexRid));
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    const auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
    if (subdisk->DiskRID == diskRid) lost.insert(subdisk->PlexIdx);
  }
  return lost.size() <= 1;
}

/// Whether the missing disks of a RAID-5 volume may bring it back without this one. Those that were cleared won't.
bool mayComeBackWithout(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t diskRid) {
  std::set<std::uint32_t> lost;
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    const Vblk& piece = *group.records.findRecordByRid(rid);
    const auto& place = *piece.as<SubdiskFields>();
    const auto* disk = group.records.fieldsOf<DiskFields>(place.DiskRID);
    const bool isGone = place.DiskRID == diskRid || !disk || disk->LogId == 0;  // see becomeCleared
    if (isGone || group.records.waitsForData(piece)) lost.insert(place.PlexIdx);
  }
  return lost.size() <= 1;
}

Common::Error removeDiskFromVolume(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t diskRid) {
  const std::vector<std::uint64_t> plexes = plexesOf(group, volumeRid);
  std::vector<std::uint64_t> leaving;
  std::ranges::copy_if(plexes, std::back_inserter(leaving),
                       [&](std::uint64_t plexRid) { return usesDisk(group, plexRid, diskRid); });
  if (leaving.empty()) return {};
  const bool isSound = group.isLayoutSound(*group.records.findRecordByRid(volumeRid));
  const LdmVolType type = typeOf(group, volumeRid);
  if (isSound && hasParity(type)) {
    if (canDoWithout(group, plexes.front(), diskRid)) return {};
    if (hasItsDisks(group, plexes.front(), diskRid)) {
      return ldmError(ErrorCode::ldmVolumeFailed, "A column of a RAID-5 volume has to be made anew first");
    }
    if (mayComeBackWithout(group, plexes.front(), diskRid)) return {};
  }

  const bool keepsOthers = hasMirrors(type) && leaving.size() < plexes.size();
  const auto couldTakeOver = [&](std::uint64_t plexRid) {
    return std::ranges::find(leaving, plexRid) == leaving.end() && hasItsDisks(group, plexRid);
  };
  if (keepsOthers && !keepsDataWithout(group, volumeRid, leaving) && std::ranges::any_of(plexes, couldTakeOver)) {
    return ldmError(ErrorCode::ldmVolumeFailed, "No other disk holds all data of a mirror");
  }
  for (const std::uint64_t plexRid : keepsOthers ? leaving : plexes) removePlex(group, plexRid);
  if (keepsOthers) {
    stampRecord(group, volumeRid);
  } else {
    group.records.deleteRecordByRid(volumeRid);
  }
  return {};
}

bool hasSubdisks(const LdmDiskGroup& group, std::uint64_t diskRid) {
  const Vblk* record = group.records.findRecordByRid(diskRid);
  return record && !group.records.childrenOf(*record).empty();
}

/// Whether a stalled disk has volumes with this one. It can't come back to a group that doesn't know all their disks.
bool isPartnerOfStalled(const LdmDiskGroup& group, std::uint64_t diskRid) {
  return !group.records.findRecordByRid(diskRid) ||  // only such a disk has told of it
         std::ranges::any_of(group.disks, [&](const LdmDisk& disk) { return disk.past.partners.contains(diskRid); });
}

}  // namespace

std::uint64_t addNewDisk(LdmDiskGroup& group, const NewDiskPlace& place) {
  LdmDisk disk;
  disk.id = place.id;
  disk.diskType = LdmDiskType::Dynamic;
  disk.dbState = LdmDbState::NotWritten;
  disk.isGpt = place.isGpt;
  disk.diskGuid = guidText(makeRandomGuid());
  disk.hostGuid = group.hostGuid;
  disk.dgGuid = group.dgGuid;
  disk.dgName = group.dgName;
  disk.diskRid = group.takeRid();
  disk.lastStore = group.dbTimestamp;

  DatabaseHeads& heads = disk.heads;
  heads.privHead = makePrivHead(group, disk, place);
  heads.privHeadSector = place.privHeadSector;
  heads.toc = makeToc();
  heads.vblkAreaStart = place.privStart + configStart;
  heads.vblkAreaSize = configSize;
  heads.klogStart = heads.vblkAreaStart + configSize;
  heads.klogSize = logSize;
  heads.vmdb = makeVmdb(group);
  disk.partitionalArea = {place.publicRegion};
  CutRegion(disk.partitionalArea, place.privStart, privateSectors);
  for (const Extent& other : place.others) CutRegion(disk.partitionalArea, other.start, other.size);

  group.records.add({.rid = disk.diskRid,
                     .name = group.makeDiskName(),
                     .fields = DiskFields{.DiskGuid = {disk.diskGuid}, .LogId = group.takeCommitId()}});
  if (group.primaryDisk == 0) {
    group.primaryDisk = disk.id;
    group.vmdb = heads.vmdb;
  }
  const std::uint64_t rid = disk.diskRid;
  group.disks.push_back(std::move(disk));
  return rid;
}

Common::Error removeDiskFromVolumes(LdmDiskGroup& group, std::uint64_t diskRid) {
  return edit(group, [&](LdmDiskGroup& changed) -> Common::Error {
    for (const LdmVolume& volume : group.volumes()) {
      if (Common::Error error = removeDiskFromVolume(changed, volume.rid, diskRid); error.failed()) return error;
    }
    return {};
  });
}

/// The record of the disk stays, and what lies there.
static void becomeMissing(LdmDiskGroup& group, LdmDisk& disk) {
  if (group.primaryDisk == disk.id) std::ignore = group.chooseNewPrimaryDisk();
  LdmDisk missing;
  missing.id = group.missingDiskId();
  missing.diskType = LdmDiskType::Missing;
  missing.diskRid = disk.diskRid;
  missing.diskGuid = disk.diskGuid;
  missing.hostGuid = disk.hostGuid;
  missing.dgGuid = disk.dgGuid;
  missing.dgName = disk.dgName;
  disk = std::move(missing);
}

/// Should the disk come back after all, from an image or as the original of a copy, it isn't one that was only away:
/// the volumes that were given up with it are still there.
static void becomeCleared(LdmDiskGroup& group, LdmDisk& disk) {
  group.records.fieldsOf<DiskFields>(disk.diskRid)->LogId = 0;
  becomeMissing(group, disk);
}

Common::Error removeDisk(LdmDiskGroup& group, std::uint64_t diskRid) {
  return edit(group, [&](LdmDiskGroup& changed) -> Common::Error {
    if (Common::Error error = removeDiskFromVolumes(changed, diskRid); error.failed()) return error;
    LdmDisk* disk = changed.findDiskByRid(diskRid);
    if (!disk || !hasSubdisks(changed, diskRid)) return removeDiskFromGroup(changed, diskRid);
    becomeCleared(changed, *disk);
    return {};
  });
}

/// Of several, the one that will be the group's.
static auto findCopyOf(auto& disks, const LdmDisk& leaving) {
  auto newest = disks.end();
  for (auto disk = disks.begin(); disk != disks.end(); ++disk) {
    const bool isCopy = disk->id != leaving.id && disk->diskGuid == leaving.diskGuid;
    if (isCopy && (newest == disks.end() || disk->lastStore > newest->lastStore)) newest = disk;
  }
  return newest;
}

Common::Error removeDiskFromNewerVolumes(LdmDiskGroup& group, std::uint32_t diskId) {
  const LdmDisk& leaving = *group.findDiskById(diskId);
  const auto copy = findCopyOf(group.disks, leaving);
  if (copy == group.disks.end() || leaving.diskRid == 0) return {};
  const auto knowsVolumes = [&](const LdmDisk& disk) {
    return disk.id != diskId && disk.diskType == LdmDiskType::Dynamic;
  };
  if (!copy->isUsable() && std::ranges::none_of(group.disks, knowsVolumes)) {
    return ldmError(ErrorCode::ldmStructureDamaged, "Only this disk tells what lies on its copy");
  }
  // Of all others, the copy has only what they were when it was made. What one with a damaged database has, nobody
  // knows.
  if ((copy->past.mayBeOlder || !copy->isUsable()) && group.isWhollyUnderstood) {
    LdmDiskGroup without = group, gone = group;
    becomeMissing(gone, *std::ranges::find(gone.disks, diskId, &LdmDisk::id));
    for (const LdmVolume& volume : group.volumes()) {
      Common::Error error = removeDiskFromVolume(without, volume.rid, leaving.diskRid);
      if (error.failed()) return error;
      // All of it may be on a damaged copy, which isn't read, while another disk is missing for good.
      const Vblk& record = *group.records.findRecordByRid(volume.rid);
      if (!copy->isUsable() && group.isRedundant(record) && group.hasSource(record) && !gone.hasSource(record))
        return ldmError(ErrorCode::ldmVolumeFailed, "Without this disk, a volume can't be read");
    }
  }
  // One that was made since the last store lacks only damaged records.
  if (copy->past.lostPieces.empty() || copy->lastStore == leaving.lastStore) return {};
  std::set<std::uint64_t> newer;
  for (const std::uint64_t rid : copy->past.lostPieces) {
    if (leaving.past.lostPieces.contains(rid)) continue;  // it is on a third one, which may come back
    const Vblk* piece = group.records.findRecordByRid(rid);
    const Vblk* plex = piece ? group.records.parentOf(*piece) : nullptr;
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    if (volume) newer.insert(volume->rid);
  }
  return edit(group, [&](LdmDiskGroup& changed) -> Common::Error {
    for (const std::uint64_t volumeRid : newer) {
      Common::Error error = removeDiskFromVolume(changed, volumeRid, leaving.diskRid);
      if (error.failed()) return error;
    }
    return {};
  });
}

static void markPiecesAsOld(LdmDiskGroup& group, const std::vector<const Vblk*>& pieces) {
  for (const Vblk* piece : pieces) {
    const Vblk* plex = group.records.parentOf(*piece);
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    if (volume && group.isRedundant(*volume)) markAsOld(group, *volume, *piece);
  }
}

/// Pieces of mirrors and RAID-5 volumes that can be made anew from other disks.
static std::vector<const Vblk*> replaceablePieces(const LdmDiskGroup& group, std::uint64_t diskRid) {
  std::vector<const Vblk*> pieces = group.records.childrenOf(*group.records.findRecordByRid(diskRid));
  std::erase_if(pieces, [&](const Vblk* piece) {
    const Vblk* plex = group.records.parentOf(*piece);
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    if (!volume) return true;
    if (hasParity(group.volumeTypeOf(*volume))) return !canDoWithout(group, plex->rid, diskRid);
    return std::ranges::none_of(group.records.childrenOf(*volume), [&](const Vblk* other) {
      return !usesDisk(group, other->rid, diskRid) && group.lostColumns(*other).empty();
    });
  });
  return pieces;
}

/// One that is as new as the group's disk.
static void becomeMember(LdmDiskGroup& group, LdmDisk& copy) {
  copy.diskType = LdmDiskType::Dynamic;
  copy.past = {};
  // A store calls old what missing disks have. Where other disks have copies, too, it would choose between those.
  const std::vector<const Vblk*> pieces = replaceablePieces(group, copy.diskRid);
  if (pieces.empty() || group.checkChangeable().failed()) return;
  // Only one of the two was written, and nothing tells which.
  markPiecesAsOld(group, pieces);
  group.records.fieldsOf<DiskFields>(copy.diskRid)->LogId = group.takeCommitId();
}

bool leaveToCopy(LdmDiskGroup& group, std::uint32_t diskId) {
  const auto place = std::ranges::find(group.disks, diskId, &LdmDisk::id);
  const LdmDisk leaving = *place;
  if (const auto found = findCopyOf(group.disks, leaving); found != group.disks.end()) {
    const std::uint32_t copyId = found->id;
    group.disks.erase(place);
    LdmDisk& copy = *std::ranges::find(group.disks, copyId, &LdmDisk::id);
    if (leaving.diskRid != 0) copy.diskRid = leaving.diskRid;
    copy.hasCopy = false;
    if (group.primaryDisk == diskId) group.primaryDisk = copyId;

    const bool isOfMember = leaving.diskType == LdmDiskType::Dynamic || copy.diskType == LdmDiskType::Dynamic;
    // A damaged database doesn't tell which store was its last.
    const bool isDamaged = leaving.dbState == LdmDbState::Invalid;
    const bool isAsNew = copy.lastStore == (isDamaged ? group.dbTimestamp : leaving.lastStore);
    if (isOfMember && copy.isUsable() && isAsNew) {
      becomeMember(group, copy);
      const auto third = findCopyOf(group.disks, copy);
      copy.hasCopy = third != group.disks.end() && third->lastStore == copy.lastStore;
      return true;
    }
    // Beside the last store of the disk itself, what the copy got apart from the group would seem to be deleted.
    auto* record = group.records.fieldsOf<DiskFields>(leaving.diskRid);
    if (record && copy.past.mayBeNewest) {
      record->LogId = 0;
    } else if (record && copy.past.hasUnknownVolumes) {
      // As of a disk that stays out (noteMembers in store_marks). What the copy has of mirrors and RAID-5 would seem to
      // be the newest then.
      record->LogId = std::max<std::uint64_t>(copy.notedStore, 1) - 1;
      markPiecesAsOld(group, group.records.childrenOf(*group.records.findRecordByRid(leaving.diskRid)));
    }
    return true;
  }
  // Of an older copy, the disk itself may come back.
  if (leaving.diskRid == 0 || !leaving.past.wasReplaced) return false;
  // One that was used since may yet be the disk itself, with data that the others need.
  LdmDiskGroup without = group;
  if (leaving.past.mayBeNewest && removeDisk(without, leaving.diskRid).failed()) return false;
  becomeMissing(group, *place);
  return true;
}

Common::Error removeDiskFromGroup(LdmDiskGroup& group, std::uint64_t diskRid) {
  const LdmDisk* asked = group.findDiskByRid(diskRid);
  const bool isMissing = asked && asked->diskType == LdmDiskType::Missing;
  if (hasSubdisks(group, diskRid) || (isMissing && isPartnerOfStalled(group, diskRid)))
    return ldmError(ErrorCode::ldmDiskNotEmpty, "ConvertDiskToBasic: Disk is not empty");
  return edit(group, [&](LdmDiskGroup& changed) {
    LdmDisk* leaving = changed.findDiskByRid(diskRid);
    if (leaving && isPartnerOfStalled(changed, diskRid)) {
      becomeCleared(changed, *leaving);
      return Common::Error();
    }
    if (leaving && changed.primaryDisk == leaving->id) std::ignore = changed.chooseNewPrimaryDisk();
    changed.records.deleteRecordByRid(diskRid);
    std::erase_if(changed.disks, [&](const LdmDisk& disk) { return disk.diskRid == diskRid; });
    return Common::Error();
  });
}

}  // namespace Fdisk::Ldm
