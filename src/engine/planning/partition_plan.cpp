#include "engine/planning/partition_plan.h"

#include "common/trace.h"
#include "engine/bridge/create_dynamic_volume.h"
#include "engine/engine_errors.h"
#include "engine/model/computer.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"
#include "engine/model/table_io.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/operation_letters.h"
#include "engine/planning/virt_fs.h"

using Common::Error;

PartitionPlan planOfEntry(const holder& partition) {
  PartitionPlan plan;
  plan.partition = partition.getId();
  const EntryType type = takeHolderIdentity(partition, nullptr);
  const bool isPrimary = partition.isPrimary();
  plan.placement = {getHolderDiskNumber(&partition), partition.first, partition.count, isPrimary,
                    isPrimary ? partition.first : partition.parent->first};
  plan.placement.mbrType = type.mbrType;
  plan.gptType = type.gptType;
  plan.isActive = partition.isActive();
  plan.hiddenValue = static_cast<std::uint8_t>(partition.getEntryValue());
  plan.letter = partition.getLiveLetter();
  return plan;
}

static holder* findPartition(std::uint32_t id) { return id ? findHolderById(id) : nullptr; }

/// The partition is there, but the system doesn't see it yet.
static void noteUnseen(stddisk& disk, const Error& reason) {
  if (reason.ok()) return;
  traceText(3, reason);
  disk.getComputer()->restartRequired = true;
}

// An entry that stays.

static bool staysInEntry(const holder& partition, const Placement& place) {
  if (getHolderDiskNumber(&partition) != place.disk || partition.isPrimary() != place.isPrimary) return false;
  return place.isPrimary || canKeepTable(partition, place.start, place.tableStart, place.length);
}

/// Whether the entry says what is planned, but for the place.
static bool isAsPlanned(const holder& partition, const PartitionPlan& plan, const Common::Guid& gptType) {
  const Common::Guid* own = partition.getGptTypeGuid();
  const bool hasType = own ? *own == gptType : partition.getTypeByte() == plan.placement.mbrType;
  return hasType && partition.getEntryValue() == plan.hiddenValue && (partition.isActive() || !plan.isActive) &&
         (!plan.slot || *plan.slot == partition.entryIndex);
}

static Error setAttributes(TablePartitionHolder& partition, const PartitionPlan& plan) {
  if (plan.isActive) partition.planActiveInNewGpt();
  if (!partition.isActive() && plan.isActive) {
    if (Error error = partition.makeActive(false); error.failed()) return error;
  }
  const Error refusal = partition.setHiddenValue(plan.hiddenValue, false);
  if (refusal.failed() && plan.needsHiding) return refusal;
  stddisk& disk = *partition.getDisk();
  return updateLbaPartitionTypes(*disk.getComputer(), &disk, false);
}

/// Writes the table only if something in it has changed.
static Error changeEntry(TablePartitionHolder& partition, const PartitionPlan& plan, bool hasChanged, bool direct) {
  const Placement& place = plan.placement;
  stddisk& disk = *partition.getDisk();
  const Common::Guid gptType = plan.gptType.isZero() ? mbrTypeToGptTypeGuid(place.mbrType) : plan.gptType;
  // What its entry says already is to hold in a GPT that the disk may get instead, too.
  if (plan.slot == partition.entryIndex) std::ignore = partition.moveEntry(*plan.slot, false);
  if (plan.isActive) partition.planActiveInNewGpt();
  const bool moves = partition.first != place.start;
  if (!hasChanged && !moves && partition.count == place.length && isAsPlanned(partition, plan, gptType)) return {};

  // The system lets go of the old place when the table is written, unless we hold it.
  if (direct && moves && partition.volume) traceText(3, partition.volume->deleteVolume());
  Error error = partition.relocate(place.start, place.length, false);
  if (error.ok()) error = partition.setHiddenValue(0, false);  // not every type can be hidden
  if (error.ok()) error = partition.setPartitionType(gptType, place.mbrType, false);
  if (error.ok() && plan.slot) error = partition.moveEntry(*plan.slot, false);
  if (error.ok()) error = setAttributes(partition, plan);
  if (error.ok() && direct) error = finishTableChange(disk, true);
  if (error.failed()) return error;
  if (moves) {
    noteUnseen(disk, partition.attachVolume(direct, nullptr, plan.letter));
  } else if (direct && partition.volume) {
    traceText(3, partition.volume->extendVolume(place.length));
  }
  return {};
}

// A new entry.

/// What a partition that leaves its table takes along besides the plan.
struct Belongings {
  std::uint32_t secondId = 0;
  std::optional<GptIdentity> gpt;
};

static Belongings belongingsOf(const holder* partition) {
  if (!partition) return {};
  Belongings own{partition->getSecondId(), {}};
  const Common::Guid* unique = partition->getGuid();
  if (unique) own.gpt = GptIdentity{*unique, partition->getName(), partition->getGptAttributes()};
  return own;
}

static Error completeEntry(holder& created, const PartitionPlan& plan, const Belongings& own) {
  if (!created.getDisk()->hasPartitionTable()) return {};
  auto& partition = static_cast<TablePartitionHolder&>(created);
  Error error;
  if (own.gpt) partition.takeIdentity(*own.gpt);
  if (plan.slot && plan.needsItsSlot && partition.isPrimary()) error = partition.moveEntry(*plan.slot, false);
  return error.ok() ? setAttributes(partition, plan) : error;
}

