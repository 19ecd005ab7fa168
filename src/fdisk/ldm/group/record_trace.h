// Tells the trace log what a group was found to hold.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

void tracePartitionalArea(const LdmDisk& disk);
void traceFreeSpaces(const LdmDiskGroup& group, const LdmDisk& disk);
void traceGroup(const LdmDiskGroup& group);

}  // namespace Fdisk::Ldm
