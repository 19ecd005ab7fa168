// An open partition of the library.
#pragma once

#include <cerrno>
#include <utility>

#include "platform/linux/disks/drive.h"

// Binds a range of a drive to a partition number, so that transfers count from the partition's own
// start, and gives back the lock on it, if there is one, in unlock() or at the latest in the
// destructor.
class VxVolume {
 public:
  VxVolume(std::uint32_t number, VxDriveHandle drive, std::uint64_t first, std::uint64_t count)
      : number(number), drive(std::move(drive)), first(first), count(count) {}
  ~VxVolume() { unlock(); }

  Common::Error transfer(IoOp operation, std::uint64_t start, std::uint64_t length, void* buffer) const {
    // After the first test the subtraction can't wrap: with count 100 and start 90, a length of 20
    // exceeds 10 and fails.
    if (start > count || length > count - start) return drive->failure(EINVAL);
    return drive->io(operation, first + start, buffer, length);
  }

  void unlock() {
    agreement.reset();
    if (!std::exchange(isLocked, false)) return;
    drive->unlockPartition(first);
    drive->forget();
  }

  const std::uint32_t number;
  const VxDriveHandle drive;
  const std::uint64_t first;
  std::uint64_t count;
  bool isLocked = false;
  UniqueFd agreement;  // with other programs, to leave it alone
};
