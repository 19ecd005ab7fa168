// Makes the systems of computers start again after their partitions have changed. It looks at the disks once before the
// change and repairs after it.
#pragma once

#include "boot/repair/boot_report.h"
#include "boot/repair/correspondence.h"
#include "boot/survey/survey.h"
#include "engine/lu_api.h"

namespace kel {

/// What only the commit itself knows.
struct CommitFacts {
  lu_api_boot_restore::Extent done = lu_api_boot_restore::whole;
  Survey survey;  // what systems know of partitions that were lost before the snapshot
  std::vector<LeftOutVolume> leftOut = {};
  std::set<std::uint32_t> unfinishedDisks = {};
};

class boot_restore {
 public:
  virtual ~boot_restore() = default;

  /// Takes the snapshot of both lists of computers, while the workspace shows the disks as they are before the change.
  virtual void prepare(const WorkspacePtr& workspace, const std::vector<ComputerId>& sources,
                       const std::vector<PitId>& pits, const std::vector<ComputerId>& targets) = 0;
  void snapshotAllComputers(const WorkspacePtr& workspace, const std::vector<PitId>& pits);
  void snapshotAllComputersAndDisks(const WorkspacePtr& workspace) { snapshotAllComputers(workspace, {}); }
  void prepare(const WorkspacePtr& workspace, const std::vector<PitId>& pits = {}) {
    snapshotAllComputers(workspace, pits);
  }

  /// Repairs these computers, but no archive. A failure of one system is in the report, and stops no other's repair.
  virtual BootReport restore(const WorkspacePtr& workspace, const std::vector<ComputerId>& computers,
                             const std::vector<PartitionPair>& pairs, const CommitFacts& facts = {}) = 0;
  /// All computers of the workspace.
  BootReport restore(const WorkspacePtr& workspace);
};

std::shared_ptr<boot_restore> createBootRestore();

}  // namespace kel
