/*
 * Asks the sources about the queued partitions of each computer and gives the engine what they
 * find as the former tables of its disks. All of it works on the one engine state, so the order is
 * fixed: first the queue without former tables, then the sources, then the new tables, then the
 * queue once more. Only after that can it be told which systems a GPT stops, because the tables
 * may have changed the layouts.
 */
#include "boot/survey/survey.h"

#include <algorithm>

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/survey/evidence_sources.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "common/quote_for_shell.h"
#include "engine/command_codes.h"
#include "engine/model/model.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"

namespace kel {
namespace {

/// The surer sources first.
constexpr void (*sources[])(Evidence&) = {
    surveyWindows,
    surveyEfiSystemPartitions,
    surveyGrub,
    surveyLinuxFiles,
};

void replayQueue() {
  discardDescription(engineState());
  applyJournal(engineState());
}

/// As the disks would be without an earlier survey, whose values would pass for those of a table.
void showQueueAsItIs() {
  bool wasSurveyed = false;
  // Has to be read before the tables are forgotten. Only if one of them held something is the
  // description discarded and built anew; otherwise it is enough to apply the journal.
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) wasSurveyed |= disk->former != FormerTable();
  forgetFormerTables();
  wasSurveyed ? replayQueue() : applyJournal(engineState());
}

std::vector<PartitionPtr> findQueued(const ComputerPtr& computer) {
  std::vector<PartitionPtr> finds;
  for (const OperationRecord& record : engineState().operationRecords) {
    if (record.kind != EngineCommand::setPlacementMode || !record.after) continue;
    // An identifier that leads to no partition on this computer is passed over, so each computer
    // gets only its own finds.
    const PartitionId id = engineViews().createPartitionIdentifier(record.after->id);
    if (PartitionPtr find = findPartitionOnComputer(computer, id)) finds.push_back(std::move(find));
  }
  return finds;
}

bool keepsEntriesOfLostGpt(const stddisk& disk) {
  // Goes by the saved layout, not by the planned one, in which the finds may already have slots.
  const GptTableHolder* gpt = disk.getLayout(savedLayout).gpt();
  return gpt && std::ranges::any_of(gpt->table->slots, &GptSlot::inUse);
}

/// Its path for a terminal, if so.
Common::WString pathIfGptWasEmpty(const stddisk& disk) {
  const DiskLayout& saved = disk.getLayout(savedLayout);
  const bool wasEmpty = saved.gpt() && saved.state.origin == TableOrigin::disk && !keepsEntriesOfLostGpt(disk);
  return wasEmpty ? Common::fromUtf8(quoteForShell(disk.getPath())) : Common::WString();
}

void tellEngine(const Evidence& evidence) {
  for (const DiskPtr& view : all(evidence.computer()->getDisks())) {
    if (!evidence.isWritten(view)) continue;
    stddisk& disk = *findDiskByNumber(engineNumberOf(view->getIdentifier()));
    disk.former = evidence.settle(view);
    // With entries in use in the saved GPT, a former GUID is dropped even if settle found it free.
    // The signature and the entries remain as settled.
    if (keepsEntriesOfLostGpt(disk)) disk.former.guid.reset();
  }
}

void collect(Evidence& evidence) {
  const TraceScope scope("Survey %s", describeComputer(evidence.computer()).c_str());
  const auto noQuestions = makeFdiskErrorCallBackPreserver();
  for (const auto source : sources) {
    // Caught inside the loop, so that a source which fails keeps the claims it has made and the
    // next ones still run.
    try {
      source(evidence);
    } catch (const Common::Error& error) {
      traceFailure(error);
    }
  }
}

/// Once the disks are as they will be: what was found may give one an MBR after all.
void tellStopped(const std::vector<StoppedSystem>& stopped, Survey& survey) {
  for (const StoppedSystem& system : stopped) {
    const stddisk& disk = *findDiskByNumber(engineNumberOf(system.disk->getIdentifier()));
    const bool hasGpt = disk.getLayout().gpt() != nullptr;
    std::vector<Common::WString>& names = hasGpt ? survey.stoppedByGpt : survey.systems;
    if (hasGpt) {
      const Common::WString path = pathIfGptWasEmpty(disk);
      // Keeps a path only while all systems stopped so far share it. Paths A, A, B give A, A and
      // then nothing, and a further A doesn't bring it back, since names is no longer empty. The
      // name must therefore be added after this.
      survey.diskWithEmptyGpt = names.empty() || survey.diskWithEmptyGpt == path ? path : Common::WString();
    }
    if (std::ranges::count(names, system.name) == 0) names.push_back(system.name);
  }
}

}  // namespace

Survey surveyQueuedPartitions() {
  showQueueAsItIs();
  Survey survey;
  std::vector<StoppedSystem> stopped;
  std::vector<Common::WString> withoutLoader;
  for (const ComputerPtr& computer : all(makeEngineWorkspace()->getComputers())) {
    Evidence evidence(computer, findQueued(computer));
    if (evidence.finds().empty()) continue;
    collect(evidence);
    tellEngine(evidence);
    survey.systems.insert(survey.systems.end(), evidence.systems().begin(), evidence.systems().end());
    stopped.insert(stopped.end(), evidence.stoppedByGpt().begin(), evidence.stoppedByGpt().end());
    withoutLoader.insert(withoutLoader.end(), evidence.withoutLoader().begin(), evidence.withoutLoader().end());
    survey.claims.insert(survey.claims.end(), evidence.claims().begin(), evidence.claims().end());
    survey.damages.insert(survey.damages.end(), evidence.damages().begin(), evidence.damages().end());
  }
  // Applies the queue again now that tellEngine has set the former tables for all computers;
  // tellStopped reads the layouts that come of it.
  replayQueue();
  tellStopped(stopped, survey);
  // Has to follow tellStopped, which can itself add a Linux without a loader to the systems when
  // its disk ends up without a GPT.
  std::erase_if(survey.systems,
                [&](const Common::WString& name) { return std::ranges::count(withoutLoader, name) != 0; });
  return survey;
}

}  // namespace kel
