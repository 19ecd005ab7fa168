/*
 * Decides when two finds are one system, and appends only new ones to the run. Type and name don't
 * count, so a system found twice keeps what its first detector recorded.
 */
#include "boot/detection/detection_run.h"

#include "boot/files/texts.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"

namespace kel {

bool sameOs(const os_info& a, const os_info& b) {
  return samePartition(a.getBootPartition(), b.getBootPartition()) &&
         samePartition(a.getSystemPartition(), b.getSystemPartition()) && a.getSystemRoot() == b.getSystemRoot();
}

void addOs(DetectionRun& run, OsPtr system) {
  if (std::ranges::any_of(run.systems, [&](const OsPtr& known) { return sameOs(*system, *known); })) return;
  trace("New OS added - %s", narrowBytes(system->getName()).c_str());
  run.systems.push_back(std::move(system));
}

}  // namespace kel
