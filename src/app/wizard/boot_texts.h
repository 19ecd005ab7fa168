// What the summary and the last page say of the systems that start from the restored partitions. All is mark-up.
#pragma once

#include "boot/repair/boot_report.h"

// Each of these three is a paragraph to append, with the gap before it; empty when there is nothing to say.
Common::WString describeStartingSystems(const std::vector<Common::WString>& systems);
Common::WString describeBootChanges(const kel::BootReport& report);
Common::WString describeBootTroubles(const kel::BootReport& report);

/// In place of the congratulation, when all partitions are back and there are troubles.
Common::WString describeTroubledRecovery(const kel::BootReport& report, const Common::WString& partitionList);
