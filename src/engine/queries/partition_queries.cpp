// Queries about the current holder, the operation in hand, and what is known of a file system.
#include "engine/command_codes.h"
#include "engine/files/open_partition.h"
#include "engine/local/firmware_boot_entries.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/option_bits.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/adv_boot_ext.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "platform/windows/layer.h"

namespace Ask = EngineQuery;
namespace FSType = resizer::FSType;

// FAT12 has no type of its own here: it is fat16 with the lowest bit of typeValue2 set. So fat16
// gives 12 or 16, fat32 gives 32, and other file systems give 0.
static std::uint64_t fatWidthOf(const PartitionParameters& volume) {
  constexpr std::uint32_t isFat12 = 1;
  if (volume.type == FSType::fat32) return 32;
  return volume.type == FSType::fat16 ? volume.typeValue2 & isFat12 ? 12 : 16 : 0;
}

static bool asksForFeature(std::uint32_t code) {
  return (code >= Ask::extFeature0 && code <= Ask::extFeature6) ||
         (code >= Ask::furtherExtFeature0 && code <= Ask::furtherExtFeature3);
}

// Some answers are addresses inside the parameters, such as label and serial number, so what is
// passed in must live on for as long as the caller uses them.
Answer answerFromParameters(const PartitionParameters& parameters, std::uint32_t code) {
  const auto& counted = Ask::processorValues;
  if (const auto value = std::ranges::find(counted, code); value != counted.end()) {
    // The place of the code in the list is the index of the value, so both must keep the same
    // order: the third code reads processorValues[2].
    return parameters.processorValues[value - counted.begin()];
  }
  // 2 means set and 1 clear. There is no 0 as with the chosen features, so parameters of which
  // nothing is known answer 1.
  if (asksForFeature(code)) return parameters.typeValue2 & optionBitOfCommand(code) ? 2 : 1;

  using P = const PartitionParameters&;
  // The counts of mounted free space repeat the recorded ones, for use when the system gives none:
  // 1000 free blocks of 8 sectors make 8000 sectors. Root entries are widened to 64 bits before
  // the multiplication, so a large value can't overflow.
  static constexpr QueryRow<P> rows[] = {
      {Ask::holderDisk, [](P p) { return getDiskNumber(dynamic_cast<const stddisk*>(p.drive)); }},
      {Ask::firstSector, [](P p) { return p.start; }},
      {Ask::sectorCount, [](P p) { return p.size; }},
      {Ask::fileSystemSectorSize, [](P p) { return p.sectorSize; }},
      {Ask::fileSystem, [](P p) { return p.type; }},
      {Ask::fileSystemFlags, [](P p) { return p.processorFlags; }},
      {Ask::fileSystemSize, [](P p) { return p.fileSystemSize; }},
      {Ask::sectorsPerBlock, [](P p) { return p.sectorsPerBlock; }},
      {Ask::blockCount, [](P p) { return p.blockCount; }},
      {Ask::freeBlocks, [](P p) { return p.freeBlocks; }},
      {Ask::mountedFreeBlocks, [](P p) { return p.freeBlocks; }},
      {Ask::freeSectors, [](P p) { return p.freeBlocks * p.sectorsPerBlock; }},
      {Ask::mountedFreeSectors, [](P p) { return p.freeBlocks * p.sectorsPerBlock; }},
      {Ask::hasFreeSpace, [](P p) { return resizer::IsDetailedType(p.type) && p.blockCount != 0; }},
      {Ask::label, [](P p) { return addressOf(p.label.data()); }},
      {Ask::serialNumber, [](P p) { return addressOf(p.volumeId.data()); }},
      {Ask::verified, [](P p) { return p.verified; }},
      {Ask::dataBytesHigh, [](P p) { return p.processorValues[0] >> 32; }},
      {Ask::reservedSectors, [](P p) { return p.typeValue1; }},
      {Ask::sectorsPerFat, [](P p) { return p.typeValue3; }},
      {Ask::fatCount, [](P p) { return p.typeByte; }},
      {Ask::rootEntries, [](P p) { return std::uint64_t{p.typeValue4} * 16; }},
      {Ask::typeValue5, [](P p) { return p.typeValue5; }},
      {Ask::typeValue6, [](P p) { return p.typeValue6; }},
      {Ask::typeWide, [](P p) { return p.typeWide; }},
      {Ask::bytesPerInode, [](P p) { return p.typeValue7; }},
      {Ask::fatWidth, [](P p) { return fatWidthOf(p); }},
      {Ask::typeGetsLetter,
       [](P p) { return p.type == FSType::ntfs || p.type == FSType::fat16 || p.type == FSType::fat32; }},
  };
  return answerFromTable(rows, code, parameters);
}

// The current holder.

