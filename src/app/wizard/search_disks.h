// Gets the disks for an automatic search: while it runs, no other program may change their partitions.
#pragma once

#include <optional>

#include "app/recovery/search_region.h"

class FXQWizardDialog;

struct SearchDisks {
  std::vector<SearchRegion> regions;  // their free areas
  Common::WString otherPrograms;      // as mark-up, a line for each disk that one holds
};

/// Asks what to do about disks that other programs hold. Nothing when the user gave up.
std::optional<SearchDisks> lockSearchDisks(FXQWizardDialog& wizard);
