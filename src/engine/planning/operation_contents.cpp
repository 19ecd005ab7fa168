/*
 * Gathers what the partitions of an operation hold and asks the resizer what would become of it on
 * a given disk and place. readContents comes first: it fills the contents and decides whether the
 * source goes along as a file system or as mere sectors, and the later steps branch on that.
 * chooseOptions then turns the caller's wishes into options for one start, with which settleStart
 * and calculateOperation call the resizer. computeSizeLimits joins these steps to find the
 * shortest and the longest result.
 */
#include "engine/planning/operation_contents.h"

#include <algorithm>

#include "common/rounding.h"
#include "engine/lu_api.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/gpt_types.h"
#include "resizer/driver.h"

using Common::Error;
namespace FSType = resizer::FSType;

// The source of a copy isn't listed, as it stays where it is. The second partition is there only
// if the operation absorbs it.
std::vector<holder*> Involved::leaving() const {
  std::vector<holder*> found = {partition, area, absorbsSecond ? second : nullptr};
  std::erase(found, nullptr);
  return found;
}

// What is there.

/// Members of a RAID may keep its description behind the file system.
static bool isRaidMember(const holder& partition) {
  constexpr std::uint8_t linuxRaid = 0xFD;
  const Common::Guid* gptType = partition.getGptTypeGuid();
  return gptType ? *gptType == Fdisk::GptType::linuxRaid : partition.getTypeByte() == linuxRaid;
}

PartitionParameters sectorsOf(const holder& partition, const PartitionParameters* known, std::uint64_t bytes) {
  PartitionParameters sectors = known ? *known : PartitionParameters();
  initDiskExtent(sectors, partition.getDisk(), partition.first, partition.count);
  const auto future = getHolderVirtFs(partition);
  // The file system's size is relied on only if its type is known, reading it went well and
  // nothing of use may lie behind its end. Otherwise all sectors of the partition go along.
  const bool isMeasured = sectors.type != FSType::none && sectors.error.ok() && !isRaidMember(partition) &&
                          !(future && future->mayBeLonger);
  // The largest of the three, but no more than the partition has. A file system of 1000 sectors, a
  // boot record that counts 1001 and a destination of 1,048,576 bytes at 512 a sector make 2048,
  // or 1500 in a partition of 1500.
  const std::uint64_t needed = std::max({sectors.fileSystemSize, sectors.bootSectorSize, bytes / sectors.sectorSize});
  sectors.fileSystemSize = isMeasured ? std::min(needed, partition.count) : partition.count;
  return sectors;
}

static Error readForProcessor(EngineState& state, const holder& partition, PartitionParameters& contents) {
  // The quick way takes the record as it is, its error included. Without a record the partition is
  // read in full after all.
  const bool isQuick = state.startupFlags & engineChecksQuickly && !state.operation->flag117;
  const PartitionParameters* known = state.volumeRecords.of(partition);
  contents = isQuick && known ? *known : state.volumeRecords.readPartitionParametersComplete(partition);
  return contents.error.failed() ? engineFailure(EngineError::parametersRefused, contents.error) : Error();
}

Error readContents(EngineState& state, Involved& involved) {
  if (!involved.source) return {};
  const PartitionParameters* known = state.volumeRecords.of(*involved.source);
  // Filled in before the early return below, since mere sectors still need the source's type, for
  // the longest label, and its sizes.
  if (known) involved.contents = *known;
  involved.isAsSectors = state.operation->options.type == FSType::none;
  if (involved.isAsSectors) return {};
  if (involved.second) {
    state.volumeRecords.refreshVolumeInformation(*involved.second);
    if (Error error = readForProcessor(state, *involved.second, involved.secondContents); error.failed()) return error;
  }
  return readForProcessor(state, *involved.source, involved.contents);
}

// What would be there.

/// Systems take two volumes with one serial number for the same.
static bool hasTwinThatStays(const VolumeRecords& records, const Involved& involved, const stddisk& disk) {
  const PartitionParameters& contents = involved.contents;
  const auto serialOf = [](const PartitionParameters& volume) {
    return std::span(volume.volumeId).first(resizer::SerialNumberLength(volume.type));
  };
  // Two empty serial numbers would compare as equal, so a volume without one must not get to the
  // search.
  if (serialOf(contents).empty()) return false;
  const std::vector<holder*> leaving = involved.leaving();
  for (holder* item = nextHolder(nullptr, disk.getComputer()); item; item = nextHolder(item, disk.getComputer())) {
    // A partition that is changed must not count as its own twin. The source of a copy stays and
    // is compared like the others, which is how a copy beside it comes to a new number.
    const bool stays = item->isPartition() && std::ranges::count(leaving, item->getId(), &holder::getId) == 0;
    const PartitionParameters* other = stays ? records.of(*item) : nullptr;
    if (other && std::ranges::equal(serialOf(*other), serialOf(contents))) return true;
  }
  return false;
}

resizer::DestinationOptions chooseOptions(const PartitionOperation& operation, const Involved& involved,
                                          const stddisk& disk, std::uint64_t start) {
  resizer::DestinationOptions options = operation.options;
  if (involved.isAsSectors) {
    options.type = FSType::none;
    // The block size that the source already has is no wish for a change. Once cleared, it doesn't
    // permit large clusters further down either.
    if (options.sectorsPerBlock == involved.contents.sectorsPerBlock) options.sectorsPerBlock = 0;
  }
  // For mere sectors the type in the options is none, so the source's type sets the limit. With a
  // limit of 11, characters 0 to 10 stay and the rest are cleared.
  const std::uint32_t longestLabel =
      resizer::MaxLabelLength(involved.isAsSectors ? involved.contents.type : options.type);
  std::fill(options.label.begin() + longestLabel, options.label.end(), u'\0');
  options.allowLargeClusters |= options.sectorsPerBlock != 0;
  options.newVolumeId = involved.source && hasTwinThatStays(engineState().volumeRecords, involved, disk);
  // Depends on the start, so options that were chosen for one place must be chosen anew for
  // another.
  checkPhysicalSectorAlignment(disk, start, options);
  return options;
}

