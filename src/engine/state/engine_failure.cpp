#include "engine/state/engine_failure.h"

#include "common/catalogue.h"
#include "engine/model/stddisk.h"
#include "processor/message_format.h"

static std::size_t textOf(std::uint32_t code) {
  switch (code) {
    case EngineError::noOperation:
      return 451;
    case EngineError::doesNotFit:
      return 457;
    case EngineError::noDisk:
      return 454;
    case EngineError::sizesUnknown:
      return 447;
    case EngineError::unknownCommand:
      return 3500;
    case EngineError::noPartition:
      return 455;
    case EngineError::fileSystemFailed:
      return 467;
    case EngineError::noSourceDisk:
      return 456;
    case EngineError::notCreated:
      return 459;
    case EngineError::labelNotSet:
      return 445;
    case EngineError::nothingToRestore:
      return 3501;
    case EngineError::parametersRefused:
      return 436;
    case EngineError::operationFailed:
      return 443;
    case EngineError::noValue:
      return 3502;
    case EngineError::noComputer:
      return 3503;
    case EngineError::notWritable:
      return 466;
    case EngineError::notInTrial:
    case EngineError::refusedByCaller:
      return 474;
    case EngineError::wipeFailed:
      return 475;
    case EngineError::identifierGoesOn:
      return 471;
    case EngineError::identifierUncertain:
      return 473;
    case EngineError::identifierGoesOnUncertain:
      return 472;
    case EngineError::volumeNotLocked:
      return 458;
    case EngineError::partitionBusy:
      return 463;
    case EngineError::rollBackFailed:
      return 446;
    case EngineError::levelOutOfRange:
      return 444;
    case EngineError::notSupported:
      return 3504;
    case EngineError::bootRecordFailed:
      return 3506;
    case EngineError::tableNotChanged:
      return 3510;
    case EngineError::diskNotChanged:
      return 3512;
    case EngineError::noTable:
      return 3513;
    case EngineError::filesNotReplaced:
      return 3514;
    case EngineError::notMounted:
      return 3515;
    default:
      return 0;
  }
}

Common::Error engineFailure(std::uint32_t code, const Common::Error& cause, const stddisk* disk, Common::Site site) {
  constexpr std::size_t someDisk = 3505;
  Common::WString name;
  if (!disk || !disk->getDeviceName(name)) name = catalogueTexts[someDisk];
  const Processor::String text = Processor::formatMessage(catalogueTexts[textOf(code)], {name});
  return Common::ErrorRecord::createWide(code, text.toWString().c_str(), site).setCause(cause);
}
