/*
 * Collects the unallocated areas of the disks as search regions by moving the engine's current
 * disk, current holder and filters. That selection is shared state, so selecting a disk changes
 * what later queries answer about. With a list for locked disks, each disk's regions carry its
 * PartStructLocker; without the list nothing is locked. A chosen search collects again and keeps
 * what overlaps the choice.
 */
#include "app/recovery/search_region.h"

#include <algorithm>

#include "engine/lu_api.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

PartStructLocker::PartStructLocker(std::uint64_t disk) : disk_(disk) {
  lu_api_set(Do::selectDisk, disk_);
  locked_ = lu_api_set(Do::lockDisk, 1) != 0;
}

PartStructLocker::~PartStructLocker() {
  if (!locked_) return;
  // The current disk may have changed since the constructor, so it is selected again, and it stays
  // selected.
  lu_api_set(Do::selectDisk, disk_);
  lu_api_set(Do::lockDisk, 0);
}

/// Whoever has locked the current disk.
static Common::WString findLockOwner() {
  // Works on the current disk, which the PartStructLocker that failed has just selected. Locking
  // once more fills in the owner.
  auto* disk = reinterpret_cast<stddisk*>(lu_api_get(Ask::diskObject));
  Common::WString owner;
  if (disk->lock(owner).ok()) std::ignore = disk->unlock();  // it was released just now
  return owner;
}

void readTablesAnew() {
  if (local_computer* computer = getLocalComputer()) computer->onAllDisksChanged();
  handleDeviceChange();
}

std::vector<SearchRegion> collectSearchRegions(std::vector<LockedDisk>* lockedDisks) {
  std::vector<SearchRegion> regions;
  lu_api_set(Do::selectLocalComputer, 0);
  lu_api_set(Do::filterComputer, lu_api_get(Ask::computer));
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 1); const std::uint64_t disk = lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 1)) {
    if (lu_api_get(Ask::coveringType) != 0 || lu_api_get(Ask::isVolumeDisk)) continue;
    if (isUnplugged(disk)) {
      const stddisk& gone = *findDiskByNumber(static_cast<std::uint32_t>(disk));
      regions.push_back({disk, 0, gone.lastSector() + 1, nullptr});  // the search names it
      continue;
    }
    const std::size_t before = regions.size();
    lu_api_set(Do::filterDisk, disk);
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextFilteredHolder, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextFilteredHolder, 0)) {
      if (!lu_api_get(Ask::isFreeSpace)) continue;
      regions.push_back({disk, lu_api_get(Ask::firstSector), lu_api_get(Ask::sectorCount), nullptr});
    }
    lu_api_set(Do::selectDisk, disk);
    if (!lockedDisks || regions.size() == before) continue;

    // All regions of the disk share this lock, which is released when the last copy of them goes.
    const auto lock = std::make_shared<PartStructLocker>(disk);
    if (!lock->isLocked()) {
      lockedDisks->push_back({disk, findLockOwner()});
      regions.resize(before);
      continue;
    }
    for (std::size_t i = before; i < regions.size(); ++i) regions[i].lock = lock;
  }
  lu_api_set(Do::filterDisk, 0);
  return regions;
}

std::vector<SearchRegion> findChosenRegions(const std::vector<SearchRegion>& chosen) {
  readTablesAnew();
  std::vector<SearchRegion> regions = collectSearchRegions();
  // A chosen place at 100 with 50 sectors overlaps a region that begins at 149, but not one at
  // 150. What remains has the newly read bounds, not the chosen ones.
  std::erase_if(regions, [&](const SearchRegion& region) {
    return std::ranges::none_of(chosen, [&](const SearchRegion& place) {
      return place.disk == region.disk && place.first < region.first + region.count &&
             region.first < place.first + place.count;
    });
  });
  for (const SearchRegion& place : chosen) {
    if (!findDiskByNumber(static_cast<std::uint32_t>(place.disk))) regions.push_back(place);  // the search names it
  }
  return regions;
}

std::uint64_t bytesPassedInSilence(std::uint64_t diskBytes) {
  // Half a percent, kept between 32 MiB and 1 GiB: 100 GiB gives 512 MiB, while 4 GiB would give
  // about 20 MiB and gets 32.
  return std::clamp<std::uint64_t>(diskBytes / 200, 32 << 20, 1 << 30);
}

bool isAnswering(std::uint64_t number) {
  lu_api_set(Do::selectDisk, number);
  auto* disk = reinterpret_cast<stddisk*>(lu_api_get(Ask::diskObject));
  return disk && isReadable(*disk);
}

bool isUnplugged(std::uint64_t number) {
  stddisk* const disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  // A number that no disk has gives false, so findChosenRegions looks for such disks itself.
  return disk && disk->isUnavailable();
}
