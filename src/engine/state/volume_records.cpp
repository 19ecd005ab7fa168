#include "engine/state/volume_records.h"

#include <filesystem>
#include <set>
#include <tuple>

#include "common/trace.h"
#include "engine/archive/archive_computer.h"
#include "engine/file_system_types.h"
#include "engine/hooks.h"
#include "engine/lu_api.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/virt_fs.h"
#include "engine/state/engine_failure.h"
#include "platform/windows/layer.h"
#include "resizer/candidates.h"
#include "resizer/errors.h"
#include "resizer/foreign/raid_member.h"
#include "resizer/foreign/signatures.h"
#include "resizer/recognition.h"

using Common::Error;
namespace ErrorCode = resizer::ErrorCode;

static PartitionParameters describePlace(stddisk& disk, std::uint64_t first, std::uint64_t count,
                                         const std::atomic<std::uint8_t>& cancelFlag) {
  PartitionParameters place;
  initDiskExtent(place, &disk, first, count);
  place.cancelFlag = &cancelFlag;
  place.candidates = resizer::allTypes;
  return place;
}

/// Whole: label and free space too, where the type has them. Those of Linux say both in their superblocks.
static Error readFileSystem(PartitionParameters& place, bool readsWhole = true) {
  Error error = resizer::ProbePartition(place);
  if (readsWhole && error.ok() && !resizer::IsLinuxFamily(place.type)) error = resizer::QuickCheckPartition(place);
  if (place.error.code() == ErrorCode::unsupportedFS) place.error = {};
  return error.code() == ErrorCode::canceled ? error : Error();
}

VolumeRecords::Place VolumeRecords::placeOf(const holder& partition) {
  const VolumeExtent place = originOf(partition);
  return {place.diskId, place.first};
}

const VolumeRecord* VolumeRecords::getVolumeRecord(stddisk& disk, std::uint64_t start, std::uint64_t room,
                                                   Error& error) {
  const Place key(disk.getNumber(), start);
  const auto known = records_.find(key);
  if (known != records_.end() && known->second.isFind) {
    const PartitionParameters& parameters = known->second.parameters;
    // Some types don't say how long they are, and take all there is.
    const bool takesAll = parameters.fileSystemSize == parameters.size;
    if (!takesAll || parameters.size == room) return &known->second;
  }

  resizer::SearchState search;
  search.cancelFlag = &cancelFlag_;
  VolumeRecord record;
  if (resizer::nextCandidate(disk, start, start, search)) {
    record.parameters = describePlace(disk, start, room, cancelFlag_);
    error = readFileSystem(record.parameters);
    if (error.failed()) return nullptr;
  }
  if (search.isCanceled()) {
    error = resizer::Canceled();
    return nullptr;
  }
  const PartitionParameters& found = record.parameters;
  if (found.type == resizer::FSType::none || found.error.code() == ErrorCode::invalidPartitionSize) {
    if (known != records_.end()) records_.erase(known);
    return nullptr;
  }
  record.isFind = true;
  record.oldTable = findOldTable(disk, start);
  return &records_.insert_or_assign(key, std::move(record)).first->second;
}

const VolumeRecord* VolumeRecords::known(const stddisk& disk, std::uint64_t start) const {
  const auto found = records_.find({disk.getNumber(), start});
  return found == records_.end() ? nullptr : &found->second;
}

std::uint64_t VolumeRecords::nextOccupied(const stddisk& disk, std::uint64_t from) const {
  const auto next = records_.lower_bound({disk.getNumber(), from});
  if (next == records_.end() || next->first.first != disk.getNumber()) return disk.lastSector() + 1;
  const std::optional<OldTable>& table = next->second.oldTable;
  return table && table->sector >= from ? table->sector : next->first.second;
}

Error VolumeRecords::confirm(const PartitionParameters& known) const {
  PartitionParameters now = describePlace(static_cast<stddisk&>(*known.drive), known.start, known.size, cancelFlag_);
  // Anything else that is wrong was wrong before.
  const Error error = resizer::ProbePartition(now);
  if (error.code() == ErrorCode::canceled || error.code() == ErrorCode::readFailed) return error;
  const bool isSame =
      now.type == known.type && now.volumeId == known.volumeId && now.fileSystemSize == known.fileSystemSize;
  return isSame ? Error() : resizer::InvalidFileSystem();
}

