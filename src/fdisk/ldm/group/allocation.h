// Chooses disks for a new volume when the request names none.
#pragma once

#include <optional>

#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

/// How to choose. Without any the first disks that are large enough are taken, and the narrowest stripes.
enum AutoStrategy : std::uint32_t {
  bestFit = 1,  // the smallest that are large enough
  spread = 2    // over many disks
};

/// A disk, or a free extent of one, that may be chosen.
struct SpaceCandidate {
  std::uint64_t diskRid = 0;
  std::uint64_t amount = 0;  // what is free there; once it is chosen, what the volume takes
  bool selected = false;
  std::uint32_t plexNumber = 0, column = 0;
};
using SpaceCandidates = std::vector<SpaceCandidate>;

struct StripeWidths {
  std::uint32_t least = 0, most = 0;
  std::uint32_t parity = 0;  // the columns among them that hold no data
};
/// Chooses how many columns hold the whole, and selects as many candidates. Answers the size of a column, if they
/// fit.
std::optional<std::uint64_t> chooseStripeColumns(SpaceCandidates& candidates, std::uint64_t total,
                                                 std::uint32_t granularity, StripeWidths widths,
                                                 std::uint32_t strategy);
/// The selected ones, in their order.
SpaceRequests markedToRequests(const SpaceCandidates& candidates);

/// The space for a request that names none; empty when there is none.
SpaceRequests autoAllocateSpace(const LdmDiskGroup& group, const VolumeRequest& request, std::uint32_t strategy);
/// Fills in the space of a request that has none, on stalled disks only where the others have no room: the request
/// reactivates them then. Otherwise only looks whether each part names a disk.
[[nodiscard]] Common::Error allocateSpaceRequests(const LdmDiskGroup& group, VolumeRequest& request,
                                                  std::uint32_t strategy);

}  // namespace Fdisk::Ldm
