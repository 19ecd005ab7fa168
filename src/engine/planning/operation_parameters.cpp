// What callers say of the operation in hand.
#include <algorithm>
#include <cstring>

#include "engine/commands/commands.h"
#include "engine/model/model.h"
#include "engine/model/vol_handler.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "resizer/errors.h"

using Common::Error;
namespace Code = EngineCommand;

// Places.

static void chooseDisk(EngineState& state, CommandCall& call) {
  state.selectDisk(findDiskByNumber(call.number()));
  PartitionOperation& operation = *state.operation;
  operation.disk = call.number();
  operation.start = 0;
  operation.area = 0;
  operation.placeBeforeArea.reset();
  operation.isPrimary.reset();
  operation.slot.reset();
}

/// With a partition the operation takes its place, without one it goes back to where it was wanted before.
static void chooseArea(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  if (call.number() == 0) {
    if (operation.placeBeforeArea) static_cast<WantedPlace&>(operation) = *operation.placeBeforeArea;
    operation.placeBeforeArea.reset();
    operation.area = 0;
    return;
  }
  holder* area = findHolderById(call.number());
  const bool isInvolved = call.number() == operation.partition || call.number() == operation.source;
  if (!area || !area->isPartition() || isInvolved || operation.partition) {
    state.lastError = engineFailure(EngineError::noPartition);
    return;
  }
  if (!state.trialMode && !area->lockVolume(volumeLockWrite, false)) {
    state.lastError = engineFailure(EngineError::volumeNotLocked, {}, area->getDisk());
    return;
  }
  if (!operation.placeBeforeArea) operation.placeBeforeArea = operation;
  state.selectDisk(area->getDisk());
  operation.area = call.number();
  operation.disk = area->getDisk()->getNumber();
  getHolderExtent(*area, operation.start, operation.length);
  operation.isPrimary = area->isPrimary();
  operation.slot = area->isPrimary() ? std::optional(static_cast<std::uint8_t>(area->entryIndex)) : std::nullopt;
  operation.alignment.sectors = 0;
  operation.alignment.mode = alignAsArea;
  operation.alignment.areaUnit = detectHolderAlignmentMode(area);
}

// Contents.

/// The partition is formatted, whatever it holds.
static void replaceContents(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  operation.kind = operation.partition ? Code::convertToCopy : Code::createPartition;
  operation.source = 0;
  operation.options.type = call.number();
}

static void copyAttributes(EngineState& state, CommandCall& call) {
  PartitionOperation& operation = *state.operation;
  const holder* source = operation.source ? findHolderById(operation.source) : nullptr;
  operation.copiesAttributes = call.flag() && source;
  if (!operation.copiesAttributes) return;
  operation.isActive |= source->isActive();
  operation.isPrimary = source->isPrimary();
}

/// Two partitions that become one.
static void mergeWith(EngineState& state, CommandCall& call) {
  if (call.number() == 0) return;
  const holder* other = findHolderById(call.number());
  const bool isPartition = other && other->isPartition();
  state.lastError = isPartition ? engineFailure(EngineError::parametersRefused, resizer::MergeImpossible())
                                : engineFailure(EngineError::noPartition);
}

/// 0 leaves the choice to the file system's type, 1 is without the feature, 2 with it.
static void chooseExtFeature(EngineState& state, CommandCall& call) {
  resizer::DestinationOptions& options = state.operation->options;
  const std::uint32_t feature = extFeatureBits[call.code - Code::setExtFeature0], choice = call.number();
  options.extFeatureMask = choice ? options.extFeatureMask | feature : options.extFeatureMask & ~feature;
  options.extFeatures = choice == 2 ? options.extFeatures | feature : options.extFeatures & ~feature;
}

static void keepText(EngineState& state, CommandCall& call) {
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
  const std::uint64_t sectors = (call.argument + entriesPerSector - 1) / entriesPerSector;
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
      {Code::setOperationArea, chooseArea},
      {Code::setStart, store<&Operation::start>},
      {Code::setLength, store<&Operation::length>},
      {Code::setPrimary, chooseKind},
      {Code::setPlacementMode, store<&Operation::mode>},
      {Code::setAlignmentSectors, chooseAlignment},
      {Code::setAlignmentUnit, chooseAlignment},

      {Code::convertToCopy, replaceContents},
      {Code::copyFromSource, copyAttributes},
      {Code::linkSource, mergeWith},
      {Code::linkSourceUnflagged, mergeWith},
      {Code::setOperationText, keepText},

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
  if (state.lastError.ok()) findParameter(call.code)(state, call);
  if (state.lastError.ok()) state.lastError = evaluateOperation(state);
}

// A new partition before it is there.

static void chooseLabel(EngineState& state, CommandCall& call) {
  resizer::DestinationOptions& options = state.operation->options;
  const std::uint32_t longest = resizer::MaxLabelLength(options.type);
  if (longest == 0) {
    state.lastError = engineFailure(EngineError::labelNotSet);
    return;
  }
  if (call.argument) call.keepText();
  const auto* text = reinterpret_cast<const char16_t*>(call.argument);
  options.label.fill(0);
  Common::WStringView(text ? text : u"").substr(0, longest).copy(options.label.data(), longest);
  options.labelPresent = true;
}

bool changeNewPartition(EngineState& state, CommandCall& call) {
  const std::optional<PartitionOperation>& operation = state.operation;
  if (!operation || operation->mode != placeNewFileSystem || operation->partition) return false;
  const holder* current = state.currentHolder.get();
  if (current && (operation->made == 0 || current->getId() != operation->made)) return false;
  switch (call.code) {
    case Code::deletePartition:
      dropOperation(state);
      state.selectHolder(nullptr);
      return true;
    case Code::makeActive:
      state.operation->isActive = true;
      break;
    case Code::setHidden:
      store<&PartitionOperation::hiddenValue>(state, call);
      break;
    case Code::setPartitionType:
      store<&PartitionOperation::mbrType>(state, call);
      break;
    case Code::setGptType:
      state.operation->gptType = call.keepGuid();
      break;
    case Code::moveEntry:
      state.operation->slot = static_cast<std::uint8_t>(call.argument);
      break;
    case Code::setLabel:
      chooseLabel(state, call);
      break;
    default:
      return false;
  }
  if (state.lastError.ok()) state.lastError = evaluateOperation(state);
  return true;
}
