// Which file system lies in a partition, and how large, how full and how sound it is.
#pragma once

#include <memory>

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// A new processor, not yet placed. Throws InvalidFileSystem for a type without one.
std::unique_ptr<FSProcessor> CreateProcessor(std::uint32_t type);

/// Each analyses the partition at drive, start and size and fills in what it learns. A file system that is damaged
/// gives an error, in the result and in the record, which then still has its type and what was readable. A partition
/// without a known file system has type none and no error. A cancelled analysis leaves the record as it was.
///
/// candidates restricts the types that are tried; 0 tries only the record's own type. type, unless it is none, is tried
/// first.
Common::Error ProbePartition(GenericPartitionInfo& partition);       // the superblock only
Common::Error QuickCheckPartition(GenericPartitionInfo& partition);  // with label and free space
Common::Error CheckPartition(GenericPartitionInfo& partition);       // with a check of all control structures
/// The full check of a partition that is in use, through a snapshot of it. The record keeps its own place.
Common::Error CheckPartitionSnapshot(GenericPartitionInfo& partition, Fdisk::SnapshotVolume* snapshot);

/// Whether a file system that was recognised there is only the remains of one: a newer one lies over its folders.
bool HasLostItsFolders(const GenericPartitionInfo& partition);

/// Whether something lies over a part of one that still has its folders.
bool HasLostSpareSuperblocks(const GenericPartitionInfo& partition);

/// Of the file system that the record names. Nothing when they can't be read, either.
std::optional<FileBirths> FindFileBirths(const GenericPartitionInfo& partition);
/// When it was made, in seconds since 1970.
std::optional<std::uint64_t> FindBirth(const GenericPartitionInfo& partition);
/// The last time at which it surely was written to, in the same way.
std::optional<std::uint64_t> FindLastWrite(const GenericPartitionInfo& partition);

/// A disk that shows the file system as it will be once its journal is replayed; null for a type without such a view.
Common::Error GetRemapDisk(const GenericPartitionInfo& source, std::unique_ptr<BlockRemapDisk>& view);

/// Every type that has a processor, for GenericPartitionInfo::candidates.
extern const std::uint32_t allTypes;

/// What a sector counts as that can't be read. Whatever changes a disk by what it read takes none for zeros.
enum class Unreadable { isError, isZeros };

/// Finds the source's file system. A damaged one, or one that can't be read further, is thrown; found then has what was
/// learnt of it.
std::unique_ptr<FSProcessor> RecogniseFileSystem(const GenericPartitionInfo& source, GenericPartitionInfo& found,
                                                 Unreadable unreadable = Unreadable::isError);

}  // namespace resizer
