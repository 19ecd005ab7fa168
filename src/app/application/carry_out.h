// Carries out what is queued in the engine, and repairs the systems that it concerns.
#pragma once

#include "boot/repair/boot_report.h"
#include "boot/repair/correspondence.h"
#include "operations/commit.h"

/// On the engine's thread. The commit asks and reports, and has the first failure afterwards. Nothing is written as
/// long as a partition in use was left unlocked: the user is told so, and the commit counts as cancelled.
kel::BootReport carryOutPending(LuProcessor::CommitImpl& commit, const std::vector<kel::LeftOutVolume>& leftOut = {});
