#include "engine/queue/disk_copy.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>

#include "common/number.h"
#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/emulated/cbt_snapshot_volume.h"
#include "engine/emulated/emulated_computer.h"
#include "engine/file_system_types.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/letters.h"
#include "engine/model/locks.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"
#include "engine/model/table_io.h"
#include "engine/planning/operation_contents.h"
#include "engine/planning/partition_plan.h"
#include "engine/queue/apply_operation.h"
#include "engine/queue/archived_contents.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/adv_boot_ext.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/buffer.h"
#include "fdisk/failed_sectors.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/kept_write.h"
#include "processor/message_format.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"
#include "texts/engine_errors.h"

using Common::Error;
namespace Code = EngineCommand;
namespace FSType = resizer::FSType;

namespace {

/// A partition of the target that nothing is written to: the archive holds nothing for its place.
struct DetachedPartitionRecord {
  std::uint32_t id;
  std::uint8_t letter;
  boost::shared_ptr<virt_fs> future;
  PartitionPlan entry;
};

/// The sectors of the tables that describe logical partitions, each behind the one that leads to it.
std::vector<std::uint64_t> tablesOfLogicals(const stddisk& disk) {
  std::vector<std::uint64_t> sectors;
  const std::function<void(const MbrTableHolder&)> collect = [&](const MbrTableHolder& table) {
    for (const MbrTableHolder::Entry& entry : table.getEntries()) {
      if (!entry.table) continue;
      sectors.push_back(entry.table->first);
      collect(*entry.table);
    }
  };
  if (const MbrTableHolder* root = disk.getLayout().gpt() ? nullptr : disk.getMbrTableHolder()) collect(*root);
  return sectors;
}

/// The source is the disk that has the contents of the partitions, its view the one that has all tables.
class DiskCopy {
 public:
  DiskCopy(EngineState& state, stddisk& source, stddisk& target, std::uint32_t kind)
      : state_(state), source_(source), view_(*getSourceView(&source)), target_(target), kind_(kind) {}

  /// Before anything changes.
  Error checkRoom() const;
  Error run();

 private:
  bool hasRoomForBackup() const;
  TableIdentity chooseIdentity() const;
  const DetachedPartitionRecord* keptOf(const holder& copy) const;
  bool isOwnDisk() const;
  bool hasFreeSpace() const;
  void keepPartitions();
  bool clearTablesAway();
  Error removeOthers();
  Error prepareTarget();
  void giveLetter(holder& copy);
  void describeFuture(holder& copy);
  resizer::DestinationOptions chooseOptions(const holder& copy) const;
  Error copyContents(const holder& copy, const holder& original);
  bool stillHoldsVolume(const holder& copy);
  Error makeEmpty(const holder& copy);
  bool isOfTable(std::uint64_t sector) const;
  Error copyAreas();
  Error writeTablesOfLogicals();
  Error forgetLostLoaders();
  void keepEmptyTable();
  Error write();
  void clearTarget();
  Error bringBackKept();
  void describe();

  EngineState& state_;
  stddisk& source_;
  stddisk& view_;
  stddisk& target_;
  const std::uint32_t kind_;
  std::vector<DetachedPartitionRecord> kept_;
  // Where partitions of the copy begin that had none of another disk in their place, and those of them that had one.
  std::set<std::uint64_t> unclaimed_, living_;
  bool keepsTable_ = false;  // with the entries of what is kept, until the new one is there
  const std::vector<std::uint64_t> tablesOfLogicals_ = tablesOfLogicals(view_);
  const std::uint32_t formerSignature_ = target_.getSignature();
  std::map<std::uint32_t, std::uint8_t> letters_;  // by the ids of the partitions
  const Common::Guid formerGuid_ = target_.getDiskGuid() ? *target_.getDiskGuid() : Common::Guid();
  // The partitions are copied all the same.
  Error notCopied_;  // of the boot code
  Error unsound_;    // of the first partition that isn't as it was
};

/// The partition of the source that this one is a copy of; null for one that an archive doesn't hold.
const holder* originalOf(const stddisk& source, const holder& copy) {
  const holder* item = source.holders.head;
  while (item && !(item->isPartition() && item->first == copy.first && item->count <= copy.count)) {
    item = item->link.next;
  }
  return item;
}

std::vector<holder*> partitionsOf(const stddisk& disk) {
  std::vector<holder*> partitions;
  for (holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isPartition()) partitions.push_back(item);
  }
  return partitions;
}

