#include "engine/state/engine_failure.h"

#include "engine/model/stddisk.h"
#include "processor/message_format.h"
#include "texts/engine_errors.h"

static TextId textOf(std::uint32_t code) {
  switch (code) {
    case EngineError::noOperation:
      return Text::nothingPrepared;
    case EngineError::doesNotFit:
      return Text::placeTaken;
    case EngineError::noDisk:
      return Text::diskConnectionLost;
    case EngineError::sizesUnknown:
      return Text::notPossibleWithPartition;
    case EngineError::unknownCommand:
      return Text::unknownCommand;
    case EngineError::noPartition:
      return Text::partitionGone;
    case EngineError::fileSystemFailed:
      return Text::lostPartitionGone;
    case EngineError::noSourceDisk:
      return Text::diskGone;
    case EngineError::notCreated:
      return Text::noRoomInTable;
    case EngineError::labelNotSet:
      return Text::labelNotChanged;
    case EngineError::nothingToRestore:
      return Text::nothingToGiveBack;
    case EngineError::parametersRefused:
      return Text::fileSystemUnreadable;
    case EngineError::operationFailed:
      return Text::partitionNotPutBack;
    case EngineError::noValue:
      return Text::valueUnknown;
    case EngineError::noComputer:
      return Text::noSuchComputer;
    case EngineError::refusedWhileLocked:
      return Text::disksHaveChanged;
    case EngineError::groupNotJoined:
      return Text::diskNotMadeDynamic;
    case EngineError::notWritable:
      return Text::diskNotWritable;
    case EngineError::notInTrial:
    case EngineError::refusedByCaller:
      return Text::operationRefused;
    case EngineError::wipeFailed:
      return Text::wipeIncomplete;
    case EngineError::identifierGoesOn:
      return Text::meansSelected;
    case EngineError::identifierUncertain:
      return Text::anotherMayBeMeant;
    case EngineError::identifierGoesOnUncertain:
      return Text::meansSelectedOrAnother;
    case EngineError::volumeNotLocked:
      return Text::diskUsedByAnotherProgram;
    case EngineError::partitionBusy:
      return Text::changedTooOften;
    case EngineError::rollBackFailed:
      return Text::stoppedHalfway;
    case EngineError::levelOutOfRange:
      return Text::noSuchLevel;
    case EngineError::notSupported:
      return Text::notSupported;
    case EngineError::bootRecordFailed:
      return Text::bootRecordNotCorrected;
    case EngineError::tableNotChanged:
      return Text::tableNotChanged;
    case EngineError::diskNotChanged:
      return Text::diskNotWrittenWhole;
    case EngineError::noTable:
      return Text::noPartitionTable;
    case EngineError::filesNotReplaced:
      return Text::filesNotReplaced;
    case EngineError::backupFailed:
      return Text::backupNotMade;
    case EngineError::noBackupBuilder:
      return Text::noBackupProgram;
    case EngineError::disksNotRestored:
    case EngineError::selectionNotRestored:
    case EngineError::diskStartNotRestored:
      return Text::disksNotRestored;
    case EngineError::diskTooSmall:
      return Text::diskTooSmall;
    case EngineError::diskIsItsSource:
      return Text::diskIsItsSource;
    case EngineError::mayBeInRaid:
      return Text::diskMayBeInRaid;
    case EngineError::notMounted:
      return Text::partitionNotMounted;
    default:
      return 0;
  }
}

Common::Error engineFailureSaying(TextId reason, std::uint32_t code, const stddisk* disk, Common::Site site) {
  Common::WString name;
  if (!disk || !disk->getDeviceName(name)) name = catalogueTexts[Text::someDisk];
  const Processor::String text = Processor::formatMessage(catalogueTexts[reason], {name});
  return Common::ErrorRecord::createWide(code, text.toWString().c_str(), site);
}

Common::Error engineFailure(std::uint32_t code, const Common::Error& cause, const stddisk* disk, Common::Site site) {
  // The volume that was asked for, then: its group has no name, and other volumes there can be written.
  const bool isOfVolume = code == EngineError::notWritable && disk && disk->isDynamicVolumeDisk() && disk->isWritable();
  const TextId reason = isOfVolume ? Text::dynamicVolumeOnlyRead : textOf(code);
  return engineFailureSaying(reason, code, disk, site).setCause(cause);
}