static std::uint64_t numberIn(const holder& item, unsigned scheme) {
  // Values from noPartitionNumber upwards mean that there is no number and are answered as 0.
  const std::uint32_t number = item.getNumber(scheme);
  return number < noPartitionNumber ? number : 0;
}

static std::uint64_t volumeStateOf(const holder& item) {
  constexpr std::uint64_t isShown = 2;
  return item.volume && item.volume->getNativeHandle() ? isShown : 0;
}

static bool isVolumeHandlerReady(const holder& item) { return volumeStateOf(item) && !isHolderVolumeLockedNow(item); }

/// Of a mounted file system, which programs go on filling after it was read.
static std::optional<std::uint64_t> askFreeBytes(const holder& item) {
  // The system can be asked only through a volume that has a native handle and isn't locked now. A
  // partition that doesn't lie at its origin is left out as well.
  if (!isVolumeHandlerReady(item) || !liesAtItsOrigin(item)) return std::nullopt;
  const Common::WString path = getVolumeMountPath(*item.volume);
  // Windows fills in three values. The last is used, all free bytes of the volume, because the
  // first may be cut down by the caller's quota.
  std::uint64_t available = 0, total = 0, free = 0;
  const bool isKnown =
      !path.empty() && Windows::LayerNT::instance().GetDiskFreeSpaceExW(path.c_str(), available, total, free) == 0;
  return isKnown ? std::optional(free) : std::nullopt;
}

// Turns free bytes into blocks or sectors, rounding down: with 512-byte sectors and 8 sectors per
// block, 1048576 bytes are 256 blocks or 2048 sectors.
static Answer answerFromSystem(std::uint32_t code, const holder& item, const PartitionParameters& volume) {
  if (code != Ask::mountedFreeBlocks && code != Ask::mountedFreeSectors) return std::nullopt;
  const std::uint64_t sectorsPerUnit = code == Ask::mountedFreeBlocks ? volume.sectorsPerBlock : 1;
  const std::uint64_t unit = sectorsPerUnit * volume.sectorSize;
  // The unit is 0 when the sector or block size isn't known. Then the system isn't asked and
  // nothing is divided; without an answer the caller falls back on the recorded counts.
  const std::optional<std::uint64_t> free = unit ? askFreeBytes(item) : std::nullopt;
  return free ? Answer(*free / unit) : std::nullopt;
}

// Only the disk of the first extent counts, even if the holder spans several. Without an extent,
// or if its disk can't be found, the answer is the fixed value for no disk.
static std::uint64_t coveringTypeBelow(const holder& item) {
  constexpr std::uint64_t ofNoDisk = 0xBB;
  const auto extents = item.getExtents();
  const stddisk* disk = extents.empty() ? nullptr : findDiskByNumber(extents.front().diskId);
  return disk ? disk->getCoveringType() : ofNoDisk;
}

/// What the disk holds for the partition, whatever the queue makes of it. Null for contents that the queue makes.
static const PartitionParameters* volumeRecordOf(const EngineState& state, const holder& item) {
  const auto future = getHolderVirtFs(item);
  if (!item.isPartition() || (future && !future->origin)) return nullptr;
  // Records are looked up by disk and first sector, so a partition with a future must be sought
  // where its contents came from, not where it will lie.
  const VolumeExtent origin = future ? *future->origin : originOf(item);
  const stddisk* disk = findDiskByNumber(origin.diskId);
  const VolumeRecord* record = disk ? state.volumeRecords.known(*disk, origin.first) : nullptr;
  return record ? &record->parameters : nullptr;
}

static bool isVolumeChecked(const EngineState& state, const holder& item) {
  const PartitionParameters* record = volumeRecordOf(state, item);
  return record && record->verified;
}

// Both numbers start at 0, so the answer is 0 if getHolderExtent doesn't set them. The count is
// dropped.
static std::uint64_t extentStartOf(const holder& item) {
  std::uint64_t first = 0, count = 0;
  getHolderExtent(item, first, count);
  return first;
}

static std::uint64_t stampOf(const holder& item) {
  std::uint64_t stamp = 0;
  return item.volume && item.volume->getVolumeStat(stamp).ok() ? stamp : 0;
}

