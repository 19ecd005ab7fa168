// Takes the entries of files that a filter leaves out off the indexes. The filter has a bit for each record.
#pragma once

#include "resizer/ntfs/reading/index.h"
#include "resizer/ntfs/records/table_writer.h"

namespace resizer::Ntfs {

/// Takes the value of a directory's $INDEX_ROOT, and answers whether it has changed. One with children never does.
bool PruneIndexRoot(Bytes& root, const MasterFileTable& table, const Bitmap& filter);

/// Builds anew, in as few of their blocks as possible, those indexes that lose an entry: of these files, and of
/// $ObjId and $Reparse. No key is compared: the order is that of the old tree.
void RebuildIndexes(TableWriter& writer, Bitmap files, const std::vector<std::uint64_t>& extendIndexes,
                    const Bitmap& filter);
/// The most sectors that this writes for a file, whatever the size of the clusters is by then.
std::uint64_t AccumulateIndexEstimates(AttributeListReader& file, const std::vector<std::uint64_t>& extendIndexes);

}  // namespace resizer::Ntfs
