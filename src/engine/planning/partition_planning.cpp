/*
 * Works out what the operation in hand makes of the disk by trying it in the model, and leaves a
 * plan for the commit. planPartition is the way in: in direct mode it hands the plan of the
 * running record to applyOperation, otherwise it lets Evaluation read the partitions involved,
 * measure the free areas and try one place after another. The helpers in front of that class
 * choose the type, the areas and the kinds of partition. Before a partition is placed, the layouts
 * go into operation.before, from which failed tries, trial runs and takeBackPlan restore the
 * model.
 */
#include "engine/planning/partition_planning.h"

#include <algorithm>

#include "common/rounding.h"
#include "common/trace.h"
#include "engine/bridge/volume_request.h"
#include "engine/file_system_types.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/model/table_io.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/operation_contents.h"
#include "engine/planning/partition_plan.h"
#include "engine/planning/volume_change.h"
#include "engine/queue/apply_operation.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/gpt_types.h"
#include "resizer/errors.h"

using Common::Error;
namespace FSType = resizer::FSType;

// The partitions.

/// Fails unless each is a partition of its own.
static Error findPartitions(const PartitionOperation& operation, Involved& found) {
  holder* copied = nullptr;
  std::vector<std::uint32_t> seen;
  for (const auto& [id, item] : {std::pair(operation.partition, &found.partition), std::pair(operation.source, &copied),
                                 std::pair(operation.area, &found.area), std::pair(operation.second, &found.second)}) {
    // An id of 0 leaves the pointer null, which the rest of the evaluation reads as a role that
    // nobody plays.
    if (id == 0) continue;
    *item = findHolderById(id);
    // An id counts once over all four roles: with partition 5 and source 5 the second 5 is
    // refused, as a partition can't be copied onto itself.
    if (!*item || !(*item)->isPartition() || !(*item)->getDisk() || std::ranges::count(seen, id)) {
      return engineFailure(EngineError::noPartition);
    }
    seen.push_back(id);
  }
  // Without a source of its own, the partition supplies its own contents, as in a move or resize.
  // When the contents are replaced, the source stays null even if the operation names one, and a
  // null source later means that there is nothing to preserve.
  if (!operation.replacesContents()) found.source = copied ? copied : found.partition;
  found.absorbsSecond = operation.absorbsSecond;
  if (found.second && !found.source) return engineFailure(EngineError::parametersRefused, resizer::MergeImpossible());
  return {};
}

static Error findInvolved(const EngineState& state, stddisk& disk, Involved& found) {
  const PartitionOperation& operation = *state.operation;
  if (Error error = findPartitions(operation, found); error.failed()) return error;
  // The area to be filled wins over the partition's present place. A place on another disk says
  // nothing about this one, so it is dropped, and the partition then needs an area here like a new
  // one.
  holder* place = found.area ? found.area : found.partition;
  if (place && place->getDisk() != &disk) place = nullptr;
  const bool fillsEmptyDisk = disk.getLayoutStyle() == layoutRaw && findFreeArea(disk, 0);
  const bool addsVolume = disk.getLayoutStyle() == layoutDynamic && !found.partition;
  // Lost partitions don't come this way: they may be newer than the member.
  const bool isOfMember = isLeftByMember(disk);
  // A disk without a table can take the operation in three cases: the place is a partition that is
  // there, the disk is raw and has a free area, or a volume is added to a dynamic disk. What a
  // member has left behind is held to the same rule even if it has a table.
  if ((!disk.hasPartitionTable() || isOfMember) && !place && !fillsEmptyDisk && !addsVolume) {
    return engineFailure(isOfMember ? EngineError::mayBeInRaid : EngineError::noTable, {}, &disk);
  }
  if (fillsEmptyDisk) found.known.count = disk.lastSector() + 1;
  // Checked for whatever gives up its sectors, on its own disk, which needn't be the one planned
  // for. On a disk without a table there is no entry to take out, so a partition there can't leave
  // unless it is itself the place.
  for (const holder* item : found.leaving()) {
    const stddisk& own = *item->getDisk();
    if (!own.isWritable() || !areHolderMemberDisksReady(*item)) {
      return engineFailure(EngineError::notWritable, {}, &own);
    }
    if (!own.hasPartitionTable() && item != place) return engineFailure(EngineError::noTable, {}, &own);
  }
  for (holder* item : {found.area, found.second}) {
    if (!item) continue;
    if (Error error = takeForOperation(state, *item); error.failed()) return error;
  }
  if (!place) return {};
  // The extent can begin before the partition does: for a logical one, known.first is the sector
  // of its table and known.start that of its contents. The wanted start is compared with
  // known.first, so the caller has to name the start of the extent for the partition to keep its
  // start.
  getHolderExtent(*place, found.known.first, found.known.count);
  found.known.start = place->first;
  found.keepsStart = operation.start == found.known.first;
  return {};
}

