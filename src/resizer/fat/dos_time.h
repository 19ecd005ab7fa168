// The times of a directory entry. They are local ones, in steps of two seconds, from 1980 to 2107.
#pragma once

#include <cstdint>
#include <optional>

namespace resizer::Fat {

struct DosTime {
  std::uint16_t date = 0, time = 0;
  std::uint8_t hundredths = 0;  // up to 199
};

// The milliseconds count from 1970, UTC.

/// Nothing for a time that FAT can't keep.
std::optional<DosTime> toDosDateTime(std::uint64_t milliseconds);
/// 0 for a time that was never set.
std::uint64_t fromDosDateTime(DosTime stored);
/// In seconds since 1970. 0 as well for the day at which a clock starts that was never set, and for one still to come.
std::uint64_t toTrustedSeconds(DosTime stored);

}  // namespace resizer::Fat
