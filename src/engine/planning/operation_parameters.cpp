// What callers say of the operation in hand.
#include <algorithm>
#include <cstring>

#include "common/rounding.h"
#include "common/trace.h"
#include "engine/commands/commands.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/planning/option_bits.h"
#include "engine/planning/partition_planning.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

using Common::Error;
namespace Code = EngineCommand;

// Places.

static void chooseDisk(EngineState& state, CommandCall& call) {
  const stddisk* disk = findDiskByNumber(call.number());
  state.selectDisk(disk);
  PartitionOperation& operation = *state.operation;
  operation.disk = call.number();
  operation.start = 0;
  operation.area = 0;
  if (operation.placeBeforeArea) {  // what the area's partition had stays with that
    operation.isActive = operation.placeBeforeArea->isActive;
    operation.letter = operation.letterBeforeArea;
    operation.placeBeforeArea.reset();
  }
  operation.isPrimary.reset();
  operation.slot.reset();
  if (!disk || operation.sourceSectorSize == 0) return;
  const std::uint64_t bytes = operation.length * std::exchange(operation.sourceSectorSize, disk->sectorSize());
  operation.length = Common::divideUp(bytes, disk->sectorSize());
}

static void chooseLength(EngineState& state, CommandCall& call) {
  state.operation->length = call.argument;
  state.operation->sourceSectorSize = 0;
}

/// Whether it changes a primary partition of the disk, which keeps its slot there.
static bool hasEntryOn(const stddisk& disk, const PartitionOperation& operation) {
  const holder* partition = operation.partition ? findHolderById(operation.partition) : nullptr;
  return partition && partition->getDisk() == &disk && partition->isPrimary();
}

/// With a partition the operation takes its place, without one it goes back to where it was wanted before. What can't
/// be taken is refused by the evaluation, and the whole operation with it.
static void selectOperationArea(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  operation.area = call.number();
  if (operation.area == 0) {
    if (!operation.placeBeforeArea) return;
    static_cast<WantedPlace&>(operation) = *operation.placeBeforeArea;
    operation.letter = operation.letterBeforeArea;
    operation.placeBeforeArea.reset();
    state.selectDisk(findDiskByNumber(operation.disk));
    return;
  }
  const holder* area = findHolderById(operation.area);
  if (!area || !area->isPartition() || !area->getDisk()) return;
  if (!operation.placeBeforeArea) {
    operation.placeBeforeArea = operation;
    operation.letterBeforeArea = operation.letter;
  }
  state.selectDisk(area->getDisk());
  operation.disk = area->getDisk()->getNumber();
  getHolderExtent(*area, operation.start, operation.length);
  operation.sourceSectorSize = 0;
  operation.isPrimary = area->isPrimary();
  operation.slot.reset();
  if (area->isPrimary() && !hasEntryOn(*area->getDisk(), operation)) {
    operation.slot = static_cast<std::uint8_t>(area->entryIndex);
  }
  // The firmware goes on starting what lies in the place of the partition that it started before.
  operation.isActive = operation.placeBeforeArea->isActive || area->isActive();
  operation.letter = {area->getLiveLetter(), !isDriveLetter(area->getLiveLetter())};
  operation.alignment.sectors = 0;
  operation.alignment.mode = alignAsArea;
  operation.alignment.areaUnit = unitToKeep(area);
}

// Contents.

/// The partition is formatted, whatever it holds.
static void convertToCopy(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  operation.kind = operation.partition ? Code::convertToCopy : Code::createPartition;
  operation.source = 0;
  operation.options.type = call.number();
}

static void copyAttributes(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  const holder* source = operation.source ? findHolderById(operation.source) : nullptr;
  operation.copiesAttributes = call.flag() && source;
  operation.copyLetter = 0;
  if (!operation.copiesAttributes) return;
  operation.isActive |= source->isActive();
  operation.isPrimary = source->isPrimary();
  operation.slot = static_cast<std::uint8_t>(source->entryIndex);
  operation.needsItsSlot = false;
  operation.options.allowLargeClusters = hasLargeClusters(state.volumeRecords.of(*source));
  operation.copyLetter = isDriveLetter(source->getLiveLetter()) ? source->getLiveLetter() : noLetter;
}

/// Two partitions that become one. A merge that can't be is refused by the evaluation, and the whole operation with it.
static void linkSecondPartition(EngineState& state, CommandCall& call) {
  state.operation->second = call.number();
  state.operation->absorbsSecond = call.code == Code::linkSource;
}

/// 0 leaves the choice to the file system's type, 1 is without the feature, 2 with it.
static void chooseExtFeature(EngineState& state, CommandCall& call) {
  resizer::DestinationOptions& options = state.operation->options;
  const std::uint32_t feature = optionBitOfCommand(call.code), choice = call.number();
  options.extFeatureMask = choice ? options.extFeatureMask | feature : options.extFeatureMask & ~feature;
  options.extFeatures = choice == 2 ? options.extFeatures | feature : options.extFeatures & ~feature;
}