const PartitionParameters* VolumeRecords::of(const holder& partition) const {
  if (const auto plan = getHolderVirtFs(partition)) return plan.get();
  const VolumeRecord* record = partition.getDisk() ? recordOf(partition) : nullptr;
  return record ? &record->parameters : nullptr;
}

Common::WString VolumeRecords::foreignKindOf(const holder& partition) const {
  const auto future = getHolderVirtFs(partition);
  if (!partition.isPartition() || !partition.getDisk() || (future && !future->origin)) return {};
  const VolumeExtent origin = future ? *future->origin : originOf(partition);
  const auto found = records_.find({origin.diskId, origin.first});
  return found == records_.end() ? Common::WString() : found->second.foreignKind;
}

static std::uint64_t getChangeStamp(const holder& partition) {
  std::uint64_t stamp = 0;
  vol_handler* volume = partition.volume.get();
  return volume && volume->getNativeHandle() && volume->getVolumeStat(stamp).ok() ? stamp : 0;
}

const VolumeRecord* VolumeRecords::recordOf(const holder& partition) const {
  const auto found = records_.find(placeOf(partition));
  return found == records_.end() ? nullptr : &found->second;
}

bool VolumeRecords::findStaleVolumeRecord(const holder& partition, bool readsWhole) const {
  // There is nothing to read before the commit of what is still to come there.
  if (!partition.isPartition() || !partition.getDisk() || !liesAtItsOrigin(partition)) return false;
  const VolumeRecord* record = recordOf(partition);
  if (!record || record->capturedStamp || record->changeStamp != getChangeStamp(partition)) return true;
  return readsWhole && record->state == VolumeState::recognised;
}

/// What the disk says of a mounted file system is old. False for one that isn't mounted.
static bool askSystem(const holder& partition, PartitionParameters& parameters) {
  Common::WString path;
  const std::uint64_t blockSize = std::uint64_t{parameters.sectorsPerBlock} * parameters.sectorSize;
  if (!partition.volume || partition.volume->getPathName(path).failed() || path.empty() || blockSize == 0) return false;
  std::error_code failure;
  const std::filesystem::space_info space = std::filesystem::space(path, failure);
  if (!failure) parameters.freeBlocks = std::min<std::uint64_t>(space.free / blockSize, parameters.blockCount);

  Windows::VolumeInformation volume;
  if (Windows::LayerNT::instance().GetVolumeInformationW(path.c_str(), volume) == 0 && !volume.label.empty()) {
    parameters.label.fill(0);
    volume.label.copy(parameters.label.data(), parameters.label.size() - 1);
  }
  return !failure;
}

void VolumeRecords::computeVolumeRecord(const holder& partition, bool readsWhole) {
  stddisk& disk = *partition.getDisk();
  VolumeRecord record;
  if (const auto* archived = dynamic_cast<const archive_partition_holder*>(&partition)) {
    record.parameters = archived->parameters();
    record.state = record.parameters.verified ? VolumeState::checked : VolumeState::read;
    record.checked = record.parameters;  // there is nothing else to learn of it
    records_.insert_or_assign({disk.getNumber(), partition.first}, std::move(record));
    return;
  }
  record.changeStamp = getChangeStamp(partition);
  if (const VolumeRecord* old = recordOf(partition)) record.wasCheckAsked = old->wasCheckAsked;
  PartitionParameters& parameters = record.parameters;
  parameters = describePlace(disk, partition.first, partition.count, cancelFlag_);
  parameters.type = mbrTypeToFileSystemKind(partition.getTypeByte());
  Fdisk::SimpleDisk* const volume = disk.isDynamicVolumeDisk() ? mediumOf(partition) : nullptr;
  if (volume) parameters.drive = volume;
  const Error canceled = readFileSystem(parameters, readsWhole);
  parameters.drive = &disk;  // the handler may go before the record does
  if (canceled.failed()) return;
  if (!volume && resizer::isRaidMember(parameters)) {
    parameters = describePlace(disk, partition.first, partition.count, cancelFlag_);
    parameters.candidates = 0;
    std::ignore = resizer::ProbePartition(parameters);
  }
  // No more than that the partition's type promised too much.
  if (parameters.error.code() == ErrorCode::invalidFileSystem) parameters.error = {};
  if (!readsWhole) {
    record.state = VolumeState::recognised;
  } else if (askSystem(partition, parameters)) {
    record.state = VolumeState::askedOfSystem;
  }
  if (readsWhole && parameters.type == resizer::FSType::none) {
    Medium medium(disk);
    Fdisk::SimpleDisk& sectors = volume ? *volume : medium;
    record.foreignKind = Common::fromUtf8(
        resizer::foreignKindOf(sectors, partition.first, partition.count, resizer::LookAt::startAndEnd));
  }
  records_.insert_or_assign(placeOf(partition), std::move(record));
  if (const auto future = getHolderVirtFs(partition)) future->refreshVirtFsFromVolumeRecord(*recordOf(partition));
}

