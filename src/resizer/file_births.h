// What tells a copy of a volume from another one that only got the same id.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>

namespace resizer {

/// When files were made, in milliseconds since 1970, by the places of their records. Neither changes while the file
/// exists.
using FileBirths = std::map<std::uint64_t, std::uint64_t>;

/// Whether most files of the one that has fewer are in both: a copy lives on. Without files there is none. Where
/// nothing is known, equal ids decide.
inline bool areOfCopies(const std::optional<FileBirths>& one, const std::optional<FileBirths>& other) {
  if (!one || !other) return true;
  const auto isInBoth = [&](const auto& file) {
    const auto same = other->find(file.first);
    return same != other->end() && same->second == file.second;
  };
  return 2 * static_cast<std::size_t>(std::ranges::count_if(*one, isInBoth)) > std::min(one->size(), other->size());
}

}  // namespace resizer
