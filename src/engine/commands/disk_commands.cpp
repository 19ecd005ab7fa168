// Commands that change a whole disk.
#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "engine/queue/apply_operation.h"
#include "engine/queue/disk_changes.h"
#include "engine/queue/disk_copy.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/buffer.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/kept_write.h"
#include "resizer/errors.h"
#include "texts/engine_errors.h"

namespace Code = EngineCommand;
using Common::Error;

// The table.

static void rewriteTable(EngineState& state, CommandCall&) {
  stddisk& disk = currentDisk(state);
  if (!mayChange(state, disk)) return;
  if (!disk.hasPartitionTable() || disk.getLayout().state.origin == TableOrigin::planned) {
    state.lastError = engineFailure(EngineError::noTable, {}, &disk);
    return;
  }
  if (state.directMode) {
    Engine::callEventHook(Code::rewriteTable);
    reportUnwritten(state, disk, disk.rewritePartitionTable(true));
  } else if (state.isReplaying) {
    const holder* table = disk.getRootHolder();
    addOperationRecord(state.operationRecords, Code::rewriteTable, snapshotOf(table), snapshotOf(table));
  }
}

// Emptying a disk.

/// The flags are those of the new layout.
static Error replaceLayout(stddisk& disk, std::uint32_t style, std::uint32_t passes, bool clearsStart,
                           std::uint32_t flags) {
  const bool direct = flags & newLayoutMarksChanged;
  const bool isBlank = !lastPartition(disk) && disk.getSignature() == 0;
  std::unique_ptr<SavedLayout> saved;
  Error error = takeApart(disk, direct, clearsStart, passes, saved);
  if (error.failed() && lastPartition(disk)) return error;
  // The system takes a blank disk into use its own way first. Whatever comes of that, our table follows.
  if (direct && error.ok() && isBlank && style != layoutRaw) traceText(3, disk.initializeDrive(style));
  // A disk that wasn't wiped to its end gets its table all the same.
  const Error lacksTable = initialiseDiskLayout(style, disk, std::move(saved), flags);
  return lacksTable.failed() && (error.ok() || resizer::isAllWritten(error)) ? lacksTable : error;
}

static std::uint32_t styleFor(const stddisk& disk) {
  constexpr std::uint64_t mbrLimit = 0xFFFFFFFF;
  const std::uint32_t style = disk.getLayoutStyle();
  if (style != layoutRaw) return style;
  return disk.lastSector() > mbrLimit ? layoutGpt : layoutMbr;
}

static void emptyDisk(EngineState& state, std::uint32_t style, std::uint32_t passes) {
  stddisk& disk = currentDisk(state);
  std::uint32_t flags = state.directMode ? std::uint32_t{newLayoutMarksChanged} : 0;
  if (state.callerValue(Code::setFlag74)) flags |= newLayoutWithoutReserved;
  state.callerValues.erase({Code::setFlag74, 0});  // it holds for one disk
  if (!mayChange(state, disk)) return;
  // One that takes a partition from here must not be put off until the disk is empty.
  if (state.operation && (state.operation->made || state.operation->disk == disk.getNumber())) endOperation(state);
  if (state.trialMode) return;
  state.lastError = lockPartitions(disk, true, state.directMode);
  if (state.lastError.failed()) return;
  std::unique_ptr<HolderSnapshot> before = state.isReplaying ? snapshotOf(disk.getRootHolder()) : nullptr;
  if (state.directMode) Engine::callEventHook(Code::cleanDisk);
  state.selectHolder(nullptr);
  const bool clearsStart = style == layoutRaw || disk.getLayoutStyle() == layoutRaw;
  const std::uint64_t cleared = passes ? disk.lastSector() + 1 : clearsStart ? reachOfBootRecords(disk) : 0;
  const Error error = replaceLayout(disk, style, passes, clearsStart, flags);
  if (state.directMode) state.volumeRecords.removeVolumeRecordsOverlapping(disk, 0, cleared);
  state.noteOverwritten(disk, 0, cleared);
  reportUnwritten(state, disk, error);
  if (state.isReplaying && error.ok()) {
    addOperationRecord(state.operationRecords, passes ? Code::cleanDisk : Code::initialiseDisk, std::move(before),
                       snapshotOf(disk.getRootHolder()), disk.lastSector(), passes ? passes : style);
  }
}

