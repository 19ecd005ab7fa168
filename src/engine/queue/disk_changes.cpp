/*
 * Decides whether a disk or a range of its sectors may be overwritten, and takes a disk's layout
 * apart in the model and, in direct mode, on the medium. The checks share three lists in the
 * engine state: partitions copied incompletely, places moved from incompletely, and remains tied
 * to a volume. lockPartitions consults them for a disk that is to be written over, while takeApart
 * doesn't, so its callers must have settled that before. Removal goes from partitions to volumes
 * to the layout, and then to the structures on the medium.
 */
#include "engine/queue/disk_changes.h"

#include <algorithm>
#include <array>

#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/letters.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "engine/queue/apply_operation.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/failed_sectors.h"
#include "fdisk/format/whole_disk_member.h"
#include "resizer/errors.h"
#include "texts/engine_errors.h"

using Common::Error;

bool mayChange(EngineState& state, const stddisk& disk) {
  // Leaves lastError untouched here, whereas a disk that can't be changed sets a new one.
  if (state.staysRefused()) return false;
  if (disk.isWritable() && getWholeDiskKind(disk) == 0 && disk.getRootHolder()) return true;
  state.lastError = engineFailure(EngineError::notWritable, {}, &disk);
  return false;
}

void reportUnwritten(EngineState& state, const stddisk& disk, const Error& cause) {
  const std::array said = {EngineError::wipeFailed, EngineError::diskStartNotRestored, EngineError::fileSystemFailed};
  // These three codes already say what happened to the disk, so they pass unwrapped. An ok cause
  // passes too and leaves lastError ok.
  const bool isSaid = cause.ok() || std::ranges::count(said, cause.code()) != 0;
  state.lastError = isSaid ? cause : engineFailure(EngineError::diskNotChanged, cause, &disk);
}

Error wipeFailure(const Error& cause, const stddisk& disk) {
  Error error = engineFailure(EngineError::wipeFailed, cause, &disk);
  return Fdisk::isRestWritten(cause) ? error.setField(resizer::allIsWrittenField, std::int64_t{1}) : error;
}

void noteUnseenTables() {
  // Has to come before the loop, because what is still pending afterwards is what asks for a
  // restart.
  completePendingDiskOps();
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    if (disk->pendingOperation) disk->getComputer()->restartRequired = true;
  }
}

static Error refuseLossOn(const stddisk* disk) {
  return engineFailureSaying(Text::originalStillNeeded, EngineError::operationFailed, disk);
}

Error checkUnneeded(const EngineState& state, const holder& partition) {
  // A copied partition is known by its id, a moved one by its old sectors, so both have to be
  // looked up.
  if (state.incompletelyCopied.contains(partition.getId())) return refuseLossOn(partition.getDisk());
  return checkUnneeded(state, *partition.getDisk(), partition.first, partition.count);
}

Error checkUnneeded(const EngineState& state, const stddisk& disk, std::uint64_t first, std::uint64_t count) {
  const bool isNeeded = std::ranges::any_of(state.incompletelyMoved, [&](const VolumeExtent& old) {
    return old.diskId == disk.getNumber() && rangesOverlap(old.first, old.count, first, count);
  });
  if (isNeeded) return refuseLossOn(&disk);
  // Whoever gives up the volume itself has no use for them.
  const bool hasRemains = std::ranges::any_of(state.remains, [&](const EngineState::Remains& remains) {
    // Remains count as needed when the range hits them but misses their volume's first sector.
    // With a volume at 1000 and remains at 5000 to 5099, giving up 4000 to 5999 is refused, but
    // giving up 0 to 5999 passes.
    return remains.place.diskId == disk.getNumber() && !rangesOverlap(remains.volume, 1, first, count) &&
           rangesOverlap(remains.place.first, remains.place.count, first, count);
  });
  return hasRemains ? engineFailureSaying(Text::remainsStillNeeded, EngineError::operationFailed, &disk) : Error();
}

void forgetRemains(EngineState& state, const stddisk& disk, std::uint64_t first, std::uint64_t count) {
  std::erase_if(state.remains, [&](const EngineState::Remains& remains) {
    // Goes by where the volume starts, not by where the remains lie.
    return remains.place.diskId == disk.getNumber() && rangesOverlap(remains.volume, 1, first, count);
  });
}

void forgetSoundRemains(EngineState& state) {
  std::erase_if(state.remains, [&](const EngineState::Remains& remains) {
    const stddisk* disk = findDiskByNumber(remains.place.diskId);
    const holder* volume = disk ? disk->holders.head : nullptr;
    while (volume && !(volume->isPartition() && volume->first == remains.volume)) volume = volume->link.next;
    const VolumeRecord* record = volume ? state.volumeRecords.known(*disk, remains.volume) : nullptr;
    // Remains go when no partition starts at that sector any more, or when its last known check
    // found no error. A volume that is unchecked, or whose check failed, keeps them.
    return !volume || (record && record->checked && record->checked->error.ok());
  });
}

Error checkAllUnneeded(const EngineState& state) {
  if (state.incompletelyCopied.empty() && state.incompletelyMoved.empty()) return {};
  return engineFailureSaying(Text::originalMayBeNeeded, EngineError::operationFailed, nullptr);
}

