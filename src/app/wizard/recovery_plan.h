// What a commit of the queued finds would do to the disks, as plain data for the pages.
#pragma once

#include <map>
#include <vector>

#include "app/recovery/found_partition.h"

/// A disk, by the engine's number, and a sector of it.
using DiskPlace = std::pair<std::uint64_t, std::uint64_t>;
/// Of the partitions that are in the tables, by where they begin.
using PartitionNames = std::map<DiskPlace, Common::WString>;

/// Logical partitions count in the order of their tables: one that comes back moves all behind it up.
struct Renaming {
  Common::WString before, after, label;
};

struct RecoveryPlan {
  std::vector<Common::WString> operations;    // mark-up
  std::vector<Common::WString> systems;       // that start from these partitions
  std::vector<Common::WString> stoppedByGpt;  // that did until now
  Common::WString diskWithEmptyGpt;           // the one of all these, without what comes back
  struct NewTable {
    Common::WString disk;
    bool isGpt;
  };
  std::vector<NewTable> newTables;
  // Names of disks
  std::vector<Common::WString> foreignBytes;     // a table goes over something that may be somebody's
  std::vector<Common::WString> copiesElsewhere;  // something lies where a GPT usually has its second copy
  struct UnreadStart {
    Common::WString disk;
    bool hasTable;  // a GPT that is whole without that sector
  };
  std::vector<UnreadStart> unreadStarts;  // a table goes over a first sector that can't be read
  struct MissingPartition {
    Common::WString disk;
    std::uint64_t first, end;
    std::uint32_t sectorSize;
  };
  std::vector<MissingPartition> missing;  // only a hybrid MBR names them, and the new table has others there
  std::uint64_t unreadStartBytes = 0;     // at unreadStarts, as far as it is written anew
};

// On the engine's thread
/// As the system calls them now, even where it still goes by an older table.
PartitionNames readPartitionNames();
/// Against the names that the tables give them.
std::vector<Renaming> findRenamings(const PartitionNames& before);
/// Without operations when a disk went away and took the queue with it.
RecoveryPlan readRecoveryPlan(const std::vector<FoundPartition>& finds);
