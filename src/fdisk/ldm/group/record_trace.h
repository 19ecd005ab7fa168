// Tells the trace log what a group was found to hold.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

void tracePartitionalArea(const LdmDisk& disk);
void traceFreeSpaces(const LdmDiskGroup& group, const LdmDisk& disk);
void traceGroup(const LdmDiskGroup& group);
/// Of all groups, in one list.
void traceVolumes(const std::vector<LdmDiskGroup>& groups);

}  // namespace Fdisk::Ldm
