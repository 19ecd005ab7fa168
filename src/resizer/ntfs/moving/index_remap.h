// Index blocks name each other in clusters, so their numbers change with the size of a cluster.
#pragma once

#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/reading/index.h"
#include "resizer/ntfs/records/table_writer.h"

namespace resizer::Ntfs {

/// Takes the value of an $INDEX_ROOT. False, with nothing changed, when its blocks are counted as before.
bool rescaleIndexRoot(std::span<std::byte> root, const Geometry& from, const Geometry& to);
/// Of a file on the destination, whose roots are rescaled already.
void RemapIndexBlocks(TableWriter& destination, AttributeListReader& file, const Geometry& from);
/// The sectors of the counters that another size of clusters makes wrong.
std::uint64_t sectorsToRescale(const SizeClasses& counters, const Geometry& from, const Geometry& to);

}  // namespace resizer::Ntfs
