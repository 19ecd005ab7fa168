// What Windows since 8.1 leaves beside a hive that it hasn't come to write.
#pragma once

#include <string>

/// A log with the one change that leads from a hive to the next. What follows its base block is an entry, and can stand
/// behind those of another log.
std::string makeHiveLog(const std::string& before, const std::string& after);

/// The hive as it stands while a log has a change for it.
std::string leaveHiveOpen(std::string hive);
