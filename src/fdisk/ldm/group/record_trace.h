// Tells the trace log what a group was found to hold.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

void traceGroup(const LdmDiskGroup& group);

}  // namespace Fdisk::Ldm