const MbrTableHolder::Entry* extendedEntryOf(const stddisk& disk) {
  const MbrTableHolder* mbr = disk.getLayout().gpt() ? nullptr : disk.getMbrTableHolder();
  return mbr ? mbr->extendedEntry() : nullptr;
}

/// One past the last sector that its tables say is in use.
std::uint64_t endOfPartitions(const stddisk& disk) {
  std::uint64_t end = 1;
  for (const holder* partition : partitionsOf(disk)) end = std::max(end, partition->first + partition->count);
  const MbrTableHolder::Entry* extended = extendedEntryOf(disk);
  return extended ? std::max(end, extended->table->first + extended->raw.count.value()) : end;
}

/// Whether the target holds the partitions and, behind them, the second copy of a GPT.
bool DiskCopy::hasRoomForBackup() const {
  const GptTableHolder* gpt = view_.getLayout().gpt();
  return endOfPartitions(view_) + (gpt ? gpt->count : 0) <= target_.lastSector() + 1;
}

Error DiskCopy::checkRoom() const {
  // Where the source's last partition reaches its end, the second copy lies in front of it, and has room there here,
  // too.
  const std::uint64_t end = endOfPartitions(view_);
  const GptTableHolder* gpt = view_.getLayout().gpt();
  const bool isInFront = gpt && gpt->table->backupHeader != 0 && gpt->table->backupHeader < end;
  const bool hasRoom = hasRoomForBackup() || (isInFront && end <= target_.lastSector() + 1);
  return hasRoom ? Error() : engineFailure(EngineError::diskTooSmall, {}, &target_);
}

/// Without an observer nobody mends the systems on the copy, which know their disk by what the source's table says. A
/// copy that had the same already is one that is made once more.
TableIdentity DiskCopy::chooseIdentity() const {
  const Common::Guid* guid = view_.getDiskGuid();
  TableIdentity identity{view_.getSignature(), guid ? *guid : Common::Guid()};
  const bool hasSame = guid ? *guid == formerGuid_ : identity.signature == formerSignature_;
  const bool takesSources =
      kind_ == Code::copyDiskAndSignature || (kind_ == Code::copyDisk && !state_.commitHasObserver);
  if (takesSources || (hasSame && kind_ != Code::copyDiskWithNewSignature)) return identity;
  const bool keepsOwn = kind_ == Code::copyDiskKeepingSignature;
  if (!guid) {
    identity.signature = keepsOwn && formerSignature_ ? formerSignature_ : makeDiskSignature(target_);
  } else if (keepsOwn && !formerGuid_.isZero()) {
    identity.diskGuid = formerGuid_;
  } else {
    Common::Guid::createRandom(identity.diskGuid);
  }
  identity.hasNewPartitions = true;
  return identity;
}

DetachedPartitionRecord makeDetachedPartitionRecord(const VolumeRecords& records, const holder& partition) {
  boost::shared_ptr<virt_fs> future = getHolderVirtFs(partition);
  if (!future) future = boost::make_shared<virt_fs>(partition, records.of(partition));
  return {partition.getId(), partition.getLiveLetter(), std::move(future), planOfEntry(partition)};
}

/// Whether what is copied is an earlier state of the target.
bool DiskCopy::isOwnDisk() const {
  const Common::Guid* guid = view_.getDiskGuid();
  return guid ? *guid == formerGuid_ : formerSignature_ && view_.getSignature() == formerSignature_;
}

/// Whether the archive also writes what lay between the partitions.
bool DiskCopy::hasFreeSpace() const {
  BackupDiskDescription archived;
  const auto* disk = dynamic_cast<const archive_disk*>(&source_);
  return disk && disk->archive->describeDisk(disk->item, archived).ok() &&
         archived.savedSectors > sumDiskExtents(view_, false, false);
}

void DiskCopy::keepPartitions() {
  if (!isArchiveDisk(&source_)) return;
  const std::vector<holder*> copies = partitionsOf(view_), former = partitionsOf(target_);
  const auto overlap = [](const holder& a, const holder& b) {
    return rangesOverlap(a.first, a.count, b.first, b.count);
  };
  for (const holder* copy : copies) {
    const bool isTaken = std::ranges::any_of(former, [&](const holder* old) { return overlap(*old, *copy); });
    if (!isTaken || isOwnDisk()) unclaimed_.insert(copy->first);
    if (isTaken && isOwnDisk()) living_.insert(copy->first);
  }
  const std::vector<VolumeExtent> between =
      hasFreeSpace() ? collectDiskExtents(view_, true, false) : std::vector<VolumeExtent>();
  for (const holder* old : former) {
    const auto isWrittenOver = [&](const holder* copy) {
      const bool isSame = copy->first == old->first && copy->count == old->count;
      return overlap(*old, *copy) && (originalOf(source_, *copy) || !(isSame || isOwnDisk()));
    };
    const auto isInside = [&](const VolumeExtent& area) {
      return rangesOverlap(old->first, old->count, area.first, area.count);
    };
    if (std::ranges::any_of(copies, isWrittenOver) || std::ranges::any_of(between, isInside)) continue;
    kept_.push_back(makeDetachedPartitionRecord(state_.volumeRecords, *old));
  }
}

