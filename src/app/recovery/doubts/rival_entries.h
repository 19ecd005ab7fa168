// What the entries of a lost GPT, of the hybrid MBR beside one, or without a type say against a find in their place.
#pragma once

#include <vector>

#include "app/recovery/doubts/surroundings.h"

/// With all its length. The GPT may be older than the disk's last table.
bool isNamedByLostGpt(const Surroundings& around, const FoundPartition& find);
/// Whether it also ends where that says.
bool fillsLostEntry(const Surroundings& around, const FoundPartition& find);
/// Whether the disk's last table is a lost GPT that names the find.
bool isInLastTable(const Surroundings& around, const FoundPartition& find);

/// A GPT that sector 0 names is the disk's last table. A find that it doesn't know is older, and must not take the
/// place of an entry in which nothing sound was recognised. A mere copy counts too while nothing speaks against it:
/// zeros over the start of a disk take the first partition's head with them. But what has overwritten one of its
/// volumes is mostly newer than the copy.
const GptSlot* entryUnder(const Surroundings& around, const FoundPartition& find);

/// Where one partition still is as a lost GPT has it, that may be the disk's last table: then the find is older than
/// what another entry names, or a file there.
std::vector<SectorRange> lostEntriesUnder(const Surroundings& around, const FoundPartition& find);

/// What only the hybrid MBR names, and the find would take from it. It may be encrypted: this program can't read all
/// that Windows can.
std::vector<SectorRange> hybridEntriesUnder(const Surroundings& around, const FoundPartition& find);

/// The places of partitions that lost only their types, where no find begins. Whatever lies there may be in use, also
/// if it seems older than a find: the mark of a RAID outlives it.
std::vector<SectorRange> foreignWithoutType(const Surroundings& around);
/// Those that the find would take from them.
std::vector<SectorRange> typelessEntriesUnder(const Surroundings& around, const FoundPartition& find);

/// The disk may have got the image of a smaller one since the copy of its GPT was written: then a hybrid MBR names
/// partitions that cross those of the copy. But not every hybrid MBR follows each change. So a find that the MBR
/// doesn't speak against may be right, and so may the copy.
std::vector<SectorRange> contestedEntriesUnder(const Surroundings& around, const FoundPartition& find);
