#include "engine/planning/partition_planning.h"

#include <algorithm>

#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/planning/partition_plan.h"
#include "engine/planning/virt_fs.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/gpt_types.h"
#include "resizer/driver.h"
#include "resizer/errors.h"

using Common::Error;
namespace FSType = resizer::FSType;

// What the partition holds.

/// Members of a RAID may keep its description behind the file system.
static bool isRaidMember(const holder& partition) {
  constexpr std::uint8_t linuxRaid = 0xFD;
  const Common::Guid* gptType = partition.getGptTypeGuid();
  return gptType ? *gptType == Fdisk::GptType::linuxRaid : partition.getTypeByte() == linuxRaid;
}

/// Of a file system that nobody knows, every sector counts.
static PartitionParameters contentsOf(const VolumeRecords& records, const holder& partition) {
  const PartitionParameters* known = records.of(partition);
  const bool isKnown = known && known->type != FSType::none && known->error.ok() && !isRaidMember(partition);
  PartitionParameters contents = isKnown ? *known : PartitionParameters();
  initDiskExtent(contents, partition.getDisk(), partition.first, partition.count);
  const std::uint64_t size = std::max(contents.fileSystemSize, contents.bootSectorSize);
  contents.fileSystemSize = isKnown ? std::min(size, partition.count) : partition.count;
  return contents;
}

namespace {

/// What an operation is about, as it is before.
struct Involved {
  holder* partition = nullptr;  // changes
  holder* area = nullptr;       // gives its place
  KnownPlace known;             // of either
  bool keepsStart = false;
  PartitionParameters contents;
  std::uint32_t fileSystem = FSType::none;  // also of contents that can't be relied on

  void setInUse(bool inUse) const {
    for (holder* item : {partition, area}) {
      if (item) item->setInUse(inUse);
    }
  }
};

}  // namespace

static Involved findInvolved(const EngineState& state) {
  const PartitionOperation& operation = *state.operation;
  Involved found;
  if (operation.partition) found.partition = findHolderById(operation.partition);
  if (operation.area) found.area = findHolderById(operation.area);
  if (const holder* place = found.area ? found.area : found.partition) {
    getHolderExtent(*place, found.known.first, found.known.count);
    found.known.start = place->first;
    found.keepsStart = operation.start == found.known.first;
  }
  const holder* source = operation.source ? findHolderById(operation.source) : found.partition;
  if (!source || operation.replacesContents()) return found;
  found.contents = contentsOf(state.volumeRecords, *source);
  if (const PartitionParameters* known = state.volumeRecords.of(*source)) found.fileSystem = known->type;
  return found;
}

// What the resizer says.

static bool staysAsItIs(const PartitionOperation& operation, const Involved& involved) {
  const resizer::DestinationOptions& options = operation.options;
  const PartitionParameters& contents = involved.contents;
  return involved.partition && !involved.area && !operation.replacesContents() &&
         operation.start == involved.known.first && operation.length == involved.known.count &&
         (options.type == FSType::none || options.type == involved.fileSystem) &&
         (options.sectorsPerBlock == 0 || options.sectorsPerBlock == contents.sectorsPerBlock);
}

/// What would be there afterwards.
static Error calculate(const PartitionOperation& operation, const Involved& involved, stddisk& disk,
                       std::uint64_t start, std::uint64_t length, bool isSmallest, PartitionParameters& result) {
  resizer::DestinationOptions options = operation.options;
  options.minimumSize = isSmallest;
  initDiskExtent(result, &disk, start, length);
  const Error refusal = operation.replacesContents() ? resizer::CalculateDestination(result, options)
                                                     : resizer::CalculateCopy(result, involved.contents, options);
  return refusal.failed() ? engineFailure(EngineError::sizesUnknown, refusal, &disk) : Error();
}

/// How long a partition may be that begins there.
static Error findLimits(const PartitionOperation& operation, const Involved& involved, stddisk& disk,
                        std::uint64_t start, std::uint64_t room, SizeLimits& limits) {
  if (staysAsItIs(operation, involved)) {
    limits = {involved.partition->count, involved.partition->count};
    return {};
  }
  PartitionParameters smallest, largest;
  for (PartitionParameters* result : {&smallest, &largest}) {
    Error refusal = calculate(operation, involved, disk, start, room, result == &smallest, *result);
    if (refusal.failed()) return refusal;
  }
  // Mere sectors may have any number of others behind them.
  limits = {smallest.fileSystemSize, operation.options.type == FSType::none ? room : largest.fileSystemSize};
  return {};
}

// The plan.

