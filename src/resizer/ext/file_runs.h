// Where the files of an ext volume lie that may hold another volume.
#pragma once

#include <algorithm>
#include <vector>

#include "resizer/ext/inode.h"

namespace resizer::Ext {

/// Blocks that follow one another, of one file. All places count in blocks.
struct FileRun {
  std::uint64_t first, count, placeInFile;
  std::uint64_t fileStart;  // 0: a hole
  std::uint64_t fileSize;   // in bytes
};

/// Reading this takes as long as the volume has files, so it is done once.
struct FileRuns {
  const FileRun* find(std::uint64_t block) const {
    const auto next = std::ranges::upper_bound(runs, block, {}, &FileRun::first);
    return next != runs.begin() && block - next[-1].first < next[-1].count ? &next[-1] : nullptr;
  }

  std::vector<FileRun> runs;  // by their first blocks
  std::vector<Inode> mapped;  // those whose maps nobody has read yet
  bool areAll = true;
};

}  // namespace resizer::Ext