static bool changesExtOptions(const resizer::DestinationOptions& options, const PartitionParameters& contents) {
  // The mask limits the comparison to the features that the caller has spoken about. With 0x24
  // present, 0x20 wanted and a mask of 0x20, the difference 0x04 falls outside the mask and
  // nothing changes. A bytesPerInode of 0 is no wish either.
  return resizer::IsExtFamily(contents.type) &&
         ((options.extFeatures ^ contents.typeValue2) & options.extFeatureMask ||
          (options.bytesPerInode && options.bytesPerInode != contents.typeValue7));
}

/// Whether the file system is to stay of its kind, and alone.
static bool keepsItsForm(const PartitionOperation& operation, const Involved& involved) {
  const resizer::DestinationOptions& options = operation.options;
  const PartitionParameters& contents = involved.contents;
  // Type none and a block size of 0 stand for no wish, so they never count as a change. A true
  // answer also promises that partition and source are both there, on which readInvolved and
  // findPlace rely when they use the partition without a check.
  return involved.partition && involved.source && !involved.area && !involved.second &&
         (options.type == FSType::none || options.type == contents.type) &&
         (options.sectorsPerBlock == 0 || options.sectorsPerBlock == contents.sectorsPerBlock) &&
         (options.type == FSType::none || !changesExtOptions(options, contents));
}

static bool keepsItsSectors(const Involved& involved, const Placement& place) {
  const holder* partition = involved.partition;
  return partition && getHolderDiskNumber(partition) == place.disk && partition->first == place.start &&
         partition->count == place.length;
}

// The entry.

/// Whether systems would look for such a file system in a partition of this one's type.
static bool suitsType(const holder& partition, std::uint32_t before, std::uint32_t now) {
  // Judged by the most exact thing known: the type byte where there is no GUID, then the type byte
  // that goes with the GUID. Basic data is handled before that, since that GUID serves the whole
  // Windows family and not one file system.
  const Common::Guid* gptType = partition.getGptTypeGuid();
  if (!gptType) return mbrTypeMatchesFileSystemKind(now, partition.getTypeByte());
  if (*gptType == Fdisk::GptType::basicData) return resizer::IsWindowsFamily(now);
  const std::uint8_t paired = gptTypeGuidToMbrType(*gptType);
  if (paired) return mbrTypeMatchesFileSystemKind(now, paired);
  // There are more types of Linux than we know, one for each use and kind of processor.
  return before == now || (resizer::IsLinuxFamily(before) && resizer::IsLinuxFamily(now));
}

/// The one that the caller gave; else that of the partition or its source, unless another file system comes into it.
static EntryType chooseType(const EngineState& state, const Involved& involved, const PartitionParameters& contents) {
  EntryType type = *state.operation;
  // A GUID that can't be used is cleared, which leaves the choice to the type byte.
  if (!isUsableGptTypeGuid(type.gptType)) type.gptType = {};
  const holder* model = involved.partition ? involved.partition : involved.source;
  if (model && !state.operation->isTypeGiven) {
    // A type that an earlier operation on this partition was given is kept as a wish in its
    // virt_fs. It outlasts a change of the file system, where a type that merely happened to be
    // there has to suit the new one.
    const auto future = getHolderVirtFs(*model);
    const bool wasGiven = future && (future->wishes.mbrType != 0 || !future->wishes.gptType.isZero());
    const PartitionParameters* known = state.volumeRecords.of(*model);
    const std::uint32_t before = known ? known->type : FSType::none;
    const bool isNewKind = contents.type != FSType::none && (!involved.source || contents.type != before);
    const bool stays = wasGiven || !isNewKind || suitsType(*model, before, contents.type);
    type = stays ? takeHolderIdentity(*model, &contents) : EntryType();
  }
  constexpr std::uint8_t linuxData = 0x83;  // also for what has no file system yet
  const bool saysNothing = contents.type == FSType::none && type.mbrType == 0 && !gptTypeGuidToMbrType(type.gptType);
  type.mbrType = saysNothing ? linuxData : chooseMbrPartitionType(&type.gptType, type.mbrType, contents, contents.size);
  return type;
}

static void describeEntry(EngineState& state, const stddisk& disk, const Involved& involved,
                          const PartitionParameters& contents, PartitionPlan& plan) {
  const PartitionOperation& operation = *state.operation;
  const EntryType type = chooseType(state, involved, contents);
  plan.placement.mbrType = type.mbrType;
  plan.gptType = type.gptType;
  // A slot means something for primary partitions alone, so a logical one drops the wish instead
  // of failing on it.
  plan.slot = plan.placement.isPrimary ? operation.slot : std::nullopt;
  plan.needsItsSlot = operation.needsItsSlot;
  const holder* partition = involved.partition;
  const bool isActive = operation.isActive || (partition && partition->isActive());
  // A logical partition is active only if it was logical before. An active primary one that
  // becomes logical loses the mark, and so does a new logical one for which it was asked.
  plan.isActive = isActive && (plan.placement.isPrimary || (partition && !partition->isPrimary()));
  plan.hiddenValue = operation.hiddenValue;
  plan.needsHiding = operation.isHidingGiven;
  plan.copyLetter = operation.copyLetter;
  // Comes last because the letter depends on the type byte that chooseType has settled.
  // takeBackPlan releases the reservation.
  plan.letter = state.reserveOperationLetters(disk, type.mbrType);
}