static holder* addEntry(stddisk& disk, const PartitionPlan& plan, const Belongings& own, bool direct, Error& reason) {
  const Placement& place = plan.placement;
  CreateRequest request;
  request.letter = plan.letter;
  request.primary = place.isPrimary;
  request.value102 = plan.slot.value_or(anySlot);
  request.gptSlot = plan.slot;
  request.mbrType = place.mbrType;
  request.typeGuid = plan.gptType;
  request.isNew = true;
  request.complete = [&](holder& created) {
    // In the commit it was settled by the replay, which may have come to a GPT since.
    const bool isSettled = direct || (plan.made != 0 && disk.getLayout().gpt());
    if (!isSettled && created.isPrimary() != place.isPrimary) {
      return Common::ErrorRecord::create(EngineError::notCreated);
    }
    return completeEntry(created, plan, own);
  };
  // Only a new partition uses up an id, and a commit gives it that of the replay, by which later commands know it. They
  // may come this way at another time.
  const std::uint32_t nextId = holderIds().rewindableNext;
  const std::uint64_t tableStart = place.isPrimary ? place.start : place.tableStart;
  holder* created = createPartitionFromRequest(place.start, tableStart, place.length, disk, request, direct, &reason);
  if (!created) return nullptr;
  noteUnseen(disk, std::exchange(reason, {}));
  created->setSecondId(own.secondId);
  created->setFlagA(plan.copyLetter);
  if (plan.partition == 0 && plan.made == 0) return created;
  created->setId(plan.partition ? plan.partition : plan.made);
  holderIds().rewindableNext = plan.partition ? nextId : std::max(nextId, plan.made);
  return created;
}

// A new volume.

/// Of the kind of its source, if that finds room. Another one takes the room of one disk after the other.
static holder* addVolume(stddisk& group, const PartitionPlan& plan, bool direct, Error& reason) {
  const holder* model = findPartition(plan.source);
  for (holder* item = group.holders.head; item && !model; item = item->link.next) {
    if (item->isFreeSpace()) model = item;
  }
  if (!model) {
    reason = Common::ErrorRecord::create(EngineError::doesNotFit);
    return nullptr;
  }
  Fdisk::Old::DynamicVolumeRequest request;
  if (direct) {
    request.holderId = plan.made;
    holderIds().rewindableNext = std::max(holderIds().rewindableNext, plan.made);
  }
  request.letter = plan.letter;
  holder* created = Fdisk::Old::createDynamicVolume(direct, *model, request, plan.placement.length, group, reason);
  if (created) created->setFlagA(plan.copyLetter);
  return created;
}

// The whole change.

/// In the model. Its volume is given up now, for the system to let go of it when the table is written.
static void takeOut(holder& partition, bool direct) {
  stddisk& disk = *partition.getDisk();
  traceText(3, partition.removeSelf(direct ? std::uint32_t{removeDeletesVolume} : 0));
  if (MbrTableHolder* root = direct ? disk.getMbrTableHolder() : nullptr) root->writeChangedOnesLast();
}

bool dropEmptyExtended(const PartitionPlan& plan) {
  stddisk& disk = *findDiskByNumber(plan.placement.disk);
  const holder* partition = findPartition(plan.partition);
  const bool staysThere = partition && partition->getDisk() == &disk && partition->first == plan.placement.start;
  if (!plan.placement.isPrimary || staysThere) return false;
  MbrTableHolder::Entry* extended = findEmptyExtended(disk, plan.placement.start);
  if (!extended) return false;
  *extended = {};
  disk.getMbrTableHolder()->markChanged();
  return true;
}

static holder* placeInTable(stddisk& disk, const PartitionPlan& plan, const std::vector<holder*>& gone, bool direct,
                            Error& reason) {
  if (disk.isDynamicVolumeDisk()) return addVolume(disk, plan, direct, reason);
  holder* partition = findPartition(plan.partition);
  for (holder* other : gone) takeOut(*other, direct);
  dropEmptyExtended(plan);
  if (partition && staysInEntry(*partition, plan.placement)) {
    reason = changeEntry(static_cast<TablePartitionHolder&>(*partition), plan, !gone.empty(), direct);
    return reason.ok() ? partition : nullptr;
  }
  const Belongings own = belongingsOf(partition);
  if (partition && partition->getDisk() == &disk) takeOut(*partition, direct);
  return addEntry(disk, plan, own, direct, reason);
}

holder* placeOperation(const PartitionPlan& plan, bool direct, Error& reason) {
  stddisk& disk = *findDiskByNumber(plan.placement.disk);
  std::vector<holder*> goneHere, goneElsewhere;
  for (const std::uint32_t id : {plan.replaced, plan.absorbsSecond ? plan.second : 0, plan.partition}) {
    holder* partition = findPartition(id);
    if (partition && partition->getDisk() != &disk) goneElsewhere.push_back(partition);
    if (partition && partition->getDisk() == &disk && id != plan.partition) goneHere.push_back(partition);
  }
  // What fills a disk without a table has no entry, and stays the same partition whatever it holds.
  holder* whole = disk.hasPartitionTable() ? nullptr : findPartition(plan.replaced ? plan.replaced : plan.partition);
  holder* placed = whole && whole->getDisk() == &disk ? whole : placeInTable(disk, plan, goneHere, direct, reason);
  if (placed && plan.needsHiding) ruleOutGptIfHidden(*placed);
  const std::uint32_t flags = direct ? removeWritesTable | removeDeletesVolume : 0;
  for (holder* partition : goneElsewhere) {
    if (!placed || reason.failed()) return nullptr;
    if (direct && partition->volume) traceText(3, partition->volume->deleteVolume());
    reason = partition->removeSelf(flags);
  }
  if (placed && reason.ok() && placed->getLiveLetter() != plan.letter) {
    reason = giveLetter(*placed, plan.letter, direct);
  }
  return reason.ok() ? placed : nullptr;
}
