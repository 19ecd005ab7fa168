// Queries about the operation in hand.
#include "engine/command_codes.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/planning/option_bits.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Code = EngineQuery;
using O = const PartitionOperation&;

static std::uint8_t getNewPartitionMbrType(O operation) {
  return operation.placement ? operation.placement->mbrType : operation.mbrType;
}

static const Common::Guid& getNewPartitionTypeName(O operation) {
  if (isUsableGptTypeGuid(operation.gptType)) return operation.gptType;
  return mbrTypeToGptTypeGuid(getNewPartitionMbrType(operation));
}

static bool isToBePrimary(O operation) {
  return operation.placement ? operation.placement->isPrimary : operation.isPrimary.value_or(true);
}

/// That of the partition whose attributes it copies, or else the one that is reserved for it.
static std::uint64_t letterOf(O operation) {
  if (operation.copyLetter) return operation.copyLetter;
  return operation.reservedLetter ? operation.reservedLetter : noLetter;
}

Answer answerFromNewPartition(const EngineState& state, std::uint32_t code) {
  static constexpr QueryRow<O> rows[] = {
      {Code::isPartition, [](O) { return 1; }},
      {Code::isFreeSpace, [](O) { return 0; }},
      {Code::isPrimary, [](O o) { return isToBePrimary(o); }},
      {Code::isActive, [](O o) { return o.isActive; }},
      {Code::partitionType, [](O o) { return getNewPartitionMbrType(o); }},
      {Code::gptType, [](O o) { return addressOf(&getNewPartitionTypeName(o)); }},
      {Code::hiddenValue, [](O o) { return o.hiddenValue; }},
      {Code::letter, [](O o) { return letterOf(o); }},
      {Code::holderDisk, [](O o) { return o.disk; }},
      {Code::firstSector, [](O o) { return o.placement ? o.placement->start : o.start; }},
      {Code::sectorCount, [](O o) { return o.placement ? o.placement->length : o.length; }},
  };
  return answerFromTable(rows, code, *state.operation);
}

// What the caller gave.

static AlignmentSetting alignmentOf(O operation) {
  const stddisk* disk = findDiskByNumber(operation.disk);
  return disk ? chooseAlignmentMode(operation.alignment, *disk) : AlignmentSetting();
}

static Answer answerFromWishes(O operation, std::uint32_t code) {
  if (code >= Code::chosenExtFeature0 && code <= Code::chosenExtFeature6) {
    const std::uint32_t feature = optionBitOfCommand(code);
    if (!(operation.options.extFeatureMask & feature)) return 0;
    return operation.options.extFeatures & feature ? 2 : 1;
  }
  static constexpr QueryRow<O> rows[] = {
      {Code::requestedStart, [](O o) { return o.start; }},
      {Code::requestedLength, [](O o) { return o.length; }},
      {Code::chosenSectorsPerBlock, [](O o) { return o.options.sectorsPerBlock; }},
      {Code::chosenFatCount, [](O o) { return o.options.fatCount; }},
      {Code::chosenFileSystem, [](O o) { return o.options.type; }},
      {Code::chosenBytesPerInode, [](O o) { return o.options.bytesPerInode; }},
      {Code::chosenRootEntries, [](O o) { return o.options.rootDirectorySectors * 16u; }},
      {Code::wantedAlignmentSectors, [](O o) { return o.alignment.sectors; }},
      {Code::wantedAlignmentUnit, [](O o) { return o.alignment.mode; }},
      {Code::allowsLargeClusters, [](O o) { return o.options.allowLargeClusters; }},
      {Code::keepsStart, [](O o) { return o.options.keepStart; }},
      {Code::operationText, [](O o) { return keepText(o.text); }},
      {Code::copiesAttributes, [](O o) { return o.copiesAttributes; }},
      {Code::flag111, [](O o) { return o.flag111; }},
      {Code::flag117, [](O o) { return o.flag117; }},
      {Code::flag118, [](O o) { return o.flag118; }},
      {Code::flag133, [](O o) { return o.flag133; }},
  };
  return answerFromTable(rows, code, operation);
}

/// Of a partition that no operation has in hand; the future may be null.
static Answer answerFromKeptWishes(const virt_fs* future, std::uint32_t code) {
  using W = const PartitionWishes&;
  static constexpr QueryRow<W> rows[] = {
      {Code::wantedAlignmentSectors, [](W w) { return w.alignmentSectors; }},
      {Code::wantedAlignmentUnit, [](W w) { return w.alignmentMode.value_or(alignAutomatically); }},
      {Code::allowsLargeClusters, [](W w) { return w.options.allowLargeClusters; }},
      {Code::keepsStart, [](W w) { return w.options.keepStart; }},
      {Code::flag111, [](W w) { return w.flag111; }},
      {Code::flag117, [](W w) { return w.flag117; }},
      {Code::flag133, [](W w) { return w.flag133; }},
  };
  static const PartitionWishes none;
  return answerFromTable(rows, code, future ? future->wishes : none);
}

// What came of it.

static std::uint64_t tableSectorsOf(const Placement& placement) {
  return placement.isPrimary ? 0 : placement.start - placement.tableStart;
}

static std::uint64_t maximumSizeOf(O operation) {
  return operation.maximumSize ? operation.maximumSize : operation.freeStart + operation.freeCount - operation.start;
}

