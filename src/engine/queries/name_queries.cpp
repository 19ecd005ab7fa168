// Queries for what the current objects are called.
#include "common/number.h"
#include "engine/archive/archive_computer.h"
#include "engine/queries/identifiers.h"
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "platform/windows/layer.h"

namespace Ask = EngineQuery;

// An empty text also records the error passed as missing. The text still goes through keepText, so
// the query counts as answered and isn't offered to others.
static std::uint64_t answer(EngineState& state, const Common::WString& text, std::uint32_t missing) {
  if (text.empty()) state.lastError = engineFailure(missing);
  return keepText(text);
}

/// As the system calls the partition, else the disk. Disks without a name have a number.
static Common::WString displayNameOf(const holder* item, const stddisk* disk) {
  Common::WString name = item ? item->getDeviceName() : Common::WString();
  // The order decides: a partition's own name wins, no disk leaves the name empty, and only a disk
  // that can't fill in a name falls through to its number.
  if (!name.empty() || !disk || disk->getDeviceName(name)) return name;
  return Common::decimalText(disk->getSystemNumber());
}

static Common::WString displayNameOf(const lu_computer& computer, std::uint32_t archivePit) {
  // Archives are sorted out first, so neither the emulated name nor that of the running system is
  // used for one.
  if (getArchiveIndexOfComputer(&computer)) return formatComputerId(computer, archivePit);  // it has no other name
  if (computer.isEmulated()) return Common::wideDup(computer.getName().c_str());
  return Windows::LayerNT::instance().computerDisplayName();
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
      // The computer is named only when neither a partition nor a disk is current. With none of
      // the three, both pointers are null, the name comes out empty and the error is noDisk.
      if (item || disk || !computer) return answer(state, displayNameOf(item, disk), EngineError::noDisk);
      return answer(state, displayNameOf(*computer, state.archivePit), EngineError::noComputer);
    default:
      return std::nullopt;
  }
}