/// Volumes may have only some of their pieces there.
static bool isNeeded(const stddisk& disk) {
  const auto isPiece = [&](const VolumeExtent& extent) { return extent.diskId == disk.getNumber(); };
  return std::ranges::any_of(engineState().incompletelyCopied, [&](std::uint32_t id) {
    const holder* partition = findHolderById(id);
    // An id that no longer leads to a partition doesn't hold the disk back.
    return partition && (partition->getDisk() == &disk || std::ranges::any_of(partition->getExtents(), isPiece));
  });
}

Error lockPartitions(stddisk& disk, bool isWrittenOver, bool direct) {
  const Error refusal = engineFailure(EngineError::volumeNotLocked, {}, &disk);
  bool isRefused = false;
  if (!lockDiskVolumes(disk, volumeLockWrite, isRefused, false, 0)) return refusal;
  // Without direct the loop has nothing to visit, so just the locking above and the checks below
  // count.
  for (const holder* item = direct ? disk.holders.head : nullptr; item; item = item->link.next) {
    if (!item->isPartition()) continue;
    // A deferred lock isn't held yet, so it counts as a refusal even when nothing is written over.
    const bool isPutOff = item->volume && item->volume->lockState & volumeLockDeferred;
    if (isPutOff || (isWrittenOver && !isOursAlone(*item))) return refusal;
  }
  if (!isWrittenOver) return {};
  // The last argument is a count: with 999 as the last sector, 1000 sectors are checked from 0 on.
  return isNeeded(disk) ? refuseLossOn(&disk) : checkUnneeded(engineState(), disk, 0, disk.lastSector() + 1);
}

std::unique_ptr<HolderSnapshot> snapshotOf(const holder* table) {
  return table ? std::make_unique<HolderSnapshot>(*table, nullptr) : nullptr;
}

std::uint64_t findMemberMark(stddisk& disk) {
  Medium medium(disk);
  // Turns a byte offset into a sector number; 0 means that the disk is no member.
  return Fdisk::Format::isWholeDiskMember(medium) ? Fdisk::Format::memberPlace / disk.sectorSize() : 0;
}

holder* lastPartition(const stddisk& disk) {
  holder* item = disk.holders.tail;
  while (item && !item->isPartition()) item = item->link.previous;
  return item;
}

static Error deletePartitions(stddisk& disk, bool direct) {
  Error error;
  // Looks up the last partition anew each round, since removal changes the list. The first failure
  // ends the loop and leaves the partitions before it in place.
  while (holder* partition = error.ok() ? lastPartition(disk) : nullptr) {
    returnHolderLetter(*partition);
    error = partition->removeSelf(direct ? std::uint32_t{removeWritesTable} : 0);
  }
  return error;
}

/// A volume that loses one of its pieces is none any more.
static void dropVolumesOn(const stddisk& disk) {
  const auto isPiece = [&](const VolumeExtent& extent) { return extent.diskId == disk.getNumber(); };
  for (holder* item = nextHolder(nullptr, disk.getComputer()); item;) {
    // Moves on to the next holder before this one may be taken out of the list.
    holder& volume = *std::exchange(item, nextHolder(item, disk.getComputer()));
    // The volume's holder belongs to a dynamic volume disk, so its extents have to tell whether a
    // piece lies here.
    if (!volume.getDisk()->isDynamicVolumeDisk() || !std::ranges::any_of(volume.getExtents(), isPiece)) continue;
    holderListRemove(volume.getDisk()->holders, &volume);
  }
}

static Error eraseStructure(stddisk& disk, bool clearsStart, std::uint32_t passes) {
  Medium medium(disk);
  // First, so that no system goes on using a member whose data has changed.
  Error error = Fdisk::Format::endWholeDiskMember(medium);
  if (error.ok()) error = Fdisk::Format::Gpt::eraseHeaders(medium);
  // Wiping the disk goes over what couldn't be read, too.
  if (clearsStart && (error.ok() || passes)) error = wipeSectors(disk, 0, reachOfBootRecords(disk), 1);
  if (passes) {
    // Starts at sector 1, leaving sector 0 to the steps before. It runs even after they failed,
    // and its result replaces theirs.
    error = wipeSectors(
        disk, 1, disk.lastSector(), passes, [](std::uint32_t percent) { Engine::callNotifyHook(percent, 100); },
        &engineState().cancelRequested);
    if (error.failed()) error = wipeFailure(error, disk);
  }
  return error;
}

Error takeApart(stddisk& disk, bool direct, bool clearsStart, std::uint32_t passes,
                std::unique_ptr<SavedLayout>& saved) {
  // A partition that can't be removed ends it here, with volumes and layout still untouched.
  if (Error error = deletePartitions(disk, direct); error.failed()) return error;
  dropVolumesOn(disk);
  Error error = detachDiskLayout(disk, saved, direct);
  // When wiping was asked for, a layout that couldn't be detached doesn't stop it, and the result
  // of the erasing is what the caller gets.
  return direct && (error.ok() || passes) ? eraseStructure(disk, clearsStart, passes) : error;
}
