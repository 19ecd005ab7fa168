// Queries about the operation in hand.
#include "engine/command_codes.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/planning/option_bits.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Ask = EngineQuery;
using O = const PartitionOperation&;

// Once the operation has a placement, the type chosen there replaces the wished one.
static std::uint8_t getNewPartitionMbrType(O operation) {
  return operation.placement ? operation.placement->mbrType : operation.mbrType;
}

// Returns a reference because the gptType row hands out its address. A type GUID that can't be
// used gives way to the one that matches the MBR type, so the two answers agree.
static const Common::Guid& getNewPartitionTypeName(O operation) {
  if (isUsableGptTypeGuid(operation.gptType)) return operation.gptType;
  return mbrTypeToGptTypeGuid(getNewPartitionMbrType(operation));
}

// A placement decides. Before there is one, a wish that was left open counts as primary.
static bool isToBePrimary(O operation) {
  return operation.placement ? operation.placement->isPrimary : operation.isPrimary.value_or(true);
}

/// That of the partition whose attributes it copies, or else the one that is reserved for it, or is to be.
static std::uint64_t letterOf(O operation) {
  if (operation.copyLetter) return operation.copyLetter;
  if (operation.reservedLetter) return operation.reservedLetter;
  return operation.letter.letter ? operation.letter.letter : noLetter;
}

// Needs an operation in hand, since it is dereferenced unchecked; lu_api_get_item tests for it
// first. Start, length, type and primary come from the placement if there is one, otherwise from
// the wishes.
Answer answerFromNewPartition(const EngineState& state, std::uint32_t code) {
  static constexpr QueryRow<O> rows[] = {
      {Ask::isPartition, [](O) { return 1; }},
      {Ask::isFreeSpace, [](O) { return 0; }},
      {Ask::isPrimary, [](O o) { return isToBePrimary(o); }},
      {Ask::isActive, [](O o) { return o.isActive; }},
      {Ask::partitionType, [](O o) { return getNewPartitionMbrType(o); }},
      {Ask::gptType, [](O o) { return addressOf(&getNewPartitionTypeName(o)); }},
      {Ask::hiddenValue, [](O o) { return o.hiddenValue; }},
      {Ask::entrySlot, [](O o) { return o.slot.value_or(anySlot); }},
      {Ask::letter, [](O o) { return letterOf(o); }},
      {Ask::holderDisk, [](O o) { return o.disk; }},
      {Ask::firstSector, [](O o) { return o.placement ? o.placement->start : o.start; }},
      {Ask::sectorCount, [](O o) { return o.placement ? o.placement->length : o.length; }},
  };
  return answerFromTable(rows, code, *state.operation);
}

// What the caller gave.

static AlignmentSetting alignmentOf(O operation) {
  // If the number leads to no disk, the setting stays at its defaults, as there is nothing to
  // choose a mode for.
  const stddisk* disk = findDiskByNumber(operation.disk);
  return disk ? chooseAlignmentMode(operation.alignment, *disk) : AlignmentSetting();
}

static Answer answerFromWishes(O operation, std::uint32_t code) {
  // Three answers: 0 if the caller chose nothing for the feature, 1 if it was chosen to be off, 2
  // if on. With the bit set in extFeatureMask but clear in extFeatures the answer is 1. The mask
  // must be tested first, or an open choice would look like a refusal.
  if (code >= Ask::chosenExtFeature0 && code <= Ask::chosenExtFeature6) {
    const std::uint32_t feature = optionBitOfCommand(code);
    if (!(operation.options.extFeatureMask & feature)) return 0;
    return operation.options.extFeatures & feature ? 2 : 1;
  }
  // Root entries are kept as sectors and answered as entries: a FAT entry takes 32 bytes, so a
  // sector of 512 bytes holds 16, and 32 sectors give 512 entries.
  static constexpr QueryRow<O> rows[] = {
      {Ask::requestedStart, [](O o) { return o.start; }},
      {Ask::requestedLength, [](O o) { return o.length; }},
      {Ask::chosenSectorsPerBlock, [](O o) { return o.options.sectorsPerBlock; }},
      {Ask::chosenFatCount, [](O o) { return o.options.fatCount; }},
      {Ask::chosenFileSystem, [](O o) { return o.options.type; }},
      {Ask::chosenBytesPerInode, [](O o) { return o.options.bytesPerInode; }},
      {Ask::chosenRootEntries, [](O o) { return o.options.rootDirectorySectors * 16u; }},
      {Ask::wantedAlignmentSectors, [](O o) { return o.alignment.sectors; }},
      {Ask::wantedAlignmentUnit, [](O o) { return o.alignment.mode; }},
      {Ask::allowsLargeClusters, [](O o) { return o.options.allowLargeClusters; }},
      {Ask::keepsStart, [](O o) { return o.options.keepStart; }},
      {Ask::operationText, [](O o) { return keepText(o.text); }},
      {Ask::copiesAttributes, [](O o) { return o.copiesAttributes; }},
      {Ask::flag111, [](O o) { return o.flag111; }},
      {Ask::flag117, [](O o) { return o.flag117; }},
      {Ask::flag118, [](O o) { return o.flag118; }},
      {Ask::flag133, [](O o) { return o.flag133; }},
  };
  return answerFromTable(rows, code, operation);
}