static void cleanDisk(EngineState& state, CommandCall& call) {
  emptyDisk(state, styleFor(currentDisk(state)), call.number());
}

static void initialiseDisk(EngineState& state, CommandCall& call) {
  const std::uint32_t style = call.number() ? call.number() : styleFor(currentDisk(state));
  if (style == layoutRaw || style == layoutMbr || style == layoutGpt) return emptyDisk(state, style, 0);
  state.lastError = engineFailure(EngineError::notSupported);
}

// Dynamic disks.

/// Beside the mark of an old RAID the core takes an empty table for no table.
static Error joinGroup(stddisk& disk, std::uint32_t value, const Common::Guid& group) {
  Medium medium(disk);
  if (lastPartition(disk) || !Fdisk::Format::isWholeDiskMember(medium)) return disk.assignToDiskGroup(value, group);
  const std::uint64_t place = Fdisk::Format::memberPlace / disk.sectorSize();
  Fdisk::AlignedBuffer superblock(disk.sectorSize());
  if (Error error = medium.readExactly(place, superblock.data(), 1); error.failed()) return error;
  Error error = Fdisk::Format::endWholeDiskMember(medium);
  if (error.ok()) error = disk.assignToDiskGroup(value, group);
  if (error.ok()) return error;
  // The RAID may be in use after all, under the table of an earlier life.
  const bool isBack = Fdisk::writeKept(medium, place, superblock.data(), 1).ok();
  if (isBack || Fdisk::Format::isWholeDiskMember(medium)) return error;
  return engineFailureSaying(Text::raidMarkLost, EngineError::groupNotJoined, &disk).setCause(error);
}

/// The rest of the queue can't change its partitions any more: they become volumes.
static void showAsDynamic(stddisk& disk) {
  constexpr std::uint32_t dynamicType = 0x42;
  std::unique_ptr<SavedLayout> saved;
  traceText(3, detachDiskLayout(disk, saved, false));
  traceText(3, initialiseDiskLayout(layoutUnsupported, disk, std::move(saved), 0));
  disk.getLayout().state.coveringType = dynamicType;
}

static void assignDiskGroup(EngineState& state, CommandCall& call) {
  constexpr std::uint64_t sectorsOfDatabase = 4096;
  stddisk& disk = currentDisk(state);
  if (state.trialMode || !mayChange(state, disk)) return;
  if (state.operation) endOperation(state);
  const holder* table = disk.getMbrTableHolder();
  if (!table) {
    state.lastError = engineFailure(EngineError::noTable, {}, &disk);
  } else if (!state.directMode && isLeftByMember(disk)) {
    state.lastError = engineFailure(EngineError::mayBeInRaid, {}, &disk);
  } else if (!state.directMode) {
    if (state.isReplaying) {
      state.commitNeeds |= commitMakesDynamicDisk;
      addOperationRecord(state.operationRecords, call.code, snapshotOf(table), snapshotOf(table), sectorsOfDatabase,
                         call.number());
    }
    state.selectHolder(nullptr);
    showAsDynamic(disk);
  } else {
    Engine::callEventHook(call.code);
    if (state.generatedGuid.isZero()) Common::Guid::createRandom(state.generatedGuid);
    const Error refusal = joinGroup(disk, call.number(), state.generatedGuid);
    if (refusal.failed()) state.lastError = engineFailure(EngineError::groupNotJoined, refusal, &disk);
    // The rest of the commit must not write the old table again.
    traceText(1, readDiskAgain(disk, false));
    rescanDisk(disk);
    disk.stateWord |= diskWasReplaced;
    disk.getComputer()->onDiskSetChanged();
  }
}

