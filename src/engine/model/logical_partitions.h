// Putting logical partitions into the chain of an extended partition's tables, and taking them out.
#pragma once

#include "engine/model/table_holders.h"

/// The last sector that entries of an MBR reach.
inline constexpr std::uint64_t mbrLimit = 0xFFFFFFFF;

/// The one of an extended table's chain that an entry of the MBR leads to. Links count from there.
const MbrTableHolder& firstTableOf(const MbrTableHolder& table);

/// The entry for a new logical partition, in a table that is linked where the partition's place demands: the system
/// numbers logical partitions by the chain. The extended partition is made or grown upwards if need be. Null when there
/// is no room; nothing has changed then.
struct LogicalSlot {
  MbrTableHolder* table = nullptr;
  unsigned slot = 0;
};
LogicalSlot addLogicalSlot(MbrTableHolder& root, std::uint64_t start, std::uint64_t tableStart, std::uint64_t length);

/// Takes a partition out of its table, and the table out of the chain if that leaves it empty. The first table stays:
/// it takes over what the second one holds.
std::unique_ptr<holder> removeLogicalSlot(MbrTableHolder& table, unsigned slot);

/// The entry of the extended partition around the sector, if nothing is in it any more.
MbrTableHolder::Entry* findEmptyExtended(const stddisk& disk, std::uint64_t sector);
/// Whether a primary partition may take its place: no computer starts from it.
bool mayGiveWay(const MbrTableHolder::Entry& emptyExtended);

/// Where the link to an extended table, not the first, is to end when one of its partitions ends there.
std::uint64_t endOfLink(const MbrTableHolder& table, std::uint64_t partitionEnd);

/// Whether a logical partition that goes to this place is still described by the table that it is in.
bool canKeepTable(const holder& partition, std::uint64_t start, std::uint64_t tableStart, std::uint64_t length);
/// Puts the table of a logical partition into another sector of the gap in front of it. False when the sector isn't one
/// of these, or when the table isn't the partition's alone; nothing has changed then.
bool moveTableOf(holder& partition, std::uint64_t sector);
/// Brings the table of a logical partition out of a range where something else is to lie: to the wanted sector (0: none
/// in particular) or right in front of the range, else to wherever it can be. The partition keeps its number.
bool moveTableOutOf(holder& partition, std::uint64_t first, std::uint64_t count, std::uint64_t wanted);

/// Some programs that delete a logical partition put the next one's table over its end. For such a table, the last
/// sector that a partition may take in front of it if the table moves up to its own partition. 0 for every other
/// holder.
std::uint64_t getLastSectorIfMoved(const holder& item);