// The place.

/// The last one that reaches into the wanted place comes first; without a wish, the largest does.
static std::vector<Extent> findAreas(const stddisk& disk, const WantedPlace& wanted, const Involved& involved) {
  const KnownPlace& known = involved.known;
  Extent range{wanted.start, std::max<std::uint64_t>(wanted.length, 1)};
  // One sector is enough to find the area when one end of the partition stays. If it lies in
  // sectors 1000 to 1999 and is to begin at 500 with a length of 1500, both ends are 2000, so the
  // area that holds sector 1999 is looked for, and not others that the longer range might touch.
  if (involved.keepsStart) {
    range = {known.start, 1};
  } else if (range.first && known.count && range.end() == known.end()) {
    range = {known.end() - 1, 1};
  }
  std::vector<Extent> areas;
  // The marks hold for this walk alone and are cleared before the result is sorted. The areas are
  // therefore copied as plain numbers, which stay valid whatever the list looks like afterwards.
  for (holder* item : involved.leaving()) item->setInUse(true);
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    const bool isWanted = range.first == 0 || rangesOverlap(item->first, item->count, range.first, range.count);
    if (item->isFreeSpace() && isWanted) areas.push_back({item->first, item->count});
  }
  for (holder* item : involved.leaving()) item->setInUse(false);
  if (range.first == 0) {
    // The sort is stable, so areas of the same size keep their order in the list: of 100, 500 and
    // 500 sectors the first 500 is tried first.
    std::ranges::stable_sort(areas, std::greater(), &Extent::count);
  } else {
    std::ranges::reverse(areas);
  }
  return areas;
}

/// Which kinds of partition to try in the area, the best first.
static std::vector<bool> kindsFor(const stddisk& disk, const Extent& area, std::optional<bool> isPrimary) {
  // An empty answer means that the wanted kind can't exist here, as with a primary partition
  // inside an extended one that has to stay. findPlace tells this apart from an area that is too
  // small. Without a wish, an area outside the extended partition of an MBR disk is tried as
  // primary and then as logical, which helps when the primary entries are used up.
  const bool isLogical = isInExtendedPartition(disk, area.first);
  const auto* empty = isPrimary && *isPrimary ? findEmptyExtended(disk, area.first) : nullptr;
  if (empty && mayGiveWay(*empty)) return {true};
  if (isPrimary) return isLogical && *isPrimary ? std::vector<bool>() : std::vector{*isPrimary};
  if (isLogical) return {false};
  return disk.getLayoutStyle() == layoutGpt ? std::vector{true} : std::vector{true, false};
}

/// A partition that moves clear of its old sectors must find them whole until its new entry counts, so its new table
/// can't lie in them. False when there is no other place for that.
static bool keepTableOffSource(const Involved& involved, Placement& place) {
  const holder* old = involved.partition;
  // Nothing needs protection if the new entry has no table of its own, if no contents are kept, or
  // if the old sectors are on another disk.
  if (place.isPrimary || !old || !involved.source || getHolderDiskNumber(old) != place.disk) return true;
  const std::uint64_t end = old->first + old->count;
  if (place.start < end || place.tableStart < old->first || place.tableStart >= end) return true;
  // Take a logical partition in sectors 4096 to 8191 with its table at 2048. If it moves to 10240,
  // the new table goes to 8192, the first sector behind the old contents. If it moves to 8192, no
  // sector is left between them, and the old table's place at 2048 is used again. A primary one
  // has no such sector to offer, so there the move is refused.
  if (place.start == end && old->isPrimary()) return false;
  place.tableStart = place.start > end ? end : old->parent->first;
  return true;
}

static bool isLogicalOn(const stddisk& disk, const holder* partition) {
  return partition && partition->getDisk() == &disk && disk.hasPartitionTable() && !partition->isPrimary();
}

/// Answers whether the table of a logical partition is out of the place, or has moved out of it.
static bool clearTableAway(std::uint32_t partition, const Placement& place) {
  // Looked up by id at each call, because the model may have changed since the caller last held
  // the partition.
  holder& own = *findHolderById(partition);
  return !rangesOverlap(own.parent->first, 1, place.start, place.length) ||
         moveTableOutOf(own, place.start, place.length, place.tableStart);
}