static void setOperationText(EngineState& state, CommandCall& call) {
  if (call.argument) call.keepText();
  const auto* text = reinterpret_cast<const char16_t*>(call.argument);
  state.operation->text = text ? text : u"";
}

// Values that are kept as they are given.

template <auto member>
static void store(EngineState& state, CommandCall& call) {
  auto& value = (*state.operation).*member;
  value = static_cast<std::remove_reference_t<decltype(value)>>(call.argument);
}

template <auto member>
static void storeOption(EngineState& state, CommandCall& call) {
  auto& value = state.operation->options.*member;
  value = static_cast<std::remove_reference_t<decltype(value)>>(call.argument);
}

static void chooseKind(EngineState& state, CommandCall& call) {
  state.operation->isPrimary = call.flag();
  state.operation->slot.reset();
}

static void chooseAlignment(EngineState& state, CommandCall& call) {
  const bool isInSectors = call.code == Code::setAlignmentSectors;
  state.operation->alignment.sectors = isInSectors ? call.argument : 0;
  state.operation->alignment.mode = isInSectors ? 0 : call.number();
}

static void chooseRootEntries(EngineState& state, CommandCall& call) {
  constexpr std::uint64_t entriesPerSector = 16;
  const std::uint64_t sectors = Common::divideUp(call.argument, entriesPerSector);
  state.operation->options.rootDirectorySectors = static_cast<std::uint16_t>(sectors);
}

static auto findParameter(std::uint32_t code) -> void (*)(EngineState&, CommandCall&) {
  using Operation = PartitionOperation;
  using Options = resizer::DestinationOptions;
  struct Parameter {
    std::uint32_t code;
    void (*set)(EngineState& state, CommandCall& call);
  };
  static constexpr Parameter parameters[] = {
      {Code::setOperationDisk, chooseDisk},
      {Code::setOperationArea, selectOperationArea},
      {Code::setStart, store<&Operation::start>},
      {Code::setLength, chooseLength},
      {Code::setPrimary, chooseKind},
      {Code::setPlacementMode, store<&Operation::mode>},
      {Code::setAlignmentSectors, chooseAlignment},
      {Code::setAlignmentUnit, chooseAlignment},

      {Code::convertToCopy, convertToCopy},
      {Code::copyFromSource, copyAttributes},
      {Code::linkSource, linkSecondPartition},
      {Code::linkSourceUnflagged, linkSecondPartition},
      {Code::setOperationText, setOperationText},

      {Code::setFileSystem, storeOption<&Options::type>},
      {Code::setSectorsPerBlock, storeOption<&Options::sectorsPerBlock>},
      {Code::setAllowLargeClusters, storeOption<&Options::allowLargeClusters>},
      {Code::setReservedSectors, storeOption<&Options::reservedSectors>},
      {Code::setFatCount, storeOption<&Options::fatCount>},
      {Code::setBytesPerInode, storeOption<&Options::bytesPerInode>},
      {Code::setKeepStart, storeOption<&Options::keepStart>},
      {Code::setRootEntries, chooseRootEntries},

      {Code::setFlag111, store<&Operation::flag111>},
      {Code::setFlag117, store<&Operation::flag117>},
      {Code::setFlag118, store<&Operation::flag118>},
      {Code::setFlag133, store<&Operation::flag133>},
  };
  if (code >= Code::setExtFeature0 && code <= Code::setExtFeature6) return chooseExtFeature;
  const Parameter* found = std::ranges::find(parameters, code, &Parameter::code);
  return found == std::end(parameters) ? nullptr : found->set;
}

/// Parameters are for the operation in hand, or else begin a change of the current partition.
static Error findOperation(EngineState& state) {
  const std::optional<PartitionOperation>& operation = state.operation;
  const holder* current = state.currentHolder.get();
  const std::uint32_t id = current && current->isPartition() ? current->getId() : 0;
  if (operation && (id == 0 || operation->mode != placeNewFileSystem)) return {};
  if (operation && (id == operation->partition || id == operation->made)) return {};
  return id ? beginOperation(state, Code::changePartition) : engineFailure(EngineError::noOperation);
}

void setOperationParameter(EngineState& state, CommandCall& call) {
  state.lastError = findOperation(state);
  if (state.lastError.failed()) return;
  takeBackPlan(state);  // parameters name partitions as they are without it
  findParameter(call.code)(state, call);
  state.lastError = updateOperation(state);
}

// What else is said of the partition that the operation makes or changes.

/// The file system that the partition is going to have.
static std::uint32_t typeToBe(const EngineState& state) {
  const PartitionOperation& operation = *state.operation;
  const bool isAsSectors = operation.options.type == resizer::FSType::none && !operation.replacesContents();
  const holder* source =
      isAsSectors ? findHolderById(operation.source ? operation.source : operation.partition) : nullptr;
  const PartitionParameters* known = source ? state.volumeRecords.of(*source) : nullptr;
  return known ? known->type : operation.options.type;
}