// Boot code, and what it loads from the sectors before the first partition.

/// The sectors that belong to no table and no partition.
static std::uint64_t startAreaOf(const stddisk& disk) {
  constexpr std::uint64_t largest = 256 << 10;
  std::uint64_t sectors = std::min(largest / disk.sectorSize(), disk.lastSector() + 1);
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (!item->isRootTable() && !item->isFreeSpace()) sectors = std::min(sectors, item->first);
  }
  return sectors;
}

/// Without an observer nobody mends the systems on the copy, which know their disk by the source's signature.
static std::uint32_t signatureModeFor(const EngineState& state, std::uint32_t code, const stddisk& from,
                                      const stddisk& to) {
  enum : std::uint32_t { keepsOwn = 0, takesSources = 2, getsNew = 4 };
  if (code == Code::copyStartAreaOnly) return keepsOwn;
  if (code == Code::copyStartAreaAndSignature) return takesSources;
  if (code == Code::copyStartAreaWithNewSignature) return getsNew;
  return from.getSignature() == to.getSignature() ? keepsOwn : state.commitHasObserver ? getsNew : takesSources;
}

/// How many sectors can be copied. What an archive doesn't hold would be read as zeros.
static std::uint64_t commonStartOf(const stddisk& source, const stddisk& from, const stddisk& to) {
  const std::uint64_t both = std::min(startAreaOf(from), startAreaOf(to));
  return isArchiveDisk(&source) ? std::min(both, getArchiveStartLength(source)) : both;
}

static Error copySectors(stddisk& from, stddisk& to, std::uint32_t signatureMode, std::uint64_t count) {
  std::byte* const sector = getSharedSectorBuffer();
  Error first = from.transfer(IoOp::Read, 0, sector, 1);
  if (first.ok()) {
    const std::uint32_t withBootRecord = from.hasAdvancedBootRecord() ? 0 : 1;
    if (!writeDiskLayout(sector, to, signatureMode | withBootRecord, 0)) {
      first = Common::ErrorRecord::create(EngineError::diskNotChanged);
    }
  }
  const std::uint64_t ofMember = findMemberMark(from);
  for (std::uint64_t number = 1; number < count; ++number) {
    if (number == ofMember) continue;
    // What can't be read is left as it is.
    Error error = from.transfer(IoOp::Read, number, sector, 1);
    if (error.ok()) error = to.transfer(IoOp::Write, number, sector, 1);
    keepFirst(first, std::move(error));
  }
  return first;
}

/// Some disks keep the types of hidden partitions in their boot code.
static bool wouldLoseTypes(const stddisk& from, stddisk& to) {
  const auto& types = to.getAdvancedBootRecord().storedTypes;
  return !from.hasAdvancedBootRecord() && std::ranges::any_of(types, [](std::uint8_t type) { return type != 0; });
}

/// Why the engine takes nothing over from the source, which may be gone.
static Error findObstacle(const stddisk* source, bool hasTable, const stddisk& to) {
  if (!source) return engineFailure(EngineError::noSourceDisk);
  const auto refuse = [&](TextId reason) { return engineFailureSaying(reason, EngineError::noSourceDisk, source); };
  if (!hasTable) return refuse(Text::noPartitionTable);
  return source->sectorSize() == to.sectorSize() ? Error() : refuse(Text::diskHasOtherSectors);
}

