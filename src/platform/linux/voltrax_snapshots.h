// Views of volumes as they were at one moment, while this program goes on writing to them. The kernel has none for a
// plain partition, so a volume that anything else uses is refused with notSupported.
#pragma once

#include "common/threads.h"
#include "platform/linux/voltrax.h"

namespace VxStatus {
inline constexpr std::uint32_t contentsChanged = 1006;  // what was there isn't kept any more
}

class VxSnapshot;
using VxSnapshotHandle = std::shared_ptr<VxSnapshot>;

/// False when anything else uses the volume.
bool vxMayFreezeVolume(const VxVolume& volume);
/// The volume is locked until the snapshot is closed.
[[nodiscard]] Common::Error vxCreateSnapshotEx(VxVolumeHandle volume, VxSnapshotHandle& snapshot);
/// Before the moment only.
[[nodiscard]] Common::Error vxAddSnapshotVolume(VxSnapshot& snapshot, VxVolumeHandle volume);
/// Of a small volume the library keeps what is overwritten. Of others the caller does: each write waits until he has
/// read the place, and he begins with that after vxStart.
bool vxIsCopiedOut(VxSnapshot& snapshot, const VxVolume& volume);
/// This is the moment, for all volumes at once.
void vxLock(VxSnapshot& snapshot);
/// Only these clusters will be read, a bit each from the origin's sector on. Null: all of them.
void vxSetBitmap(VxSnapshot& snapshot, const VxVolume& volume, std::uint64_t origin, std::uint64_t clusterSize,
                 std::uint64_t clusters, const std::byte* bits);
/// The moment, unless vxLock was.
void vxStart(VxSnapshot& snapshot);
/// Ends the waiting of writes, now and from now on. What they overwrite can't be read any more.
void vxGiveUp(VxSnapshot& snapshot);
/// To be called for each snapshot. Its places are as they are from now on.
void vxClose(VxSnapshotHandle& snapshot);

struct VxReadParams {
  /// When writes to the place may go on, so that the caller has the only copy.
  enum Release { never, ifAwaited, always };

  std::uint64_t first = 0, count = 0;
  void* buffer = nullptr;  // null: the place isn't needed any more, as far as it lies in the volume
  Release release = never;

  std::uint64_t done = 0;  // sectors; at least one unless the call fails
  bool isReleased = false;
};
/// Never answers what was written after the moment: that is contentsChanged.
[[nodiscard]] Common::Error vxRead(VxSnapshot& snapshot, const VxVolume& volume, VxReadParams& read);

/// A place that a write waits for.
struct VxReadInfo {
  const VxVolume* volume = nullptr;
  std::uint64_t first = 0, count = 0;
};
/// False when none does.
bool vxGetReadInfo(VxSnapshot& snapshot, VxReadInfo& info);
/// Set whenever a write begins to wait. It lives as long as the snapshot.
Common::Event& vxEventOf(VxSnapshot& snapshot);