/// Before the contents move, the partition's own table must leave the place that they come to.
static bool canClearTableAway(stddisk& disk, const Involved& involved, const Placement& place) {
  const holder* partition = involved.partition;
  if (!isLogicalOn(disk, partition)) return true;
  std::vector<std::uint32_t> others;
  for (const holder* item : involved.leaving()) {
    if (item != partition && item->getDisk() == &disk && !item->isPrimary()) others.push_back(item->getId());
  }
  const auto clearAway = [&, id = partition->getId()] { return clearTableAway(id, place); };
  // A rehearsal: the tables are moved and the other partitions removed one by one until the way is
  // clear, then the layouts are restored whatever came of it. tryPlace does the move again, once
  // it has kept the layouts for the whole operation.
  std::vector<KeptLayout> kept;
  keepLayouts(kept, disk, {});
  bool isClear = clearAway();
  for (const std::uint32_t id : others) {
    if (isClear) break;
    traceText(3, findHolderById(id)->removeSelf(0));  // it goes anyway, and may leave room
    isClear = clearAway();
  }
  restoreLayouts(kept);
  return isClear;
}

namespace {

/// One evaluation of the operation in hand.
class Evaluation {
 public:
  Evaluation(EngineState& state, stddisk& disk, PartitionPlan& plan)
      : state_(state), operation_(*state.operation), disk_(disk), plan_(plan) {}

  Error run();

 private:
  Placement knownPlace() const;
  Error measure(const AlignedRoom& room, const Extent& area, SizeLimits& limits);
  void measureAsItIs(bool canChange);
  Error calculateAtStart(const Placement& place);
  bool wastesVolume(const Placement& place) const;
  holder* tryPlace(Placement place, Error& reason);
  std::optional<Placement> fitOffBorders(const Extent& area, bool isPrimary) const;
  holder* tryArea(const Extent& area, bool isPrimary, Error& reason);
  holder* tryGroup(Error& reason);
  holder* findPlace(Error& reason);
  void keepSnapshots();
  Error describeFuture(holder& made);
  Error readInvolved();
  void describeTask();
  Error settle(holder& made);