static void describeEntry(const PartitionOperation& operation, const holder* partition, PartitionPlan& plan) {
  plan.slot = operation.slot;
  plan.isActive = operation.isActive;
  plan.hiddenValue = operation.hiddenValue;
  plan.gptType = isUsableGptTypeGuid(operation.gptType) ? operation.gptType : Common::Guid();
  if (partition) {
    plan.placement.mbrType = partition->getTypeByte();
    if (const Common::Guid* type = partition->getGptTypeGuid()) plan.gptType = *type;
    plan.isActive = partition->isActive();
    plan.hiddenValue = static_cast<std::uint8_t>(partition->getEntryValue());
    return;
  }
  constexpr std::uint8_t linuxData = 0x83;  // also for what has no file system yet
  PartitionParameters volume;
  volume.type = operation.options.type;
  const bool saysNothing = volume.type == FSType::none && operation.mbrType == 0 && plan.gptType.isZero();
  plan.placement.mbrType =
      saysNothing ? linuxData : chooseMbrPartitionType(&plan.gptType, operation.mbrType, volume, plan.placement.length);
}

/// Where it is wanted, or else the largest free areas first.
static std::vector<Extent> findAreas(const stddisk& disk, const WantedPlace& wanted, const Involved& involved) {
  const Extent range = involved.keepsStart ? Extent{involved.known.start, 1}
                                           : Extent{wanted.start, std::max<std::uint64_t>(wanted.length, 1)};
  std::vector<Extent> areas;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    const bool isWanted = range.first == 0 || rangesOverlap(item->first, item->count, range.first, range.count);
    if (item->isFreeSpace() && isWanted) areas.push_back({item->first, item->count});
  }
  if (range.first == 0) std::ranges::stable_sort(areas, std::greater(), &Extent::count);
  return areas;
}

/// Which kinds of partition to try in the area, the best first.
static std::vector<bool> kindsFor(const stddisk& disk, const Extent& area, std::optional<bool> isPrimary) {
  const bool isLogical = isInExtendedPartition(disk, area.first);
  if (isPrimary) return isLogical && *isPrimary ? std::vector<bool>() : std::vector{*isPrimary};
  if (isLogical) return {false};
  return disk.getLayoutStyle(0) == layoutGpt ? std::vector{true} : std::vector{true, false};
}

static void restoreModel(PartitionOperation& operation) {
  if (operation.before) operation.before->restore();
  operation.before.reset();
}

/// Null without a reason when the area has no room for it.
static holder* tryArea(PartitionOperation& operation, const Involved& involved, stddisk& disk, const Extent& area,
                       bool isPrimary, PartitionPlan& plan, Error& reason) {
  const AlignedRoom room(disk, area, isPrimary, chooseAlignment(operation.alignment, disk));
  const std::uint64_t start = involved.keepsStart ? involved.known.start : room.start();
  const std::uint64_t length = involved.keepsStart ? area.end() - start : room.maximum();
  if (length == 0) return nullptr;
  SizeLimits limits;
  reason = findLimits(operation, involved, disk, start, length, limits);
  if (reason.failed()) return nullptr;
  const std::optional<Placement> place = room.fit({operation.start, operation.length}, limits, involved.known);
  if (!place) return nullptr;
  PartitionParameters result;
  reason = calculate(operation, involved, disk, place->start, place->length, false, result);
  if (reason.failed()) return nullptr;

  plan.placement = *place;
  if (!isPrimary && place->tableStart >= place->start) plan.placement.tableStart = place->start - 1;
  describeEntry(operation, involved.partition, plan);
  const std::uint64_t tableSectors = place->start - place->tableStart;
  operation.freeStart = area.first;
  operation.freeCount = area.count;
  operation.minimumSize = limits.minimum + tableSectors;
  operation.maximumSize = limits.maximum + tableSectors;
  operation.before.emplace(disk);
  holder* made = putIntoTable(plan, false, reason);
  if (!made) restoreModel(operation);
  return made;
}

static holder* findPlace(PartitionOperation& operation, const Involved& involved, stddisk& disk, PartitionPlan& plan,
                         Error& reason) {
  involved.setInUse(true);
  const std::vector<Extent> areas = findAreas(disk, operation, involved);
  involved.setInUse(false);
  bool hasKind = areas.empty();
  for (const Extent& area : areas) {
    for (const bool isPrimary : kindsFor(disk, area, operation.isPrimary)) {
      hasKind = true;
      Error refusal;
      if (holder* made = tryArea(operation, involved, disk, area, isPrimary, plan, refusal)) return made;
      if (reason.ok()) reason = refusal;
    }
  }
  if (reason.code() == EngineError::sizesUnknown) return nullptr;
  const bool isTableFull = reason.failed() || !hasKind;
  reason = engineFailure(isTableFull ? EngineError::notCreated : EngineError::doesNotFit, reason);
  return nullptr;
}

