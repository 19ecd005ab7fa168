// The logs beside a hive, which hold changes until they are written into the hive.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/windows/hive/format.h"

namespace Fdisk {

/// What follows a hive's name in the names of its logs. The last is that of Windows XP and before.
inline constexpr const char16_t* hiveLogSuffixes[] = {u".LOG1", u".LOG2", u".LOG"};

/// Finishes, in a copy of a hive that wasn't closed, the changes that its logs hold, and marks the copy as clean.
/// False, and the copy stays, when they hold none that belong to it, or have a gap.
bool applyHiveLogs(std::span<const std::vector<std::byte>> logs, std::vector<std::byte>& hive);

/// With which an entry of a log vouches for its bytes.
std::uint64_t hashOfHiveLog(std::span<const std::byte> bytes);

}  // namespace Fdisk
