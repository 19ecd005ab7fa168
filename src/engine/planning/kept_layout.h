// A disk's layout as it was before something was tried on it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/model/stddisk.h"

class KeptLayout {
 public:
  /// The disk goes on with a copy, in which partitions have the same ids.
  explicit KeptLayout(stddisk& disk);
  /// Brings the layout back with the very same holders. Ids that were drawn since are given again.
  void restore();

 private:
  std::uint32_t disk_;
  DiskLayout layout_;
  std::vector<std::unique_ptr<holder>> volumes_;  // of a pseudo-disk: they lie in no layout
  std::uint32_t plannedStyle_;
  std::uint32_t nextHolderId_;
};

/// Keeps the layout of the disk, and those of the disks that the partitions lie on. An id may be 0.
void keepLayouts(std::vector<KeptLayout>& kept, stddisk& disk, const std::vector<std::uint32_t>& partitions);
void restoreLayouts(std::vector<KeptLayout>& kept);