/// What the partition will hold, for queries and for the summary.
static void describeContents(PartitionOperation& operation, const Involved& involved, holder& made) {
  PartitionParameters& contents = operation.found;
  contents = involved.contents;
  initDiskExtent(contents, made.getDisk(), made.first, made.count);
  if (!operation.replacesContents()) return;
  contents.type = operation.options.type;
  contents.fileSystemSize = made.count;
  if (operation.options.labelPresent) contents.label = operation.options.label;
  const auto future = boost::make_shared<virt_fs>(contents);
  future->isEmpty = true;
  made.setUserData(future);
}

/// There may be no room for more than there was.
static bool isUnchanged(const PartitionOperation& operation, const Involved& involved) {
  const holder* partition = involved.partition;
  const Placement& place = *operation.placement;
  return partition && !operation.replacesContents() && partition->first == place.start &&
         partition->count == place.length && partition->isPrimary() == place.isPrimary;
}

static Error plan(EngineState& state, PartitionPlan& plan) {
  PartitionOperation& operation = *state.operation;
  stddisk* disk = findDiskByNumber(operation.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  if (!disk->isWritable()) return engineFailure(EngineError::notWritable, {}, disk);
  if (!disk->hasPartitionTable()) return engineFailure(EngineError::noTable, {}, disk);
  const Involved involved = findInvolved(state);
  if (!involved.partition != !operation.partition || !involved.area != !operation.area) {
    return engineFailure(EngineError::noPartition);
  }
  if (involved.partition && involved.partition->getDisk() != disk) {
    return engineFailure(EngineError::sizesUnknown, resizer::ResizeImpossible(), disk);
  }
  if (staysAsItIs(operation, involved) && operation.isPrimary == involved.partition->isPrimary()) {
    const KnownPlace& known = involved.known;
    const std::uint64_t count = involved.partition->count;
    operation.placement = {operation.disk, known.start, count, *operation.isPrimary, known.first};
    return {};
  }

  if (state.isReplaying) {
    const auto describe = [&](const holder* item) {
      return item ? std::make_unique<HolderSnapshot>(*item, state.volumeRecords.of(*item)) : nullptr;
    };
    const bool isCopy = operation.source && !operation.replacesContents();
    operation.partitionBefore = describe(isCopy ? findHolderById(operation.source) : involved.partition);
    operation.areaBefore = describe(involved.area);
  }
  plan.kind = operation.kind;
  plan.partition = operation.partition;
  plan.replaced = operation.area;
  plan.isFormatted = operation.replacesContents();
  plan.options = operation.options;
  Error reason;
  holder* made = findPlace(operation, involved, *disk, plan, reason);
  if (!made) return reason;
  operation.placement = plan.placement;
  if (isUnchanged(operation, involved)) {
    restoreModel(operation);
    return {};
  }
  operation.made = made->getId();
  describeContents(operation, involved, *made);
  return {};
}

/// Evaluations before this one don't count any more.
static void noteOutcome(EngineState& state, const PartitionPlan& plan, const Error& error) {
  PartitionOperation& operation = *state.operation;
  if (!state.isReplaying) return;
  if (error.failed()) {
    operation.refusedBy.push_back(state.runningRecord);
    return;
  }
  for (JournalRecord* record : operation.refusedBy) record->refusal = {};
  operation.refusedBy.clear();
  if (operation.made == 0) return;
  operation.settledBy = state.runningRecord;
  operation.settledBy->plan = std::make_shared<PartitionPlan>(plan);
}

void takeBackPlan(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  if (operation.settledBy) operation.settledBy->plan.reset();
  operation.settledBy = nullptr;
  operation.made = 0;
  restoreModel(operation);
}

/// Commands that follow are about what the operation made, or is to change.
static void selectSubject(EngineState& state) {
  const PartitionOperation& operation = *state.operation;
  state.selectHolder(findHolderById(operation.made ? operation.made : operation.partition));
}

Error planPartition(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  if (state.directMode) {
    const std::shared_ptr<const PartitionPlan> settled = state.runningRecord->plan;
    if (!settled) {
      selectSubject(state);
      return {};
    }
    Error error = carryOut(state, *settled);
    if (const holder* made = state.currentHolder.get()) operation.made = made->getId();
    return error;
  }
  PartitionPlan settled;
  Error error = plan(state, settled);
  noteOutcome(state, settled, error);
  if (state.trialMode) {
    operation.made = 0;
    restoreModel(operation);
  } else {
    selectSubject(state);
  }
  return error;
}
