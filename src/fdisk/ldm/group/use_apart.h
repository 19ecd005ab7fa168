// Whether a disk was only away from its group or has been used apart from it: by its own copy of the database, the
// group's records and the copies on other disks.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Whether these records come from the last store of this database: they still have some that were changed in it, and
/// all if nothing came after it. That tells of stores by other systems, too, which don't note who was there.
bool comeFrom(const Database& own, const Records& records, const Vmdb& vmdb);

// The databases below have a record of their own disk.

/// Whether the disk has had a store that the group has never heard of.
bool wasUsedApart(const LdmDiskGroup& group, const Database& own);
/// Whether nothing came after the last store that the disk had with its group.
bool wasOnlyAway(const LdmDiskGroup& group, const Database& own);
/// Whether the group, or another disk that was only away, has had the last store of this database. The disk hasn't been
/// used since then.
bool wasLastUsedWithOthers(const LdmDiskGroup& group, const Database& own,
                           const std::vector<const Database*>& databases);

/// Whether it calls a column old that the group takes for good, because another disk has brought the volume since: the
/// new records don't tell how old it is. Without this disk's column, nobody can have copied that one anew.
bool knowsOldColumn(const LdmDiskGroup& group, const Database& own);
/// Whether another disk, which seems to have been away only, has an older database with a higher number, or a newer one
/// with a lower number. Then one of the two was used apart, and nothing tells which.
bool contradictsOther(const LdmDiskGroup& group, const Database& own, const std::vector<const Database*>& databases);
/// Whether the disk itself, or a copy of it, has had a store that it knows nothing of: others call a half of a mirror
/// or a column old since then, which took what it has of the volume. Other systems leave no number of their stores.
bool wasUsedSince(const LdmDiskGroup& group, const Vblk& known, const Database& own);

}  // namespace Fdisk::Ldm
