#include "resizer/fat/dos_time.h"

#include <ctime>

namespace resizer::Fat {

namespace {

constexpr int firstYear = 1980 - 1900, lastYear = 2107 - 1900;  // as std::tm counts them

}  // namespace

std::optional<DosTime> toDosDateTime(std::uint64_t milliseconds) {
  const auto seconds = static_cast<std::time_t>(milliseconds / 1000);
  std::tm local{};
  if (!localtime_r(&seconds, &local) || local.tm_year < firstYear || local.tm_year > lastYear) return std::nullopt;
  return DosTime{static_cast<std::uint16_t>((local.tm_year - firstYear) << 9 | (local.tm_mon + 1) << 5 | local.tm_mday),
                 static_cast<std::uint16_t>(local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2),
                 static_cast<std::uint8_t>(milliseconds % 2000 / 10)};
}

std::uint64_t fromDosDateTime(DosTime stored) {
  if (stored.date == 0 && stored.time == 0) return 0;
  std::tm local{};
  local.tm_year = firstYear + (stored.date >> 9);
  local.tm_mon = (stored.date >> 5 & 15) - 1;
  local.tm_mday = stored.date & 31;
  local.tm_hour = stored.time >> 11;
  local.tm_min = stored.time >> 5 & 63;
  local.tm_sec = (stored.time & 31) * 2;
  local.tm_isdst = -1;
  const std::time_t seconds = std::mktime(&local);
  return seconds < 0 ? 0 : static_cast<std::uint64_t>(seconds) * 1000 + stored.hundredths * 10u;
}

std::uint64_t toTrustedSeconds(DosTime stored) {
  constexpr std::uint16_t firstDay = 1 << 5 | 1;
  constexpr std::uint64_t day = 24 * 60 * 60;  // the clock may have been that of another zone
  const std::uint64_t seconds = stored.date <= firstDay ? 0 : fromDosDateTime(stored) / 1000;
  return seconds < static_cast<std::uint64_t>(std::time(nullptr)) + day ? seconds : 0;
}

}  // namespace resizer::Fat
