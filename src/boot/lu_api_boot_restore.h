// Commits the engine's queue, and repairs the systems that it concerns.
#pragma once

#include "boot/repair/boot_report.h"
#include "boot/repair/correspondence.h"
#include "boot/survey/survey.h"

/// In place of lu_api_commit, and like it leaves the first failure of the queue as the last error. A repair's failure
/// is in the report alone. The survey is that of this queue, taken before it was prepared.
kel::BootReport lu_api_bootRestore(const kel::Survey& survey = {}, const std::vector<kel::LeftOutVolume>& leftOut = {});
