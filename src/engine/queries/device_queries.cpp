// Queries about the current computer and the current disk.
#include <algorithm>

#include "engine/bridge/core_computer.h"
#include "engine/command_codes.h"
#include "engine/emulated/emulated_computer.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Code = EngineQuery;

static std::uint64_t countDisks(const lu_computer& computer) {
  std::uint64_t count = 0;
  for (const stddisk* disk = computer.firstDisk; disk; disk = disk->next) count += !disk->isDynamicVolumeDisk();
  return count;
}

static std::uint64_t without(EngineState& state, std::uint64_t answer = 0) {
  state.lastError = engineFailure(EngineError::noComputer);
  return answer;
}

/// What only archives and emulated computers have.
static Answer answerFromStored(EngineState& state, std::uint32_t code) {
  const lu_computer* computer = findComputerByNumber(state.currentComputerNumber);
  ArchiveIndex* archive = getArchiveIndexOfComputer(computer);
  const bool hasPit = archive && state.archivePit != noArchivePit;
  switch (code) {
    case Code::archivePit:
      return archive ? state.archivePit : without(state, noArchivePit);
    case Code::archivePitId:
      return hasPit ? addressOf(archive->getPitId(state.archivePit)) : without(state);
    case Code::storedSystems:
      return archive ? addressOf(archive->getStoredSystems()) : without(state);
    case Code::archivePitValue0:
    case Code::archivePitValue0 + 1:
    case Code::archivePitValue2:
      return hasPit ? archive->getPitValue(state.archivePit, code) : without(state);
    case Code::emulationSource: {
      const EmulationSource* source = computer ? getEmulationSource(*computer) : nullptr;
      return source ? addressOf(source) : without(state);
    }
    default:
      return std::nullopt;
  }
}

static std::uint64_t guidOfGroup(const lu_computer& computer) {
  static Common::Guid guid;
  guid = getDiskGroup(computer).guid;
  return guid.isZero() ? 0 : addressOf(&guid);
}

Answer answerFromComputer(EngineState& state, std::uint32_t code) {
  using C = const lu_computer&;
  static constexpr QueryRow<C> rows[] = {
      {Code::isArchiveComputer, [](C c) { return isArchiveComputer(&c); }},
      {Code::isEmulatedComputer, [](C c) { return c.isEmulated(); }},
      {Code::isLocalComputer, [](C c) { return isLocalComputer(&c); }},
      {Code::isHookComputer, [](C c) { return c.isHookComputer(); }},
      {Code::namingStyle, [](C c) { return c.kind; }},
      {Code::computerFlag13, [](C c) { return c.capability >> 13 & 1; }},
      {Code::firmwareOrderReadable, [](C c) { return (c.capability & bootsFromFirmware) != 0; }},
      {Code::diskCount, [](C c) { return countDisks(c); }},
      {Code::freeLetters, [](C c) { return c.workingFreeLetters; }},
      {Code::restartRequired, [](C c) { return c.restartRequired; }},
      {Code::disksUsable, [](C c) { return c.disksUsable; }},
      {Code::diskGroupGuid, [](C c) { return guidOfGroup(c); }},
      {Code::diskGroupName, [](C c) { return keepText(getDiskGroup(c).name); }},
  };
  if (const Answer answer = answerFromStored(state, code)) return answer;
  const lu_computer* computer = findComputerByNumber(state.currentComputerNumber);
  if (computer) return answerFromTable(rows, code, *computer);
  if (!findRow(rows, code)) return std::nullopt;
  state.lastError = engineFailure(EngineError::noComputer);
  return 0;
}

static std::uint64_t deviceNameOf(const stddisk& disk) {
  Common::WString name;
  return disk.getDeviceName(name) ? keepText(name) : 0;
}

static std::uint64_t spaceNameOf(stddisk& disk) {
  Common::WString name;
  const Common::Error reason = disk.getSpaceName(name);
  if (reason.ok()) return keepText(name);
  engineState().lastError = engineFailure(EngineError::operationFailed, reason, &disk);
  return 0;
}

static std::uint64_t areAllVolumesLocked(const stddisk& disk) {
  const holder* item = disk.holders.head;
  while (item && (!item->isPartition() || !item->volume || isHolderVolumeLockedNow(*item))) item = item->link.next;
  return !item;
}

static bool isComposite(stddisk& disk) {
  bool answer = false;
  return disk.isCompositeVolume(answer).ok() && answer;
}

static std::uint64_t secondNameOf(const stddisk& disk) {
  const auto* volumes = dynamic_cast<const disk_easy_vol*>(&disk);
  return volumes ? keepText(volumes->secondName()) : 0;
}

static std::uint64_t foreignKindOfWhole(const stddisk& disk) {
  const auto* whole = dynamic_cast<const RawMetaHolder*>(disk.getRootHolder(0));
  return whole && whole->partition ? keepText(engineState().volumeRecords.foreignKindOf(*whole->partition)) : 0;
}

