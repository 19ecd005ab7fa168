// What lists and reports write of partition types, errors and times.
#pragma once

#include <cstdint>

#include "common/error.h"
#include "processor/progress.h"
#include "processor/string.h"

namespace LuProcessor {

// Partition types, as lists of partitions have them. Numbers are in small letters, unlike those in type_names.h.
/// A file system by its kind, one of resizer::FSType.
Processor::String getFileSystemText(std::uint32_t kind, std::uint32_t subkind);
Processor::String getPartitionTypeText(std::uint8_t type);
/// "0x7 (NTFS)"
Processor::String formatPartitionTypeByte(std::uint8_t type);
/// The file system, and the type where the two don't fit together.
Processor::String formatPartitionType(std::uint8_t type, std::uint32_t kind);
Processor::String formatTwoTexts(const Processor::String& pattern, const Processor::String& first,
                                 const Processor::String& second);

/// The label of the partition at the engine's current place; empty when it has none.
Processor::String getEngineTextOfQuery80();

/// All that is known of an error, a line for each in its chain.
Processor::String formatError(const Common::Error& error);

// Times, in any unit
constexpr std::uint64_t elapsedTime(std::uint64_t start, std::uint64_t now) { return now - start; }
/// 0 when nothing can be said yet.
std::uint64_t estimateTimeLeft(std::uint64_t total, std::uint64_t done, std::uint64_t elapsed);
/// By what has come since the last report.
std::uint64_t transferSpeed(std::uint64_t lastTime, std::uint64_t now, std::uint64_t lastAmount, std::uint64_t amount);

// They go with a report of progress. An estimate and a speed of 0 are left out.
void addNumber(Processor::ProgressState& state, const char* name, std::uint64_t number);
void addElapsedTime(Processor::ProgressState& state, std::uint64_t milliseconds);
void addEstimatedTime(Processor::ProgressState& state, std::uint64_t milliseconds);
void addSpeed(Processor::ProgressState& state, std::uint64_t bytesPerMillisecond);

}  // namespace LuProcessor
