// The libraries that the program may ask to have at hand before their first use.
#pragma once

#include "common/text.h"

namespace Windows {

/// All of them are linked into the program, so there is nothing to load.
class DelayLoadController {
 public:
  static DelayLoadController& instance();
  /// Whether the library is there. The name may end in ".dll".
  bool registerLibrary(Common::WStringView fileName) const;
};

}  // namespace Windows