const DetachedPartitionRecord* DiskCopy::keptOf(const holder& copy) const {
  const auto kept = std::ranges::find_if(kept_, [&](const DetachedPartitionRecord& record) {
    return record.entry.placement.start == copy.first && record.entry.placement.length == copy.count;
  });
  return kept == kept_.end() ? nullptr : &*kept;
}

/// What is written over a table may pass for one, and hides all logical partitions behind it.
bool DiskCopy::clearTablesAway() {
  if (target_.getLayout().gpt() || !target_.getMbrTableHolder()) return false;
  bool hasMoved = false, hasLogicals = false;
  for (const holder* original : partitionsOf(source_)) {
    for (holder* partition : partitionsOf(target_)) {
      if (partition->isPrimary()) continue;
      hasLogicals = true;
      const bool isInTheWay = rangesOverlap(partition->parent->first, 1, original->first, original->count);
      hasMoved |= isInTheWay && moveTableOutOf(*partition, original->first, original->count, 0);
    }
    MbrTableHolder::Entry* extended = hasLogicals ? nullptr : target_.getMbrTableHolder()->extendedEntry();
    if (!extended || !rangesOverlap(extended->table->first, 1, original->first, original->count)) continue;
    *extended = {};
    target_.getMbrTableHolder()->markChanged();
    return true;
  }
  return hasMoved;
}

/// In one change of the table: until all are gone from it, nothing is lost.
Error DiskCopy::removeOthers() {
  bool hasChanged = false;
  for (holder* partition : partitionsOf(target_)) {
    if (keptOf(*partition)) continue;
    returnHolderLetter(*partition);
    if (Error error = partition->removeSelf(removeDeletesVolume); error.failed()) return error;
    hasChanged = true;
  }
  hasChanged |= clearTablesAway();
  return hasChanged ? finishTableChange(target_, true) : Error();
}

/// The model shows the copy from now on. Direct: nothing leads to it before all of it is there.
Error DiskCopy::prepareTarget() {
  keepPartitions();
  keepsTable_ = state_.directMode && !kept_.empty();
  Error error;
  if (keepsTable_) {
    Medium medium(target_);
    const bool isGpt = target_.getLayout().gpt();
    if (isGpt && !view_.getLayout().gpt()) error = Fdisk::Format::Gpt::checkErasable(medium);
    if (error.ok()) error = Fdisk::Format::endWholeDiskMember(medium);
    if (error.ok() && !isGpt) error = Fdisk::Format::Gpt::eraseHeaders(medium);
  }
  if (error.ok() && state_.directMode) error = removeOthers();
  if (error.failed()) return error;
  std::unique_ptr<SavedLayout> saved;
  error = takeApart(target_, state_.directMode && !keepsTable_, false, 0, saved);
  if (error.failed()) return error;
  copyDiskLayout(target_, currentLayout, view_, currentLayout);
  if (GptTableHolder* gpt = target_.getLayout().gpt()) {
    gpt->table->lastUsable = target_.lastSector();
    if (hasRoomForBackup()) {
      gpt->table->backupHeader = target_.lastSector();
      gpt->table->lastUsable -= gpt->count;
      gpt->backup->first = gpt->table->lastUsable + 1;
      gpt->backup->count = gpt->count;
    }
  }
  target_.getAdvancedBootRecord() = view_.getAdvancedBootRecord();
  target_.setHasAdvancedBootRecord(view_.hasAdvancedBootRecord());
  rescanDisk(target_);
  for (holder* copy : partitionsOf(target_)) {
    if (const DetachedPartitionRecord* kept = keptOf(*copy)) copy->setId(kept->id);
    giveLetter(*copy);
  }
  return {};
}