// Also called with a holder that stands for no partition, so a row must cope with a missing volume
// and the like; those that use the volume test it first.
static Answer answerFromPlace(const EngineState& state, std::uint32_t code, const holder& item) {
  using S = const EngineState&;
  using H = const holder&;
  // The volume rows grow stricter: usable needs only a volume, the state also a native handle, and
  // ready also that it isn't locked now. Letters and the shown number follow the state's
  // holderFilter, while partitionNumber always uses scheme 0.
  static constexpr QueryRow<S, H> rows[] = {
      {Ask::isPartition, [](S, H h) { return h.isPartition(); }},
      {Ask::isFreeSpace, [](S, H h) { return h.isFreeSpace(); }},
      {Ask::isContainer, [](S, H h) { return h.isContainer(); }},
      {Ask::isRootTable, [](S, H h) { return h.isRootTable(); }},
      {Ask::isPrimary, [](S, H h) { return h.isPrimary(); }},
      {Ask::isActive, [](S, H h) { return h.isActive(); }},

      {Ask::holderDisk, [](S, H h) { return getHolderDiskNumber(&h); }},
      {Ask::firstSector, [](S, H h) { return h.first; }},
      {Ask::sectorCount, [](S, H h) { return h.count; }},
      {Ask::extentStart, [](S, H h) { return extentStartOf(h); }},
      {Ask::holdsLoader, [](S, H h) { return holderHoldsLoader(h); }},
      {Ask::spannedDiskCount, [](S, H h) { return h.getExtents().size(); }},
      // An extent begins with the number of its disk, which is all that callers look for.
      {Ask::spannedDisks, [](S, H h) { return addressOf(h.getExtents().data()); }},

      {Ask::archiveItem, [](S, H h) { return getArchivePartitionIndex(h); }},
      {Ask::coveringTypeBelow, [](S, H h) { return coveringTypeBelow(h); }},

      {Ask::holderId, [](S, H h) { return h.getId(); }},
      {Ask::secondId, [](S, H h) { return h.getSecondId(); }},
      {Ask::partitionNumber, [](S, H h) { return numberIn(h, 0); }},
      {Ask::shownNumber, [](S s, H h) { return numberIn(h, s.holderFilter.numberingScheme); }},
      {Ask::entrySlot, [](S, H h) { return h.entryIndex; }},
      {Ask::letter, [](S s, H h) { return h.getLetter(s.holderFilter.letterSet); }},
      {Ask::letterValue, [](S s, H h) { return h.getLetterValue(s.holderFilter.letterSet); }},
      {Ask::partitionName, [](S, H h) { return keepText(Common::toUtf8(h.getName())); }},
      {Ask::deviceName, [](S, H h) { return keepText(h.getDeviceName()); }},
      {Ask::devicePath,
       [](S, H h) {
         const Common::WString name = h.getDeviceName();
         // A holder without a name gives 0, as the prefix alone would look like a path. The name
         // sda1 becomes /dev/sda1.
         return name.empty() ? 0 : keepText(u"/dev/" + name);
       }},

      {Ask::partitionType, [](S s, H h) { return chooseHolderPartitionType(&h, s.volumeRecords.of(h)); }},
      {Ask::foreignKind, [](S s, H h) { return keepText(s.volumeRecords.foreignKindOf(h)); }},
      {Ask::gptType, [](S, H h) { return addressOf(h.getGptTypeGuid()); }},
      {Ask::holderGuid, [](S, H h) { return addressOf(h.getGuid()); }},
      {Ask::holderGuidToo, [](S, H h) { return addressOf(h.getGuid()); }},
      {Ask::underlyingGuid, [](S, H h) { return addressOf(h.getUnderlyingGuid()); }},
      {Ask::hiddenValue, [](S, H h) { return h.getEntryValue(); }},
      {Ask::entryType, [](S, H h) { return h.getTypeByte(); }},
      {Ask::gptAttributes, [](S, H h) { return h.getGptAttributes(); }},
      {Ask::holderByte, [](S, H h) { return h.getFlagB(); }},

      {Ask::volumeName, [](S, H h) { return keepText(getHolderVolumeName(h)); }},
      {Ask::volumeNumber, [](S, H h) { return h.volume ? h.volume->getVolumeNumber() : 0; }},
      {Ask::mountPoint, [](S, H h) { return h.volume ? keepText(getVolumeMountPath(*h.volume)) : 0; }},
      {Ask::labelOfVolume, [](S, H h) { return keepText(h.getVolumeLabel()); }},
      {Ask::volumeStamp, [](S, H h) { return stampOf(h); }},
      {Ask::isVolumeChecked, [](S s, H h) { return isVolumeChecked(s, h); }},
      {Ask::volumeUsable, [](S, H h) { return h.volume != nullptr; }},
      {Ask::volumeState, [](S, H h) { return volumeStateOf(h); }},
      {Ask::volumeReady, [](S, H h) { return isVolumeHandlerReady(h); }},
      {Ask::volumeLockState, [](S, H h) { return h.getVolumeLockState(); }},
      {Ask::partitionLevel, [](S, H h) { return h.level; }},
      {Ask::holderChanged, [](S s, H h) { return s.callerValue(Ask::holderChanged, h.getId()); }},
      {Ask::partitionValue,
       [](S s, H h) {
         // Looks the id up without adding an entry; a partition for which nothing was noted gives
         // 0.
         const auto noted = s.partitionValues.find(h.getId());
         return noted == s.partitionValues.end() ? 0 : noted->second;
       }},
  };
  const Answer answer = answerFromTable(rows, code, state, item);
  return answer ? answer : answerFromAlignment(state, code, item);
}

