// Which pieces of mirrors and RAID-5 volumes are old by a disk's own copy of the database, and how the group notes it.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Pieces of mirrors and RAID-5 volumes that this database of a disk calls old, where neither the group nor one of the
/// other databases has learnt that and says otherwise. Also those on disks that a copy may have replaced in its last
/// store.
std::set<std::uint64_t> oldPiecesBy(const LdmDiskGroup& group, const Database& own,
                                    const std::vector<const Database*>& others);

/// Whether more than one column of a RAID-5 volume is old by these records. Nobody can have written it with them: they
/// leave nothing to read, and nothing to make a column anew from.
bool lackColumns(const Records& records, const Vblk& volume);

/// The whole half of a mirror, or the piece of a RAID-5 column.
void markAsOld(LdmDiskGroup& group, const Vblk& volume, const Vblk& piece);
void markAsOld(LdmDiskGroup& group, const std::set<std::uint64_t>& pieces);

}  // namespace Fdisk::Ldm
