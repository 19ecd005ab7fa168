#include "engine/planning/virt_fs.h"

#include "common/rounding.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/state/engine_state.h"

/// What the system wouldn't do by itself, somebody wanted.
static LetterWish letterWishOf(const holder& partition, const PartitionParameters* known) {
  const std::uint8_t letter = partition.getLiveLetter();
  const bool getsOne =
      partition.getEntryValue() == 0 && partitionTypeGetsDriveLetter(chooseHolderPartitionType(&partition, known));
  return {letter, isDriveLetter(letter) != getsOne};
}

virt_fs::virt_fs(const holder& partition, const PartitionParameters* known)
    : PartitionParameters(known ? *known : PartitionParameters()), origin(originOf(partition)), isAsOnDisk(true) {
  wishes.letter = letterWishOf(partition, known);
}

void virt_fs::applyRequestedLabel() {
  if (wishes.options.labelPresent) label = wishes.options.label;
}

void virt_fs::onVolumeLocking() {
  if (!engineState().isReplaying) engineState().volumeRecords.captureChangeStamp(*this, true);
}

void virt_fs::onVolumeUnlocked() {
  if (!engineState().isReplaying) engineState().volumeRecords.captureChangeStamp(*this, false);
}

void virt_fs::refreshVirtFsFromVolumeRecord(const VolumeRecord& record) {
  if (!isAsOnDisk) return;
  static_cast<PartitionParameters&>(*this) = record.parameters;
  applyRequestedLabel();
}

Common::Error refreshVirtFs(VolumeRecords& records, const holder& partition, std::uint32_t flags) {
  bool wasRefreshed = false;
  const Common::Error error = records.refreshVolumeRecord(partition, flags, wasRefreshed);
  const auto future = getHolderVirtFs(partition);
  const VolumeRecord* record = records.known(*partition.getDisk(), originOf(partition).first);
  if (wasRefreshed && future && record) future->refreshVirtFsFromVolumeRecord(*record);
  return error;
}

VolumeExtent originOf(const holder& partition) {
  const stddisk* disk = partition.getDisk();
  const bool isVolume = disk && disk->isDynamicVolumeDisk();
  return {getHolderDiskNumber(&partition), 0, isVolume ? partition.getId() : partition.first, partition.count};
}

bool findOrigin(const VolumeExtent& origin, PartitionParameters& contents) {
  stddisk* disk = findDiskByNumber(origin.diskId);
  if (!disk) return false;
  const bool isVolume = disk->isDynamicVolumeDisk();
  initDiskExtent(contents, disk, isVolume ? 0 : origin.first, origin.count);
  if (!isVolume) return true;
  const holder* volume = findHolderById(static_cast<std::uint32_t>(origin.first));
  contents.drive = volume ? mediumOf(*volume) : nullptr;
  return contents.drive;
}

bool liesAtItsOrigin(const holder& partition) {
  const auto future = getHolderVirtFs(partition);
  if (!future) return true;
  const VolumeExtent place = originOf(partition);
  const std::optional<VolumeExtent>& origin = future->origin;
  return origin && origin->diskId == place.diskId && origin->first == place.first && origin->count == place.count;
}

EntryType takeHolderIdentity(const holder& partition, const PartitionParameters* known) {
  const Common::Guid* gptType = partition.getGptTypeGuid();
  if (!gptType) return {partition.getTypeByte(), {}};
  const bool isKnown = gptTypeGuidToMbrType(*gptType) != 0 || (known && known->type != resizer::FSType::none);
  return {isKnown ? chooseHolderPartitionType(&partition, known) : std::uint8_t{0}, *gptType};
}

void placeSectors(PartitionParameters& contents, stddisk& disk, std::uint64_t first, std::uint64_t count) {
  const std::uint64_t from = contents.sectorSize ? contents.sectorSize : disk.sectorSize(), to = disk.sectorSize();
  const auto convert = [&](std::uint64_t sectors) { return Common::divideUp(sectors * from, to); };
  for (std::uint64_t* sectors : {&contents.fileSystemSize, &contents.bootSectorSize, &contents.minimumSize}) {
    *sectors = convert(*sectors);
  }
  contents.sectorsPerBlock = static_cast<std::uint32_t>(convert(contents.sectorsPerBlock));
  contents.bootRecordCopies = {};
  initDiskExtent(contents, &disk, first, count);
}
