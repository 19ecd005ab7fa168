/*
 * Makes the records that describe queued operations. Partitions are copied into snapshots, so
 * later changes to the model don't touch them; addOperationRecord() stores these with the lock
 * count and an estimate of the duration. Disks are kept as numbers only, which disksOf() looks up
 * in the model as it is when asked.
 */
#include "engine/queue/operation_records.h"

#include "engine/command_codes.h"
#include "engine/model/holders.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/queue/duration.h"
#include "engine/state/engine_state.h"

HolderSnapshot::HolderSnapshot(const holder& item, const PartitionParameters* known)
    : id(item.getId()),
      secondId(item.getSecondId()),
      disk(getHolderDiskNumber(&item)),
      first(item.first),
      count(item.count),
      entrySlot(item.entryIndex),
      hiddenValue(item.getEntryValue()),
      partitionType(chooseHolderPartitionType(&item, known)),
      isPrimary(item.isPrimary()),
      isActive(item.isPrimary() && item.isActive()),
      extents(item.getExtents().begin(), item.getExtents().end()),
      deviceName(item.getDeviceName()),
      foreignKind(engineState().volumeRecords.foreignKindOf(item)) {
  // Stays empty if the partition has no such type.
  if (const Common::Guid* type = item.getGptTypeGuid()) gptType = *type;
  for (unsigned scheme = 0; scheme < numbers.size(); ++scheme) numbers[scheme] = item.getNumber(scheme);
  for (unsigned set = 0; set < letters.size(); ++set) letters[set] = {item.getLetter(set), item.getLetterValue(set)};
  if (known) parameters = *known;
}

OperationRecord& addOperationRecord(OperationRecords& records, std::uint32_t kind,
                                    std::unique_ptr<HolderSnapshot> before, std::unique_ptr<HolderSnapshot> after,
                                    std::uint64_t amount, std::uint64_t value, std::unique_ptr<HolderSnapshot> second) {
  // A list keeps its elements where they are, so the reference answered stays valid while other
  // records are added.
  OperationRecord& record = records.emplace_back();
  record.kind = kind;
  record.before = std::move(before);
  record.after = std::move(after);
  record.second = std::move(second);
  record.value = value;
  record.writeLocks = lockedForWritingCount;
  // Last, because the estimate reads the kind, the value and the three snapshots from the record.
  // The amount is used here alone and isn't kept.
  record.duration = estimateDuration(record, amount, engineState().callerValue(EngineCommand::setBackupSpeed));
  return record;
}

std::set<stddisk*> disksOf(const OperationRecord& record) {
  std::set<stddisk*> disks;
  for (const HolderSnapshot* partition : {record.before.get(), record.after.get(), record.second.get()}) {
    if (!partition) continue;
    disks.insert(findDiskByNumber(partition->disk));
    // A volume may have pieces on several disks. For one with pieces on disks 1 and 2, both are
    // collected beside the disk that it belongs to itself.
    for (const VolumeExtent& extent : partition->extents) disks.insert(findDiskByNumber(extent.diskId));
  }
  for (const std::uint32_t disk : record.disks) disks.insert(findDiskByNumber(disk));
  // Numbers that no longer lead to a disk leave a null in the set. It has to go before the next
  // step, which calls a method on each disk.
  disks.erase(nullptr);
  // A volume lies on the disks of its pieces.
  std::erase_if(disks, [](const stddisk* disk) { return disk->isDynamicVolumeDisk(); });
  return disks;
}
