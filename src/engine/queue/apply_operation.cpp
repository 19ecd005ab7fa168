#include "engine/queue/apply_operation.h"

#include "common/catalogue.h"
#include "common/number.h"
#include "common/trace.h"
#include "engine/command_codes.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/operation_contents.h"
#include "engine/planning/partition_plan.h"
#include "engine/planning/volume_change.h"
#include "engine/queue/archived_contents.h"
#include "engine/queue/commit.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/adv_boot_ext.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/buffer.h"
#include "processor/message_format.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"
#include "texts/engine_errors.h"
#include "texts/moving.h"

using Common::Error;
namespace FSType = resizer::FSType;

Error overwrite(stddisk& disk, std::uint64_t first, std::uint64_t count, const std::function<Error()>& write) {
  adv_boot_ext noteOnBootDisk(BootNoteOn::bootDisk), noteOnDisk(BootNoteOn::ownDisk);
  noteOnBootDisk.locate(disk, first, count);
  noteOnDisk.locate(disk, first, count);
  Error error = write();
  if (error.ok()) error = noteOnBootDisk.disable();
  return error.ok() ? noteOnDisk.disable() : error;
}

static holder* findPartition(std::uint32_t id) { return id ? findHolderById(id) : nullptr; }

bool isOursAlone(const holder& partition) {
  vol_handler* volume = partition.volume.get();
  if (!volume || !volume->getNativeHandle()) return true;
  return vol_handler::isLockedNow(volume) && volume->lockVolumeMode1().ok();
}

std::uint32_t getOriginOf(const holder& partition) {
  const std::uint32_t first = getArchivePartitionArchive(partition) ? 0 : partition.getSecondId();
  return first ? first : partition.getId();
}

std::uint32_t getOriginOf(const stddisk& disk) {
  const std::uint32_t first = isArchiveDisk(&disk) ? 0 : disk.getDiskWord();
  return first ? first : disk.getNumber();
}

namespace {

/// One plan on its way to the disks. It knows partitions by their ids: a failed write leaves none of a disk's holders.
class OperationRun {
 public:
  OperationRun(EngineState& state, const PartitionPlan& plan, stddisk& disk)
      : state_(state), plan_(plan), place_(plan_.placement), disk_(disk) {}

  Error run();

 private:
  bool isAsSectors() const { return plan_.source && plan_.options.type == FSType::none; }
  /// The volume of a disk group that is written to, if it is one; 0 while that is still to be made.
  std::uint32_t volumeId() const { return plan_.replaced ? plan_.replaced : plan_.partition; }
  bool isAtSourcesStart() const {
    if (disk_.isDynamicVolumeDisk()) return plan_.source && plan_.source == volumeId();
    return plan_.source && source_.drive == &disk_ && source_.start == place_.start;
  }
  bool overlaps(const PartitionParameters& volume) const {
    return volume.drive && volume.drive == destination_.drive &&
           rangesOverlap(volume.start, volume.size, place_.start, place_.length);
  }
  std::vector<std::uint32_t> leaving() const;
  Error failure(TextId text, const Error& cause) const;

  Error findAndLock();
  PartitionParameters describeSource(const holder& partition);
  std::uint64_t findArchivedLoader() const;
  Error checkPlace() const;
  Error checkStart() const;
  bool growsWhileMounted() const;
  Error growWhileMounted();
  Error changeEntryAlone();

  bool isTableInTheWay(std::uint32_t id) const;
  bool moveTableAside(holder& partition);
  Error clearTablesAway();
  Error openVolume();
  Error growEntry();
  void restoreEntries();
  Error writeContents();
  Error giveUp(const Error& cause);
  Error moveContents();

  Error place();
  Error finish();
  void forgetVolumes();
  void noteRemains(const PartitionParameters& volume);

