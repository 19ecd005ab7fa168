// Where in a free area a new partition goes: its alignment, and its borders.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/model/align.h"
#include "engine/planning/placement.h"

/// How a caller wants partitions to lie. Below 80: a UnitMode of its own.
enum AlignmentMode : std::uint32_t {
  alignAutomatically = 80,  // as the other partitions of the disk
  alignAsSource = 81,
  alignAsArea = 87  // as the partition whose place it takes
};

struct AlignmentWish {
  std::uint64_t sectors = 0;  // 0: the mode decides
  std::uint32_t mode = alignAutomatically;
  // The partition that was selected when the operation began.
  std::uint32_t sourceDisk = 0;
  std::uint32_t sourceUnit = unitUnknown;
  std::uint32_t areaUnit = unitUnknown;
};

/// The unit in which a partition goes on when it changes or is copied. Cylinders are only for those that lie on them.
std::uint32_t unitToKeep(const holder* partition);
AlignmentSetting chooseAlignmentMode(const AlignmentWish& wish, const stddisk& disk);

bool beginsPhysicalSector(const stddisk& disk, std::uint64_t sector);
/// Tells the options how many sectors make a physical one, if the sector is the first of one; else 0.
void checkPhysicalSectorAlignment(const stddisk& disk, std::uint64_t sector, resizer::DestinationOptions& options);

/// In sectors. A logical partition begins with its table.
struct Extent {
  std::uint64_t first = 0, count = 0;
  std::uint64_t end() const { return first + count; }
};

/// Where a partition lies that gives its place to another.
struct KnownPlace : Extent {
  std::uint64_t start = 0;  // of its own sectors, behind the table
};

/// Of a partition that is changed or copied; 0 for a new one.
struct LengthBefore {
  std::uint64_t own = 0, withTable = 0;
  /// A length of 0 means all there is.
  bool isCutTo(std::uint64_t length) const { return length && length < withTable; }
};

struct SizeLimits {
  std::uint64_t minimum = 1, maximum = 1;
  std::uint64_t slack = ~std::uint64_t{0};  // how far past the maximum it may reach, to end on a border
  LengthBefore before;                      // no border makes it longer if it is to be cut, nor else shorter
};

/// The room for one kind of partition in a free area, between two borders of the alignment.
class AlignedRoom {
 public:
  /// Without any room, maximum() is 0.
  AlignedRoom(const stddisk& disk, const Extent& area, bool isPrimary, const AlignmentSetting& alignment);

  /// From the first sector of a partition that takes all of it.
  std::uint64_t start() const { return startBehind(first_); }
  std::uint64_t maximum() const { return end_ > start() ? end_ - start() : 0; }

  /// The length with which a partition that begins there ends on a border: the next one, or the one before.
  std::uint64_t alignSector(std::uint64_t start, std::uint64_t length, bool roundsDown) const;

  /// The place nearest to what is wanted; a start of 0 means the first one, a length of 0 all there is. Borders of
  /// the known place are kept though they aren't aligned. Nothing if the partition can't be large enough.
  std::optional<Placement> fit(Extent wanted, const SizeLimits& limits, const KnownPlace& known) const;

 private:
  std::uint64_t aligned(std::uint32_t mode, std::uint64_t sector) const;
  std::uint64_t startBehind(std::uint64_t first) const;

  const stddisk& disk_;
  const Extent area_;
  const bool isPrimary_;
  const AlignmentSetting alignment_;
  std::uint64_t first_, end_;
};
