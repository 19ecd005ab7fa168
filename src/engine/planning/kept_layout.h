// A disk's layout as it was before something was tried on it.
#pragma once

#include <cstdint>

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
  std::uint32_t plannedStyle_;
  std::uint32_t nextHolderId_;
};
