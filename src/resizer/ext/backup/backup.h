// What the ext processor keeps between the questions of one backup.
#pragma once

#include "resizer/framework/bitmap.h"

class FilterCallback;

namespace resizer::Ext {

struct Backup {
  FilterCallback* filter = nullptr;
  std::uint32_t cookie = 0;
  /// The blocks that files were found to have, and the metadata. Empty until files are walked.
  Bitmap blocks;
  /// Empty until files are hashed.
  Bitmap metadata;
  std::vector<std::uint64_t> uninitExtentInodes;
};

}  // namespace resizer::Ext
