// The entries of a directory that a copy keeps, and those that it makes anew.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "resizer/fat/layout.h"

namespace resizer::Fat {

/// Without the end mark and what follows it.
using Directory = std::vector<DirectoryEntry>;

inline constexpr ShortName noLabel = shortName("           ");

/// Appends the entries in these bytes, and answers whether the directory goes on behind them.
bool appendEntries(Directory& directory, std::span<const std::byte> bytes);
/// Fills the rest with zeros. Throws when they don't fit.
void storeEntries(const Directory& directory, std::span<std::byte> bytes);

/// Calls with each name that is alive: the parts of its long name, if it has a sound one, and last its short entry.
/// Answers whether all long names were sound.
bool forEachName(std::span<const DirectoryEntry> entries,
                 const std::function<void(std::span<const DirectoryEntry> name)>& function);

/// Made now.
DirectoryEntry InitDirectoryEntry(const ShortName& name, std::uint8_t attributes, std::uint32_t cluster = 0);
/// Appends nothing for noLabel.
void appendLabel(Directory& root, ShortName label);

}  // namespace resizer::Fat
