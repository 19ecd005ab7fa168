// Debian has no checker for HFS+. This one is written from the format's description, and shares no code with the
// driver.
#pragma once

#include "fsdrivers/driver_suite.h"

/// Keys, links, node maps, threads, valences, hard links, counts, both headers and the bitmap. It reads no journal.
std::string hfsPlusComplaints(const Volume& volume);
/// With the names as they are stored.
FileTree readHfsPlus(const Volume& volume);
/// Of each entry in the root folder, from the names of its extended attributes to their values. The data has no name.
std::map<std::string, std::map<std::string, std::string>> readHfsPlusForks(const Volume& volume);
bool isHfsPlusMarked(const Volume& volume);

inline const VolumeJudges hfsPlusJudges{
    hfsPlusComplaints, isHfsPlusMarked, readHfsPlus, true, true, true, false, Common::ErrorCode::fileIsDirectory};

/// Runs commands of the shell in the root of the volume, which a real Linux has mounted, and answers what they print.
std::string runInLinuxOnHfsPlus(const Volume& volume, const std::string& commands);
