/*
 * Runs the whole repair of a computer's Linux systems in two walks. The first walk covers the
 * computer as built from the restored partitions and disks and handles loaders; the second also
 * has the remaining disks and handles systems, and then the loaders that it gathered. Both share
 * one FileRepair, so a menu saved in the first isn't rewritten in the second. A last pass takes
 * the files that neither walk led to.
 */
#include "boot/linux/retarget_computer.h"

#include <map>

#include "boot/detection/partition_helper.h"
#include "boot/linux/loader_activators.h"
#include "boot/linux/retarget_files.h"
#include "boot/linux_mapping/partitions_dispatcher.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "texts/grub.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using PartitionsByName = std::multimap<std::string, kel::PartitionPtr>;

PartitionsByName collectPartitionsByDeviceName(const kel::computer_info& computer) {
  PartitionsByName partitions;
  for (const kel::PartitionPtr& each : kel::partitionsOf(computer))
    partitions.emplace(kel::PartitionHelper(each).getDeviceName(), each);
  return partitions;
}

bool reportDuplicateDeviceNames(const PartitionsByName& partitions) {
  bool hasReported = false;
  // Jumps from one name to the next, so a name that three partitions share is reported once.
  // Nameless partitions are passed over, and so is a name whose first partition is swap.
  for (auto first = partitions.begin(); first != partitions.end(); first = partitions.upper_bound(first->first)) {
    const std::string& name = first->first;
    if (name.empty() || partitions.count(name) == 1 || kel::PartitionHelper(first->second).isSwap()) continue;
    kel::traceFailure(makeError(RetargetError::duplicateDeviceName, Text::deviceNameStandsTwice, {name}));
    hasReported = true;
  }
  return hasReported;
}

kel::ComputerPtr onlyComputer(PartitionsDispatcher& dispatcher) {
  constexpr std::uint32_t notExactlyOne = 1;
  const std::vector<kel::ComputerPtr> computers = kel::all(dispatcher.computers());
  // Both walks need a single computer; none or several end the repair with an error.
  if (computers.size() != 1) throw Common::ErrorRecord::create(notExactlyOne);
  return computers.front();
}

}  // namespace

Error retargetComputerSteps(const DiskPairs& disks, const PartitionPairs& partitions, kel::RepairRun& run) try {
  // Ambiguous names are only traced, and the repair goes on.
  if (reportDuplicateDeviceNames(collectPartitionsByDeviceName(*run.computer)))
    kel::traceFailure(makeError(RetargetError::duplicateDeviceName, Text::deviceNamesAreAmbiguous, {"0"}));

  const auto dispatcher = PartitionsDispatcher::create();
  for (const auto& [current, old] : partitions) dispatcher->dispatchPartition(current);
  // One that has given all its partitions away may still start the computer.
  for (const auto& [current, old] : disks) dispatcher->dispatchDisk(current);
  const LayoutMapping layouts = LayoutMapping::build(disks, partitions);
  const auto mapping = PartitionMapping::create(partitions);
  FileRepair files(*mapping, run);

  GrubActivator loaders(layouts, files, run);
  walkComputer(onlyComputer(*dispatcher), loaders);

  // Has to come after the first walk, which would otherwise meet these disks too.
  dispatcher->dispatchRemainingDisks();
  OSActivator systems(layouts, files, run);
  walkComputer(onlyComputer(*dispatcher), systems);
  // Waits for the end of the walk, when the list of loaders is complete.
  for (const kel::LoaderPtr& loader : systems.loaders()) systems.processLoader(loader);
  retargetRemainingFiles(files);
  return {};
} catch (const Error& error) {
  return makeError(RetargetError::retargetingFailed, Text::linuxWalkFailed).setCause(error);
}

Error retargetComputer(const DiskPairs& disks, const PartitionPairs& partitions, kel::RepairRun& run) {
  traceStep(Text::linuxRetargetingBegins);
  // The inner error stays as the cause, so the trace shows both the failed step and its outcome.
  if (const Error error = retargetComputerSteps(disks, partitions, run); error.failed())
    return makeError(RetargetError::computerNotRetargeted, Text::linuxNotRetargeted).setCause(error);
  traceStep(Text::linuxRetargetingEnds);
  return {};
}

}  // namespace RestoreAnywhere
