/*
 * Mirrors the engine's disks in the core's computer. The engine's disks are listed in a property
 * of the computer, and refresh builds an adapter for each before the core reads them, then copies
 * back which are corrupted. readAfterChange avoids a second refresh when the engine's own reading
 * has already caused one. Formatting is passed on to the resizer bridge.
 */
#include "engine/bridge/local_computer.h"

#include "engine/bridge/disk_adapter.h"
#include "engine/bridge/format_volume.h"
#include "engine/lu_api.h"
#include "engine/model/notify.h"
#include "engine/model/stddisk.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"
#include "fdisk/format/mbr.h"

namespace Fdisk {

using OldDisks = std::vector<stddisk*>;

void LocalComputer::resetOldDiskList(Computer& computer) { computer.properties.set(Keys::oldDiskList, OldDisks()); }

// Works on a copy and stores it back. Duplicates aren't filtered, but removeOldDisk erases every
// entry of the disk.
void LocalComputer::addOldDisk(Computer& computer, stddisk& disk) {
  if (disk.isExcluded() || disk.wholeDisk) return;
  OldDisks disks = computer.properties.getOr(Keys::oldDiskList, OldDisks());
  disks.push_back(&disk);
  computer.properties.set(Keys::oldDiskList, std::move(disks));
}

void LocalComputer::removeOldDisk(Computer& computer, stddisk& disk) {
  // A list that was never set stays unset, which refresh tells from an empty one.
  if (!computer.properties.contains(Keys::oldDiskList)) return;
  OldDisks disks = computer.properties.get(Keys::oldDiskList);
  std::erase(disks, &disk);
  computer.properties.set(Keys::oldDiskList, std::move(disks));
}

void LocalComputer::refresh() {
  logText("Retreiving Fdisk ver1 disk set to Fdisk ver2c disk set...");
  clearDisks();
  clearObjects();
  OldDisks oldDisks;
  // By now the old disks are cleared, so without a list the computer is left with none.
  if (resultOf([&] { oldDisks = properties.get(Keys::oldDiskList); }).failed()) {
    return logText("!!! Attention disk list empty !!!");
  }
  for (stddisk* disk : oldDisks) addDisk(makeDiskAdapter(*disk));

  logText("Refreshing Drivers...");
  psManager().refresh();
  for (stddisk* disk : oldDisks) {
    // The lookup works because each adapter takes the disk's number as its id. The adapter starts
    // with false, so true comes from the refresh above.
    disk->corrupted = disks().at(disk->getNumber())->properties.getOr(Keys::corrupted, false);
  }
}

void LocalComputer::readAfterChange() {
  // A new driver id is the sign of a refresh. If it was 7 and is still 7 after the engine's
  // reading, or the journal kept the engine from reading, refresh runs here.
  const std::uint32_t oldDriver = driverFactory().rawDriver().id();
  if (isEngineModelStarted() && engineState().journal.empty()) {
    const ChangeNotifyBatch batch;
    readChangedTables(engineState());
  }
  const bool engineHasRefreshed = driverFactory().rawDriver().id() != oldDriver && !psManager().layers().empty();
  if (!engineHasRefreshed) refresh();
}

Common::Error LocalComputer::checkFormat(std::uint32_t sectorSize, std::uint64_t sectors,
                                         const Parameters& parameters) {
  return checkVolumeFormat(sectorSize, sectors, parameters);
}

Common::Error LocalComputer::format(const FormatTarget& target, const Parameters& parameters) {
  return formatVolume(target, parameters);
}

// Other styles come back unchanged, as does any style without a computer. For 0xEE and disk 2, a
// volume with pieces on disks 1 and 2 gives 0x42.
std::uint8_t detectDynamicDisk(Computer* computer, std::uint8_t style, std::uint32_t diskNumber) {
  constexpr std::uint8_t dynamicType = 0x42;
  if (style != Format::MbrEntry::protectiveType || !computer) return style;
  for (const auto& [id, portion] : computer->psManager().getHeadLayer()) {
    // A new detector for each portion, so that a location found earlier isn't taken for this
    // one's.
    LdmDetector detector;
    portion.location().accept(detector);
    if (!detector.location) continue;
    for (const auto& [key, piece] : detector.location->subDisks) {
      if (piece.diskId == diskNumber) return dynamicType;
    }
  }
  return style;
}

}  // namespace Fdisk
