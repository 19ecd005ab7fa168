// The engine over disk images, with finds to be restored.
#pragma once

#include <cstdlib>
#include <string>

#include "app/recovery/recovery_queue.h"
#include "app/recovery/undelete_class.h"
#include "engine/lu_api.h"
#include "support/volume.h"

/// The engine with its computer open, on the disks that are given as SALVADEX_DISKS takes them.
class OpenEngine {
 public:
  explicit OpenEngine(const std::string& disks, std::uint32_t flags = engineStartsWithoutDisks) {
    setenv("SALVADEX_DISKS", disks.c_str(), 1);
    lu_api_startup();
    startEngineModel(flags);
    lu_api_set(EngineCommand::openLocalComputer, 0);
  }
  ~OpenEngine() {
    shutdownEngineModel();
    setenv("SALVADEX_DISKS", "", 1);
  }
  OpenEngine(const OpenEngine&) = delete;
  OpenEngine& operator=(const OpenEngine&) = delete;

  /// Finds everything that was lost, and queues it.
  std::vector<FoundPartition> queueLostPartitions() {
    undelete_class search;
    search.regions = collectSearchRegions();
    search.startSearch();
    while (search.searchStep()) {
    }
    queueChosenPartitions(search.finds);
    return search.finds;
  }
};

/// Writes a volume's sectors to a place on the disk.
inline void putVolume(DiskImage& disk, Volume&& volume, std::uint64_t place) {
  for (std::uint64_t next = volume.nextWritten(0); next < volume.sectors(); next = volume.nextWritten(next + 1)) {
    disk.setSector(place + next, volume.sector(next));
  }
}

/// The name by which the engine speaks of the image.
inline std::string nameOf(const DiskImage& disk) { return disk.path().substr(disk.path().rfind('/') + 1); }
