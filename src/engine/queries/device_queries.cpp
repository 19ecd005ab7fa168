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

namespace Ask = EngineQuery;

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
    case Ask::archivePit:
      return archive ? state.archivePit : without(state, noArchivePit);
    case Ask::archivePitId:
      return hasPit ? addressOf(archive->getPitId(state.archivePit)) : without(state);
    case Ask::storedSystems:
      return archive ? addressOf(archive->getStoredSystems()) : without(state);
    case Ask::archivePitValue0:
    case Ask::archivePitValue0 + 1:
    case Ask::archivePitValue2:
      return hasPit ? archive->getPitValue(state.archivePit, code) : without(state);
    case Ask::emulationSource: {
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
      {Ask::isArchiveComputer, [](C c) { return isArchiveComputer(&c); }},
      {Ask::isEmulatedComputer, [](C c) { return c.isEmulated(); }},
      {Ask::isLocalComputer, [](C c) { return isLocalComputer(&c); }},
      {Ask::isHookComputer, [](C c) { return c.isHookComputer(); }},
      {Ask::namingStyle, [](C c) { return c.kind; }},
      {Ask::computerFlag13, [](C c) { return c.capability >> 13 & 1; }},
      {Ask::firmwareOrderReadable, [](C c) { return (c.capability & bootsFromFirmware) != 0; }},
      {Ask::diskCount, [](C c) { return countDisks(c); }},
      {Ask::freeLetters, [](C c) { return c.workingFreeLetters; }},
      {Ask::restartRequired, [](C c) { return c.restartRequired; }},
      {Ask::disksUsable, [](C c) { return c.disksUsable; }},
      {Ask::diskGroupGuid, [](C c) { return guidOfGroup(c); }},
      {Ask::diskGroupName, [](C c) { return keepText(getDiskGroup(c).name); }},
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

static std::uint64_t secondNameOf(const stddisk& disk) {
  const auto* volumes = dynamic_cast<const disk_easy_vol*>(&disk);
  return volumes ? keepText(volumes->secondName()) : 0;
}

static std::uint64_t foreignKindOfWhole(const stddisk& disk) {
  const auto* whole = dynamic_cast<const RawMetaHolder*>(disk.getRootHolder());
  return whole && whole->partition ? keepText(engineState().volumeRecords.foreignKindOf(*whole->partition)) : 0;
}

Answer answerFromDisk(EngineState& state, std::uint32_t code) {
  using D = stddisk&;
  static constexpr QueryRow<D> rows[] = {
      {Ask::diskObject, [](D d) { return addressOf<Fdisk::SimpleDisk>(getSourceView(&d)); }},
      {Ask::sectorSize, [](D d) { return d.sectorSize(); }},
      {Ask::lastSector, [](D d) { return d.lastSector(); }},
      {Ask::cylinders, [](D d) { return d.geometry().cylinders + 1; }},
      {Ask::lastHead, [](D d) { return d.geometry().lastHead; }},
      {Ask::sectorsPerTrack, [](D d) { return d.geometry().sectorsPerTrack; }},
      {Ask::physicalSectorSize, [](D d) { return d.physical().size; }},
      {Ask::alignmentOffset, [](D d) { return d.physical().offset; }},
      {Ask::headCount, [](D d) { return d.geometry().lastHead + 1u; }},
      {Ask::reportedPhysicalSectorSize, [](D d) { return d.reportedPhysical.size; }},
      {Ask::reportedAlignmentOffset, [](D d) { return d.reportedPhysical.offset; }},
      {Ask::diskSpeed, [](D d) { return d.speed; }},
      {Ask::unreadableSectors, [](D d) { return d.unreadableSectors(); }},

      {Ask::systemNumber, [](D d) { return d.getSystemNumber(); }},
      {Ask::driveNumber, [](D d) { return d.getDriveNumber(); }},
      {Ask::biosNumber, [](D d) { return d.bios().number; }},
      {Ask::isBootDisk, [](D d) { return d.bios().isBiosDisk; }},
      {Ask::detectedBiosNumber, [](D d) { return d.detectedBios.number; }},
      {Ask::biosLimit, [](D d) { return d.biosLimit; }},
      {Ask::diskIdentity, [](D d) { return d.getIdentity(); }},
      {EngineCommand::setBiosNumber, [](D d) { return d.overrideBios.number; }},
      {EngineCommand::useBiosNumber, [](D d) { return d.usesOverrideBios; }},
      {EngineCommand::markBiosNumber, [](D d) { return d.overrideBios.isBiosDisk; }},

      {Ask::diskDeviceName, [](D d) { return deviceNameOf(d); }},
      {Ask::diskName, [](D d) { return spaceNameOf(d); }},
      {Ask::diskModel, [](D d) { return d.modelText.empty() ? 0 : addressOf(d.modelText.c_str()); }},
      {Ask::interfaceType, [](D d) { return d.interface.type; }},
      {Ask::interfaceHost, [](D d) { return d.interface.host; }},
      {Ask::interfaceBus, [](D d) { return d.interface.bus; }},
      {Ask::interfaceTarget, [](D d) { return d.interface.target; }},
      {Ask::diskOpen, [](D d) { return d.open; }},
      {Ask::diskStateWord, [](D d) { return d.getStateWord(); }},
      {Ask::isDiskWritable, [](D d) { return d.isWritable(); }},
      {Ask::isReadOnlyMedium, [](D d) { return d.readOnly; }},
      {Ask::isBuiltInDisk, [](D d) { return d.builtIn; }},
      {Ask::isCompositeDisk, [](D d) { return isComposite(d); }},

      {Ask::layoutStyle, [](D d) { return d.getLayoutStyle(); }},
      {Ask::coveringType, [](D d) { return d.getCoveringType(); }},
      {Ask::baseType, [](D d) { return d.getBaseType(); }},
      {Ask::savedLayoutStyle, [](D d) { return d.getLayoutStyle(savedLayout); }},
      {Ask::hasPartitionTable, [](D d) { return d.hasPartitionTable(); }},
      {Ask::wholeDiskKind, [](D d) { return getWholeDiskKind(d); }},
      {Ask::isLayoutChanged, [](D d) { return !areDiskLayoutsEqual(d); }},
      {Ask::isTableUnnoticed, [](D d) { return d.pendingOperation; }},
      {Ask::takesOnlyLogical, [](D d) { return d.getFurtherFlag(); }},
      {Ask::hasBootNote, [](D d) { return d.hasAdvancedBootRecord(); }},
      {Ask::diskGroupSecondName, [](D d) { return secondNameOf(d); }},
      {Ask::lacksTable, [](D d) { return d.getLayout().state.origin == TableOrigin::planned; }},
      {Ask::replacesForeignBytes, [](D d) { return replacesForeignBytes(d); }},
      {Ask::diskForeignKind, [](D d) { return foreignKindOfWhole(d); }},
      {Ask::diskInUse, [](D d) { return d.getLayout().state.isHeld; }},
      {Ask::isVolumeDisk, [](D d) { return d.isDynamicVolumeDisk(); }},
      {Ask::diskSignature, [](D d) { return fixDuplicateDiskSignature(d); }},
      {Ask::diskSignatureToo, [](D d) { return fixDuplicateDiskSignature(d); }},
      {Ask::diskGroup, [](D d) { return keepText(d.getGroupId()); }},
      {Ask::archivePitOfDisk, [](D d) { return isArchiveDisk(&d) ? getArchPitIndex(d) : noArchivePit; }},
      {Ask::archiveValue, [](D d) { return getArchiveValue(d); }},
      {Ask::diskGuid, [](D d) { return addressOf(d.getDiskGuid()); }},

      {Ask::diskLevel, [](D d) { return d.level; }},
      {Ask::diskWord, [](D d) { return d.getDiskWord(); }},
      {Ask::diskLockState, [](D d) { return getDiskLockState(d); }},
      {EngineCommand::lockDiskAsVolume, [](D d) { return getDiskLockState(d); }},
      {Ask::volumesAreKnown, [](D d) { return engineState().volumeRecords.countStaleVolumeRecords(d) == 0; }},
      {Ask::allVolumesLocked, [](D d) { return areAllVolumesLocked(d); }},
  };
  const bool isKept = code == Ask::diskValue || code == Ask::diskChanged;
  if (stddisk* disk = findDiskByNumber(state.currentDiskNumber)) {
    return isKept ? state.callerValue(code, disk->getNumber()) : answerFromTable(rows, code, *disk);
  }
  if (!isKept && !findRow(rows, code)) return std::nullopt;
  state.lastError = engineFailure(EngineError::noDisk);
  return 0;
}
