// What the summary and the last window say of the systems that start from the restored partitions. All is mark-up, and
// empty when there is nothing to say.
#pragma once

#include "boot/repair/boot_report.h"

Common::WString describeStartingSystems(const std::vector<Common::WString>& systems);
Common::WString describeSystemsStoppedByGpt(const std::vector<Common::WString>& systems,
                                            const Common::WString& diskWithEmptyGpt);
Common::WString describeBootChanges(const kel::BootReport& report);
Common::WString describeBootNotes(const kel::BootReport& report);
/// When all partitions are back, the first paragraph says that too.
Common::WString describeBootTroubles(const kel::BootReport& report, bool areAllBack);
