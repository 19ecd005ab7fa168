/*
 * Marks the clusters of each chain as taken while it walks the tree from the root, and notes the
 * last cluster of a chain where the table calls it free. What such a file still lacks is at first
 * only noted too. It is checked after the walk, since until then a cluster behind a chain may turn
 * out to be another file's.
 */
#include "fsdrivers/fat/marks.h"

#include "common/rounding.h"
#include "fsdrivers/fat/fat_handler.h"
#include "fsdrivers/fat/slots.h"

using ClusterRun = FATDriver::ClusterRun;

std::vector<ClusterRun> findUnmarked(FATDriver& driver) {
  std::vector<ClusterRun> unmarked, rests;
  std::vector<bool> isTaken(driver.geometry().endCluster());
  const auto take = [&](std::uint32_t firstCluster, std::uint32_t size = 0) {
    auto missing = static_cast<std::uint32_t>(Common::divideUp(size, driver.geometry().clusterBytes()));
    for (ClusterRun run{.next = firstCluster}; driver.table().GetRun(run);) {
      for (std::uint32_t cluster = run.first; cluster < run.end; ++cluster) {
        // Also stops a chain that runs back into itself, and a directory that lies below itself:
        // its clusters are taken before it is walked.
        if (isTaken[cluster]) throw FileCorrupt();
        isTaken[cluster] = true;
      }
      missing -= std::min(missing, run.count());
      if (run.next != FATDriver::FATHandler::free) continue;
      // With clusters of 4096 bytes a file of 10000 needs 3. If its chain is cluster 5 alone, {5,
      // 6} goes to unmarked and, with 2 missing, {6, 8} to rests.
      unmarked.push_back({run.end - 1, run.end});
      if (missing != 0) rests.push_back({run.end, run.end + missing});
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
      take(cluster, entry.isDirectory() ? 0 : entry.size.value());
      if (!entry.isDirectory()) continue;
      // With cluster 0 Slots would read the fixed root instead.
      if (!driver.geometry().isCluster(cluster)) throw FileCorrupt();
      directories.push_back(cluster);
    }
  }

  // Nobody knows that it is the file's, so it isn't joined to it. But where all that the file lacks is free right
  // behind it, no other file gets that.
  const auto isFree = [&](std::uint32_t cluster) {
    return !isTaken[cluster] && driver.table().GetEntry(cluster) == FATDriver::FATHandler::free;
  };
  for (const ClusterRun& rest : rests) {
    if (rest.end > isTaken.size()) continue;
    std::uint32_t cluster = rest.first;
    while (cluster < rest.end && isFree(cluster)) ++cluster;
    if (cluster < rest.end) continue;
    std::fill(isTaken.begin() + rest.first, isTaken.begin() + rest.end, true);
    unmarked.push_back(rest);
  }
  return unmarked;
}