Answer answerFromDisk(EngineState& state, std::uint32_t code) {
  using D = stddisk&;
  static constexpr QueryRow<D> rows[] = {
      {Code::diskObject, [](D d) { return addressOf<Fdisk::SimpleDisk>(getSourceView(&d)); }},
      {Code::sectorSize, [](D d) { return d.sectorSize(); }},
      {Code::lastSector, [](D d) { return d.lastSector(); }},
      {Code::cylinders, [](D d) { return d.geometry().cylinders + 1; }},
      {Code::lastHead, [](D d) { return d.geometry().lastHead; }},
      {Code::sectorsPerTrack, [](D d) { return d.geometry().sectorsPerTrack; }},
      {Code::physicalSectorSize, [](D d) { return d.physical().size; }},
      {Code::alignmentOffset, [](D d) { return d.physical().offset; }},
      {Code::headCount, [](D d) { return d.geometry().lastHead + 1u; }},
      {Code::reportedPhysicalSectorSize, [](D d) { return d.reportedPhysical.size; }},
      {Code::reportedAlignmentOffset, [](D d) { return d.reportedPhysical.offset; }},
      {Code::diskSpeed, [](D d) { return d.speed; }},
      {Code::unreadableSectors, [](D d) { return d.unreadableSectors(); }},

      {Code::systemNumber, [](D d) { return d.getSystemNumber(); }},
      {Code::driveNumber, [](D d) { return d.getDriveNumber(); }},
      {Code::biosNumber, [](D d) { return d.bios().number; }},
      {Code::isBootDisk, [](D d) { return d.bios().isBiosDisk; }},
      {Code::detectedBiosNumber, [](D d) { return d.detectedBios.number; }},
      {Code::biosLimit, [](D d) { return d.biosLimit; }},
      {Code::diskIdentity, [](D d) { return d.getIdentity(); }},
      {EngineCommand::setBiosNumber, [](D d) { return d.overrideBios.number; }},
      {EngineCommand::useBiosNumber, [](D d) { return d.usesOverrideBios; }},
      {EngineCommand::markBiosNumber, [](D d) { return d.overrideBios.isBiosDisk; }},

      {Code::diskDeviceName, [](D d) { return deviceNameOf(d); }},
      {Code::diskName, [](D d) { return spaceNameOf(d); }},
      {Code::diskModel, [](D d) { return d.modelText.empty() ? 0 : addressOf(d.modelText.c_str()); }},
      {Code::interfaceType, [](D d) { return d.interface.type; }},
      {Code::interfaceHost, [](D d) { return d.interface.host; }},
      {Code::interfaceBus, [](D d) { return d.interface.bus; }},
      {Code::interfaceTarget, [](D d) { return d.interface.target; }},
      {Code::diskOpen, [](D d) { return d.open; }},
      {Code::diskStateWord, [](D d) { return d.getStateWord(); }},
      {Code::isDiskWritable, [](D d) { return d.isWritable(); }},
      {Code::isReadOnlyMedium, [](D d) { return d.readOnly; }},
      {Code::isBuiltInDisk, [](D d) { return d.builtIn; }},
      {Code::isCompositeDisk, [](D d) { return isComposite(d); }},

      {Code::layoutStyle, [](D d) { return d.getLayoutStyle(0); }},
      {Code::coveringType, [](D d) { return d.getCoveringType(); }},
      {Code::baseType, [](D d) { return d.getBaseType(); }},
      {Code::savedLayoutStyle, [](D d) { return d.getLayoutStyle(1); }},
      {Code::hasPartitionTable, [](D d) { return d.hasPartitionTable(); }},
      {Code::wholeDiskKind, [](D d) { return getWholeDiskKind(d); }},
      {Code::isLayoutChanged, [](D d) { return !areDiskLayoutsEqual(d); }},
      {Code::isTableUnnoticed, [](D d) { return d.pendingOperation; }},
      {Code::takesOnlyLogical, [](D d) { return d.getFurtherFlag(); }},
      {Code::hasBootNote, [](D d) { return d.hasAdvancedBootRecord(); }},
      {Code::diskGroupSecondName, [](D d) { return secondNameOf(d); }},
      {Code::lacksTable, [](D d) { return d.getLayout(0).state.origin == TableOrigin::planned; }},
      {Code::replacesForeignBytes, [](D d) { return replacesForeignBytes(d); }},
      {Code::diskForeignKind, [](D d) { return foreignKindOfWhole(d); }},
      {Code::diskInUse, [](D d) { return d.getLayout(0).state.isHeld; }},
      {Code::isVolumeDisk, [](D d) { return d.isDynamicVolumeDisk(); }},
      {Code::diskSignature, [](D d) { return fixDuplicateDiskSignature(d); }},
      {Code::diskSignatureToo, [](D d) { return fixDuplicateDiskSignature(d); }},
      {Code::diskGroup, [](D d) { return keepText(d.getGroupId()); }},
      {Code::archivePitOfDisk, [](D d) { return isArchiveDisk(&d) ? getArchPitIndex(d) : noArchivePit; }},
      {Code::archiveValue, [](D d) { return getArchiveValue(d); }},
      {Code::diskGuid, [](D d) { return addressOf(d.getDiskGuid()); }},

      {Code::diskLevel, [](D d) { return d.level; }},
      {Code::diskWord, [](D d) { return d.getDiskWord(); }},
      {Code::diskLockState, [](D d) { return getDiskLockState(d); }},
      {EngineCommand::lockDiskAsVolume, [](D d) { return getDiskLockState(d); }},
      {Code::volumesAreKnown, [](D d) { return engineState().volumeRecords.countStaleVolumeRecords(d) == 0; }},
      {Code::allVolumesLocked, [](D d) { return areAllVolumesLocked(d); }},
  };
  const bool isKept = code == Code::diskValue || code == Code::diskChanged;
  if (stddisk* disk = findDiskByNumber(state.currentDiskNumber)) {
    return isKept ? state.callerValue(code, disk->getNumber()) : answerFromTable(rows, code, *disk);
  }
  if (!isKept && !findRow(rows, code)) return std::nullopt;
  state.lastError = engineFailure(EngineError::noDisk);
  return 0;
}
