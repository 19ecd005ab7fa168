#include "engine/queue/operation_records.h"

#include "engine/command_codes.h"
#include "engine/model/holders.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"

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
      deviceName(item.getDeviceName()) {
  if (const Common::Guid* type = item.getGptTypeGuid()) gptType = *type;
  for (unsigned scheme = 0; scheme < numbers.size(); ++scheme) numbers[scheme] = item.getNumber(scheme);
  for (unsigned set = 0; set < letters.size(); ++set) letters[set] = {item.getLetter(set), item.getLetterValue(set)};
  if (known) parameters = *known;
}

/// Tables are read and written as often as there are some.
static std::uint64_t countTables(const HolderSnapshot* partition) {
  const stddisk* disk = partition ? findDiskByNumber(partition->disk) : nullptr;
  std::uint64_t count = 0;
  for (const holder* item = disk ? disk->holders.head : nullptr; item; item = item->link.next) {
    count += item->isContainer();
  }
  return 2 * count;
}

/// The sectors that an operation transfers.
static std::uint64_t estimateSectors(const OperationRecord& record, std::uint64_t amount) {
  using namespace EngineCommand;
  constexpr std::uint64_t clearedEnds = 137;  // more sectors, but in large pieces
  switch (record.kind) {
    case makeActive:
      return 2;
    case setLabel:
      return 1;
    case deletePartition:
    case rewriteTable:
    case setHidden:
    case setPartitionType:
    case moveEntry:
      return 2 * countTables(record.before.get());
    case cleanDisk:
      return (amount + 1) * record.value + 1;
    case makeDynamic:
      return amount;
    case wipePartition:
      return record.before ? record.before->count * record.value : 0;
    case createPartition:
    case createPartition13:
    case convertToCopy:
      return 2 * countTables(record.after.get()) + clearedEnds;
    case changePartition:
      return 2 * (countTables(record.before.get()) + countTables(record.after.get()));
    case setPlacementMode:  // a partition put back
      return 2 * (countTables(record.after.get()) + 1);
    default:
      return 0;
  }
}

OperationRecord& addOperationRecord(OperationRecords& records, std::uint32_t kind,
                                    std::unique_ptr<HolderSnapshot> before, std::unique_ptr<HolderSnapshot> after,
                                    std::uint64_t amount, std::uint64_t value) {
  OperationRecord& record = records.emplace_back();
  record.kind = kind;
  record.before = std::move(before);
  record.after = std::move(after);
  record.value = value;
  record.writeLocks = lockedForWritingCount;
  // Nobody measures how fast the disks are. Progress only needs to know how the operations compare.
  constexpr std::uint64_t millisecondsPerSector = 512;
  record.duration = std::max<std::uint64_t>(estimateSectors(record, amount) * millisecondsPerSector, 1);
  return record;
}
