// The log beside a hive, which holds a change while it is being written into the hive.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/windows/hive/format.h"

namespace Fdisk {

/// A log in the form of Windows 8.1 and later with one entry: these pages, given by their offsets in the changed hive.
/// Whoever opens the hive next can finish an interrupted change with it.
std::vector<std::byte> makeHiveLog(std::span<const std::byte> changedHive, std::span<const std::uint32_t> pages);

/// Finishes the change in a copy of the hive that its log belongs to; false when the log isn't that of an interrupted
/// change of ours, and the hive stays then. Logs of Windows are another matter: they may continue in a second file.
bool applyHiveLog(std::span<const std::byte> log, std::vector<std::byte>& hive);

}  // namespace Fdisk
