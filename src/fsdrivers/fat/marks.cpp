#include "fsdrivers/fat/marks.h"

#include "fsdrivers/fat/fat_handler.h"
#include "fsdrivers/fat/slots.h"

std::vector<std::uint32_t> findUnmarked(FATDriver& driver) {
  std::vector<std::uint32_t> unmarked;
  std::vector<bool> isTaken(driver.geometry().endCluster());
  const auto take = [&](std::uint32_t firstCluster) {
    for (FATDriver::ClusterRun run{.next = firstCluster}; driver.table().GetRun(run);) {
      for (std::uint32_t cluster = run.first; cluster < run.end; ++cluster) {
        if (isTaken[cluster]) throw FileCorrupt();
        isTaken[cluster] = true;
      }
      if (run.next == FATDriver::FATHandler::free) unmarked.push_back(run.end - 1);
    }
  };

  const std::uint32_t root = driver.geometry().rootCluster;
  take(root);
  for (std::vector<std::uint32_t> directories{root}; !directories.empty();) {
    const FATDriver::Slots slots(driver, directories.back());
    directories.pop_back();
    for (const FATDriver::Slots::Entry& entry : slots.all()) {
      if (entry.name[0] == entry.deleted || entry.name[0] == '.' || entry.attributes & entry.label) continue;
      const std::uint32_t cluster = entry.cluster(driver.geometry().isFat32());
      take(cluster);
      if (!entry.isDirectory()) continue;
      if (!driver.geometry().isCluster(cluster)) throw FileCorrupt();
      directories.push_back(cluster);
    }
  }
  return unmarked;
}