  EngineState& state_;
  PartitionOperation& operation_;
  stddisk& disk_;
  // Belongs to the caller. Each try overwrites its placement, options and entry, so it counts only
  // after run has succeeded and the operation has got an id in made.
  PartitionPlan& plan_;
  Involved involved_;
  bool isAsItIs_ = false;  // neither its sectors nor what they hold are to change
};

Placement Evaluation::knownPlace() const {
  // With known.first 2048, known.start 4096 and the end at 12288, this is a logical partition of
  // 8192 sectors whose table is at 2048. Where first and start are equal it is a primary one.
  const KnownPlace& known = involved_.known;
  return {operation_.disk, known.start, known.end() - known.start, known.start == known.first, known.first};
}

/// Leaves the answers for the caller's queries. A maximum of 0: the area has no room.
Error Evaluation::measure(const AlignedRoom& room, const Extent& area, SizeLimits& limits) {
  const KnownPlace& known = involved_.known;
  // A partition that keeps its start is measured from there to the end of the area, since rounding
  // the start to the alignment would move it.
  const std::uint64_t start = involved_.keepsStart ? known.start : room.start();
  const std::uint64_t length = involved_.keepsStart ? area.end() - start : room.maximum();
  limits.maximum = 0;
  if (length == 0) return {};
  if (Error error = computeSizeLimits(operation_, involved_, disk_, {start, length}, limits); error.failed()) {
    return error;
  }
  const auto lengthFor = [&](std::uint64_t wanted) -> std::uint64_t {
    // The answers count from the table, so a logical partition at 4096 with 8192 sectors and its
    // table at 2048 has a size of 10240. A wish for 1 sector is raised to the least that the
    // limits allow, and 0, which is no wish, gives the most.
    const std::optional<Placement> place = room.fit({involved_.keepsStart ? known.first : 0, wanted}, limits, known);
    return place ? place->start + place->length - place->tableStart : 0;
  };
  operation_.freeStart = area.first;
  operation_.freeCount = area.count;
  operation_.isKindForced = allowsOneKindOnly(disk_, area.first);
  operation_.minimumSize = lengthFor(1);
  operation_.maximumSize = lengthFor(0);
  return {};
}

/// What can't be resized is as small and as large as it can be.
void Evaluation::measureAsItIs(bool canChange) {
  // Without permission to change, or without a table, no area is measured and the partition isn't
  // touched. findPlace needs that, as it also comes here for a raw disk on which there is no
  // partition yet.
  const std::vector<Extent> areas =
      canChange && disk_.hasPartitionTable() ? findAreas(disk_, operation_, involved_) : std::vector<Extent>();
  if (!areas.empty()) {
    const AlignedRoom room(disk_, areas[0], involved_.partition->isPrimary(),
                           chooseAlignmentMode(operation_.alignment, disk_));
    SizeLimits limits;
    traceText(3, measure(room, areas[0], limits));
  }
  const KnownPlace& known = involved_.known;
  if (operation_.freeCount == 0)
    std::tie(operation_.freeStart, operation_.freeCount) = std::pair(known.first, known.count);
  // The present size must lie within the answers. If 500 to 900 was measured for a partition of
  // 1000 sectors, the caller gets 500 to 1000; if nothing was measured, both are 1000.
  operation_.minimumSize = operation_.minimumSize ? std::min(operation_.minimumSize, known.count) : known.count;
  operation_.maximumSize = std::max(operation_.maximumSize, known.count);
}

Error Evaluation::calculateAtStart(const Placement& place) {
  // The start has been settled by now, so a copy of the options asks for it to be kept, and the
  // plan's own options stay as chosen. The result in operation_.found is what the type, the size
  // check and describeFuture go by.
  resizer::DestinationOptions options = plan_.options;
  options.keepStart = true;
  return calculateOperation(involved_, options, disk_, {place.start, place.length}, operation_.found);
}

/// A volume that is there keeps its length, and what lies behind its file system is of no use to anyone.
bool Evaluation::wastesVolume(const Placement& place) const {
  constexpr std::uint64_t cylinder = 16065;  // so much may be lost where partitions end on one
  const bool isVolume = disk_.isDynamicVolumeDisk() && (involved_.partition || involved_.area);
  // For a file system of 1000000 sectors, a volume of 1016065 is refused and one of 1016064 still
  // passes. Contents taken over as plain sectors aren't judged.
  return isVolume && !involved_.isAsSectors && !operation_.flag111 &&
         place.length >= operation_.found.fileSystemSize + cylinder;
}

/// A calculation doesn't know of them. The next step on the partition has to.
static void addBadBlocks(PartitionParameters& contents, std::uint64_t count) {
  contents.processorValues[1] += count;
  // Limited to what is free, since the unsigned count would wrap: 5 bad blocks out of 3 free ones
  // leave 0.
  contents.freeBlocks -= std::min(contents.freeBlocks, count);
}

/// Puts the partition into the model.
holder* Evaluation::tryPlace(Placement place, Error& reason) {
  // What is asked for may have been rounded to what is there.
  const auto staysAsItIs = [&] { return keepsItsForm(operation_, involved_) && keepsItsSectors(involved_, place); };
  std::uint64_t badBlocks = 0;
  if (!staysAsItIs())
    reason = settleStart(involved_, chooseOptions(operation_, involved_, disk_, place.start), disk_, place, badBlocks);
  if (reason.failed()) return nullptr;
  // Settling the start may have brought it down to the table or in front of it. The table must
  // come first, so it takes the sector right before the contents.
  if (!place.isPrimary && place.tableStart >= place.start) place.tableStart = place.start - 1;
  // Null without a reason lets findPlace go on with the next kind or area.
  if (!keepTableOffSource(involved_, place) || !canClearTableAway(disk_, involved_, place)) return nullptr;
  // Whether the sectors are taken as they are holds for this place only. A failed try puts the old
  // value back, or the next place would be calculated as if nothing had to change.
  const bool wasAsSectors = involved_.isAsSectors;
  involved_.isAsSectors |= staysAsItIs();
  plan_.placement = place;
  plan_.options = chooseOptions(operation_, involved_, disk_, place.start);
  reason = calculateAtStart(place);
  if (reason.ok() && wastesVolume(place)) reason = engineFailure(EngineError::sizesUnknown, {}, &disk_);
  if (!involved_.isAsSectors) addBadBlocks(operation_.found, badBlocks);
  holder* made = nullptr;
  if (reason.ok()) {
    describeEntry(state_, disk_, involved_, operation_.found, plan_);
    // Has to come before the two steps that change the model, the clearing of the table and
    // placeOperation, so that a refusal by either can be undone as a whole.
    keepLayouts(operation_.before, disk_, {plan_.partition, plan_.second});
    // As the commit does it: then the partition keeps its number.
    if (isLogicalOn(disk_, involved_.partition)) std::ignore = clearTableAway(plan_.partition, place);
    made = placeOperation(plan_, false, reason);
  }
  if (!made) {
    restoreLayouts(operation_.before);
    involved_.isAsSectors = wasAsSectors;
    return nullptr;
  }
  operation_.placement = plan_.placement;
  const bool isLogical = made->parent && !made->isPrimary();
  if (isLogical) plan_.placement.tableStart = made->parent->first;  // it may have got another one
  // Recorded from the table that the partition really got, not the one that was planned; for a
  // primary partition it is 0.
  plan_.options.hiddenSectorBase = isLogical ? static_cast<std::uint32_t>(made->parent->first) : 0;
  return made;
}

/// In an area that is just large enough, a partition would lose sectors to the borders, or find no room at all.
std::optional<Placement> Evaluation::fitOffBorders(const Extent& area, bool isPrimary) const {
  const AlignedRoom room(disk_, area, isPrimary, {0, unitSector});
  SizeLimits limits;
  const Error refusal = computeSizeLimits(operation_, involved_, disk_, {room.start(), room.maximum()}, limits);
  // A refusal here is dropped: the caller then has no place and reports the reason that it already
  // had.
  return refusal.ok() ? room.fit({operation_.start, operation_.length}, limits, involved_.known) : std::nullopt;
}

/// Null without a reason when the area has no room for it.
holder* Evaluation::tryArea(const Extent& area, bool isPrimary, Error& reason) {
  const AlignedRoom room(disk_, area, isPrimary, chooseAlignmentMode(operation_.alignment, disk_));
  SizeLimits limits;
  if (isAsItIs_) {
    // Both limits are the present length, so a change between primary and logical can't resize the
    // partition by the way.
    limits = {involved_.partition->count, involved_.partition->count};
  } else {
    reason = measure(room, area, limits);
  }
  std::optional<Placement> place;
  if (reason.ok() && limits.maximum) {
    place = room.fit({operation_.start, operation_.length}, limits, involved_.known);
  }
  const LengthBefore before = isAsItIs_ ? LengthBefore() : lengthBefore(operation_, involved_, disk_);
  // A logical partition needs one sector more for its table: 1000 sectors fit an area of 1000 as
  // primary, but as logical they need 1001. If the aligned place is missing or shorter than the
  // old length, a place without alignment is tried, and the refusal that came of measuring is
  // forgotten when one is found.
  const bool holdsAll = before.own && before.own + !isPrimary <= area.count && !before.isCutTo(operation_.length);
  if (holdsAll && (!place || place->length < before.own)) {
    place = fitOffBorders(area, isPrimary);
    if (place) reason = {};
  }
  return place ? tryPlace(*place, reason) : nullptr;
}

/// A new volume. Its disks are chosen when it is made, which may round its size.
holder* Evaluation::tryGroup(Error& reason) {
  std::uint64_t room = 0;
  for (const auto& [disk, free] : Fdisk::Old::collectGroupFreeSpace(disk_)) room += free;
  SizeLimits limits;
  reason = room == 0 ? engineFailure(EngineError::doesNotFit)
                     : computeSizeLimits(operation_, involved_, disk_, {0, room}, limits);
  if (reason.failed()) return nullptr;
  constexpr std::uint64_t unit = Fdisk::Old::volumeGranularity;
  // The maximum is rounded up to whole units, but never beyond the free space of the group.
  const std::uint64_t most = std::min(room, Common::roundUp(std::max(limits.maximum, limits.before.own), unit));
  operation_.freeCount = room;
  operation_.maximumSize = most;
  operation_.minimumSize = limits.minimum;
  // No wish gives the most, a larger wish is cut to the most, and a smaller one is raised to the
  // minimum. The minimum is applied last and so wins. Together with the rounding for a source this
  // can exceed the room, hence the check that follows.
  std::uint64_t length = std::max(std::min(operation_.length ? operation_.length : most, most), limits.minimum);
  if (involved_.source) length = Common::roundUp(length, unit);  // rather than cut off what it holds
  if (length > room) {
    reason = engineFailure(EngineError::doesNotFit);
    return nullptr;
  }
  holder* made = tryPlace({operation_.disk, 0, length, true, 0}, reason);
  if (!made || made->count == length) return made;
  // The volume may have come out with another size than planned. Plan and operation both take over
  // the real one, and the file system is calculated again for it. If it no longer fits, the volume
  // is taken out of the model again.
  plan_.placement.length = operation_.placement->length = made->count;
  reason = made->count < limits.minimum ? engineFailure(EngineError::doesNotFit) : calculateAtStart(plan_.placement);
  if (reason.ok()) return made;
  restoreLayouts(operation_.before);
  return nullptr;
}

holder* Evaluation::findPlace(Error& reason) {
  if (disk_.getLayoutStyle() == layoutDynamic && !involved_.partition && !involved_.area) return tryGroup(reason);
  // The present place is used as it is when there is no table to change, or when nothing changes
  // and the kind stays too. isAsItIs_ is tested before the partition is used, because it
  // guarantees that there is one.
  if (!disk_.hasPartitionTable() || (isAsItIs_ && operation_.isPrimary.value_or(involved_.partition->isPrimary()) ==
                                                      involved_.partition->isPrimary())) {
    if (!isAsItIs_) measureAsItIs(false);
    return tryPlace(knownPlace(), reason);
  }
  const std::vector<Extent> areas = findAreas(disk_, operation_, involved_);
  const bool needsSlot = operation_.slot && operation_.needsItsSlot;  // which only a primary partition can choose
  const std::optional<bool> wantedKind = needsSlot && !operation_.isPrimary ? true : operation_.isPrimary;
  // No area at all counts as a lack of room. Areas of which none allows the wanted kind count as a
  // table that can't take the entry.
  bool hasKind = areas.empty();
  for (const Extent& area : areas) {
    for (const bool isPrimary : kindsFor(disk_, area, wantedKind)) {
      hasKind = true;
      Error refusal;
      if (holder* made = tryArea(area, isPrimary, refusal)) {
        reason = {};
        return made;
      }
      // The first refusal is kept, since the areas and kinds come best first and it belongs to the
      // most suitable one. A later success clears it.
      if (reason.ok()) reason = refusal;
    }
  }
  // Passed on unwrapped, so that the caller can tell unknown sizes from a full table.
  if (reason.code() == EngineError::sizesUnknown) return nullptr;
  const bool isTableFull = reason.failed() || !hasKind;
  reason = engineFailure(isTableFull ? EngineError::notCreated : EngineError::doesNotFit, reason);
  return nullptr;
}

// What comes of it.

void Evaluation::keepSnapshots() {
  // Runs before findPlace, because placing the partition changes the holders and what is known of
  // them.
  const auto describe = [&](const holder* item) {
    return item ? std::make_unique<HolderSnapshot>(*item, state_.volumeRecords.of(*item)) : nullptr;
  };
  operation_.partitionBefore = describe(involved_.source ? involved_.source : involved_.partition);
  operation_.areaBefore = describe(involved_.area);
  operation_.secondBefore = describe(involved_.second);
}

/// For queries, the summary and the next operation on the partition.
Error Evaluation::describeFuture(holder& made) {
  const holder* source = involved_.source;
  const auto before = source ? getHolderVirtFs(*source) : nullptr;
  // Sectors taken over as they are keep the description that was read from them; otherwise the
  // calculated one holds. It is attached to the partition at the end, where the next operation
  // finds it through getHolderVirtFs.
  const auto future = boost::make_shared<virt_fs>(involved_.isAsSectors ? involved_.contents : operation_.found);
  placeSectors(*future, disk_, made.first, made.count);
  if (source && future->type == involved_.contents.type) {
    future->origin = before ? before->origin : virt_fs(*source, nullptr).origin;
  }
  future->mayBeLonger = involved_.isAsSectors ? before && before->mayBeLonger : source != nullptr;
  future->isEmpty = !source && future->type == FSType::none;
  future->wishes = operation_;
  future->wishes.alignmentSectors = operation_.alignment.sectors;
  if (operation_.alignment.mode != alignAsArea) future->wishes.alignmentMode = operation_.alignment.mode;
  const auto own = involved_.partition ? getHolderVirtFs(*involved_.partition) : nullptr;
  // Assigning the operation has overwritten the type too. Unless this operation was given one, the
  // wish of an earlier operation is put back, for chooseType to find next time.
  if (own && !operation_.isTypeGiven) {
    static_cast<EntryType&>(future->wishes) = own->wishes;
  }

  // A processor has said what it makes of the label.
  resizer::DestinationOptions& rest = future->wishes.options;
  // Refers into the wishes just stored, so clearing the label here clears it for the next step as
  // well. For plain sectors no processor has dealt with the label, so it stays a request and is
  // tried on the description now.
  rest.labelPresent &= involved_.isAsSectors;
  if (rest.labelPresent || rest.checkAtNextStart) {
    const Error reason = tryVolumeChange(*future, rest);
    if (reason.failed()) return engineFailure(EngineError::labelNotSet, reason);
    future->applyRequestedLabel();
  }
  operation_.found = *future;
  future->wishes.letter = {made.getLiveLetter(), operation_.letter.isGiven};
  made.setUserData(future);
  return {};
}

/// Nothing is wrong with a file system that no processor can check.
bool isDamage(const Error& error) {
  const std::uint32_t cause = error.cause().code();
  return error.failed() && cause != resizer::ErrorCode::unsupportedFS &&
         cause != resizer::ErrorCode::unsupportedFSVersion;
}

/// Finds the partitions, and reads what they hold.
Error Evaluation::readInvolved() {
  if (Error error = findInvolved(state_, disk_, involved_); error.failed()) return error;
  // Without a table around it, only its file system tells a partition from free space.
  const bool isUnformatted = !involved_.source && operation_.options.type == FSType::none;
  if (isUnformatted && disk_.getLayoutStyle() == layoutRaw) return engineFailure(EngineError::noTable, {}, &disk_);
  const Error reason = readContents(state_, involved_);
  // Needs the contents, so it can't come before they are read. On a disk with a table, the start
  // and the length must both be the present ones.
  isAsItIs_ = keepsItsForm(operation_, involved_) && involved_.partition->getDisk() == &disk_ &&
              (!disk_.hasPartitionTable() || (involved_.keepsStart && operation_.length == involved_.known.count));
  // What stays as it is may hold a file system that no processor supports, so only real damage
  // stops it. Any other operation has to understand the contents and fails on each error.
  if (isAsItIs_ ? isDamage(reason) : reason.failed()) return reason;
  if (isAsItIs_) measureAsItIs(reason.ok());
  // When reading failed but nothing is to change, the volume record stands in for the contents.
  if (isAsItIs_ && involved_.contents.error.failed()) involved_.contents = *state_.volumeRecords.of(*involved_.source);
  return {};
}

void Evaluation::describeTask() {
  plan_.kind = operation_.kind;
  plan_.partition = operation_.partition;
  plan_.replaced = operation_.area;
  // Taken from what findPartitions settled and not from the operation: if partition 7 is moved and
  // no source is named, the plan has 7 as its source.
  plan_.source = involved_.source ? involved_.source->getId() : 0;
  plan_.second = operation_.second;
  plan_.absorbsSecond = operation_.absorbsSecond;
  plan_.folderName = operation_.text;
  plan_.takesSourcesRole = operation_.copiesAttributes;
}

/// Once the partition has its place. What changes nothing leaves nothing for the commit.
Error Evaluation::settle(holder& made) {
  const bool staysInPlace = involved_.isAsSectors && involved_.partition && involved_.known.count &&
                            involved_.partition->getDisk() == &disk_ && involved_.partition->first == made.first;
  // All of this must hold before the operation counts as doing nothing: a new label, a check at
  // the next start or a changed entry is work even if no sector moves. The model is then restored
  // and made isn't set here, so noteOutcome files no plan for it.
  const bool isUnchanged = staysInPlace && keepsItsSectors(involved_, plan_.placement) && !involved_.area &&
                           involved_.partition->isPrimary() == made.isPrimary() && !operation_.changesEntry &&
                           !operation_.options.labelPresent && !operation_.options.checkAtNextStart;
  const bool lacksFolder = involved_.second && operation_.text.empty();
  const Error reason =
      lacksFolder ? engineFailure(EngineError::parametersRefused, resizer::MergeImpossible()) : describeFuture(made);
  if (reason.failed()) operation_.placement.reset();
  if (reason.failed() || isUnchanged) {
    restoreLayouts(operation_.before);
    return reason;
  }
  operation_.made = plan_.made = made.getId();
  // Contents stay unwritten only if they are taken as sectors and begin where they did on the same
  // disk.
  operation_.writesContents = !staysInPlace;
  return {};
}

Error Evaluation::run() {
  Error reason = readInvolved();
  if (reason.failed()) return reason;
  // The order matters: the snapshots need the model as it was, and findPlace needs the ids that
  // describeTask puts into the plan.
  if (state_.isReplaying) keepSnapshots();
  describeTask();
  holder* made = findPlace(reason);
  return made ? settle(*made) : reason;
}

}  // namespace

