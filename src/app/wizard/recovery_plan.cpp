/*
 * Reads names and queued changes from the engine and turns them into plain data. One walk over
 * disks and partitions serves both naming functions: readPartitionNames takes the names of the
 * moment, and findRenamings sets such a map against the names by table. readRecoveryPlan surveys
 * the queue, checks that it still covers the queued finds, then asks about one disk after another.
 * Much of this goes through the engine's selection, so a query answers for whatever was selected
 * last.
 */
#include "app/wizard/recovery_plan.h"

#include <functional>
#include <set>

#include "app/recovery/recovery_queue.h"
#include "boot/survey/survey.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "operations/engine_text.h"
#include "operations/operation_texts.h"
#include "operations/partition_name.h"
#include "operations/selection_guard.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// Of the partitions that are in the tables, by where they begin.
static PartitionNames nameAllPartitions(const std::function<Processor::String()>& nameSelected) {
  const LuProcessor::SelectionGuard guard;
  PartitionNames names;
  lu_api_set(Do::selectDisk, 0);
  // Disk number 0 stands for no disk: selecting it starts the walk at the front, and reading it
  // back ends the walk.
  for (lu_api_set(Do::nextDisk, 0); const std::uint64_t disk = lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
      if (lu_api_get(Ask::isPartition)) names[{disk, lu_api_get(Ask::firstSector)}] = nameSelected().toWString();
    }
    // These names come from the number whichever function was passed in, and they replace a name
    // that the walk above gave for the same place.
    for (const auto& [first, number] : numberTypelessPartitions(*findDiskByNumber(static_cast<std::uint32_t>(disk))))
      names[{disk, first}] = LuProcessor::getLinuxNameFor(number).toWString();
  }
  return names;
}

PartitionNames readPartitionNames() {
  return nameAllPartitions([] { return LuProcessor::getPartitionName(LuProcessor::PartitionNameLinux); });
}

std::vector<Renaming> findRenamings(const PartitionNames& before) {
  const LuProcessor::SelectionGuard guard;
  std::vector<Renaming> renamings;
  const auto nameByTable = [] { return LuProcessor::getLinuxNameFor(LuProcessor::getLinuxNumber()); };
  for (const auto& [place, name] : nameAllPartitions(nameByTable)) {
    const auto old = before.find(place);
    // A place that is new in the tables wasn't renamed. With sda5 at a place before and sda6 there
    // now, the pair goes into the list.
    if (old == before.end() || old->second == name) continue;
    // The walk is over by now, so the partition has to be selected again before its label can be
    // read.
    lu_api_set(Do::selectDisk, place.first);
    lu_api_set(Do::selectHolderAtSector, place.second);
    renamings.push_back({old->second, name, LuProcessor::engineText(Ask::label).toWString()});
  }
  return renamings;
}

RecoveryPlan readRecoveryPlan(const std::vector<FoundPartition>& finds) {
  // A multiset, as its size must count finds and not disks: queued finds on disks 1, 1 and 2 need
  // at least three operations, and with two left the plan stays empty.
  std::multiset<std::uint64_t> disks;
  for (const FoundPartition& find : finds) {
    if (find.state == FoundPartition::queued) disks.insert(find.disk);
  }
  const kel::Survey survey = kel::surveyQueuedPartitions();  // first, for it may give partitions other numbers
  const auto operations = LuProcessor::describeQueuedOperations();
  if (operations.size() < disks.size()) return {};

  RecoveryPlan plan{
      .systems = survey.systems, .stoppedByGpt = survey.stoppedByGpt, .diskWithEmptyGpt = survey.diskWithEmptyGpt};
  for (const LuProcessor::OperationTextLine& operation : operations) {
    plan.operations.push_back(operation.line.toWString());
  }
  const std::set written(disks.begin(), disks.end());
  plan.unreadStartBytes = countUnreadStartBytes(written);
  for (const std::uint64_t disk : written) {
    lu_api_set(Do::selectDisk, disk);
    const Common::WString name = LuProcessor::getDiskName().toWString();
    if (lu_api_get(Ask::lacksTable)) plan.newTables.push_back({name, becomesGpt(disk)});
    if (isStartUnread(disk)) plan.unreadStarts.push_back({name, lu_api_get(Ask::lacksTable) == 0});
    if (tableReplacesForeignBytes(disk)) plan.foreignBytes.push_back(name);
    if (isTableCopyElsewhere(disk)) plan.copiesElsewhere.push_back(name);
    const auto sectorSize = static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize));
    for (const auto& [first, end] : findPlacesLeftOut(disk)) plan.missing.push_back({name, first, end, sectorSize});
  }
  return plan;
}