/// That of the original, or the next one that is free; none if the original has none.
void DiskCopy::giveLetter(holder& copy) {
  const DetachedPartitionRecord* kept = keptOf(copy);
  const holder* original = originalOf(source_, copy);
  const bool isNew = !kept && !original && !copy.getEntryValue() && partitionTypeGetsDriveLetter(copy.getTypeByte());
  const std::uint8_t wanted = kept ? kept->letter : original ? original->getLiveLetter() : isNew ? 'C' : noLetter;
  const lu_computer& computer = *target_.getComputer();
  const bool getsOne = isDriveLetter(wanted) && computer.capability & managesLetters;
  const std::uint8_t letter = getsOne ? findFreeLetter(computer, wanted, true) : noLetter;
  copy.setLiveLetter(letter);
  returnHolderLetter(copy);  // takes it
  letters_[copy.getId()] = letter;
}

/// What the next operation on the copy begins with.
void DiskCopy::describeFuture(holder& copy) {
  if (const DetachedPartitionRecord* kept = keptOf(copy)) return copy.setUserData(kept->future);
  boost::shared_ptr<virt_fs> future;
  if (const holder* original = originalOf(source_, copy)) {
    const auto known = getHolderVirtFs(*original);
    future = boost::make_shared<virt_fs>(known ? *known : virt_fs(*original, state_.volumeRecords.of(*original)));
    placeSectors(*future, target_, copy.first, copy.count);
  } else {
    future = boost::make_shared<virt_fs>(PartitionParameters());
    initDiskExtent(*future, &target_, copy.first, copy.count);
    traceText(3, resizer::CalculateDestination(*future, chooseOptions(copy)));
  }
  future->isAsOnDisk = false;
  copy.setUserData(future);
}

// On the disks.

/// A file system that its processor doesn't take is copied as it is.
bool isRefusal(const Error& error) {
  return error.failed() && std::ranges::none_of(std::array{resizer::ErrorCode::canceled, resizer::ErrorCode::readFailed,
                                                           resizer::ErrorCode::writeFailed},
                                                [&](std::uint32_t code) { return error.find(code).failed(); });
}

/// For a partition without an original, with the type that its entry says.
resizer::DestinationOptions DiskCopy::chooseOptions(const holder& copy) const {
  resizer::DestinationOptions options;
  options.type = mbrTypeToFileSystemKind(copy.getTypeByte());
  options.keepStart = options.keepPlacement = options.leavesOutFailedSectors = true;
  options.callback = Engine::getResizerCallback();
  options.progressBase = &state_.progressBytes;
  if (!copy.isPrimary()) options.hiddenSectorBase = static_cast<std::uint32_t>(copy.parent->first);
  checkPhysicalSectorAlignment(target_, copy.first, options);
  return options;
}

Error DiskCopy::copyContents(const holder& copy, const holder& original) {
  Engine::callEventHook(Code::copyFromSource);
  VolumeRecords& records = state_.volumeRecords;
  records.refreshVolumeInformation(original);
  const PartitionParameters* known = records.of(original);
  resizer::DestinationOptions options = chooseOptions(copy);
  options.type = known && known->error.ok() ? known->type : std::uint32_t{FSType::none};
  PartitionParameters destination;
  initDiskExtent(destination, &target_, copy.first, copy.count);
  destination.cancelFlag = &state_.cancelRequested;
  if (getArchivePartitionArchive(original)) {
    // An archive that knows what the target held at some moment needs to write only what differs since.
    EmulationSource* tracked = state_.callerValue(EngineCommand::setFlag79) && target_.getComputer()
                                   ? getEmulationSource(*target_.getComputer())
                                   : nullptr;
    const auto tracker = tracked ? createCBTSnapshotVolume(*tracked, target_, copy.first, copy.count - 1) : nullptr;
    return restoreContents(original, destination, options, tracker.get());
  }

  const auto run = [&](PartitionParameters source) {
    PartitionParameters result = destination;
    source.cancelFlag = &state_.cancelRequested;
    bool hasChanged = false;
    return resizer::CopyPartition(result, source, options, hasChanged);
  };
  Error error;
  if (options.type != FSType::none) {
    PartitionParameters volume;
    initDiskExtent(volume, &source_, original.first, original.count);
    volume.type = options.type;
    volume.candidates = resizer::allTypes;
    error = run(volume);
  }
  if (options.type == FSType::none || isRefusal(error)) {
    traceText(1, error);
    options.type = FSType::none;
    error = run(sectorsOf(original, known, original.count * source_.sectorSize()));
  }
  return error;
}