static void chooseLabel(EngineState& state, CommandCall& call) {
  constexpr std::size_t longest = 32;
  if (call.argument) call.keepText();
  if (!state.directMode && resizer::MaxLabelLength(typeToBe(state)) == 0) {
    state.lastError = engineFailure(EngineError::labelNotSet);
    return;
  }
  const auto* text = reinterpret_cast<const char16_t*>(call.argument);
  resizer::DestinationOptions& options = state.operation->options;
  options.label.fill(0);
  Common::WStringView(text ? text : u"").copy(options.label.data(), longest);
  options.labelPresent = true;
}

/// Whether such a partition has what the command changes.
static bool hasAttribute(const PartitionOperation& operation, std::uint32_t code) {
  const stddisk* disk = findDiskByNumber(operation.disk);
  if (!disk) return true;  // a new one, wherever it will be
  switch (code) {
    case Code::moveEntry:  // the number of a logical partition follows from its place
      return disk->hasPartitionTable() && operation.isPrimary.value_or(true);
    case Code::makeActive:
    case Code::setHidden:
    case Code::setPartitionType:
    case Code::setGptType:
      return disk->hasPartitionTable();
    case Code::setLetter:
      return disk->getComputer()->capability & managesLetters;
    default:
      return true;
  }
}

/// Whether commands about a partition are about the one that the operation is to make, change or find.
static bool hasInHand(const EngineState& state) {
  const std::optional<PartitionOperation>& operation = state.operation;
  if (!operation) return false;
  // In a commit the partition isn't there until the last of its commands.
  if (state.directMode) return state.runningRecord && state.runningRecord->wasForOperation;
  const holder* current = state.currentHolder.get();
  const std::uint32_t id = current ? current->getId() : 0;
  if (operation->partition == 0) return !current || (id != 0 && id == operation->made);
  return operation->mode == placeNewFileSystem && id != 0 && (id == operation->partition || id == operation->made);
}

/// Type and hiding decide again whether it gets a letter.
static void chooseLetterAnew(PartitionOperation& operation) {
  if (isDriveLetter(operation.letter.letter)) operation.letter.isGiven = false;
}

/// False for a command that says nothing of a partition.
static bool takeAttribute(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  const bool isGivenBack = state.suppressJournal;  // then it may also be that nothing had been said
  switch (call.code) {
    case Code::deletePartition:
      if (operation.partition) return false;  // it is there without the operation, too
      dropOperation(state);
      state.selectHolder(nullptr);
      return true;
    case Code::makeActive:
      operation.isActive = !isGivenBack || call.flag();
      return true;
    case Code::setHidden:
      operation.hiddenValue = static_cast<std::uint8_t>(call.argument);
      operation.isHidingGiven = true;
      chooseLetterAnew(operation);
      return true;
    case Code::setPartitionType:
      operation.mbrType = static_cast<std::uint8_t>(call.argument);
      operation.isTypeGiven = true;
      chooseLetterAnew(operation);
      return true;
    case Code::setGptType:
      operation.gptType = call.keepGuid();
      operation.isTypeGiven = true;
      chooseLetterAnew(operation);
      return true;
    case Code::moveEntry:
      operation.slot = static_cast<std::uint8_t>(call.argument);
      if (operation.slot == anySlot) operation.slot.reset();
      operation.needsItsSlot = true;
      return true;
    case Code::setLetter: {
      const bool isLetter = isDriveLetter(call.letter());
      operation.letter = {isLetter ? call.letter() : std::uint8_t{0}, isLetter || !isGivenBack};
      return true;
    }
    case Code::setLabel:
      chooseLabel(state, call);
      return true;
    case Code::requestCheck:
      operation.options.checkAtNextStart = true;
      return true;
    default:
      return false;
  }
}

/// An operation that could be carried out before goes on without what it can't have.
static Error updateOrKeep(EngineState& state, const WantedPartition& before) {
  PartitionOperation& operation = *state.operation;
  const bool wasPossible = !state.directMode && operation.mode == placeNewFileSystem && operation.placement;
  if (wasPossible && state.staysRefused()) {
    static_cast<WantedPartition&>(operation) = before;
    selectSubject(state);
    return state.lastError;
  }
  Error refusal = updateOperation(state);
  // What a replay refuses was accepted before: the caller still counts on it.
  if (wasPossible && refusal.failed() && !state.isReplaying) {
    static_cast<WantedPartition&>(operation) = before;
    traceText(3, updateOperation(state));
  }
  return refusal;
}

bool changeInHand(EngineState& state, CommandCall& call) {
  if (!hasInHand(state)) return false;
  const WantedPartition before = *state.operation;
  const bool isRefused = !hasAttribute(*state.operation, call.code);
  if (isRefused) {
    state.lastError = engineFailure(EngineError::notSupported);  // and the operation goes on as it was
  } else if (!takeAttribute(state, call)) {
    return false;
  }
  if (state.isReplaying) state.runningRecord->wasForOperation = true;
  if (isRefused || !state.operation) return true;
  state.operation->changesEntry |= call.code != Code::setLabel && call.code != Code::requestCheck;
  if (state.lastError.ok()) state.lastError = updateOrKeep(state, before);
  return true;
}
