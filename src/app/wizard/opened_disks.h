// The computer's disks as the wizard meets them, with what the user must know before the search.
#pragma once

#include "common/text.h"

struct OpenedDisks {
  // As mark-up, and empty when all is well
  Common::WString problem;  // why no disk can be searched
  Common::WString leftOut;  // a line for each disk that can't be
  bool hasFreeSpace = false;
};

/// On the engine's thread. Reads all disks anew.
OpenedDisks openDisks();
/// On the engine's thread. OpenedDisks::leftOut by what is known of the disks now.
Common::WString describeLeftOutDisks();
