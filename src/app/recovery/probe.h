// Makes a find of a place at which the sieve has seen a file system.
#pragma once

#include <optional>
#include <vector>

#include "app/recovery/found_partition.h"
#include "app/recovery/search_region.h"
#include "resizer/partition_info.h"

class holder;
class stddisk;

/// Asks the engine about places. Others may prepare operations of their own while none of these lives.
class Probing {
 public:
  Probing();
  ~Probing();
  Probing(const Probing&) = delete;
  Probing& operator=(const Probing&) = delete;
};

/// Nothing when no file system can be read there. One that reaches into a partition is a find, too: the user must hear
/// of it.
std::optional<FoundPartition> probePlace(stddisk& disk, const SearchRegion& region, std::uint64_t place);

/// What a partition in the table holds, if that still has its folders. It may be longer than the partition.
std::optional<PartitionParameters> readVolumeOf(stddisk& disk, const holder& partition);
/// Of a longer one: somebody made the entry anew, and what lies behind it is still part of the volume.
FoundPartition makeOverlongFind(stddisk& disk, const holder& partition, const PartitionParameters& volume);
/// Windows puts a reserved partition into each new GPT, also where the first partitions of the lost table began.
std::vector<FoundPartition> findUnderReserved(stddisk& disk);

/// By the find's own records.
std::optional<resizer::FilePlace> findFileAt(stddisk& disk, const FoundPartition& host, std::uint64_t sector);
/// When it was last written to, also if it wasn't unmounted. Nothing where it may not have noted that.
std::optional<std::uint64_t> findLastWrite(stddisk& disk, const FoundPartition& find);
/// Whether the host has a file in just the place of a swap area that was found. Its last page may hold less than a
/// whole one.
bool hasFileAt(stddisk& disk, const FoundPartition& host, const FoundPartition& swapArea);