/// The disk may have lost the partition since it was backed up, or given it another size, or a table that leads to it
/// can't be read. The archive doesn't have its files, so these may be the only ones.
bool DiskCopy::stillHoldsVolume(const holder& copy) {
  if (!unclaimed_.contains(copy.first)) return false;
  VolumeRecords& records = state_.volumeRecords;
  records.removeVolumeRecordsOverlapping(target_, copy.first, copy.count);
  records.refreshVolumeInformation(copy);
  if (!records.foreignKindOf(copy).empty()) return true;
  const PartitionParameters* found = records.of(copy);
  return found && (found->type != FSType::none || found->error.failed()) && found->fileSystemSize <= copy.count &&
         found->error.code() != resizer::ErrorCode::invalidPartitionSize;
}

/// What lay there before must not show through.
Error DiskCopy::makeEmpty(const holder& copy) {
  Engine::callEventHook(Code::createPartition);
  const bool wasCancelDue = isCancelDue();
  const bool isHeld = stillHoldsVolume(copy);
  // Perhaps before that was known, or at a sector that it could do without.
  if (state_.cancelRequested || (isCancelDue() && !wasCancelDue)) return resizer::Canceled();
  if (isHeld) return {};
  if (living_.contains(copy.first)) {
    return Common::ErrorRecord::create(resizer::ErrorCode::invalidPartitionSize)
        .setField(resizer::allIsWrittenField, std::int64_t{1});
  }
  const resizer::DestinationOptions options = chooseOptions(copy);
  PartitionParameters destination;
  initDiskExtent(destination, &target_, copy.first, copy.count);
  destination.cancelFlag = &state_.cancelRequested;
  const Error error = options.type == FSType::none ? Error() : resizer::FormatDestination(destination, options);
  const Error unwritten = error.find(resizer::ErrorCode::writeFailed).cause();
  const bool isGivenUp = Fdisk::isRestWritten(unwritten);  // it stays without a file system
  if (options.type != FSType::none && !isRefusal(error) && !isGivenUp) return error;
  Error lost = wipeSectors(target_, copy.first, std::min(copy.count, reachOfBootRecords(target_)), 1);
  if (lost.ok() && isGivenUp) lost = unwritten;
  return Fdisk::isRestWritten(lost) ? lost.setField(resizer::allIsWrittenField, std::int64_t{1}) : lost;
}

/// Sector 0 and a GPT come last, for they lead to all others.
bool DiskCopy::isOfTable(std::uint64_t sector) const {
  const GptTableHolder* gpt = view_.getLayout().gpt();
  return sector == 0 || (keepsTable_ && std::ranges::count(tablesOfLogicals_, sector) != 0) ||
         (gpt && (rangesOverlap(gpt->first, gpt->count, sector, 1) ||
                  rangesOverlap(gpt->backup->first, gpt->backup->count, sector, 1)));
}

/// An archive writes all that was on the disk, and the disk may be shorter. As in a copy, the user may do without a
/// piece of boot code, but not without a table.
class WithoutTables final : public Medium {
 public:
  WithoutTables(stddisk& disk, std::function<bool(std::uint64_t sector)> isOfTable,
                const std::vector<std::uint64_t>& tablesOfLogicals)
      : Medium(disk), isOfTable_(std::move(isOfTable)), tablesOfLogicals_(tablesOfLogicals) {}
  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Write) return Medium::io(operation, first, buffer, count);
    const auto isLeftOut = [&](std::uint64_t sector) { return sector > lastSector() || isOfTable_(sector); };
    Error error;
    for (std::uint64_t done = 0, now = 0; done < count && error.ok(); done += now) {
      const bool isSkipped = isLeftOut(first + done);
      for (now = 1; done + now < count && isLeftOut(first + done + now) == isSkipped;) ++now;
      std::byte* data = static_cast<std::byte*>(buffer) + done * sectorSize();
      if (!isSkipped) error = Medium::io(operation, first + done, data, now);
      const bool hasTable = std::ranges::any_of(
          tablesOfLogicals_, [&](std::uint64_t table) { return rangesOverlap(first + done, now, table, 1); });
      if (Fdisk::isRestWritten(error) && !hasTable) Common::keepFirst(leftOut_, std::exchange(error, {}));
    }
    return error;
  }
  const Error& leftOut() const { return leftOut_; }

 private:
  const std::function<bool(std::uint64_t sector)> isOfTable_;
  const std::vector<std::uint64_t>& tablesOfLogicals_;
  Error leftOut_;
};

