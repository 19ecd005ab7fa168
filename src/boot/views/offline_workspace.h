// A copy of what some computers' disks looked like. It has no sectors and no files.
#pragma once

#include <optional>

#include "boot/views/view_bases.h"

namespace kel {

struct offline_workspace_holder;

/// The values by which systems still know a disk. What is left out stays as it was copied.
struct FormerDisk {
  std::optional<std::uint32_t> scheme, signature;
  std::optional<Common::Guid> guid;
};

/// The same of a partition.
struct FormerPartition {
  std::optional<Common::Guid> guid;
  std::optional<std::uint32_t> number;  // in scheme 0; its slot follows
};

/// Every view keeps the whole copy alive.
class offline_computers_workspace final : public computers_workspace_base {
 public:
  explicit offline_computers_workspace(std::shared_ptr<offline_workspace_holder> holder) : holder_(std::move(holder)) {}

  IteratorPtr<computer_info> getComputers() const override;

  // What was lost before the copy was taken can be known only from the systems that still name it.

  void setFormerDisk(const DiskId& disk, const FormerDisk& former);
  /// Adds a partition that the copy lacks to its disk, and answers the new record's own identifier. Without a former
  /// number it has none: the partition's present one may have been another's. Empty when the disk wasn't copied.
  PartitionId addFormerPartition(const PartitionPtr& live, const FormerPartition& former);

 private:
  std::shared_ptr<offline_workspace_holder> holder_;
};

using SnapshotPtr = std::shared_ptr<offline_computers_workspace>;

/// Copies the named computers. Of an archive it takes the disks of those pits, or all when none is given.
std::shared_ptr<offline_computers_workspace> makeOfflineComputersWorkspace(const WorkspacePtr& source,
                                                                           const std::vector<ComputerId>& computers,
                                                                           const std::vector<PitId>& pits);

}  // namespace kel
