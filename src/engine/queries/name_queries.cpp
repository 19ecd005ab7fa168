// Queries for what the current objects are called.
#include "common/number.h"
#include "engine/queries/identifiers.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Ask = EngineQuery;

static std::uint64_t answer(EngineState& state, const Common::WString& text, std::uint32_t missing) {
  if (text.empty()) state.lastError = engineFailure(missing);
  return keepText(text);
}

/// As the system calls the partition, else the disk. Disks without a name have a number.
static Common::WString displayNameOf(const holder* item, const stddisk* disk) {
  Common::WString name = item ? item->getDeviceName() : Common::WString();
  if (!name.empty() || !disk || disk->getDeviceName(name)) return name;
  return Common::decimalText(disk->getSystemNumber());
}

Answer answerFromNames(EngineState& state, std::uint32_t code) {
  const lu_computer* computer = findComputerByNumber(state.currentComputerNumber);
  const stddisk* disk = findDiskByNumber(state.currentDiskNumber);
  const holder* item = state.currentHolder.get();
  switch (code) {
    case Ask::computerIdentifier:
      return answer(state, computer ? formatComputerId(*computer, state.archivePit) : u"", EngineError::noComputer);
    case Ask::diskIdentifier:
      return answer(state, disk ? formatDiskId(state.volumeRecords, *disk) : u"", EngineError::noDisk);
    case Ask::partitionIdentifier:
      return answer(state, item ? formatVolumeId(state.volumeRecords, *item) : u"", EngineError::noPartition);
    case Ask::displayName:
      if (state.isInReview()) return std::nullopt;  // the operation's partition is meant
      return answer(state, displayNameOf(item, disk), EngineError::noDisk);
    default:
      return std::nullopt;
  }
}