static Answer answerFromEvaluation(EngineState& state, std::uint32_t code) {
  static constexpr QueryRow<O> ofKind[] = {
      {Code::operationKind, [](O o) { return o.kind; }},
      {Code::isPlaced, [](O o) { return o.placement.has_value(); }},
  };
  static constexpr QueryRow<O> ofFreeArea[] = {
      {Code::freeAreaStart, [](O o) { return o.freeStart; }},
      {Code::freeAreaSize, [](O o) { return o.freeCount; }},
      {Code::maximumSize, [](O o) { return maximumSizeOf(o); }},
  };
  static constexpr QueryRow<O> ofPlacement[] = {
      {Code::minimumSize, [](O o) { return o.minimumSize ? o.minimumSize : o.found.fileSystemSize; }},
      {Code::placementFits, [](O o) { return o.isKindForced; }},
      // With the table of a logical partition.
      {Code::placedStart, [](O o) { return o.placement->start - tableSectorsOf(*o.placement); }},
      {Code::placedLength, [](O o) { return o.placement->length + tableSectorsOf(*o.placement); }},
  };
  const bool needsArea = findRow(ofFreeArea, code), needsPlacement = findRow(ofPlacement, code);
  if (!needsArea && !needsPlacement && !findRow(ofKind, code)) return std::nullopt;
  const PartitionOperation* operation = state.operation ? &*state.operation : nullptr;
  if (!operation || (needsArea && !operation->freeCount) || (needsPlacement && !operation->placement)) {
    state.lastError = engineFailure(operation ? EngineError::noValue : EngineError::noOperation);
    return 0;
  }
  if (needsArea) return answerFromTable(ofFreeArea, code, *operation);
  return needsPlacement ? answerFromTable(ofPlacement, code, *operation) : answerFromTable(ofKind, code, *operation);
}

bool isInWork(const EngineState& state) {
  const holder* current = state.currentHolder.get();
  if (!state.operation || !current) return state.operation.has_value();
  const std::uint32_t id = current->getId();
  return id && (id == state.operation->partition || id == state.operation->made);
}

/// The alignment that an operation on the partition has. Before one, what lies on no border is measured by cylinders.
static AlignmentSetting alignmentFor(const EngineState& state, const holder& partition) {
  if (isInWork(state)) return alignmentOf(*state.operation);
  AlignmentWish wish{.sourceDisk = getHolderDiskNumber(&partition),
                     .sourceUnit = detectHolderAlignmentMode(&partition)};
  if (const auto future = getHolderVirtFs(partition)) {
    wish.sectors = future->wishes.alignmentSectors;
    wish.mode = future->wishes.alignmentMode.value_or(alignAutomatically);
  }
  return chooseAlignmentMode(wish, *partition.getDisk());
}

static bool isInSavedLayout(const holder& partition) {
  stddisk& disk = *partition.getDisk();
  for (HolderEnumerator saved(disk, walkOnly, &disk.getLayout(1)); saved.next();) {
    const holder& item = *saved.current();
    if (item.isPartition() && item.first == partition.first && item.count == partition.count) return true;
  }
  return false;
}

Answer answerFromAlignment(const EngineState& state, std::uint32_t code, const holder& item) {
  const auto isOn = [&](std::uint32_t border, std::uint64_t sector) {
    return item.getDisk() && alignSectorNumber(border, sector, *item.getDisk(), alignmentFor(state, item));
  };
  const std::uint64_t last = item.first + item.count - 1;
  switch (code) {
    case Code::liesAsSaved:
      return item.isPartition() && isOn(isCylinderEnd, last) && isInSavedLayout(item);
    case Code::isStartAligned:
      return item.first == 0 || isOn(isPartitionStart, item.first);
    case Code::isEndAligned:
      return isOn(isCylinderEnd, last);
    case Code::isOnPhysicalSector:
      return item.getDisk() && beginsPhysicalSector(*item.getDisk(), item.first);
    default:
      return std::nullopt;
  }
}

Answer answerFromOperation(EngineState& state, std::uint32_t code) {
  const holder* current = state.currentHolder.get();
  const auto future = current ? getHolderVirtFs(*current) : nullptr;
  switch (code) {
    case Code::isPartitionInWork:
      return isInWork(state);
    case Code::isSource:
      return state.operation && current && state.operation->source && current->getId() == state.operation->source;
    case Code::isLinked:
      return state.operation && current && state.operation->second && current->getId() == state.operation->second;
    case Code::refusesOperations:
      return future && future->refusesOperations;
    case Code::isPrimary:
      // A trial leaves the model as it is.
      if (current && state.trialMode && isInWork(state)) return isToBePrimary(*state.operation);
      return std::nullopt;
    case Code::becomesCopy:
      return state.operation && state.operation->replacesContents() && isInWork(state);
    case Code::alignmentUnit:
    case Code::alignmentUnitToo:
    case Code::alignmentSectors: {
      if (isInWork(state)) {
        const AlignmentSetting setting = alignmentOf(*state.operation);
        return code == Code::alignmentSectors ? setting.alignment : setting.unitMode;
      }
      if (code == Code::alignmentSectors) return future ? future->wishes.alignmentSectors : 0;
      if (!current) return 0;
      return code == Code::alignmentUnit ? detectHolderAlignmentMode(current) : detectHolderUnitMode(current);
    }
    default:
      break;
  }
  if (const Answer answer = current && !isInWork(state) ? answerFromKeptWishes(future.get(), code) : std::nullopt) {
    return answer;
  }
  static const PartitionOperation none;
  if (const Answer answer = answerFromWishes(state.operation ? *state.operation : none, code)) return answer;
  return answerFromEvaluation(state, code);
}