static Error evaluate(EngineState& state, PartitionPlan& plan) {
  stddisk* disk = findDiskByNumber(state.operation->disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  if (!disk->isWritable()) return engineFailure(EngineError::notWritable, {}, disk);
  return Evaluation(state, *disk, plan).run();
}

/// Evaluations before this one don't count any more. But an attribute that was refused at once left the operation as it
/// was.
static void noteOutcome(EngineState& state, const PartitionPlan& plan, const Error& error) {
  PartitionOperation& operation = *state.operation;
  if (!state.isReplaying) return;
  if (error.failed()) {
    // True if the running command belongs to the operation and has already been refused by itself.
    // Then the earlier refusals still describe the operation and aren't overruled.
    const bool saysNothing = state.runningRecord->wasForOperation && state.runningRecord->answer.failed();
    for (JournalRecord* record : operation.refusedBy) record->isOverruled |= !saysNothing;
    operation.refusedBy.push_back(state.runningRecord);
    return;
  }
  // A success settles the earlier refusals too, so their records lose them before the list is
  // emptied.
  for (JournalRecord* record : operation.refusedBy) record->refusal = {};
  operation.refusedBy.clear();
  if (operation.made == 0) return;
  operation.settledBy = state.runningRecord;
  // The record gets its own copy, as the caller's plan ends with the call. In direct mode
  // planPartition finds it there.
  operation.settledBy->plan = std::make_shared<PartitionPlan>(plan);
}

void takeBackPlan(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  // In direct mode the plan is being carried out, so it must stay on its record and the model
  // isn't set back.
  if (state.directMode) return;
  if (operation.settledBy) operation.settledBy->plan.reset();
  operation.settledBy = nullptr;
  operation.made = 0;
  restoreLayouts(operation.before);
  state.releaseOperationLetters();
}

void selectSubject(EngineState& state) {
  const PartitionOperation& operation = *state.operation;
  // An operation that made nothing, or was refused, leaves the selection on the partition that it
  // was about.
  state.selectHolder(findHolderById(operation.made ? operation.made : operation.partition));
}

Error planPartition(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  if (state.directMode) {
    const std::shared_ptr<const PartitionPlan> settled = state.runningRecord->plan;
    // No plan means that the replay found nothing to do at this record, which isn't an error.
    if (!settled) {
      selectSubject(state);
      return {};
    }
    Error error = applyOperation(state, *settled);
    if (const holder* made = state.currentHolder.get()) operation.made = made->getId();
    return error;
  }
  PartitionPlan settled;
  // An operation that stays refused gives its last error again without another evaluation.
  Error error = state.staysRefused() ? state.lastError : evaluate(state, settled);
  noteOutcome(state, settled, error);
  // A trial leaves its answers in the operation but not its partition in the model. Otherwise the
  // new layout stays, for the following commands to build on.
  if (state.trialMode) {
    operation.made = 0;
    restoreLayouts(operation.before);
  } else {
    selectSubject(state);
  }
  return error;
}
