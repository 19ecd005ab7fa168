// What the code for dynamic disks tells the trace log, and its sources of times and GUIDs.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

namespace Fdisk::Ldm {

/// In the order of its text form, unlike the GUIDs of a GPT.
using RecordGuid = std::array<std::uint8_t, 16>;

inline std::atomic<bool> ldmTraceEnabled = true;
inline std::atomic<bool> ldmDumpEnabled = false;

/// A line is cut at 1,023 characters.
[[gnu::format(printf, 1, 2)]] void ldmTrace(const char* format, ...);
void ldmTraceGuid(const char* caption, const RecordGuid& guid);
void ldmTraceDump(const char* caption, std::span<const std::byte> bytes);

/// In steps of 100 ns since 1601.
std::uint64_t ldmNow();
RecordGuid makeRandomGuid();

}  // namespace Fdisk::Ldm
