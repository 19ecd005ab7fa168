// The directory that a merge makes of the second volume's root directory: its name and its entries.
#pragma once

#include "common/text.h"
#include "resizer/fat/directory.h"

namespace resizer::Fat {

/// What no name may hold becomes an underscore.
Common::WString CleanMergeDirectoryName(Common::WStringView name);
/// The name, or "name (2)" and so on where the root directory has it already.
Common::WString MakeUniqueDirectoryName(const Directory& root, const Common::WString& name);
/// As many entries as AddMergedDirectoryEntry can need.
std::uint32_t mostEntriesForName(std::size_t length, std::uint32_t rootEntries);

// The cluster is the new directory's.
void AddMergedDirectoryEntry(Directory& root, const Common::WString& name, std::uint32_t cluster);
void AddDotEntries(Directory& directory, std::uint32_t cluster);

}  // namespace resizer::Fat