  EngineState& state_;
  PartitionPlan plan_;
  Placement& place_;
  stddisk& disk_;
  PartitionParameters source_, second_, destination_;
  std::vector<PartitionPlan> entriesBefore_;                           // of those that changed ahead of the contents
  std::vector<std::pair<std::uint32_t, std::uint64_t>> tablesBefore_;  // partition and sector of those that gave way
  std::uint32_t newVolume_ = 0;
  bool isDamaged_ = false;
  bool hasWritten_ = false;  // contents
  Error unsound_;            // all is written, but not as it was
  std::uint32_t made_ = 0;
};

std::vector<std::uint32_t> OperationRun::leaving() const {
  std::vector<std::uint32_t> ids = {plan_.replaced, plan_.absorbsSecond ? plan_.second : 0, plan_.partition};
  std::erase(ids, 0);
  return ids;
}

Error OperationRun::failure(TextId text, const Error& cause) const {
  Common::WString name;
  if (!disk_.getDeviceName(name)) name = catalogueTexts[Text::someDisk];
  const Processor::String message = Processor::formatMessage(
      catalogueTexts[text], {name, Common::decimalText(place_.start), Common::decimalText(place_.length)});
  return Common::ErrorRecord::createWide(EngineError::fileSystemFailed, message.toWString().c_str()).setCause(cause);
}

// Before the first write.

Error OperationRun::findAndLock() {
  for (const std::uint32_t id : {plan_.partition, plan_.replaced, plan_.source, plan_.second}) {
    if (id == 0) continue;
    holder* partition = findHolderById(id);
    if (!partition) return engineFailure(EngineError::noPartition);
    if (!partition->lockVolume(volumeLockWrite, false)) {
      return engineFailure(EngineError::volumeNotLocked, {}, partition->getDisk());
    }
    if (!mediumOf(*partition)) return engineFailure(EngineError::noSourceDisk);
    const bool keepsContents = id == plan_.source || id == plan_.second;
    if (Error needed = checkUnneeded(state_, *partition); !keepsContents && needed.failed()) return needed;
  }
  // A volume that only moves or grows isn't given up, and may need what is left of it beside it.
  const holder* kept = plan_.source == plan_.partition ? findPartition(plan_.source) : nullptr;
  if (kept && kept->getDisk() == &disk_) {
    const std::uint64_t end = place_.start + place_.length, keptEnd = kept->first + kept->count;
    for (const auto& [first, last] :
         {std::pair(place_.start, std::min(end, kept->first)), std::pair(std::max(place_.start, keptEnd), end)}) {
      const Error needed = first < last ? checkUnneeded(state_, disk_, first, last - first) : Error();
      if (needed.failed()) return needed;
    }
  }
  return checkUnneeded(state_, disk_, place_.start, place_.length);
}

/// From the disk as it is now. A processor gets no more than the place, and reads the rest itself.
PartitionParameters OperationRun::describeSource(const holder& partition) {
  VolumeRecords& records = state_.volumeRecords;
  records.removeVolumeRecordsOverlapping(*partition.getDisk(), partition.first, partition.count);
  records.refreshVolumeInformation(partition);
  const PartitionParameters* known = records.of(partition);
  PartitionParameters source;
  if (isAsSectors()) {
    source = sectorsOf(partition, known, place_.length * disk_.sectorSize());
  } else {
    initDiskExtent(source, partition.getDisk(), partition.first, partition.count);
    source.type = known ? known->type : FSType::none;
    source.candidates = resizer::allTypes;
  }
  source.drive = mediumOf(partition);
  source.cancelFlag = &state_.cancelRequested;

  const std::uint64_t tracked = state_.callerValue(EngineCommand::setValue189);
  const bool isFollowed = plan_.partition || plan_.takesSourcesRole;
  if (isFollowed && state_.callerValue(EngineCommand::setValue188) == partition.getDisk()->getNumber() &&
      rangesOverlap(partition.first, partition.count, tracked, 1)) {
    source.bootRecordCopies[source.trackedSector] = tracked;
  }
  return source;
}

/// Where the loader gets to that an archived partition brings along: a note that leads there stays. 0: it has none.
std::uint64_t OperationRun::findArchivedLoader() const {
  const holder* archived = findPartition(plan_.source);
  if (!archived || !getArchivePartitionArchive(*archived)) return 0;
  const PartitionParameters* known = state_.volumeRecords.of(*archived);
  const std::uint64_t loader = known ? known->bootRecordCopies[known->trackedSector] : 0;
  return loader < archived->first ? 0 : loader - archived->first + place_.start;
}

/// The table must take the change as it did in the replay: once the contents have moved, it is too late to find out.
Error OperationRun::checkPlace() const {
  std::vector<KeptLayout> kept;
  keepLayouts(kept, disk_, leaving());
  Error reason;
  const bool isPossible = placeOperation(plan_, false, reason);
  restoreLayouts(kept);
  return isPossible ? Error() : engineFailure(EngineError::notCreated, reason, &disk_);
}

/// Nothing is recognised without its first sectors, and what moves over itself leaves no original to look for them in.
Error OperationRun::checkStart() const {
  const bool isKnown = source_.type != FSType::none && source_.error.ok();
  if (!isAsSectors() || isKnown || isAtSourcesStart() || !overlaps(source_)) return {};
  constexpr std::uint64_t startBytes = 68 << 10;  // no superblock ends later
  const std::uint64_t count = std::min(startBytes / source_.sectorSize, source_.size);
  Fdisk::AlignedBuffer start(count * source_.sectorSize);
  Error unread = source_.drive->readExactly(source_.start, start.data(), count);
  return unread.ok() ? unread : Common::ErrorRecord::create(resizer::ErrorCode::readFailed).setCause(std::move(unread));
}

// Without a run of the resizer.

/// Some systems let NTFS grow under their own hands.
bool OperationRun::growsWhileMounted() const {
  const holder* partition = findPartition(plan_.partition);
  const std::uint32_t clusters = plan_.options.sectorsPerBlock;
  const PartitionParameters* known = partition ? state_.volumeRecords.of(*partition) : nullptr;
  return disk_.getComputer()->capability & growsMountedNtfs && known && known->type == FSType::ntfs &&
         plan_.options.type == FSType::ntfs && (clusters == 0 || clusters == known->sectorsPerBlock) &&
         isAtSourcesStart() && place_.length >= partition->count && !plan_.second && !isOursAlone(*partition);
}

Error OperationRun::growWhileMounted() {
  Error error = growEntry();
  if (error.ok()) error = findPartition(plan_.partition)->volume->extendVolume(place_.length);
  return error.failed() ? giveUp(error) : place();
}

/// The sectors stay where they are.
Error OperationRun::changeEntryAlone() {
  const bool changesKind = !disk_.isDynamicVolumeDisk() && findPartition(plan_.source)->isPrimary() != place_.isPrimary;
  const Error refusal = resizer::CalculateCopy(destination_, source_, plan_.options);
  if (refusal.failed()) return giveUp(refusal);
  destination_ = source_;
  destination_.size = place_.length;
  if (Error error = place(); error.failed()) return error;
  const Error reason = changesKind ? correctBootRecord(source_, *findPartition(made_)) : Error();
  return reason.failed() ? engineFailure(EngineError::bootRecordFailed, reason, &disk_) : Error();
}

// The contents.

bool OperationRun::isTableInTheWay(std::uint32_t id) const {
  const holder* partition = findPartition(id);
  return partition && partition->getDisk() == &disk_ && !partition->isPrimary() &&
         rangesOverlap(partition->parent->first, 1, place_.start, place_.length);
}

/// The partition keeps its entry. Its table goes where it is to stay, if it can.
bool OperationRun::moveTableAside(holder& partition) {
  const std::uint64_t before = partition.parent->first;
  const std::uint64_t wanted = partition.getId() == plan_.partition ? place_.tableStart : 0;
  if (!moveTableOutOf(partition, place_.start, place_.length, wanted)) return false;
  tablesBefore_.emplace_back(partition.getId(), before);
  return true;
}

/// Tables of logical partitions may lie where the contents go, and all partitions behind them are found through them.
Error OperationRun::clearTablesAway() {
  const auto stepAside = [&](std::uint32_t id) {
    const bool hasMoved = isTableInTheWay(id) && moveTableAside(*findPartition(id));
    return hasMoved ? finishTableChange(disk_, true) : Error();
  };
  Error error = stepAside(plan_.partition);
  for (const std::uint32_t id : leaving()) {
    if (error.ok()) error = stepAside(id);
  }
  // Where not a sector is left for a table, those that are to go anyway go first.
  for (const std::uint32_t id : leaving()) {
    if (error.failed() || id == plan_.partition || !(isTableInTheWay(id) || isTableInTheWay(plan_.partition))) continue;
    holder& partition = *findPartition(id);
    if (partition.getDisk() != &disk_ || partition.isPrimary()) continue;
    entriesBefore_.push_back(planOfEntry(partition));
    if (partition.volume) traceText(3, partition.volume->deleteVolume());
    error = partition.removeSelf(removeWritesTable);
  }
  if (error.ok()) error = stepAside(plan_.partition);
  // What the contents put in the place of an empty extended partition's table could pass for one.
  if (error.ok() && dropEmptyExtended(plan_)) error = finishTableChange(disk_, true);
  return error.ok() && isTableInTheWay(plan_.partition) ? engineFailure(EngineError::notCreated, {}, &disk_) : error;
}

/// A volume of a disk group has to be there before anything can be written to it.
Error OperationRun::openVolume() {
  if (volumeId() == 0) {
    PartitionPlan volumeAlone = plan_;
    volumeAlone.second = 0;
    Error reason;
    holder* made = placeOperation(volumeAlone, true, reason);
    if (!made) return engineFailure(EngineError::tableNotChanged, reason, &disk_);
    plan_.replaced = newVolume_ = made->getId();
    if (!made->lockVolume(volumeLockWrite, false)) return engineFailure(EngineError::volumeNotLocked, {}, &disk_);
  }
  const holder& volume = *findPartition(volumeId());
  destination_.drive = mediumOf(volume);
  destination_.size = place_.length = volume.count;
  return destination_.drive ? Error() : engineFailure(EngineError::volumeNotLocked, {}, &disk_);
}

/// No file system is ever longer than its entry says. All else in the entry changes once the contents are there.
Error OperationRun::growEntry() {
  const holder* partition = findPartition(plan_.partition);
  const bool grows = partition && partition->getDisk() == &disk_ && partition->first == place_.start &&
                     partition->count < place_.length && leaving().size() == 1;
  if (!grows) return {};
  PartitionPlan longer = entriesBefore_.emplace_back(planOfEntry(*partition));
  longer.placement.length = place_.length;
  Error reason;
  placeOperation(longer, true, reason);
  return reason;
}

/// The first failure is what the user hears of.
void OperationRun::restoreEntries() {
  if (holder* made = findPartition(newVolume_)) traceText(3, made->removeSelf(removeWritesTable));
  for (const auto& [id, sector] : tablesBefore_) {
    holder* partition = findPartition(id);
    if (partition && moveTableOf(*partition, sector)) traceText(3, finishTableChange(disk_, true));
  }
  for (const PartitionPlan& before : entriesBefore_) {
    Error reason;
    placeOperation(before, true, reason);
    traceText(3, reason);
  }
}

Error OperationRun::writeContents() {
  resizer::DestinationOptions options = plan_.options;
  options.callback = Engine::getResizerCallback();
  options.progressBase = &state_.progressBytes;
  options.mergeDirectoryName = plan_.folderName.c_str();
  options.leavesOutFailedSectors = plan_.source && plan_.source != plan_.partition && !plan_.absorbsSecond;
  if (!plan_.source) return resizer::FormatDestination(destination_, options);
  const holder* source = findPartition(plan_.source);
  if (source && getArchivePartitionArchive(*source)) return restoreContents(*source, destination_, options);
  if (plan_.second) return resizer::MergePartitions(destination_, source_, second_, options, isDamaged_);
  return resizer::CopyPartition(destination_, source_, options, isDamaged_);
}

Error OperationRun::giveUp(const Error& cause) {
  if (!isDamaged_) restoreEntries();
  forgetVolumes();
  if (isDamaged_) {
    const Error damage = failure(Text::partitionDamagedOnItsWay, cause);
    for (const auto& [id, volume] : {std::pair(plan_.source, &source_), std::pair(plan_.second, &second_)}) {
      const holder* partition = findPartition(id);
      if (partition && overlaps(*volume)) state_.volumeRecords.noteDamage(*partition, damage);
    }
    return damage;
  }
  holder* partition = findPartition(plan_.partition);
  if (partition && partition->canRollBack() && cause.find(resizer::ErrorCode::canceled).failed()) {
    if (Error stuck = partition->rollBack(); stuck.failed()) return engineFailure(EngineError::rollBackFailed, stuck);
  }
  if (!plan_.source) return engineFailure(EngineError::diskNotChanged, cause, &disk_);
  const bool hasLostReplaced = hasWritten_ && plan_.replaced && plan_.replaced != newVolume_;
  return failure(hasLostReplaced ? Text::partitionNotReplaced : Text::partitionNotCopied, cause);
}

Error OperationRun::moveContents() {
  for (const std::uint32_t id : leaving()) {
    const holder& partition = *findPartition(id);
    if (!isOursAlone(partition)) return engineFailure(EngineError::volumeNotLocked, {}, partition.getDisk());
  }
  // What is copied while programs write to it is no copy, unless the user has said that it needs no lock.
  for (const holder* read : {findPartition(plan_.source), findPartition(plan_.second)}) {
    if (read && read->volume && read->volume->lockState & volumeLockDeferred) {
      return engineFailure(EngineError::volumeNotLocked, {}, read->getDisk());
    }
  }
  Error error = disk_.isDynamicVolumeDisk() ? openVolume() : clearTablesAway();
  if (error.ok()) error = growEntry();
  const std::uint64_t givenUpBefore = countGivenUpReads();
  const std::uint64_t writesBefore = countWrites();
  if (error.ok()) error = writeContents();
  hasWritten_ = countWrites() != writesBefore;
  if (resizer::isAllWritten(error)) unsound_ = failure(Text::partitionMiscounted, std::exchange(error, {}));
  if (error.failed()) return giveUp(error);
  if (countGivenUpReads() != givenUpBefore) {
    const Error unread = Common::ErrorRecord::create(resizer::ErrorCode::readFailed);
    const bool isOnDisk = unsound_.find(resizer::ErrorCode::writeFailed).ok();
    unsound_ = failure(Text::partitionLacksData, unsound_.ok() ? unread : unsound_.cause());
    // The queue goes on after what the user gave up, but not on a disk that loses what is written, nor if the user
    // wanted it to end.
    if (isOnDisk && !isCancelDue()) unsound_.setField(resizer::allIsWrittenField, std::int64_t{1});
  }

  // A processor may begin a little later, for its clusters to stay where they are.
  place_.length -= destination_.start - place_.start;
  place_.start = destination_.start;
  error = place();
  const bool isThere = unsound_.find(resizer::ErrorCode::writeFailed).ok();
  const bool isOutOfPlace = (overlaps(source_) && !(isThere && isAtSourcesStart())) || overlaps(second_);
  if (error.ok() || !isOutOfPlace || made_ != 0) return error;
  if (isThere) return failure(Text::partitionLacksEntry, error);
  isDamaged_ = true;
  return giveUp(unsound_.cause());
}

// The table, and what follows it.

void OperationRun::forgetVolumes() {
  state_.volumeRecords.removeVolumeRecordsOverlapping(disk_, place_.start, place_.length);
  for (const PartitionParameters* volume : {&source_, &second_}) {
    if (const auto* disk = dynamic_cast<const stddisk*>(volume->drive))
      state_.volumeRecords.removeVolumeRecordsOverlapping(*disk, volume->start, volume->size);
  }
}

Error OperationRun::place() {
  const holder* copied = plan_.source == plan_.partition ? nullptr : findPartition(plan_.source);
  const std::uint32_t original = copied ? getOriginOf(*copied) : 0;
  Error reason;
  holder* partition = placeOperation(plan_, true, reason);
  forgetVolumes();
  if (!partition) return engineFailure(EngineError::tableNotChanged, reason, &disk_);
  if (original) partition->setSecondId(original);
  made_ = partition->getId();
  return {};
}

/// Of what lay there, some may not have got onto the disk at its new place.
void OperationRun::noteRemains(const PartitionParameters& volume) {
  if (volume.drive != &disk_ || !overlaps(volume)) return;
  const std::uint64_t end = volume.start + volume.size, newEnd = place_.start + place_.length;
  const auto note = [&](std::uint64_t first, std::uint64_t last) {
    if (first < last) state_.remains.push_back({{disk_.getNumber(), 0, first, last - first}, place_.start});
  };
  note(volume.start, place_.start);
  note(newEnd, end);
}

Error OperationRun::finish() {
  holder& partition = *findPartition(made_);
  state_.selectHolder(&partition);
  if (const std::uint64_t tracked = destination_.bootRecordCopies[destination_.trackedSector]) {
    state_.callerValues[{EngineCommand::setValue188, 0}] = disk_.getNumber();
    state_.callerValues[{EngineCommand::setValue189, 0}] = tracked;
  }
  if (!overlaps(source_) && !overlaps(second_)) forgetRemains(state_, disk_, place_.start, place_.length);
  for (EngineState::Remains& remains : state_.remains) {
    const bool isOfMoved = plan_.source == plan_.partition && source_.drive == &disk_ &&
                           remains.place.diskId == disk_.getNumber() && remains.volume == source_.start;
    if (isOfMoved) remains.volume = place_.start;
  }
  if (unsound_.find(resizer::ErrorCode::writeFailed).failed()) {
    for (const PartitionParameters* volume : {&source_, &second_}) noteRemains(*volume);
  }
  if (unsound_.failed()) {
    for (const std::uint32_t id : {plan_.source, plan_.second}) {
      if (id != 0 && id != plan_.partition) state_.incompletelyCopied.insert(id);
    }
    const auto* from = dynamic_cast<const stddisk*>(source_.drive);
    if (from && plan_.source == plan_.partition && !overlaps(source_)) {
      state_.incompletelyMoved.push_back({.diskId = from->getNumber(), .first = source_.start, .count = source_.size});
    }
  }

  // A processor has written the label with all else.
  resizer::DestinationOptions rest = plan_.options;
  rest.labelPresent &= isAsSectors();
  if (rest.labelPresent || rest.checkAtNextStart) {
    destination_.cancelFlag = nullptr;
    const Error reason = changeUnmountedVolume(destination_, rest);
    if (reason.failed()) Common::keepFirst(unsound_, engineFailure(EngineError::labelNotSet, reason));
  }
  state_.volumeRecords.refreshVolumeInformation(partition);
  return unsound_;
}

Error OperationRun::run() {
  // What was planned as a logical partition isn't one if later ones have made a GPT of the table.
  const bool isPlanned = disk_.getLayout().state.origin == TableOrigin::planned;
  if ((isPlanned ? disk_.plannedStyle : disk_.getLayoutStyle()) == layoutGpt) plan_.options.hiddenSectorBase = 0;
  Error error = findAndLock();
  if (error.ok()) error = checkPlace();
  if (error.failed()) return error;
  // The summary has a line of its own for what gives its place.
  if (plan_.replaced) Engine::callEventHook(EngineCommand::deletePartition);
  Engine::callEventHook(plan_.kind);
  state_.selectHolder(nullptr);
  if (plan_.source) source_ = describeSource(*findPartition(plan_.source));
  if (plan_.second) second_ = describeSource(*findPartition(plan_.second));
  if (state_.cancelRequested || isCancelDue()) return giveUp(resizer::Canceled());
  initDiskExtent(destination_, &disk_, place_.start, place_.length);
  destination_.cancelFlag = &state_.cancelRequested;
  if (error = checkStart(); error.failed()) return giveUp(error);

  const auto moveAll = [&] { return moveContents(); };
  const auto move = [&] {
    const std::uint64_t end = place_.start + place_.length, loader = findArchivedLoader();
    if (loader < place_.start || loader >= end) return overwrite(disk_, place_.start, place_.length, moveAll);
    return overwrite(disk_, place_.start, loader - place_.start,
                     [&] { return overwrite(disk_, loader + 1, end - loader - 1, moveAll); });
  };
  if (isAsSectors() && isAtSourcesStart()) {
    error = changeEntryAlone();
  } else if (growsWhileMounted()) {
    error = growWhileMounted();
  } else if (plan_.source && plan_.source == plan_.partition) {
    error = overwrite(*findPartition(plan_.source)->getDisk(), source_.start, source_.size, move);
  } else {
    error = move();
  }
  return error.failed() ? error : finish();
}

}  // namespace

Error applyOperation(EngineState& state, const PartitionPlan& plan) {
  stddisk* disk = findDiskByNumber(plan.placement.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  if (!disk->isWritable()) return engineFailure(EngineError::notWritable, {}, disk);
  return OperationRun(state, plan, *disk).run();
}
