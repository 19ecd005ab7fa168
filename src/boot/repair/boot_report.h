// What the repairs after a commit have to tell the user.
#pragma once

#include <vector>

#include "common/text.h"

namespace kel {

/// All plain text. The names of systems come from the disks.
struct BootReport {
  struct Line {
    Common::WString system, text;
    bool operator==(const Line&) const = default;
  };

  std::vector<Line> changes;   // what was edited
  std::vector<Line> troubles;  // why the system may not start, and what to do
  std::vector<Line> notes;     // it starts, and something is left to the user
};

}  // namespace kel
