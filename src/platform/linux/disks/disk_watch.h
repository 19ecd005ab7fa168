// Tells when disks come and go, and when their partitions or mounts change.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/threads.h"
#include "platform/linux/disks/sysfs.h"
#include "platform/linux/unique_fd.h"

namespace vx {

/// What can change about a disk without this program's doing.
struct DiskState {
  std::uint64_t sequence = 0;  // another one means another disk, whatever its name
  std::uint64_t size = 0, sectorSize = 0;
  std::vector<SystemPartition> partitions;
  std::vector<std::vector<std::string>> mountPoints;  // of the disk itself and of each partition

  bool operator==(const DiskState&) const = default;
};

/// By the disks' folders in /sys.
using DiskStates = std::map<std::string, DiskState>;
DiskStates readDiskStates(const std::vector<std::string>& folders);

/// Looks at all disks after each event of the kernel and compares. The events alone tell too much: many come from this
/// program's own writes, or change nothing.
class DiskWatch {
 public:
  using Look = std::function<DiskStates()>;
  using Tell = std::function<void(const DiskStates& before, const DiskStates& now)>;

  DiskWatch(Look look, Tell tell);
  ~DiskWatch();

  /// Takes what this program has just changed as known.
  void accept(const std::string& folder);

 private:
  void run();

  const Look look_;
  const Tell tell_;
  std::mutex lock_;
  UniqueFd events_, mounts_;  // open before the first look: nothing is missed
  DiskStates known_;
  UniqueFd stop_;
  std::unique_ptr<Common::Thread> thread_;
};

}  // namespace vx
