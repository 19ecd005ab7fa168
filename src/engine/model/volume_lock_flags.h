// What the question about a partition in use tells of it.
#pragma once

#include <cstdint>

enum VolumeLockFlag : std::uint32_t {
  volumeMayBeDismounted = 0x1,  // it is mounted, but the running system can do without it
  volumeIsNotLocked = 0x2,      // the running system lives on it
  volumeWasDismounted = 0x4000  // for this lock, and somebody uses it again
};