/// The start area and the tables of logical partitions.
Error DiskCopy::copyAreas() {
  Engine::callEventHook(Code::copyDisk);
  if (const auto* archived = dynamic_cast<const archive_disk*>(&source_)) {
    WithoutTables target(
        target_, [this](std::uint64_t sector) { return isOfTable(sector); }, tablesOfLogicals_);
    const Error error = archived->archive->writeDisk(archived->item, target, state_.cancelRequested,
                                                     Engine::getResizerCallback(), state_.progressBytes);
    const bool isCanceled = error.find(resizer::ErrorCode::canceled).failed();
    if (error.failed()) return isCanceled ? error : engineFailure(EngineError::diskStartNotRestored, error, &target_);
    notCopied_ = target.leftOut();
    return target_.sync();
  }
  Fdisk::AlignedBuffer sector(source_.sectorSize());
  const std::uint64_t ofMember = findMemberMark(source_);
  const MbrTableHolder::Entry* extended = extendedEntryOf(view_);
  const std::uint64_t givenUpBefore = countGivenUpReads();
  for (const VolumeExtent& area : collectDiskExtents(source_, false, false)) {
    for (std::uint64_t number = area.first; number < area.first + area.count; ++number) {
      if (state_.cancelRequested) return resizer::Canceled();
      if (isOfTable(number) || number == ofMember) continue;
      // The user may do without a piece of boot code, but not without a table.
      const bool isOfLogicals = extended && number >= extended->table->first;
      Error error = isOfLogicals ? source_.readExactly(number, sector.data(), 1)
                                 : source_.io(IoOp::Read, number, sector.data(), 1);
      const bool isRead = error.ok();
      if (isRead) error = target_.io(IoOp::Write, number, sector.data(), 1);
      if (error.failed() && (isOfLogicals || (isRead && !Fdisk::isRestWritten(error)))) return error;
      Common::keepFirst(notCopied_, std::move(error));
    }
  }
  if (countGivenUpReads() != givenUpBefore) {
    Common::keepFirst(notCopied_, Common::ErrorRecord::create(resizer::ErrorCode::readFailed));
  }
  return target_.sync();
}

/// The old table leads to some of them already, and these only to what is there.
Error DiskCopy::writeTablesOfLogicals() {
  Fdisk::AlignedBuffer buffer(view_.sectorSize());
  Medium to(target_);
  Error error;
  for (auto sector = tablesOfLogicals_.rbegin(); sector != tablesOfLogicals_.rend() && error.ok(); ++sector) {
    error = view_.readExactly(*sector, buffer.data(), 1);
    if (error.ok()) error = Fdisk::writeKept(to, *sector, buffer.data(), 1);
  }
  return error;
}

/// Sector 0 may lead to a loader in a partition whose contents an archive doesn't hold.
Error DiskCopy::forgetLostLoaders() {
  Error error;
  for (const holder* copy : partitionsOf(target_)) {
    if (error.failed() || keptOf(*copy) || originalOf(source_, *copy)) continue;
    adv_boot_ext note(BootNoteOn::ownDisk);
    note.locateForHolder(*copy);
    error = note.disable();
  }
  return error;
}

/// An empty table reads as none, but the rest of the queue counts on it.
void DiskCopy::keepEmptyTable() {
  std::unique_ptr<SavedLayout> saved;
  traceText(3, detachDiskLayout(target_, saved, false));
  traceText(3, initialiseDiskLayout(view_.getLayoutStyle(), target_, std::move(saved), newLayoutWithoutReserved));
}

