// The partitions of a test's two disks as the model shows them, with all that is queued.
#pragma once

#include <string>
#include <vector>

#include "engine/marked_partitions.h"

inline constexpr std::uint64_t diskNumbers[] = {3, 5};

struct Planned : ListedPartition {
  std::uint64_t id, disk, type;
};

inline std::vector<Planned> listModel() {
  namespace Do = EngineCommand;
  namespace Ask = EngineQuery;
  std::vector<Planned> listed;
  for (const std::uint64_t disk : diskNumbers) {
    lu_api_set(Do::selectDisk, disk);
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextPartition, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextPartition, 0)) {
      if (!lu_api_get(Ask::isPartition)) continue;
      const ListedPartition place{static_cast<unsigned>(lu_api_get(Ask::partitionNumber)), lu_api_get(Ask::firstSector),
                                  lu_api_get(Ask::sectorCount)};
      listed.push_back({place, lu_api_get(Ask::holderId), disk, lu_api_get(Ask::fileSystem)});
    }
  }
  return listed;
}

/// What their entries say beside the place: "3:2048 type 131 active hidden".
inline std::vector<std::string> listEntries() {
  namespace Ask = EngineQuery;
  std::vector<std::string> entries;
  for (const Planned& p : listModel()) {
    lu_api_set(EngineCommand::selectHolderId, p.id);
    entries.push_back(std::to_string(p.disk) + ":" + std::to_string(p.first) + " type " +
                      std::to_string(lu_api_get(Ask::partitionType)) + (lu_api_get(Ask::isActive) ? " active" : "") +
                      (lu_api_get(Ask::hiddenValue) ? " hidden" : ""));
  }
  return entries;
}

/// A line for the log of a random test.
inline std::string describeStep(const Commands& commands) {
  std::string line = "\n";
  for (const auto& [code, argument] : commands) line += " " + std::to_string(code) + ":" + std::to_string(argument);
  return line;
}