/// The disk that the holder's first sectors lie on, if its speed is wanted and not known yet.
static stddisk* findDiskToMeasure(const holder& item) {
  const auto extents = item.getExtents();
  stddisk* disk = extents.empty() ? item.getDisk() : findDiskByNumber(extents.front().diskId);
  return disk && disk->measuresSpeed && disk->speed == unmeasuredSpeed ? disk : nullptr;
}

void VolumeRecords::refreshVolumeInformation(RefreshSelection selection) {
  std::set<stddisk*> unmeasured;
  std::vector<std::pair<const holder*, bool>> unread;
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    const bool isSelected = (selection.byLevel && getEffectiveHolderLevel(*item) != 0) ||
                            (selection.holderId != 0 && item->getId() == selection.holderId);
    if (isSelected || !(startupFlags_ & engineMeasuresSelected)) unmeasured.insert(findDiskToMeasure(*item));
    const bool readsWhole = isSelected || !(startupFlags_ & engineReadsSelected);
    if (findStaleVolumeRecord(*item, readsWhole)) unread.emplace_back(item, readsWhole);
  }
  unmeasured.erase(nullptr);

  const auto total = static_cast<std::uint32_t>(unmeasured.size() + unread.size());
  std::uint32_t done = 0;
  for (stddisk* disk : unmeasured) {
    Engine::callProgressHook(0, 1, done++, total);
    measureDiskSpeed(*disk);
  }
  for (const auto& [partition, readsWhole] : unread) {
    Engine::callProgressHook(partition->getId(), 1, done++, total);
    computeVolumeRecord(*partition, readsWhole);
  }
  if (total) Engine::callProgressHook(0, 0, total, total);
}

void VolumeRecords::refreshVolumeInformation(const holder& partition) {
  if (findStaleVolumeRecord(partition, true)) computeVolumeRecord(partition);
}

// The full check.

bool VolumeRecords::needsFullCheck(const VolumeRecord* record, std::uint32_t flags) const {
  return flags & refreshChecksInFull || !(startupFlags_ & engineChecksQuickly) ||
         (flags & refreshChecksAgain && record && record->wasCheckAsked);
}

bool VolumeRecords::isVolumeRecordStale(const holder& partition, std::uint32_t flags) const {
  if (findStaleVolumeRecord(partition, true)) return true;
  const VolumeRecord* record = partition.isPartition() && liesAtItsOrigin(partition) ? recordOf(partition) : nullptr;
  if (!record || record->parameters.error.failed() || record->checked) return false;
  return needsFullCheck(record, flags);
}

std::uint32_t VolumeRecords::countStaleVolumeRecords(const stddisk& disk) const {
  std::uint32_t count = 0;
  for (const holder* item = disk.holders.head; item; item = item->link.next) count += isVolumeRecordStale(*item, 0);
  return count;
}

/// Nothing is wrong with a file system that no processor can check.
static Error damageOf(const PartitionParameters& volume) {
  const std::uint32_t code = volume.error.code();
  return code == ErrorCode::unsupportedFS || code == ErrorCode::unsupportedFSVersion ? Error() : volume.error;
}