Error DiskCopy::write() {
  const TableIdentity identity = chooseIdentity();
  Error error;
  for (const holder* copy : partitionsOf(target_)) {
    if (error.failed() || keptOf(*copy)) continue;
    const holder* original = originalOf(source_, *copy);
    const std::uint64_t givenUpBefore = countGivenUpReads();
    error = original ? copyContents(*copy, *original) : makeEmpty(*copy);
    if (resizer::isAllWritten(error)) Common::keepFirst(unsound_, std::exchange(error, {}));
    if (countGivenUpReads() != givenUpBefore) {
      Common::keepFirst(unsound_, Common::ErrorRecord::create(resizer::ErrorCode::readFailed));
    }
    if (error.failed() && original) state_.runningRecord->failedPartition = original->getId();
  }
  if (error.ok()) error = copyAreas();
  if (error.ok() && state_.cancelRequested) error = resizer::Canceled();
  if (error.ok() && keepsTable_) error = writeTablesOfLogicals();
  if (error.ok()) error = target_.getRootHolder()->takeOverTable(*view_.getRootHolder(), identity);
  if (error.ok()) error = target_.sync();
  if (error.failed()) return error;
  if (keepsTable_ && !view_.getLayout().gpt()) {  // or tools would offer to bring the old table back
    Medium medium(target_);
    Common::keepFirst(unsound_, Fdisk::Format::Gpt::eraseHeaders(medium));
  }

  target_.pendingOperation = target_.transfer(IoOp::Invalidate, 0, nullptr, 0).failed();
  error = readDiskAgain(target_, false);
  if (target_.getLayout().state.origin == TableOrigin::planned) keepEmptyTable();
  target_.tableUnread = true;  // for the rest of the commit may change it
  rescanDisk(target_);
  if (error.ok()) error = forgetLostLoaders();
  for (holder* copy : partitionsOf(target_)) {
    // The system may not show it yet.
    traceText(3, copy->attachVolume(true, nullptr, letters_[copy->getId()]));
    if (const holder* original = originalOf(source_, *copy)) copy->setSecondId(getOriginOf(*original));
  }
  target_.setDiskWord(getOriginOf(source_));
  refreshCoreComputer(*target_.getComputer());
  return error;
}

/// Half a copy must not pass for a disk.
void DiskCopy::clearTarget() {
  if (keepsTable_) {
    Error error = readDiskAgain(target_, false);
    rescanDisk(target_);
    if (error.ok()) error = removeOthers();
    return traceText(1, error);
  }
  const std::uint32_t style = view_.getLayoutStyle();
  std::unique_ptr<SavedLayout> saved;
  traceText(3, takeApart(target_, true, false, 0, saved));
  traceText(3, initialiseDiskLayout(style, target_, nullptr, newLayoutMarksChanged | newLayoutWithoutReserved));
}

/// What nothing was written to is as it was, in the table, too. Fails for one that lost its entry all the same.
Error DiskCopy::bringBackKept() {
  Error error;
  for (const DetachedPartitionRecord& kept : kept_) {
    if (target_.tableUnread) break;  // nobody knows what is in it
    const std::vector<holder*> partitions = partitionsOf(target_);
    const auto there =
        std::ranges::find_if(partitions, [&](const holder* partition) { return keptOf(*partition) == &kept; });
    Error reason;
    if (there != partitions.end()) {
      (*there)->setId(kept.id);
      if (!(*there)->volume) traceText(3, (*there)->attachVolume(true, nullptr, kept.letter));
    } else if (!placeOperation(kept.entry, true, reason)) {
      Common::WString name;
      if (!target_.getDeviceName(name)) name = catalogueTexts[Text::someDisk];
      const Processor::String text = Processor::formatMessage(catalogueTexts[Text::keptPartitionLacksEntry],
                                                              {name, Common::decimalText(kept.entry.placement.start)});
      Common::keepFirst(
          error,
          Common::ErrorRecord::createWide(EngineError::fileSystemFailed, text.toWString().c_str()).setCause(reason));
    }
  }
  return error;
}

void DiskCopy::describe() {
  OperationRecords& records = state_.operationRecords;
  const auto describePartition = [&](const holder& partition) {
    return std::make_unique<HolderSnapshot>(partition, state_.volumeRecords.of(partition));
  };
  for (const holder* copy : partitionsOf(target_)) {
    const holder* original = originalOf(source_, *copy);
    if (original) {
      auto before = describePartition(*original), after = describePartition(*copy);
      // What is damaged goes sector by sector.
      if (before->parameters.error.failed()) after->parameters.type = resizer::FSType::none;
      addOperationRecord(records, Code::copyFromSource, std::move(before), std::move(after));
    } else if (!keptOf(*copy)) {
      addOperationRecord(records, Code::createPartition, nullptr, describePartition(*copy));
    }
  }
  BackupDiskDescription archived;
  if (const auto* disk = dynamic_cast<const archive_disk*>(&source_)) {
    traceText(3, disk->archive->describeDisk(disk->item, archived));
  }
  const std::uint64_t sectors = isArchiveDisk(&source_) ? archived.savedSectors : sumDiskExtents(source_, false, false);
  addOperationRecord(records, Code::copyDisk, snapshotOf(source_.getMbrTableHolder()),
                     snapshotOf(target_.getMbrTableHolder()), sectors);
}

