// What the partitions of an operation hold, and what the resizer would make of it.
#pragma once

#include "engine/planning/operation.h"

class VolumeRecords;

/// What an operation is about, as it is before.
struct Involved {
  holder* partition = nullptr;  // changes
  holder* area = nullptr;       // gives its place
  holder* second = nullptr;     // is merged into the source
  holder* source = nullptr;     // gives the contents: the partition, or the one that is copied; none for a format
  bool absorbsSecond = false;

  KnownPlace known;  // of the area, else of the partition if it stays on its disk
  bool keepsStart = false;

  PartitionParameters contents, secondContents;  // as they were read
  bool isAsSectors = false;                      // the source's, whatever they hold

  /// Those that leave their places.
  std::vector<holder*> leaving() const;
};

/// What goes along when a partition is taken as mere sectors, as the file system of a record. That is all of them if
/// the destination has so many bytes, and never less than its file system: nobody knows what lies behind that. The
/// record may be null.
PartitionParameters sectorsOf(const holder& partition, const PartitionParameters* known, std::uint64_t bytes);

/// For a processor the file systems are checked in full, once. One that is damaged is refused with its own error.
[[nodiscard]] Common::Error readContents(EngineState& state, Involved& involved);

/// What the resizer is told for a partition that begins there.
resizer::DestinationOptions chooseOptions(const PartitionOperation& operation, const Involved& involved,
                                          const stddisk& disk, std::uint64_t start);
/// Over its own old place a file system may have to begin a little later, or can't be written at all. The place becomes
/// what the commit will make of it. Bad blocks are those that the file system will have there.
[[nodiscard]] Common::Error settleStart(const Involved& involved, const resizer::DestinationOptions& options,
                                        stddisk& disk, Placement& place, std::uint64_t& badBlocks);
/// What would lie there afterwards. With options.keepStart the file system begins right at the place's start, else it
/// also fits if it has to begin a little later.
[[nodiscard]] Common::Error calculateOperation(const Involved& involved, const resizer::DestinationOptions& options,
                                               stddisk& disk, const Extent& place, PartitionParameters& result);
/// Of the partition that changes or is copied, in sectors of the disk that it comes to.
LengthBefore lengthBefore(const PartitionOperation& operation, const Involved& involved, const stddisk& disk);
/// How long a partition may be that begins where the room does.
[[nodiscard]] Common::Error computeSizeLimits(const PartitionOperation& operation, const Involved& involved,
                                              stddisk& disk, const Extent& room, SizeLimits& limits);