/// Of a partition that no operation has in hand; the future may be null.
static Answer answerFromKeptWishes(const virt_fs* future, std::uint32_t code) {
  using W = const PartitionWishes&;
  static constexpr QueryRow<W> rows[] = {
      {Ask::wantedAlignmentSectors, [](W w) { return w.alignmentSectors; }},
      {Ask::wantedAlignmentUnit, [](W w) { return w.alignmentMode.value_or(alignAutomatically); }},
      {Ask::allowsLargeClusters, [](W w) { return w.options.allowLargeClusters; }},
      {Ask::keepsStart, [](W w) { return w.options.keepStart; }},
      {Ask::flag111, [](W w) { return w.flag111; }},
      {Ask::flag117, [](W w) { return w.flag117; }},
      {Ask::flag133, [](W w) { return w.flag133; }},
  };
  // A partition without a future gets the default wishes, so the codes of this table are answered
  // for it too and don't go on to the wishes of an operation on another partition.
  static const PartitionWishes none;
  return answerFromTable(rows, code, future ? future->wishes : none);
}

// What came of it.

static std::uint64_t tableSectorsOf(const Placement& placement) {
  // The distance from the table of a logical partition to the partition itself: a table at 2048
  // and a start at 4096 give 2048. A primary partition has no such table and gives 0.
  return placement.isPrimary ? 0 : placement.start - placement.tableStart;
}

// Without a recorded maximum, the partition may reach from its start to the end of the free area:
// an area at 2048 with 10000 sectors and a start at 4048 leave 8000.
static std::uint64_t maximumSizeOf(O operation) {
  return operation.maximumSize ? operation.maximumSize : operation.freeStart + operation.freeCount - operation.start;
}

// The rows are split by what must exist before they can be read: any operation, a known free area,
// or a placement. A new row belongs in the table whose condition covers all it touches, since
// those of ofPlacement dereference the placement unchecked.
static Answer answerFromEvaluation(EngineState& state, std::uint32_t code) {
  static constexpr QueryRow<O> ofKind[] = {
      {Ask::operationKind, [](O o) { return o.kind; }},
      {Ask::isPlaced, [](O o) { return o.placement.has_value(); }},
  };
  static constexpr QueryRow<O> ofFreeArea[] = {
      {Ask::freeAreaStart, [](O o) { return o.freeStart; }},
      {Ask::freeAreaSize, [](O o) { return o.freeCount; }},
      {Ask::maximumSize, [](O o) { return maximumSizeOf(o); }},
      {Ask::placementFits, [](O o) { return o.isKindForced; }},
  };
  // Adding the table moves the start down and lengthens the area by the same amount, so the end
  // stays put: start 4096, length 10000 and a table at 2048 are answered as 2048 and 12048.
  static constexpr QueryRow<O> ofPlacement[] = {
      {Ask::minimumSize, [](O o) { return o.minimumSize ? o.minimumSize : o.found.fileSystemSize; }},
      // With the table of a logical partition.
      {Ask::placedStart, [](O o) { return o.placement->start - tableSectorsOf(*o.placement); }},
      {Ask::placedLength, [](O o) { return o.placement->length + tableSectorsOf(*o.placement); }},
  };
  const bool needsArea = findRow(ofFreeArea, code), needsPlacement = findRow(ofPlacement, code);
  // A foreign code leaves here before any error is recorded, so lastError stays as it was and the
  // caller can still look elsewhere.
  if (!needsArea && !needsPlacement && !findRow(ofKind, code)) return std::nullopt;
  const PartitionOperation* operation = state.operation ? &*state.operation : nullptr;
  // The code is known but has no value yet: the answer is 0, and the error tells a missing
  // operation from one that hasn't got that far.
  if (!operation || (needsArea && !operation->freeCount) || (needsPlacement && !operation->placement)) {
    state.lastError = engineFailure(operation ? EngineError::noValue : EngineError::noOperation);
    return 0;
  }
  if (needsArea) return answerFromTable(ofFreeArea, code, *operation);
  return needsPlacement ? answerFromTable(ofPlacement, code, *operation) : answerFromTable(ofKind, code, *operation);
}

bool isInWork(const EngineState& state) {
  const holder* current = state.currentHolder.get();
  // With no current holder, having an operation is enough. Otherwise the holder must be the
  // partition it works on or the one it made.
  if (!state.operation || !current) return state.operation.has_value();
  const std::uint32_t id = current->getId();
  // An id of 0 never matches, or a holder without an id would be taken for the operation's while
  // its partition or made is still 0.
  return id && (id == state.operation->partition || id == state.operation->made);
}