static void copyDiskStart(EngineState& state, CommandCall& call) {
  stddisk& to = currentDisk(state);
  stddisk* source = findDiskByNumber(call.number());
  stddisk* from = getSourceView(source);
  if (!mayChange(state, to)) return;
  if (state.operation) endOperation(state);  // the area may end where it has put a partition
  const auto hasMbr = [](const stddisk& disk) {
    const LayoutState& layout = disk.getLayout().state;
    return disk.getMbrTableHolder() && layout.origin != TableOrigin::planned;
  };
  if (!hasMbr(to)) {
    state.lastError = engineFailure(EngineError::noTable, {}, &to);
  } else if (from == &to) {
    state.lastError = engineFailureSaying(Text::diskIsItsSource, EngineError::noSourceDisk, &to);
  } else if (Error obstacle = findObstacle(from, from && hasMbr(*from), to); obstacle.failed()) {
    state.lastError = std::move(obstacle);
  } else if (wouldLoseTypes(*from, to) || startAreaOf(to) == 0) {
    state.lastError = engineFailure(EngineError::notSupported);
  } else if (state.directMode) {
    Engine::callEventHook(Code::copyStartArea);
    const std::uint32_t signatureMode = signatureModeFor(state, call.code, *from, to);
    reportUnwritten(state, to, copySectors(*from, to, signatureMode, commonStartOf(*source, *from, to)));
    to.setDiskWord(getOriginOf(*source));
    refreshCoreComputer(*to.getComputer());
  } else if (state.isReplaying) {
    addOperationRecord(state.operationRecords, Code::copyStartArea, snapshotOf(source->getMbrTableHolder()),
                       snapshotOf(to.getMbrTableHolder()));
  }
}

/// Partitions that end at cylinders do so on their copies, too. The BIOS has a geometry of its own for its disks.
static void takeOverDiskGeometry(EngineState& state, CommandCall& call) {
  stddisk& to = currentDisk(state);
  const stddisk* from = findDiskByNumber(call.number());
  if (!mayChange(state, to)) return;
  if (to.bios().isBiosDisk) {
    state.lastError = engineFailureSaying(Text::notSupported, EngineError::noDisk, &to);
  } else if (Error obstacle = findObstacle(from, from && from->hasPartitionTable(), to); obstacle.failed()) {
    state.lastError = std::move(obstacle);
  } else {
    takeOverGeometry(to, from->geometry());
  }
}

// Everything.

static void copyWholeDisk(EngineState& state, CommandCall& call) {
  stddisk& to = currentDisk(state);
  if (mayChange(state, to)) copyDisk(state, findDiskByNumber(call.number()), to, call.code);
}

static void refuseDisk(EngineState& state, CommandCall& call) {
  const bool isDisk = findDiskByNumber(call.number());
  state.lastError = engineFailure(isDisk ? EngineError::notSupported : EngineError::noDisk);
}

// What is known of its partitions.

static void refreshDiskVolumeInformation(EngineState& state, CommandCall& call) {
  const EarlierCancelAside aside(state);
  const stddisk& disk = currentDisk(state);
  Engine::resetProgress(state.volumeRecords.countStaleVolumeRecords(disk));
  for (const holder* item = disk.holders.head; item && !state.cancelRequested; item = item->link.next) {
    // The error hook hears of each that is damaged.
    if (item->isPartition()) std::ignore = refreshVirtFs(state.volumeRecords, *item, refreshOfManyVolumes);
  }
  Engine::resetProgress(0);
  call.answer = !state.cancelRequested;
}

std::span<const Command> diskCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::refused3, nothing, refuseDisk},
      {Code::rewriteTable, disk, rewriteTable},
      {Code::checkDisk, disk, refreshDiskVolumeInformation},
      {Code::cleanDisk, disk, cleanDisk},
      {Code::initialiseDisk, disk, initialiseDisk},
      {Code::makeDynamic, disk, assignDiskGroup},
      {Code::copyDisk, disk, copyWholeDisk},
      {Code::copyDiskAndSignature, disk, copyWholeDisk},
      {Code::copyDiskKeepingSignature, disk, copyWholeDisk},
      {Code::copyDiskWithNewSignature, disk, copyWholeDisk},
      {Code::takeOverGeometry, disk, takeOverDiskGeometry},
      {Code::copyStartArea, disk, copyDiskStart},
      {Code::copyStartAreaAndSignature, disk, copyDiskStart},
      {Code::copyStartAreaOnly, disk, copyDiskStart},
      {Code::copyStartAreaWithNewSignature, disk, copyDiskStart},
  };
  return commands;
}
