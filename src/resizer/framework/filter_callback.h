// How the caller of a backup chooses among the files of a volume.
#pragma once

#include <cstdint>

#include "platform/windows/directory.h"

/// Any other value cancels.
enum class FilterDecision : std::int32_t {
  keep = 0,            // a folder without what it holds
  keepAndAsk = 1,      // a folder, and ask for each of its entries
  keepAll = 2,         // a folder with all that it holds, unasked
  leaveOut = 3,        // a folder with all that it holds
  keepIfNotEmpty = 4,  // ask for a folder's entries, and keep it if one of them is kept; a file is left out
};

class FilterCallback {
 public:
  virtual ~FilterCallback() = default;
  /// The file's description lives only during the call.
  virtual FilterDecision decide(BackupFileInfo& file) = 0;
};
