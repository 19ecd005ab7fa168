// Whether the running Windows would make a volume in its own disk group.
#pragma once

#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

/// May round the size down, also when it fails afterwards. The flags are those of the running system.
[[nodiscard]] Common::Error checkCreateRequest(const LdmDiskGroup& group, VolumeRequest& request,
                                               std::uint32_t platformFlags, bool mayRound);
bool anyRequestedDiskIsGpt(const LdmDiskGroup& group, const SpaceRequests& requests);

}  // namespace Fdisk::Ldm
