// What the disk library knows while it runs: the disks and volumes with their numbers, and who hears of changes.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

#include "platform/linux/disks/disk_watch.h"
#include "platform/linux/disks/drive.h"
#include "platform/linux/disks/faults.h"

namespace vx {

struct KnownDrive {
  std::string path;
  std::string folder;                 // of a device, in /sys
  std::uint64_t sequence = 0;         // of a device: told from one that had the name before
  std::uint32_t imageSectorSize = 0;  // 0: a device
  std::shared_ptr<FaultPlan> faults;
  std::weak_ptr<VxDrive> open;
};

struct KnownVolume {
  std::uint32_t drive = 0;
  std::uint64_t first = 0;

  bool operator==(const KnownVolume&) const = default;
};

struct Library {
  std::mutex lock;
  bool hasGivenDisks = false;  // SALVADEX_DISKS names them; none are looked for
  std::vector<KnownDrive> drives;
  std::vector<KnownVolume> volumes;
  std::shared_ptr<DiskWatch> watch;

  std::atomic<std::uint32_t> globalFlags = 0;

  std::shared_mutex callbackLock;  // shared while they run, for they may notify in turn
  std::vector<VxNotification> callbacks;

  // With the lock held.

  /// Takes the disks that SALVADEX_DISKS names in place of the machine's.
  [[nodiscard]] Common::Error useGivenDisks(const std::string& list, const std::vector<Fault>& faults);
  /// Gives numbers to disks that have come since the last look.
  void findDrives();
  [[nodiscard]] Common::Error openDrive(std::uint32_t number, VxDriveHandle& drive);
  std::uint32_t numberOf(const KnownVolume& volume);
};

Library& library();

/// The system's picture of this disk was just changed by this program, and nobody is to be told. Without the lock.
void acceptChanges(const VxDrive& drive);

}  // namespace vx
