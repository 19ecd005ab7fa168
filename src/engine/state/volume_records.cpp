#include "engine/state/volume_records.h"

#include <filesystem>

#include "common/trace.h"
#include "engine/file_system_types.h"
#include "engine/hooks.h"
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

/// Label and free space too, where the type has them.
static Error readFileSystem(PartitionParameters& place) {
  Error error = resizer::QuickCheckPartition(place);
  if (place.error.code() == ErrorCode::unsupportedFS) place.error = {};
  return error.code() == ErrorCode::canceled ? error : Error();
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
  const VolumeRecord* record = partition.getDisk() ? known(*partition.getDisk(), partition.first) : nullptr;
  return record ? &record->parameters : nullptr;
}

Common::WString VolumeRecords::foreignKindOf(const holder& partition) const {
  const bool isAsOnDisk = partition.isPartition() && partition.getDisk() && !getHolderVirtFs(partition);
  const VolumeRecord* record = isAsOnDisk ? known(*partition.getDisk(), partition.first) : nullptr;
  return record ? record->foreignKind : Common::WString();
}

static std::uint64_t getChangeStamp(const holder& partition) {
  std::uint64_t stamp = 0;
  vol_handler* volume = partition.volume.get();
  return volume && volume->getNativeHandle() && volume->getVolumeStat(stamp).ok() ? stamp : 0;
}

bool VolumeRecords::isVolumeRecordStale(const holder& partition) const {
  if (!liesAtItsOrigin(partition)) return false;  // there is nothing to read before the commit
  const VolumeRecord* record = known(*partition.getDisk(), partition.first);
  return !record || record->changeStamp != getChangeStamp(partition);
}

/// What the disk says of a mounted file system is old.
static void askSystem(const holder& partition, PartitionParameters& parameters) {
  Common::WString path;
  const std::uint64_t blockSize = std::uint64_t{parameters.sectorsPerBlock} * parameters.sectorSize;
  if (!partition.volume || partition.volume->getPathName(path).failed() || path.empty() || blockSize == 0) return;
  std::error_code failure;
  const std::filesystem::space_info space = std::filesystem::space(path, failure);
  if (!failure) parameters.freeBlocks = std::min<std::uint64_t>(space.free / blockSize, parameters.blockCount);

  Windows::VolumeInformation volume;
  if (Windows::LayerNT::instance().GetVolumeInformationW(path.c_str(), volume) != 0 || volume.label.empty()) return;
  parameters.label.fill(0);
  volume.label.copy(parameters.label.data(), parameters.label.size() - 1);
}

void VolumeRecords::computeVolumeRecord(const holder& partition) {
  stddisk& disk = *partition.getDisk();
  VolumeRecord record;
  record.changeStamp = getChangeStamp(partition);
  PartitionParameters& parameters = record.parameters;
  parameters = describePlace(disk, partition.first, partition.count, cancelFlag_);
  parameters.type = mbrTypeToFileSystemKind(partition.getTypeByte());
  if (readFileSystem(parameters).failed()) return;
  // No more than that the partition's type promised too much.
  if (parameters.error.code() == ErrorCode::invalidFileSystem) parameters.error = {};
  askSystem(partition, parameters);
  if (parameters.type == resizer::FSType::none) {
    Medium medium(disk);
    record.foreignKind = Common::fromUtf8(
        resizer::foreignKindOf(medium, partition.first, partition.count, resizer::LookAt::startAndEnd));
  }
  records_.insert_or_assign({disk.getNumber(), partition.first}, std::move(record));
}

void VolumeRecords::refreshVolumeInformation() {
  std::vector<const holder*> unread;
  for (const holder* item = nextHolder(nullptr); item; item = nextHolder(const_cast<holder*>(item))) {
    if (item->isPartition() && isVolumeRecordStale(*item)) unread.push_back(item);
  }
  const auto total = static_cast<std::uint32_t>(unread.size());
  for (std::uint32_t done = 0; done < total; ++done) {
    Engine::callProgressHook(unread[done]->getId(), 1, done, total);
    computeVolumeRecord(*unread[done]);
  }
  if (total) Engine::callProgressHook(0, 0, total, total);
}

void VolumeRecords::refreshVolumeInformation(const holder& partition) {
  if (partition.isPartition() && partition.getDisk() && isVolumeRecordStale(partition)) computeVolumeRecord(partition);
}

PartitionParameters VolumeRecords::check(const VolumeExtent& place) {
  const auto known = records_.find({place.diskId, place.first});
  VolumeRecord* record = known == records_.end() ? nullptr : &known->second;
  if (record && record->checked && record->checked->size == place.count) return *record->checked;
  if (record && record->parameters.error.failed()) return record->parameters;

  PartitionParameters result;
  stddisk* disk = findDiskByNumber(place.diskId);
  if (!disk) {
    result.error = engineFailure(EngineError::noSourceDisk);
    return result;
  }
  result = describePlace(*disk, place.first, place.count, cancelFlag_);
  if (record) result.type = record->parameters.type;
  result.error = resizer::CheckPartition(result);
  const bool mayPass = result.error.code() == ErrorCode::canceled || result.error.code() == ErrorCode::readFailed;
  if (!record || mayPass) return result;
  record->checked = result;
  if (result.error.ok() && !record->isFind) record->parameters = result;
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
  VolumeRecord& record = records_[{partition.getDisk()->getNumber(), partition.first}];
  computeVolumeRecord(partition);
  initDiskExtent(record.parameters, partition.getDisk(), partition.first, partition.count);
  record.parameters.error = damage;
  record.changeStamp = getChangeStamp(partition);
}

void VolumeRecords::removeVolumeRecordsOverlapping(const stddisk& disk, std::uint64_t first, std::uint64_t count) {
  std::erase_if(records_, [&](const auto& entry) {
    const auto& [place, record] = entry;
    return place.first == disk.getNumber() && rangesOverlap(place.second, record.parameters.size, first, count);
  });
}
