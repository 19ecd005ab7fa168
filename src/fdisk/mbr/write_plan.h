// The order of writes that takes an MBR disk from one set of tables to another, so that at any moment it shows the old
// partitions or the new ones.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "fdisk/format/mbr.h"

namespace Fdisk::Mbr {

/// By their sectors: the MBR, and the extended tables that it leads to.
using Tables = std::map<std::uint64_t, Format::MbrSector>;

/// The entry of the extended partition; zeros without one.
Format::MbrEntry extendedEntry(const Tables& tables);

/// Some of these lie in sectors of no partition, which hold a table only for a moment. They are to get their own bytes
/// back afterwards.
using WritePlan = std::vector<Format::ExtendedTable>;

/// The MBR with its extended partition as long as it is to be, where that should be written before all else: no link
/// leads out of it then. Nothing where something primary still lies there.
std::optional<Format::MbrSector> growExtendedFirst(const Tables& before, const Tables& after);

/// Whether a power cut would harm a chain or a partition, or show one at two places, if new tables were written first,
/// and then the links to them.
bool needsDetour(const Tables& before, const Tables& after);

/// Why a partition isn't in its place any more. One that has moved is needed there until its new entry is shown.
enum class Gone { deleted, moved };

/// Sectors that no entry names but that hold somebody's data, each from the first to the end.
using Foreign = std::vector<std::pair<std::uint64_t, std::uint64_t>>;

/// Nothing when the change needs sectors to borrow and there are none.
std::optional<WritePlan> planWrites(const Tables& before, const Tables& after, const SimpleDisk& disk,
                                    Gone gone = Gone::deleted, const Foreign& foreign = {});

/// Borrows no sector. A partition that has been copied to its new place may have the old entry meanwhile, or both, and
/// one that it has replaced none. All others keep theirs. As far as there is such an order. The renewed tables are
/// those that were made anew in sectors of old ones.
WritePlan planWritesInPlace(const Tables& before, const Tables& after, const std::set<std::uint64_t>& renewed);

}  // namespace Fdisk::Mbr
