/*
 * Matches the records of two states of a group, where equal RIDs alone prove nothing. Pieces are
 * traced over their plex to the volume, whose GUID decides. hasSame asks for RID, kind, commit id
 * and that GUID; mayHaveSameHalf relaxes this for resized mirrors. findPiece leaves the piece's
 * RID aside and goes by place and volume, with guidOfHalf tying a former half to the volume made
 * from it.
 */
#include "fdisk/ldm/group/compare_records.h"

#include <algorithm>

namespace Fdisk::Ldm {

namespace {

/// The volume that it is or belongs to. None has the GUID of zeros.
RecordGuid guidOfVolume(const Records& records, const Vblk& record) {
  const Vblk* volume = &record;
  while (volume && volume->kind() != VblkKind::Volume) volume = records.parentOf(*volume);
  return volume ? volume->as<VolumeFields>()->GUID : RecordGuid();
}

const VolumeFields* volumeOfPiece(const Records& records, const SubdiskFields& piece) {
  const auto* plex = records.fieldsOf<PlexFields>(piece.PlexRID);
  return plex ? records.fieldsOf<VolumeFields>(plex->Parent) : nullptr;
}

}  // namespace

std::uint64_t commitIdOf(const Vblk& record) {
  if (const auto* volume = record.as<VolumeFields>()) return volume->LogComId;
  if (const auto* plex = record.as<PlexFields>()) return plex->LogComId;
  const auto* subdisk = record.as<SubdiskFields>();
  return subdisk ? subdisk->LogComId : 0;
}

// The piece must have a parent in these records, for the result of parentOf is used unchecked.
std::uint64_t lastChangeOf(const Records& records, const Vblk& piece) {
  return std::max(commitIdOf(piece), commitIdOf(*records.parentOf(piece)));
}

bool hasSame(const Records& records, const Vblk& record, const Records& others) {
  const Vblk* here = records.findRecordByRid(record.rid);
  // Two disk records both have commit id 0, so for them this number decides nothing.
  return here && here->kind() == record.kind() && commitIdOf(*here) == commitIdOf(record) &&
         guidOfVolume(records, *here) == guidOfVolume(others, record);
}

bool mayHaveSameHalf(const Records& records, const Vblk& half, const Records& others) {
  const auto* here = records.fieldsOf<PlexFields>(half.rid);
  const auto* now = here ? records.fieldsOf<VolumeFields>(here->Parent) : nullptr;
  const auto* then = others.fieldsOf<VolumeFields>(half.as<PlexFields>()->Parent);
  if (hasSame(records, half, others)) return true;
  // The volume gets its number last. A half with a higher one was copied anew since.
  const bool wasResized =
      now && then && now->GUID == then->GUID && now->VolSize != then->VolSize && here->LogComId < now->LogComId;
  // So was one that was resized together with a half which is good in both: the disk of that one has told of it.
  const auto isGood = [](const PlexFields& each) { return !(each.PlxFlags & PlexFields::waitsForCopy); };
  const auto isGoodInBoth = [&](const Vblk* other) {
    const auto* known = records.fieldsOf<PlexFields>(other->rid);
    return known && known->Parent == here->Parent && isGood(*known) && isGood(*other->as<PlexFields>());
  };
  // The half itself is among those asked, so a new size excuses only one that waits for a copy in
  // at least one state. wasResized must come first: it proves that the half has a parent in the
  // others.
  return wasResized && std::ranges::none_of(others.childrenOf(*others.parentOf(half)), isGoodInBoth);
}

const Vblk* findPiece(const Records& records, const Vblk& disk, const Records& others, const SubdiskFields& piece,
                      const Records* older) {
  const VolumeFields* volume = volumeOfPiece(others, piece);
  for (const Vblk* record : records.childrenOf(disk)) {
    const auto& found = *record->as<SubdiskFields>();
    // The size isn't compared, so a piece that was resized in place is still found.
    if (found.Start != piece.Start || found.VolOff != piece.VolOff) continue;
    const VolumeFields* of = volumeOfPiece(records, found);
    if (!volume || !of) continue;
    // The older state is told by its address, so a copy of either records wouldn't count. Its plex
    // RID is the one mixed in, as only there the piece is still a half.
    if (of->GUID == volume->GUID || (older == &records && guidOfHalf(of->GUID, found.PlexRID) == volume->GUID) ||
        (older == &others && guidOfHalf(volume->GUID, piece.PlexRID) == of->GUID)) {
      return record;
    }
  }
  return nullptr;
}

const Vblk* findPiece(const Records& records, const Records& others, const SubdiskFields& piece) {
  const auto* there = others.fieldsOf<DiskFields>(piece.DiskRID);
  // Disks are matched by GUID, as their RIDs may differ between the states.
  const Vblk* disk = there ? records.findDiskByGuid(there->DiskGuid.text) : nullptr;
  return disk ? findPiece(records, *disk, others, piece) : nullptr;
}

RecordGuid guidOfHalf(RecordGuid volume, std::uint64_t plexRid) {
  constexpr std::size_t node = 10;  // what lies before that says what kind of GUID it is
  // Lowest byte first: RID 0x0405 changes byte 10 by 0x05 and byte 11 by 0x04, and leaves the
  // rest.
  for (std::size_t i = node; i < volume.size(); ++i, plexRid >>= 8) volume[i] ^= static_cast<std::uint8_t>(plexRid);
  return volume;
}

}  // namespace Fdisk::Ldm