static Error refusedSizes(const Error& refusal, const stddisk& disk) {
  return refusal.failed() ? engineFailure(EngineError::sizesUnknown, refusal, &disk) : Error();
}

/// Disk groups have no sectors of their own, only their volumes do.
static PartitionParameters onItsMedium(const holder& partition, PartitionParameters contents) {
  contents.drive = mediumOf(partition);
  return contents;
}

static Error checkBadBlocks(const Involved& involved, const resizer::DestinationOptions& options,
                            PartitionParameters& there) {
  const holder &source = *involved.source, *second = involved.second;
  const PartitionParameters contents = onItsMedium(source, involved.contents);
  const PartitionParameters other = second ? onItsMedium(*second, involved.secondContents) : PartitionParameters();
  const bool areWritten = liesAtItsOrigin(source) && (!second || liesAtItsOrigin(*second));
  return resizer::CheckBadBlocks(there, contents, second ? &other : nullptr, options, areWritten);
}

Error settleStart(const Involved& involved, const resizer::DestinationOptions& options, stddisk& disk, Placement& place,
                  std::uint64_t& badBlocks) {
  // All volumes of a disk group seem to lie at its start.
  const bool isOtherVolume = disk.isDynamicVolumeDisk() && (involved.area || involved.source != involved.partition);
  if (!involved.source || involved.isAsSectors || isOtherVolume) return {};
  PartitionParameters there;
  initDiskExtent(there, &disk, place.start, place.length);
  // For a merge no start is settled, only its bad blocks are checked.
  Error refusal = involved.second ? Error() : resizer::SettleStart(there, involved.contents, options);
  if (disk.isDynamicVolumeDisk()) there.drive = mediumOf(*involved.source);
  if (refusal.ok()) refusal = checkBadBlocks(involved, options, there);
  // Handed out after a refusal, too: a caller that wants to go on with the old place must keep a
  // copy of it.
  badBlocks = there.processorValues[1];
  place.start = there.start;
  place.length = there.size;
  return refusedSizes(refusal, disk);
}

Error calculateOperation(const Involved& involved, const resizer::DestinationOptions& options, stddisk& disk,
                         const Extent& place, PartitionParameters& result) {
  initDiskExtent(result, &disk, place.first, place.count);
  Error refusal;
  if (!involved.source) {
    refusal = resizer::CalculateDestination(result, options);
  } else if (involved.isAsSectors) {
    const PartitionParameters sectors = sectorsOf(*involved.source, &involved.contents, 0);
    refusal = involved.second ? resizer::CalculateMerge(result, sectors, sectors, options)
                              : resizer::CalculateCopy(result, sectors, options);
  } else {
    refusal = involved.second ? resizer::CalculateMerge(result, involved.contents, involved.secondContents, options)
                              : resizer::CalculateCopy(result, involved.contents, options);
  }
  // Set once more, so that the result tells of the place that was asked for, whatever extent the
  // resizer left in it.
  initDiskExtent(result, &disk, place.first, place.count);
  return refusedSizes(refusal, disk);
}

/// Old systems take a FAT16 partition for damaged if it is much longer than its file system.
static bool isCutToFileSystem(const PartitionOperation& operation) {
  return operation.options.type == FSType::fat16 && !operation.flag111;
}

LengthBefore lengthBefore(const PartitionOperation& operation, const Involved& involved, const stddisk& disk) {
  const holder* item = involved.source ? involved.source : involved.partition;
  // There is no length to compare with for a format in free space, nor where a FAT16 that is cut
  // to its file system replaces another type.
  if (!item || (isCutToFileSystem(operation) && involved.contents.type != FSType::fat16)) return {};
  const auto sectorsHere = [&](std::uint64_t count) {
    // Rounded up, so that no part is lost: 1001 sectors of 512 bytes are 512,512 bytes and take
    // 126 sectors of 4096.
    return Common::divideUp(count * item->getDisk()->sectorSize(), disk.sectorSize());
  };
  std::uint64_t first = 0, count = 0;
  getHolderExtent(*item, first, count);
  return {sectorsHere(item->count), sectorsHere(count)};
}

Error computeSizeLimits(const PartitionOperation& operation, const Involved& involved, stddisk& disk,
                        const Extent& room, SizeLimits& limits) {
  resizer::DestinationOptions options = chooseOptions(operation, involved, disk, room.first);
  PartitionParameters smallest, largest;
  for (PartitionParameters* result : {&smallest, &largest}) {
    // The two runs differ in nothing but this. If either is refused, the limits stay as the caller
    // passed them.
    options.minimumSize = result == &smallest;
    if (Error refusal = calculateOperation(involved, options, disk, room, *result); refusal.failed()) return refusal;
  }
  // A boot record may count sectors behind the last cluster. Mere sectors may have any number of others behind them.
  const auto lengthOf = [](const PartitionParameters& p) { return std::max(p.fileSystemSize, p.bootSectorSize); };
  limits = {lengthOf(smallest), options.type == FSType::none ? room.count : lengthOf(largest)};
  // With clusters of 64 sectors this is 63, just less than one more cluster.
  if (isCutToFileSystem(operation)) limits.slack = largest.sectorsPerBlock - 1;
  limits.before = lengthBefore(operation, involved, disk);
  return {};
}
