/*
 * Turns the steps of a recovery into sequences of lu_api_set commands and lu_api_get queries. The
 * engine holds the state between them: the selected computer, disk and holder, the current
 * operation and the queue, so the order of commands matters and an engine must be running. A
 * search walks the free areas and tries candidates as operations that it then drops, queue records
 * a find as one step, and commit carries the queue out. Errors come from lastError, which is
 * copied before any closing commands are sent.
 */
#include "engine/api_support.h"

#include <cstdlib>
#include <ostream>

#include "resizer/candidates.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

std::ostream& operator<<(std::ostream& out, const Find& find) {
  return out << (find.isPrimary ? "primary " : "logical ") << find.start << " + " << find.length << " of type "
             << find.fileSystem << " on disk " << find.disk;
}

Common::Error lastError() {
  Common::Error error;
  lu_api_getLastError(error);
  return error;
}

Recovery::Recovery(const std::string& disks, const std::string& faults, std::uint32_t startFlags) {
  // The disks and faults are set before the engine starts, and the computer is opened last,
  // because the start flags always include engineStartsWithoutDisks.
  setenv("SALVADEX_DISKS", disks.c_str(), 1);
  setenv("SALVADEX_FAULTS", faults.c_str(), 1);
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks | startFlags);
  lu_api_set(Do::openLocalComputer, 0);
}

Recovery::~Recovery() {
  // The engine goes first; then the variables are emptied, so a later engine doesn't take over
  // these disks or faults.
  shutdownEngineModel();
  setenv("SALVADEX_DISKS", "", 1);
  setenv("SALVADEX_FAULTS", "", 1);
}

std::vector<FreeArea> Recovery::freeAreas(std::uint64_t computer) {
  std::vector<FreeArea> areas;
  lu_api_set(computer ? Do::selectComputer : Do::selectLocalComputer, computer);
  lu_api_set(Do::filterComputer, lu_api_get(Ask::computer));
  // Selecting 0 puts the walk before the first disk, and it ends once nextDisk leaves no disk
  // selected. The holders below are walked the same way.
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 1); const std::uint64_t disk = lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 1)) {
    if (lu_api_get(Ask::coveringType) != 0) continue;
    lu_api_set(Do::filterDisk, disk);
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextFilteredHolder, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextFilteredHolder, 0)) {
      if (lu_api_get(Ask::isFreeSpace)) {
        areas.push_back({disk, lu_api_get(Ask::firstSector), lu_api_get(Ask::sectorCount)});
      }
    }
  }
  return areas;
}

std::vector<Find> Recovery::search(std::uint64_t computer) {
  std::vector<Find> finds;
  // The areas are collected beforehand, since walking them and trying candidates both change the
  // selected disk.
  const std::vector<FreeArea> areas = freeAreas(computer);
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
  for (const FreeArea& area : areas) {
    lu_api_set(Do::selectDisk, area.disk);
    auto& disk = *reinterpret_cast<Fdisk::SimpleDisk*>(lu_api_get(Ask::diskObject));
    std::uint64_t next = area.first;
    // The last sector is included: an area of 40960 sectors from 43008 is searched up to 83967.
    // Going on from one past the hit keeps the same candidate from coming back.
    while (const auto start = resizer::nextCandidate(disk, next, area.first + area.count - 1)) {
      next = *start + 1;
      lu_api_set(Do::setOperationDisk, area.disk);
      lu_api_set(Do::setStart, *start);
      // A candidate that the engine refuses, or in which it sees no file system, is passed over.
      // For the rest, length and kind are the ones that the engine derived from the start.
      if (lastError().failed() || !lu_api_get(Ask::fileSystem)) continue;
      finds.push_back({area.disk, *start, lu_api_get(Ask::sectorCount), lu_api_get(Ask::fileSystem),
                       lu_api_get(Ask::isPrimary) != 0});
    }
  }
  lu_api_set(Do::endOperation, 0);
  return finds;
}

Common::Error Recovery::queue(const Find& find) {
  // Commands are recorded while trial mode is off, and beginStep makes them one step for takeBack.
  // No length is set: it follows from what is found at the start.
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, find.disk);
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
  lu_api_set(Do::setPrimary, find.isPrimary);
  lu_api_set(Do::setStart, find.start);
  const Common::Error error = lastError();
  lu_api_set(Do::setTrialMode, 1);
  return error;
}

Common::Error Recovery::takeBack() {
  lu_api_undoRedo(false, false, 0);
  return lastError();
}

Common::Error Recovery::test(const Find& find) {
  lu_api_set(Do::createPartition, 0);
  // Unlike queue, this gives the length itself and stays in trial mode. The error is kept before
  // the length is reset and the operation ended, as those commands could replace it.
  lu_api_set(Do::setPlacementMode, 2);
  lu_api_set(Do::setOperationDisk, find.disk);
  lu_api_set(Do::setStart, find.start);
  lu_api_set(Do::setLength, find.length);
  const Common::Error error = lastError();
  lu_api_set(Do::setLength, 0);
  lu_api_set(Do::endOperation, 0);
  return error;
}

std::vector<std::string> Recovery::summary() {
  std::vector<std::string> lines;
  // The setting is changed for the review alone and restored at the end, so a summary leaves it as
  // it was.
  lu_api_set(Do::saveSetting, Do::keepVolumesLocked);
  lu_api_set(Do::keepVolumesLocked, 0);
  lu_api_set(Do::reviewOperations, 1);
  lu_api_set(Do::showResultState, 1);
  // Moving by 0 shows the first record and by 1 the next, until there is none.
  for (lu_api_set(Do::moveReviewCursor, 0); lu_api_get(Ask::hasRecord); lu_api_set(Do::moveReviewCursor, 1)) {
    const auto* name = reinterpret_cast<const char16_t*>(lu_api_get(Ask::deviceName));
    const std::string device = name ? Common::toUtf8(name) : "?";
    lines.push_back(std::to_string(lu_api_get(Ask::recordKind)) + " " + device + " " +
                    std::to_string(lu_api_get(Ask::firstSector)) + " " + std::to_string(lu_api_get(Ask::sectorCount)));
  }
  lu_api_set(Do::reviewOperations, 0);
  lu_api_set(Do::restoreSetting, Do::keepVolumesLocked);
  return lines;
}

Common::Error Recovery::commit(lu_api_boot_restore* observer) {
  lu_api_set(Do::keepVolumesLocked, 0);
  lu_api_set(Do::prepareCommit, 1);
  lu_api_commit(observer);
  return lastError();
}
