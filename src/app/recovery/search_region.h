// The unallocated areas of the disks, where lost partitions are searched.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common/text.h"

/// Keeps other programs from changing a disk's partitions while it exists.
class PartStructLocker {
 public:
  explicit PartStructLocker(std::uint64_t disk);
  ~PartStructLocker();
  PartStructLocker(const PartStructLocker&) = delete;
  PartStructLocker& operator=(const PartStructLocker&) = delete;

  bool isLocked() const { return locked_; }

 private:
  std::uint64_t disk_;
  bool locked_;
};

struct SearchRegion {
  std::uint64_t disk, first, count;
  std::shared_ptr<PartStructLocker> lock;  // only in an automatic search
  std::uint64_t reach = 0;                 // where a partition that begins there must end; the search finds out
};

/// A disk that stays out of a search because another program holds it.
struct LockedDisk {
  std::uint64_t disk;
  Common::WString program;  // empty when nobody knows it
};

/// Takes notice of what other programs did to the partitions. The system doesn't tell of changes to an image, nor the
/// engine's disks of those that come while they are locked. What is queued stays.
void readTablesAnew();

/// All unallocated areas, by disk and start. With a list to name them in, disks are locked, and those that can't be
/// are left out.
std::vector<SearchRegion> collectSearchRegions(std::vector<LockedDisk>* lockedDisks = nullptr);

/// The unallocated areas that have anything of those that were chosen, after the tables were read anew.
std::vector<SearchRegion> findChosenRegions(const std::vector<SearchRegion>& chosen);

/// How much a quick search may pass without a close look or a word. Less is what people and installers leave free on
/// purpose.
std::uint64_t bytesPassedInSilence(std::uint64_t diskBytes);

/// Whether the disk can be read at all. What the engine remembers of one that is gone proves nothing. It becomes the
/// engine's current disk.
bool isAnswering(std::uint64_t disk);

/// Whether the system has lost the disk. Plugged in again it is another one. The engine's current disk stays.
bool isUnplugged(std::uint64_t disk);
