// What a disk's own copy of the database tells of the time in which its group changed without it: whether it was only
// away, was used apart, or was put back to an old state, and what it has that the group doesn't know.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Of a stalled disk, by its own copy of the database, which is one of these. The group has all its disks by now.
DiskPast pastOf(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group,
                const std::vector<const Database*>& databases);

/// Marks halves of mirrors that only the disk brings, where it doesn't know itself that they are old, but this newer
/// database does, or has gone on with another half alone.
void noteOlderHalves(DiskPast& past, const Records& own, const Records& newer);

/// Those that are new or have grown in these records, and got room on the database's disk by that.
std::set<RecordGuid> volumesWithNewRoom(const Database& own, const Records& now);

/// Of a disk that has missed a store, or was cut off in it: see LdmDisk::formerLayouts.
std::set<RecordGuid> formerLayoutsOf(const Database& own, const LdmDiskGroup& group);

}  // namespace Fdisk::Ldm