/// The alignment that an operation on the partition has. Before one, what lies on no border is measured by cylinders.
static AlignmentSetting alignmentFor(const EngineState& state, const holder& partition) {
  if (isInWork(state)) return alignmentOf(*state.operation);
  // Outside an operation the wish is put together from how the partition lies now; wishes kept in
  // its future then replace sectors and mode, but not the source. The disk is dereferenced at the
  // end, so callers must make sure that there is one.
  AlignmentWish wish{.sourceDisk = getHolderDiskNumber(&partition),
                     .sourceUnit = detectHolderAlignmentMode(&partition)};
  if (const auto future = getHolderVirtFs(partition)) {
    wish.sectors = future->wishes.alignmentSectors;
    wish.mode = future->wishes.alignmentMode.value_or(alignAutomatically);
  }
  return chooseAlignmentMode(wish, *partition.getDisk());
}

Answer answerFromAlignment(const EngineState& state, std::uint32_t code, const holder& item) {
  // The disk is tested first because both the call and alignmentFor dereference it. A holder
  // without a disk is therefore on no border.
  const auto isOn = [&](std::uint32_t border, std::uint64_t sector) {
    return item.getDisk() && alignSectorNumber(border, sector, *item.getDisk(), alignmentFor(state, item));
  };
  // The last sector belongs to the partition: one that starts at 2048 with 2048 sectors ends at
  // 4095.
  const std::uint64_t last = item.first + item.count - 1;
  switch (code) {
    case Ask::liesAsSaved:
      return item.isPartition() && isOn(isCylinderEnd, last) && isInSavedLayout(item);
    // Sector 0 counts as aligned without asking, even when there is no disk.
    case Ask::isStartAligned:
      return item.first == 0 || isOn(isPartitionStart, item.first);
    case Ask::isEndAligned:
      return isOn(isCylinderEnd, last);
    case Ask::isOnPhysicalSector:
      return item.getDisk() && beginsPhysicalSector(*item.getDisk(), item.first);
    default:
      return std::nullopt;
  }
}

// Asked before the holder itself, so what is answered here overrides the model. No answer means
// that the code is left to the later sources, as with the letter outside a trial.
Answer answerFromOperation(EngineState& state, std::uint32_t code) {
  const holder* current = state.currentHolder.get();
  const auto future = current ? getHolderVirtFs(*current) : nullptr;
  switch (code) {
    case Ask::isPartitionInWork:
      return isInWork(state);
    // The source is tested for 0 before the comparison, so an operation without one matches no
    // holder, not even one whose id is 0. The linked partition is treated alike.
    case Ask::isSource:
      return state.operation && current && state.operation->source && current->getId() == state.operation->source;
    case Ask::isLinked:
      return state.operation && current && state.operation->second && current->getId() == state.operation->second;
    case Ask::refusesOperations:
      return future && future->refusesOperations;
    case Ask::isPrimary:
      // A trial leaves the model as it is.
      if (current && state.trialMode && isInWork(state)) return isToBePrimary(*state.operation);
      return std::nullopt;
    case Ask::letter:
      // The reserved letter is shown only in the live letter set and only if a computer is noted
      // for the reservation; otherwise the letter comes from the holder.
      if (current && state.trialMode && isInWork(state) && state.holderFilter.letterSet == liveLetterSet &&
          state.operation->reservedLetterComputer) {
        return letterOf(*state.operation);
      }
      return std::nullopt;
    case Ask::becomesCopy:
      return state.operation && state.operation->replacesContents() && isInWork(state);
    // In an operation both unit codes give the same chosen mode. They part only outside one, where
    // the first gives the detected alignment mode and the other the detected unit mode.
    case Ask::alignmentUnit:
    case Ask::alignmentUnitToo:
    case Ask::alignmentSectors: {
      if (isInWork(state)) {
        const AlignmentSetting setting = alignmentOf(*state.operation);
        return code == Ask::alignmentSectors ? setting.alignment : setting.unitMode;
      }
      if (code == Ask::alignmentSectors) return future ? future->wishes.alignmentSectors : 0;
      if (!current) return 0;
      return code == Ask::alignmentUnit ? detectHolderAlignmentMode(current) : detectHolderUnitMode(current);
    }
    default:
      break;
  }
  // Kept wishes come first for a holder that isn't in work, so the shared codes speak of that
  // partition and not of the operation. Codes that only the operation has go on to the next step.
  if (const Answer answer = current && !isInWork(state) ? answerFromKeptWishes(future.get(), code) : std::nullopt) {
    return answer;
  }
  // Without an operation the wishes are answered from defaults and no error is recorded; only the
  // results of an evaluation report that the operation is missing.
  static const PartitionOperation none;
  if (const Answer answer = answerFromWishes(state.operation ? *state.operation : none, code)) return answer;
  return answerFromEvaluation(state, code);
}
