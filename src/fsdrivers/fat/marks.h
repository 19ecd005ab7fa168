// Whether the table of a FAT volume can be trusted to know what is free.
#pragma once

#include "fsdrivers/fat/fat_driver.h"

/// The clusters at which a file or directory ends because the table calls them free, and what probably is the rest of
/// such a file. Throws FileCorrupt if two share a cluster. It reads all directories, and the table as far as it is in
/// use.
std::vector<FATDriver::ClusterRun> findUnmarked(FATDriver& driver);
