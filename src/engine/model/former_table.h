// What the systems on a disk still know of its lost table. Partitions that are put back get these values again, so that
// those systems find them without a change to their files.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>

#include "common/guid.h"
#include "common/text.h"

/// Each value counts in the kind of table that has it. The entry of a lost GPT holds over all of them.
struct FormerEntry {
  std::optional<std::uint32_t> slot;
  std::optional<Common::Guid> guid, gptType;
  Common::WString gptName;
  std::uint64_t gptAttributes = 0;
  std::optional<std::uint8_t> mbrType;
  bool isActive = false;  // unless another partition is

  bool operator==(const FormerEntry&) const = default;
};

struct FormerTable {
  bool wasGpt = false, wasMbr = false;  // count only for a disk that has no table
  std::optional<std::uint32_t> signature;
  std::optional<Common::Guid> guid;
  std::map<std::uint64_t, FormerEntry> entries;  // by first sector

  FormerEntry entryAt(std::uint64_t start) const { return entries.contains(start) ? entries.at(start) : FormerEntry(); }
  /// Whether a partition is to get the slot back. Others take it only when no other is free.
  bool keeps(std::size_t slot) const {
    return std::ranges::any_of(entries, [&](const auto& entry) { return entry.second.slot == slot; });
  }

  bool operator==(const FormerTable&) const = default;
};
