#include "engine/planning/partition_plan.h"

#include "common/trace.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"
#include "engine/model/vol_handler.h"
#include "engine/queue/commit.h"
#include "engine/state/adv_boot_ext.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "resizer/driver.h"

using Common::Error;

// The table.

static CreateRequest requestFor(const PartitionPlan& plan) {
  constexpr std::uint8_t anySlot = 4;
  CreateRequest request;
  request.primary = plan.placement.isPrimary;
  request.value102 = plan.slot.value_or(anySlot);
  request.gptSlot = plan.slot;
  request.mbrType = plan.placement.mbrType;
  request.typeGuid = plan.gptType;
  request.isNew = true;
  return request;
}

/// Makes one after the other of the changes, until one fails. In direct mode that leaves none of the disk's holders.
static holder* setAttributes(holder& partition, const PartitionPlan& plan, bool direct, Error& reason) {
  stddisk& disk = *partition.getDisk();
  if (plan.slot && partition.isPrimary()) reason = partition.moveEntry(*plan.slot, direct);
  if (reason.ok() && plan.isActive && partition.isPrimary()) reason = partition.makeActive(direct);
  if (reason.ok() && plan.hiddenValue) reason = partition.setHiddenValue(plan.hiddenValue, direct);
  if (reason.ok()) reason = updateLbaPartitionTypes(*disk.getComputer(), &disk, direct);
  return reason.ok() ? &partition : nullptr;
}

static void takeOut(std::uint32_t id, bool direct) {
  holder* partition = id ? findHolderById(id) : nullptr;
  // Its volume is given up now, for the system to let go of it when the table is written.
  if (partition) traceText(3, partition->removeSelf(direct ? std::uint32_t{removeDeletesVolume} : 0));
}

holder* putIntoTable(const PartitionPlan& plan, bool direct, Error& reason) {
  const Placement& place = plan.placement;
  stddisk& disk = *findDiskByNumber(place.disk);
  auto* partition = plan.partition ? dynamic_cast<TablePartitionHolder*>(findHolderById(plan.partition)) : nullptr;
  const bool staysInEntry = partition && partition->getDisk() == &disk && partition->first == place.start &&
                            partition->isPrimary() == place.isPrimary;
  if (staysInEntry) {
    if (partition->count != place.length) reason = partition->resize(place.length, direct);
    if (reason.failed()) return nullptr;
    if (direct && partition->volume) traceText(3, partition->volume->extendVolume(place.length));
    return partition;
  }

  if (direct && partition && partition->parent->isRootTable() && !place.isPrimary) {
    disk.getMbrTableHolder(0)->isWrittenLast = true;
  }
  takeOut(plan.replaced, direct);
  takeOut(plan.partition, direct);
  const std::uint64_t tableStart = place.isPrimary ? place.start : place.tableStart;
  holder* created =
      createPartitionFromRequest(place.start, tableStart, place.length, disk, requestFor(plan), direct, &reason);
  if (!created) return nullptr;
  if (reason.failed()) {
    traceText(3, reason);
    disk.getComputer()->restartRequired = true;  // the partition is there, but the system doesn't see it yet
    reason = {};
  }
  // On the disk it was settled by the replay, which may have come to another kind of table since.
  if (!direct && created->isPrimary() != place.isPrimary) {
    reason = Common::ErrorRecord::create(EngineError::notCreated);
    return nullptr;
  }
  if (plan.partition) created->setId(plan.partition);
  return setAttributes(*created, plan, direct, reason);
}

// The disk.

Error overwrite(stddisk& disk, std::uint64_t first, std::uint64_t count, const std::function<Error()>& write) {
  adv_boot_ext noteOnBootDisk(BootNoteOn::bootDisk), noteOnDisk(BootNoteOn::ownDisk);
  noteOnBootDisk.locate(disk, first, count);
  noteOnDisk.locate(disk, first, count);
  Error error = write();
  if (error.ok()) error = noteOnBootDisk.disable();
  return error.ok() ? noteOnDisk.disable() : error;
}

static Error format(const EngineState& state, stddisk& disk, const PartitionPlan& plan) {
  const Placement& place = plan.placement;
  PartitionParameters destination;
  initDiskExtent(destination, &disk, place.start, place.length);
  destination.cancelFlag = &state.cancelRequested;
  return overwrite(disk, place.start, place.length,
                   [&] { return resizer::FormatDestination(destination, plan.options); });
}

/// What it changes must be there still, and no program may use it.
static Error lockChanged(const PartitionPlan& plan, const stddisk& disk) {
  for (const std::uint32_t id : {plan.partition, plan.replaced}) {
    if (id == 0) continue;
    holder* partition = findHolderById(id);
    if (!partition) return engineFailure(EngineError::noPartition);
    if (!partition->lockVolume(volumeLockWrite, false)) return engineFailure(EngineError::volumeNotLocked, {}, &disk);
  }
  return {};
}

Error carryOut(EngineState& state, const PartitionPlan& plan) {
  const Placement& place = plan.placement;
  stddisk* disk = findDiskByNumber(place.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  if (!disk->isWritable()) return engineFailure(EngineError::notWritable, {}, disk);
  Error error = lockChanged(plan, *disk);
  if (error.failed()) return error;
  Engine::callEventHook(plan.kind);
  const holder* before = plan.partition ? findHolderById(plan.partition) : nullptr;
  const PartitionParameters* known = before ? state.volumeRecords.of(*before) : nullptr;
  const PartitionParameters contents = known ? *known : PartitionParameters();
  const bool changesKind = before && before->isPrimary() != place.isPrimary;

  state.selectHolder(nullptr);
  if (plan.isFormatted) error = format(state, *disk, plan);
  if (error.failed()) return engineFailure(EngineError::diskNotChanged, error, disk);
  holder* partition = putIntoTable(plan, true, error);
  state.volumeRecords.forget(*disk, place.start, place.length);
  if (!partition) return engineFailure(EngineError::tableNotChanged, error, disk);
  state.selectHolder(partition);
  if (plan.isFormatted || !changesKind || contents.type == resizer::FSType::none) return {};
  error = correctBootRecord(contents, *partition);
  return error.failed() ? engineFailure(EngineError::bootRecordFailed, error, disk) : Error();
}
