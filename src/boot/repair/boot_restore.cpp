/*
 * Carries the boot repairs around a commit: prepare records the computers and loader activations
 * beforehand, and restore compares the workspace with that record afterwards. For each selected
 * computer the firmware's entries are repaired first, then the table of repairs runs in its fixed
 * order. All of them share one context and add to one report, so a later repair works on what
 * earlier ones have already changed.
 */
#include "boot/repair/boot_restore.h"

#include <algorithm>

#include "boot/firmware/boot_variable_repair.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/repair/former_records.h"
#include "boot/repair/repairs.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

/// In the order in which they run, once the firmware's entries have followed their partitions.
constexpr void (*repairs[])(RepairRun&) = {
    fixBootMenusOfComputer,
    restoreChangedPartitions,  // for what no menu starts even now
    restoreMbrBootCode,
    retargetLinuxSystems,  // before a loader is copied
    makeRecreatedEspsStart,
    recoverMakerLoader,
    repairRegistries,
    // These change nothing.
    reportWindowsThatCantStart,
    reportErasedLinuxLoaders,
    noteLostBiosBootPartitions,
};

std::vector<ComputerId> identifiersOf(const WorkspacePtr& workspace) {
  std::vector<ComputerId> identifiers;
  for (const ComputerPtr& computer : all(workspace ? workspace->getComputers() : nullptr)) {
    if (ComputerId identifier = computer->getIdentifier()) identifiers.push_back(std::move(identifier));
  }
  return identifiers;
}

/// Before any entry is added: that one might double an entry which only has to follow.
void repairFirmwareEntries(RepairRun& run) {
  // Skipped also when none of the computer's disks belongs to the firmware.
  if (!run.mayChange() || std::ranges::none_of(all(run.computer->getDisks()), belongsToFirmware)) return;
  run.change(catalogueTexts[Text::computerAsSystem], Text::changedFirmwareMenu, nullptr, [&] {
    BootVariableRepair variables(run.context);
    // A failure here is only traced, so the entries are still repaired.
    traceFailure(variables.recordBootOptionNumbers());
    const Common::Error error = variables.fixBootVariablesOfChangedPartitions();
    return Repair{error, variables.hasChanged()};
  });
}

void repairComputer(RepairRun run) {
  const TraceScope scope("Restore bootability %s", describeComputer(run.computer).c_str());
  repairFirmwareEntries(run);
  for (const auto repair : repairs) {
    // Caught inside the loop, so a repair that throws a Common::Error becomes a trouble in the
    // report and the next ones still run.
    try {
      repair(run);
    } catch (const Common::Error& error) {
      run.reportTrouble(catalogueTexts[Text::computerAsSystem], error);
    }
  }
}

class boot_restore_impl final : public boot_restore {
 public:
  using boot_restore::prepare;
  using boot_restore::restore;

  void prepare(const WorkspacePtr& workspace, const std::vector<ComputerId>& sources, const std::vector<PitId>& pits,
               const std::vector<ComputerId>& targets) override {
    // Sources and targets are simply joined; snapshotAllComputers passes the same list as both, so
    // an identifier may occur twice.
    std::vector<ComputerId> computers = sources;
    computers.insert(computers.end(), targets.begin(), targets.end());
    snapshot_ = makeOfflineComputersWorkspace(workspace, computers, pits);
    loaderActivations_ = recordLoaderActivations(workspace);
  }

  BootReport restore(const WorkspacePtr& workspace, const std::vector<ComputerId>& computers,
                     const std::vector<PartitionPair>& pairs, const CommitFacts& facts) override {
    workspace->saveSelection();
    workspace->setEngineFlag187();
    // The former records are added to the context's pairs before any computer is repaired, because
    // the repairs follow partitions through this context.
    RestoreContext context{snapshot_, workspace, pairs, loaderActivations_, facts.leftOut, facts.unfinishedDisks};
    addFormerRecords(facts.survey.claims, snapshot_, context.partitionPairs);

    BootReport report;
    // Damage found by the survey goes in first and so stands ahead of the troubles that the
    // repairs report.
    for (const Damage& damage : facts.survey.damages) addTrouble(report, damage.system, damage.reason);
    for (const ComputerPtr& computer : all(workspace->getComputers())) {
      if (computer->isArchive() || !computerInIdentifierList(computer, computers)) continue;
      repairComputer({context, computer, facts.done, report});
    }
    // Gives back the selection saved at the start, once the last computer is done.
    workspace->restoreSelection();
    return report;
  }

 private:
  // Made from no workspace and no computers, so that restore has a snapshot to pass on even if
  // prepare wasn't called.
  SnapshotPtr snapshot_ = makeOfflineComputersWorkspace(nullptr, {}, {});
  std::vector<LoaderActivation> loaderActivations_;
};

}  // namespace

void boot_restore::snapshotAllComputers(const WorkspacePtr& workspace, const std::vector<PitId>& pits) {
  const std::vector<ComputerId> computers = identifiersOf(workspace);
  prepare(workspace, computers, pits, computers);
}

BootReport boot_restore::restore(const WorkspacePtr& workspace) {
  // The identifiers are read anew, so this covers the computers that the workspace has now, with
  // no pairs given.
  return restore(workspace, identifiersOf(workspace), {});
}

std::shared_ptr<boot_restore> createBootRestore() { return std::make_shared<boot_restore_impl>(); }

}  // namespace kel