Error DiskCopy::run() {
  const std::size_t former = partitionsOf(target_).size();
  Error error = prepareTarget();
  const std::size_t left = partitionsOf(target_).size();
  const bool isStillThere = error.failed() && left > kept_.size();  // for its table couldn't be written
  const bool losesOthers = former > kept_.size() && !(isStillThere && left == former);
  state_.noteOverwritten(target_, 0, target_.lastSector() + 1);
  if (!state_.directMode) {
    for (holder* copy : partitionsOf(target_)) describeFuture(*copy);
    if (state_.isReplaying && error.ok()) describe();
    return error;
  }
  if (error.ok()) error = write();
  if (error.failed()) {
    if (!isStillThere) clearTarget();
    if (Error lacking = bringBackKept(); lacking.failed()) {
      error = lacking.setCause(error);
    } else if (losesOthers && !target_.isUnavailable()) {
      const bool isCanceled = error.find(resizer::ErrorCode::canceled).failed();
      const std::uint32_t code = isCanceled ? EngineError::fileSystemFailed : EngineError::diskNotChanged;
      error = engineFailureSaying(Text::diskCopyBrokeOff, code, &target_).setCause(error);
    }
  } else {
    if (notCopied_.failed()) {
      error = engineFailureSaying(Text::bootCodeNotCopied, EngineError::diskStartNotRestored, &target_)
                  .setCause(notCopied_);
    }
    if (unsound_.failed()) {
      error = engineFailureSaying(Text::contentsNotWhole, EngineError::fileSystemFailed, &target_)
                  .setCause(error.failed() ? error : unsound_);
    }
    if (error.failed()) {
      error.setField(resizer::allIsWrittenField, std::int64_t{1});
      for (const holder* original : partitionsOf(source_)) state_.incompletelyCopied.insert(original->getId());
    }
  }
  state_.volumeRecords.removeVolumeRecordsOverlapping(target_);
  return error;
}

}  // namespace

/// Also under another name, such as by a second path to it.
static bool isSameDisk(const stddisk& source, const stddisk& target) {
  if (&source == &target || source.isSameDisk(target)) return true;
  // Cheap disks may all have one serial number, but not one table.
  const auto guidOf = [](const stddisk& disk) { return disk.getDiskGuid() ? *disk.getDiskGuid() : Common::Guid(); };
  return source.getIdentity() != 0 && source.getIdentity() == target.getIdentity() &&
         source.lastSector() == target.lastSector() && source.getSignature() == target.getSignature() &&
         guidOf(source) == guidOf(target);
}

static Error findObstacle(stddisk* source, const stddisk& target) {
  // An archive may describe a disk whose table can't be read from it any more.
  const stddisk* view = getSourceView(source);
  if (!view) return engineFailure(EngineError::noSourceDisk, {}, source);
  const auto refuse = [&](TextId reason) { return engineFailureSaying(reason, EngineError::noSourceDisk, source); };
  constexpr std::uint32_t dynamicDisk = 0x42;
  if (view->getCoveringType() == dynamicDisk) return refuse(Text::dynamicDiskNotCopied);
  const bool hasTable = source->hasPartitionTable() && view->hasPartitionTable() && view->getRootHolder() &&
                        view->getLayout().state.origin != TableOrigin::planned;
  if (!hasTable) return refuse(Text::noPartitionTable);
  if (source->sectorSize() != target.sectorSize()) return refuse(Text::diskHasOtherSectors);
  return isSameDisk(*source, target) ? engineFailure(EngineError::diskIsItsSource, {}, &target) : Error();
}

void copyDisk(EngineState& state, stddisk* source, stddisk& target, std::uint32_t kind) {
  state.lastError = findObstacle(source, target);
  if (state.lastError.failed()) return;
  if (state.operation) endOperation(state);
  if (state.lastError.failed()) return;
  DiskCopy copy(state, *source, target, kind);
  state.lastError = copy.checkRoom();
  if (state.lastError.failed() || state.trialMode) return;
  for (stddisk* disk : {source, &target}) {
    if (!isArchiveDisk(disk)) state.lastError = lockPartitions(*disk, disk == &target, state.directMode);
    if (state.lastError.failed()) return;
  }
  state.selectHolder(nullptr);
  const Error error = copy.run();
  state.callerValues.erase({Code::setFlag79, 0});  // it holds for one copy
  const bool isSaid = error.code() == EngineError::diskNotChanged || error.find(resizer::ErrorCode::canceled).failed();
  isSaid ? state.setLastError(error) : reportUnwritten(state, target, error);
}