Error VolumeRecords::refreshVolumeRecord(const holder& partition, std::uint32_t flags, bool& wasRefreshed) {
  wasRefreshed = isVolumeRecordStale(partition, flags);
  Engine::ProgressCount& progress = Engine::getProgressCount();
  if (wasRefreshed) {
    if (progress.total == 0) progress = {0, 1};
    Engine::callProgressHook(partition.getId(), 1, progress.done, progress.total);
    refreshVolumeInformation(partition);
  }
  const bool checks = needsFullCheck(recordOf(partition), flags);
  const PartitionParameters* known = of(partition);
  Error error = resizer::Canceled();
  if (known) error = damageOf(checks ? readPartitionParametersComplete(partition) : *known);
  if (const auto record = records_.find(placeOf(partition)); record != records_.end()) {
    record->second.wasCheckAsked |= checks;
  }
  if (!wasRefreshed) return error;
  if (++progress.done >= progress.total) Engine::resetProgress(0);
  if (error.failed() && error.code() != ErrorCode::canceled && !(flags & refreshQuietly)) {
    Engine::callErrorHook(0, partition.getId(), EngineCommand::handOverParameters, error, flags & refreshOfManyVolumes);
  }
  return error;
}

void VolumeRecords::captureChangeStamp(const virt_fs& future, bool isLocking) {
  const auto record = future.origin ? records_.find({future.origin->diskId, future.origin->first}) : records_.end();
  holder* partition = nextHolder(nullptr);
  while (partition && getHolderVirtFs(*partition).get() != &future) partition = nextHolder(partition);
  if (record == records_.end() || !partition || !liesAtItsOrigin(*partition)) return;
  const std::uint64_t stamp = getChangeStamp(*partition);
  record->second.capturedStamp = isLocking && stamp != record->second.changeStamp ? stamp : 0;
}

void VolumeRecords::clearVolumeRecordRefreshFlags() {
  for (auto& [place, record] : records_) record.wasCheckAsked = false;
}

PartitionParameters VolumeRecords::check(const VolumeExtent& place) {
  const auto known = records_.find({place.diskId, place.first});
  VolumeRecord* record = known == records_.end() ? nullptr : &known->second;
  if (record && record->checked && record->checked->size == place.count) return *record->checked;

  PartitionParameters result;
  if (!findOrigin(place, result)) {
    result.error = engineFailure(EngineError::noSourceDisk);
    return result;
  }
  result.cancelFlag = &cancelFlag_;
  result.candidates = resizer::allTypes;
  if (record) result.type = record->parameters.type;
  result.error = resizer::CheckPartition(result);
  result.drive = findDiskByNumber(place.diskId);  // a volume's handler may go before the record does
  const bool mayPass = result.error.code() == ErrorCode::canceled || result.error.code() == ErrorCode::readFailed;
  if (!record || mayPass) return result;
  record->checked = result;
  if (result.error.failed() || record->isFind) return result;
  record->parameters = result;
  record->state = VolumeState::checked;
  return result;
}

PartitionParameters VolumeRecords::readPartitionParametersComplete(const holder& partition) {
  const auto planned = getHolderVirtFs(partition);
  const virt_fs future = planned ? *planned : virt_fs(partition, of(partition));
  if (planned && (future.verified || !future.origin)) return future;
  PartitionParameters result = check(*future.origin);
  placeSectors(result, *partition.getDisk(), partition.first, partition.count);
  if (planned) result.label = future.label;
  return result;
}

void VolumeRecords::noteDamage(const holder& partition, const Error& damage) {
  VolumeRecord& record = records_[placeOf(partition)];
  computeVolumeRecord(partition);
  initDiskExtent(record.parameters, partition.getDisk(), partition.first, partition.count);
  record.parameters.error = damage;
  record.checked = record.parameters;
  record.changeStamp = getChangeStamp(partition);
}

void VolumeRecords::removeVolumeRecordsOverlapping(const stddisk& disk, std::uint64_t first, std::uint64_t count) {
  std::erase_if(records_, [&](const auto& entry) {
    const auto& [place, record] = entry;
    return place.first == disk.getNumber() && rangesOverlap(place.second, record.parameters.size, first, count);
  });
}
