/*
 * Builds and alters the volume, plex and sub-disk records of a disk group, and answers the
 * questions that such changes ask first. Records are tied together by RIDs: a new volume's RID
 * goes into its plexes, theirs into their sub-disks, so parents are added before children. The
 * functions write straight into the group they are given, also when they fail halfway, and rely on
 * the caller to work on a copy that can be dropped. New room that holds no data yet is kept beside
 * the records in newRoom, which adding and removing plexes must keep in step.
 */
#include "fdisk/ldm/group/edit.h"

#include <cstring>

#include "common/rounding.h"

namespace Fdisk::Ldm {

std::vector<std::uint64_t> ridsOf(const std::vector<const Vblk*>& records) {
  std::vector<std::uint64_t> rids;
  for (const Vblk* record : records) rids.push_back(record->rid);
  return rids;
}

// An unknown RID gives an empty list, the same as a parent without children. The RIDs are copies,
// so callers may add or delete records while they go through them.
static std::vector<std::uint64_t> childrenOf(const LdmDiskGroup& group, std::uint64_t rid) {
  const Vblk* parent = group.records.findRecordByRid(rid);
  return parent ? ridsOf(group.records.childrenOf(*parent)) : std::vector<std::uint64_t>();
}

std::vector<std::uint64_t> plexesOf(const LdmDiskGroup& group, std::uint64_t volumeRid) {
  return childrenOf(group, volumeRid);
}

std::vector<std::uint64_t> subdisksOf(const LdmDiskGroup& group, std::uint64_t plexRid) {
  return childrenOf(group, plexRid);
}

// The volume must exist, for the record is used without a check.
LdmVolType typeOf(const LdmDiskGroup& group, std::uint64_t volumeRid) {
  return group.volumeTypeOf(*group.records.findRecordByRid(volumeRid));
}

std::uint64_t dataColumnsOf(const PlexFields& plex) {
  if (plex.Layout == PlexFields::concatenated) return 1;
  // A RAID plex gives one column's worth to parity, so 5 columns carry 4 of data. A count of 0
  // stays 0 instead of wrapping round.
  return plex.NumCol - (plex.Layout == PlexFields::raid && plex.NumCol != 0 ? 1 : 0);
}

std::uint64_t columnSizeFor(const PlexFields& plex, std::uint64_t volumeSize) {
  if (plex.Layout == PlexFields::concatenated) return volumeSize;
  // With 5 RAID columns and chunks of 128 sectors, a row holds 4 * 128 = 512 sectors of data. A
  // volume of 1000 sectors needs 2 rows, so 256 sectors of each column.
  const std::uint64_t row = dataColumnsOf(plex) * plex.StripeSiz;
  // No columns or no chunk size would otherwise mean a division by zero.
  return row == 0 ? 0 : Common::divideUp(volumeSize, row) * plex.StripeSiz;
}

std::uint64_t columnEnd(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t column) {
  const bool isStriped = group.records.fieldsOf<PlexFields>(plexRid)->Layout != PlexFields::concatenated;
  std::uint64_t end = 0;
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    const auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
    // Pieces of a concatenated plex all count, whatever column is asked for. Without pieces the
    // end is 0.
    if (!isStriped || subdisk->PlexIdx == column) end = std::max(end, subdisk->VolOff + subdisk->Size);
  }
  return end;
}

std::uint64_t addVolumeRecord(LdmDiskGroup& group, LdmVolType type, std::uint64_t size, std::uint32_t partitionType,
                              std::uint32_t flags) {
  const bool isRaid5 = hasParity(type);
  // Only parity makes a difference to the type written here; mirrors and stripes get the same one
  // as a simple volume. The two commit IDs are taken in the order of the fields, so LogComId gets
  // the earlier one.
  VolumeFields fields{.VolTypeName = isRaid5 ? "raid5" : "gen",
                      .VolType = static_cast<std::uint8_t>(isRaid5 ? 4 : 3),
                      .VolNum = group.makeVolumeNumber(),
                      .VolFlags = flags,
                      .LogComId = group.takeCommitId(),
                      .Id = group.takeCommitId(),
                      .VolSize = size,
                      .PartType = partitionType,
                      .GUID = makeRandomGuid()};
  std::memcpy(fields.VolState.data(), "ACTIVE", 6);
  const std::uint64_t rid = group.takeRid();
  group.records.add({.rid = rid,
                     .luid = IdObject::nextId(),
                     .name = group.makeVolumeName(type),
                     .version = 5,
                     .fields = std::move(fields)});
  return rid;
}

std::uint64_t addPlex(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint8_t layout, std::uint64_t stripeSize,
                      std::uint64_t columns) {
  const std::uint64_t rid = group.takeRid();
  // The volume's record must be there already, because the plex takes its name from it.
  group.records.add({.rid = rid,
                     .name = group.makePlexName(*group.records.findRecordByRid(volumeRid)),
                     .fields = PlexFields{.PlxState = "ACTIVE",
                                          .Layout = layout,
                                          .LogComId = group.takeCommitId(),
                                          .Parent = volumeRid,
                                          .StripeSiz = stripeSize,
                                          .NumCol = columns}});
  return rid;
}