// On success the caller owns the vector behind the address and has to free it. On failure the list
// is freed here and the answer is 0. Either way lastError is overwritten, so a success clears an
// earlier error.
static std::uint64_t newFirmwareEntryList(EngineState& state, holder& item) {
  auto entries = std::make_unique<std::vector<FirmwareBootEntryRecord>>();
  state.lastError = callComputerForHolder(item, *entries);
  return state.lastError.ok() ? addressOf(entries.release()) : 0;
}

// Unlike the list of boot entries, the text is kept by the engine, and lastError changes only on
// failure, where the reason is wrapped in operationFailed.
static std::uint64_t lvmIdOf(EngineState& state, holder& item) {
  std::string id;
  const Common::Error reason = item.getLvmId(id);
  if (reason.ok()) return keepText(id);
  state.lastError = engineFailure(EngineError::operationFailed, reason);
  return 0;
}

// A partition without a record gives 0 and an error instead of falling back on what the model
// says, so the caller can't mistake one for the other.
static Answer answerFromVolumeRecord(EngineState& state, std::uint32_t code, const holder& item) {
  if (const PartitionParameters* record = volumeRecordOf(state, item)) return answerFromParameters(*record, code);
  state.lastError = engineFailure(EngineError::noPartition);
  return 0;
}

// The order of the sources decides who answers a code that several know: first the operation, then
// the current holder, then the parameters of its file system. Without a current holder, the
// partition to be made takes its place.
Answer lu_api_get_item(EngineState& state, std::uint32_t code) {
  if (code == Ask::userValue) return state.customOperationValue;
  // The needs are given only while locks are put off, with the bit for locks added; otherwise the
  // answer is 0.
  if (code == Ask::volumesLeftUnlocked) return putOffLockCount ? state.commitNeeds | commitNeedsLocks : 0;
  if (const Answer answer = answerFromOperation(state, code)) return answer;

  holder* item = state.currentHolder.get();
  if (item) {
    // These two stand outside the tables because they need a holder that can be changed and may
    // record an error.
    if (code == Ask::firmwareBootEntries) return newFirmwareEntryList(state, *item);
    if (code == Ask::lvmId) return lvmIdOf(state, *item);
    // Some answers point into the record, so it must outlive this call.
    static const PartitionParameters nothingKnown;
    // The empty parameters only tell whether the code belongs to that table; the value is ignored.
    // This must come before answerFromPlace, since codes such as firstSector are in both tables
    // and would otherwise be answered from the model.
    if (state.useVolumeRecord && answerFromParameters(nothingKnown, code))
      return answerFromVolumeRecord(state, code, *item);
    if (const Answer answer = answerFromPlace(state, code, *item)) return answer;
    // What a trial comes to isn't in the model.
    const bool isTried = state.trialMode && isInWork(state) && state.operation->placement;
    // In a trial with a placement, the file system data come from what the operation found;
    // otherwise from the volume records. If neither has any, the empty parameters answer.
    const PartitionParameters* known = isTried ? &state.operation->found : state.volumeRecords.of(*item);
    const PartitionParameters& volume = known ? *known : nothingKnown;
    // The system's current count of free space goes before the recorded one, which may be out of
    // date.
    const Answer answer = answerFromSystem(code, *item, volume);
    return answer ? answer : answerFromParameters(volume, code);
  }
  static const holder nobody(nullptr);
  if (state.operation) {
    // Must go before the empty holder, which knows codes such as isPartition and firstSector too
    // and would answer them for no partition at all.
    if (const Answer answer = answerFromNewPartition(state, code)) return answer;
    // Number, letter and the like come with the partition.
    if (const Answer answer = answerFromPlace(state, code, nobody)) return answer;
    return answerFromParameters(state.operation->found, code);
  }
  // Runs through the tables only to learn whether the code is known; the values are dropped. The
  // two codes named here are in no table and would otherwise count as unknown.
  const bool isKnown = code == Ask::firmwareBootEntries || code == Ask::lvmId || answerFromPlace(state, code, nobody) ||
                       answerFromParameters({}, code);
  if (!isKnown) return std::nullopt;
  // Number and id may be asked to find out whether a partition is current, so their 0 is a plain
  // answer and no error.
  if (code != Ask::partitionNumber && code != Ask::holderId) state.lastError = engineFailure(EngineError::noPartition);
  return 0;
}
