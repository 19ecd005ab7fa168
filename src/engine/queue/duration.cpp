/*
 * Turns a record's snapshots into sector counts and these into milliseconds. Estimate makes a Side
 * of each partition, transfers() picks by the record's kind how many sectors pass over each of
 * them, and milliseconds() divides their bytes by the speeds and adds the shares up. Disks are
 * looked up by number while the estimate is made, so it reflects the model of that moment, not
 * that of the snapshot.
 */
#include "engine/queue/duration.h"

#include <algorithm>

#include "engine/command_codes.h"
#include "engine/model/model.h"
#include "engine/queue/operation_records.h"

namespace {

/// One partition of an operation, in sectors.
struct Side {
  // Without a partition everything stays 0, so a missing side adds no sectors of its own to the
  // estimate.
  explicit Side(const HolderSnapshot* partition) {
    if (!partition) return;
    const PartitionParameters& contents = partition->parameters;
    first = partition->first;
    length = partition->count;
    size = contents.fileSystemSize;
    // Capped at the size, for otherwise the unsigned subtraction for the used part could wrap
    // round to a huge number.
    free = std::min(contents.freeBlocks * contents.sectorsPerBlock, size);
    used = size - free;
    // The disk of the first piece stands for the whole partition, even if further pieces lie on
    // others. The partition's own disk number is the fallback.
    if (!partition->extents.empty()) disk = findDiskByNumber(partition->extents.front().diskId);
    if (!disk) disk = findDiskByNumber(partition->disk);
    for (const holder* item = disk ? disk->holders.head : nullptr; item; item = item->link.next) {
      if (item->isContainer()) tables += 2;  // each is read and written
    }
  }

  std::uint64_t sectorSize() const { return disk ? disk->sectorSize() : 512; }
  std::uint64_t speed() const { return disk ? disk->speed : 1; }

  /// Those of its own that the other has, too.
  std::uint64_t overlapWith(const Side& other) const {
    // Measured by the file systems' sizes, not the partitions' lengths. Sectors 100 to 300 and 200
    // to 400 of the same disk share 100. The comparison comes before the subtraction because areas
    // that don't meet would make it wrap.
    const std::uint64_t from = std::max(first, other.first), to = std::min(first + size, other.first + other.size);
    return disk && disk == other.disk && to > from ? to - from : 0;
  }

  const stddisk* disk = nullptr;
  std::uint64_t first = 0, length = 0, size = 0, free = 0, used = 0, tables = 0;
};

/// In sectors, by where they are transferred.
struct Transfers {
  std::uint64_t source = 0, destination = 0, second = 0, backup = 0;
};

class Estimate {
 public:
  Estimate(const OperationRecord& record, std::uint64_t amount)
      : record_(record),
        amount_(amount),
        from_(record.before.get()),
        to_(record.after.get()),
        second_(record.second.get()) {
    const PartitionParameters* result = record.after ? &record.after->parameters : nullptr;
    // With no file system to go by in the result, the data can't be told from free space, so both
    // sides count with their full length below. A record value other than 0 rules this out.
    isAsSectors_ = result && (result->type == resizer::FSType::none || result->error.failed()) && record.value == 0;
    constexpr std::uint64_t clearedEnds = 137;  // more sectors, but in large pieces
    structures_ = (isAsSectors_ ? clearedEnds : to_.used) + to_.tables;
    if (isAsSectors_) std::tie(from_.used, to_.used) = std::pair(from_.length, to_.length);
  }

  std::uint64_t milliseconds(std::uint64_t backupSpeed) const {
    const auto timeOf = [](std::uint64_t sectors, const Side& unit, std::uint64_t speed) {
      // Bytes times 1000 by bytes a second: 204800 sectors of 512 bytes at 104857600 bytes a
      // second make 1000 ms. The lower limit of 1 keeps a speed of 0 from being divided by.
      return sectors * unit.sectorSize() * 1000 / std::max<std::uint64_t>(speed, 1);
    };
    const Transfers sectors = transfers();
    return timeOf(sectors.source, from_, from_.speed()) + timeOf(sectors.destination, from_, to_.speed()) +
           timeOf(sectors.second, second_, second_.speed()) + timeOf(sectors.backup, from_, backupSpeed);
  }

 private:
  Transfers transfers() const;
  Transfers ofChange() const;
  Transfers ofChangeByAmount() const;