std::uint64_t addSubdisk(LdmDiskGroup& group, std::uint64_t plexRid, const LdmDisk& disk, const Extent& extent,
                         std::uint64_t column, std::uint64_t offset) {
  const std::uint64_t rid = group.takeRid();
  group.records.add({.rid = rid,
                     .name = group.makeSubdiskName(*group.records.findRecordByRid(disk.diskRid)),
                     .fields = SubdiskFields{.LogComId = group.takeCommitId(),
                                             .Start = extent.start - disk.pubStart(),
                                             .VolOff = offset,
                                             .Size = extent.size,
                                             .PlexRID = plexRid,
                                             .DiskRID = disk.diskRid,
                                             .PlexIdx = column}});
  return rid;
}

Common::Error fillColumn(LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t column, const SpaceRequest& where,
                         std::uint64_t size, std::uint64_t& offset, const char* complaint) {
  const LdmDisk* disk = group.findDiskByRid(where.diskRid);
  // The disk's record is checked here because addSubdisk takes the piece's name from it unchecked.
  if (!disk || !group.records.fieldsOf<DiskFields>(where.diskRid)) return ldmError(ErrorCode::ldmNoDiskRecord);
  while (size != 0) {
    // Free space is worked out anew in each round, since the piece just added has used some of it.
    Extent extent = findFreeExtent(group.GetLdmFreeSpaces(*disk), size, {where.windowStart, where.windowLength});
    if (extent.size == 0) return ldmError(ErrorCode::ldmNoFreeExtent, complaint);
    // Keeps the last piece from exceeding the request. For 1000 sectors, found extents of 600 and
    // 500 become pieces of 600 and 400; without this, size would wrap below zero and the loop go
    // on.
    extent.size = std::min(extent.size, size);
    addSubdisk(group, plexRid, *disk, extent, column, offset);
    offset += extent.size;
    size -= extent.size;
  }
  return {};
}

void removePlex(LdmDiskGroup& group, std::uint64_t plexRid) {
  // The children go first, as they are found through the plex's record. Notes of new room go last,
  // or they would name a plex that is gone.
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) group.records.deleteRecordByRid(rid);
  group.records.deleteRecordByRid(plexRid);
  std::erase_if(group.newRoom, [&](const NewRoom& room) { return room.plexRid == plexRid; });
}

bool hasItsDisks(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t leavingDisk) {
  // Pieces on the leaving disk pass unchecked; each other one needs a usable disk that hasn't lost
  // it. A plex without pieces passes.
  return std::ranges::all_of(subdisksOf(group, plexRid), [&](std::uint64_t rid) {
    const std::uint64_t diskRid = group.records.fieldsOf<SubdiskFields>(rid)->DiskRID;
    const LdmDisk* disk = group.findDiskByRid(diskRid);
    return diskRid == leavingDisk || (disk && disk->isUsable() && !disk->past.lostPieces.contains(rid));
  });
}

bool keepsDataWithout(const LdmDiskGroup& group, std::uint64_t volumeRid, const std::vector<std::uint64_t>& plexes) {
  if (group.GetVolumeState(*group.records.findRecordByRid(volumeRid)) == LdmVolumeState::Unknown) return false;
  bool goes = false, stays = false, keepsOldData = false;
  for (const std::uint64_t plexRid : plexesOf(group, volumeRid)) {
    const Vblk& plex = *group.records.findRecordByRid(plexRid);
    const bool leaves = std::ranges::find(plexes, plexRid) != plexes.end();
    if (group.lostColumns(plex).empty()) (leaves ? goes : stays) = true;
    keepsOldData |= !leaves && !group.records.lacksData(plex);
  }
  // One whole plex that stays is enough. Old data counts only if no whole plex goes: with A whole
  // and B old, B may go but A may not. If neither is whole, A may go as long as B doesn't lack
  // data.
  return stays || (!goes && keepsOldData);
}

void stampRecord(LdmDiskGroup& group, std::uint64_t rid) {
  const std::uint64_t commitId = group.takeCommitId();
  // The record must exist. A kind other than these three is left as it is, though the commit ID is
  // used up.
  Vblk* record = group.records.findRecordByRid(rid);
  if (auto* volume = record->as<VolumeFields>()) volume->LogComId = commitId;
  if (auto* plex = record->as<PlexFields>()) plex->LogComId = commitId;
  if (auto* subdisk = record->as<SubdiskFields>()) subdisk->LogComId = commitId;
}

void noteNewRoom(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t start) {
  const LdmVolType type = typeOf(group, volumeRid);
  const std::vector<std::uint64_t> plexes = plexesOf(group, volumeRid);
  if (hasParity(type)) group.newRoom.push_back({volumeRid, plexes.front(), NewRoom::allColumns, start});
  if (!hasMirrors(type)) return;
  const auto isWhole = [&](std::uint64_t plex) {
    return group.lostColumns(*group.records.findRecordByRid(plex)).empty();
  };
  // The source is chosen before any note is added, because lostColumns reads newRoom and would
  // then count the noted plexes as lost. If no plex is whole, there is no source and every plex is
  // noted.
  const auto source = std::ranges::find_if(plexes, isWhole);
  for (const std::uint64_t plex : plexes) {
    if (source == plexes.end() || plex != *source)
      group.newRoom.push_back({volumeRid, plex, NewRoom::allColumns, start});
  }
}

}  // namespace Fdisk::Ldm
