// Whether the table of a FAT volume can be trusted to know what is free.
#pragma once

#include "fsdrivers/fat/fat_driver.h"

/// Throws FileCorrupt unless each cluster of each file and directory is marked as taken, and is no other's. It reads
/// all directories, and the table as far as it is in use.
void requireAllTaken(FATDriver& driver);