  const OperationRecord& record_;
  const std::uint64_t amount_;
  Side from_, to_, second_;
  bool isAsSectors_ = false;
  std::uint64_t structures_ = 0;  // that a new file system writes
};

/// Where the old and the new place overlap most data stays, though a tenth is reckoned to move in any case.
Transfers Estimate::ofChange() const {
  std::uint64_t read = from_.used, written = to_.used, readOfSecond = second_.used;
  // Only what lies outside the common area has to be read. A file system of 1000 sectors moved on
  // by 200 keeps 800 in place and reads 200. Without an overlap the used sectors remain the
  // measure.
  if (const std::uint64_t kept = isAsSectors_ ? 0 : from_.overlapWith(to_)) read = written = from_.size - kept;
  if (const std::uint64_t kept = isAsSectors_ ? 0 : second_.overlapWith(to_)) {
    readOfSecond = second_.size - kept;
    written += readOfSecond;
  }
  const auto within = [](std::uint64_t sectors, const Side& side) {
    // If 500 sectors are used, the result lies between 50 and 500. A file system that grows in
    // place keeps everything and so still counts with 50.
    return std::clamp(sectors, side.used / 10, side.used);
  };
  return {.source = 2 * from_.tables + within(read, from_),
          .destination = 2 * to_.tables + std::max(within(written, to_), structures_),
          .second = 2 * second_.tables + within(readOfSecond, second_)};
}

/// The amount goes through the free space of both, in as many rounds as that takes.
Transfers Estimate::ofChangeByAmount() const {
  // An amount of 1000 with 300 sectors free in both together takes 1000 / 300 + 1 = 4 rounds.
  // Without free space the divisor is 1, not 0.
  const std::uint64_t rounds = amount_ / std::max<std::uint64_t>(from_.free + second_.free, 1) + 1;
  const std::uint64_t ofRound = from_.used / 10 + second_.used / 10 + from_.tables + second_.tables;
  // With 2000 and 1000 sectors used and no tables, a round costs 200 + 100 = 300. Four rounds,
  // halved between the two sides, make 600, and the amount of 1000 brings that to 1600. Each side
  // then counts 3200.
  const std::uint64_t eachWay = ofRound * rounds / 2 + amount_;
  return {.source = 2 * eachWay, .second = 2 * eachWay};
}

Transfers Estimate::transfers() const {
  using namespace EngineCommand;
  constexpr std::uint64_t track = 63;
  // An amount of 0 means that the caller named none, and the used sectors stand in for it.
  const std::uint64_t contents = amount_ ? amount_ : from_.used;
  switch (record_.kind) {
    case makeActive:
      return {.destination = 2};
    case setLabel:
      return {.destination = 1};
    case changePartition:
      return amount_ ? ofChangeByAmount() : ofChange();
    case copyPartition:
      return {.source = from_.used, .destination = 2 * to_.tables + to_.used, .second = second_.used};
    case createPartition:
    case createPartition13:
      return {.destination = to_.tables + structures_};
    case deletePartition:
    case rewriteTable:
    case setHidden:
    case setPartitionType:
    case moveEntry:
      return {.source = 2 * from_.tables};
    case cleanDisk:
      // An amount of 2 and a value of 3 give (2 + 1) * 3 + 1 = 10 sectors.
      return {.destination = (amount_ + 1) * record_.value + 1};
    case EngineCommand::copyDisk:
      return {.source = contents};
    case setDiskLevel:
    case setPartitionLevel:  // backed up
      // The same sectors count twice, once at the speed of the disk and once at that of the
      // backup.
      return {.source = contents, .backup = contents};
    case copyStartArea:
      return {.source = track, .destination = track + 1};
    case makeDynamic:
      return {.destination = amount_};
    case wipePartition:
      return {.source = from_.length * record_.value};
    case copyFromSource:
      return {.source = from_.used, .destination = to_.used};
    case convertToCopy:
      return {.source = 2 * from_.tables, .destination = to_.tables + structures_};
    case setPlacementMode:  // put back
      return {.destination = 2 * (to_.tables + 1)};
    default:
      return {};
  }
}

}  // namespace

std::uint64_t estimateDuration(const OperationRecord& record, std::uint64_t amount, std::uint64_t backupSpeed) {
  // Each share is rounded down, so a few sectors on a fast disk come to 0 ms, as do kinds that
  // transfers() doesn't list. The limit raises both to 1.
  return std::max<std::uint64_t>(Estimate(record, amount).milliseconds(backupSpeed), 1);
}
