#include "engine/state/engine_state.h"

#include <algorithm>

#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"

EngineState& engineState() {
  static EngineState state;
  return state;
}

bool EngineState::staysRefused() {
  if (!runningRecord) return false;
  lastError = directMode ? runningRecord->refusal : runningRecord->answer;
  return lastError.failed();
}

void EngineState::selectComputer(const lu_computer* computer) {
  currentComputerNumber = computer ? computer->number : 0;
  archivePit = getArchivePitIndexOfComputer(computer);
}

void EngineState::selectDisk(const stddisk* disk) {
  currentDiskNumber = getDiskNumber(disk);
  if (disk && disk->getComputer()) currentComputerNumber = disk->getComputer()->number;
}

void EngineState::selectHolder(const holder* item) {
  currentHolder = item;
  if (item && item->getDisk()) selectDisk(item->getDisk());
}

CallersPlace EngineState::getPlace() const {
  CallersPlace place{currentComputerNumber, currentDiskNumber};
  const holder* current = currentHolder.get();
  if (!current) return place;
  place.partition = current->getId();
  if (place.partition == 0) {
    place.diskOfArea = getHolderDiskNumber(current);
    place.area = current->first + current->count / 2;
  }
  return place;
}

static const holder* findArea(std::uint32_t disk, std::uint64_t sector) {
  const stddisk* found = disk ? findDiskByNumber(disk) : nullptr;
  const holder* item = found ? found->holders.head : nullptr;
  while (item && (item->getId() || !rangesOverlap(item->first, item->count, sector, 1))) item = item->link.next;
  return item;
}

void EngineState::returnTo(const CallersPlace& place) {
  currentComputerNumber = place.computer;
  currentDiskNumber = place.disk;
  currentHolder = place.partition ? findHolderById(place.partition) : findArea(place.diskOfArea, place.area);
}

std::uint64_t EngineState::callerValue(std::uint32_t command, std::uint32_t object) const {
  const auto found = callerValues.find({command, object});
  return found == callerValues.end() ? 0 : found->second;
}

void EngineState::noteOverwritten(const stddisk& disk, std::uint64_t first, std::uint64_t count) {
  if (!trialMode) overwritten.push_back({disk.getNumber(), 0, first, count});
}

bool EngineState::isOverwritten(const stddisk& disk, std::uint64_t first, std::uint64_t count) const {
  return std::ranges::any_of(overwritten, [&](const VolumeExtent& extent) {
    return extent.diskId == disk.getNumber() && rangesOverlap(extent.first, extent.count, first, count);
  });
}

/// The volumes of a pseudo-disk lie in no place there. Their ids tell them apart.
static std::pair<std::uint64_t, std::uint64_t> sectorsOf(const holder& place) {
  const bool isVolume = place.getDisk()->isDynamicVolumeDisk();
  return isVolume ? std::pair<std::uint64_t, std::uint64_t>(place.getId(), 1) : std::pair(place.first, place.count);
}

void EngineState::noteOverwritten(const holder& place) {
  const auto [first, count] = sectorsOf(place);
  noteOverwritten(*place.getDisk(), first, count);
}

bool EngineState::isOverwritten(const holder& place) const {
  const auto [first, count] = sectorsOf(place);
  return isOverwritten(*place.getDisk(), first, count);
}

Common::Error EngineState::fixLbaPartitionTypes(stddisk& disk) const {
  return updateLbaPartitionTypes(*disk.getComputer(), &disk, directMode);
}

void EngineState::resetSelection() {
  currentDiskNumber = 0;
  currentHolder = {};
  selectComputer(getLocalComputer());
  operation.reset();
  overwritten.clear();
  customOperationValue = progressBytes = 0;
  fileReplacements.clear();
  for (const std::uint32_t flag : {EngineCommand::setFlag74, EngineCommand::setFlag79}) callerValues.erase({flag, 0});
  operationListMode = operationListShowNew = operationListShowThird = false;
  useVolumeRecord = locked = false;
  lastError = {};
}
