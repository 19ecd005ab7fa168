// Reads the XML document in which a backup archive lists the systems of a computer.
#pragma once

#include "boot/detection/os_info.h"
#include "boot/views/finders.h"

namespace kel {

/// Its partitions, such as "2-3", are looked for among the slice's disks. After a failure the list is incomplete.
[[nodiscard]] Common::Error readOsInformation(std::vector<OsInformationRecord>& records, const ComputerSlice& slice,
                                              const std::string& text);

}  // namespace kel
