// How long an operation will take, by the sectors that it transfers and the speeds of their disks.
#pragma once

#include <cstdint>

struct OperationRecord;

/// In milliseconds; never 0. The speed of a backup is in bytes a second, and 0 when it isn't known.
std::uint64_t estimateDuration(const OperationRecord& record, std::uint64_t amount, std::uint64_t backupSpeed);
