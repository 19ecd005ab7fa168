// Finds in one state of a group's database what another one names: a disk that was away has an older one, or one that
// went on apart from the others.
#pragma once

#include "fdisk/ldm/records.h"

namespace Fdisk::Ldm {

/// The store that last changed the record. 0 for a disk's, which has the last store of the disk instead.
std::uint64_t commitIdOf(const Vblk& record);
/// Of a sub-disk or its plex.
std::uint64_t lastChangeOf(const Records& records, const Vblk& piece);

/// Whether these records have one of the others. Two computers that go on from the same state give the same numbers,
/// but not to the same volumes.
bool hasSame(const Records& records, const Vblk& record, const Records& others);

/// Whether these records may have a half of a mirror with no other data than the others have there. A new size changes
/// its number, like a new copy of the data does.
bool mayHaveSameHalf(const Records& records, const Vblk& half, const Records& others);

/// What records have of a piece that others name, on the same disk. The numbers don't tell: a new volume may get those
/// of a deleted one. What older records have as half of a mirror may be a volume of its own by now, but not the other
/// way round: then both are in use.
const Vblk* findPiece(const Records& records, const Vblk& disk, const Records& others, const SubdiskFields& piece,
                      const Records* older = nullptr);
/// Likewise, on whatever disk the others name. Null also where these records don't know that.
const Vblk* findPiece(const Records& records, const Records& others, const SubdiskFields& piece);

/// Of a half that becomes a volume beside the other one. Disks that still know it as a half can tell it by that.
RecordGuid guidOfHalf(RecordGuid volume, std::uint64_t plexRid);

}  // namespace Fdisk::Ldm
