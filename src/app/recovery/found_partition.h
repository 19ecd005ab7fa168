// A lost partition that the search found.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "app/recovery/partition_item.h"
#include "resizer/file_births.h"
#include "resizer/file_finder.h"
#include "resizer/foreign/lvm_group.h"

struct FoundPartition {
  enum State : std::uint32_t {
    found = 0,
    queued = 1,       // will be restored
    conflicting = 2,  // doesn't fit beside those that will be
  };

  /// Why it is restored only when the user asks for it.
  enum class Doubt : std::uint8_t {
    none,
    lostFolders,        // something newer was written over them
    inForeignVolume,    // it may be a file in that volume, or older than it
    inOtherFind,        // the same, for one that can be restored
    unusualPlace,       // where files lie, but hardly a partition
    copyOfPartition,    // one that is in the table, or lost elsewhere, has the same serial number
    overlapsPartition,  // one that is in the table: it stays conflicting
  };

  bool isCertain() const { return doubt == Doubt::none; }
  /// Whether only the partition table keeps it off.
  bool lacksRoom() const { return lacksEntry && !lacksDisk; }
  /// Whether that is so because another program has made a partition in its place since the search.
  bool isUnderNewPartition() const { return lacksRoom() && isCertain() && rivals.empty() && !liesIn.empty(); }
  std::uint64_t volumeEnd() const { return start + volumeLength; }
  bool isSameVolume(const FoundPartition& other) const { return details->isSameVolume(*other.details); }

  /// Whether the other one, if it comes back, tells that this is an older state of the disk.
  bool isOutdatedBy(const FoundPartition& other) const {
    const bool sharePlace = disk == other.disk && start < other.volumeEnd() && other.start < volumeEnd();
    return sharePlace || isSameVolume(other);
  }

  /// Whether it begins where another one ends, give or take what aligning takes.
  bool follows(std::uint64_t end) const { return start >= end && (start - end) * details->sectorSize <= 1 << 20; }

  /// Whether both have a part of the disk for themselves, and one that they share.
  bool crosses(const FoundPartition& other) const {
    const FoundPartition &first = start < other.start ? *this : other, &second = start < other.start ? other : *this;
    return disk == other.disk && first.start < second.start && second.start < first.volumeEnd() &&
           first.volumeEnd() < second.volumeEnd();
  }

  std::uint64_t disk = 0, start = 0, length = 0;
  bool primary = false;
  State state = found;
  bool lacksEntry = false;           // it conflicts, though nothing that will be restored lies in its place
  bool lacksDisk = false;            // the same, since its disk was unplugged
  bool hasLostFolders = false;       // something newer was written over them
  bool isPartlyOverwritten = false;  // though it still has its folders
  bool isSwapFile = false;           // of another find, with which it comes back. Nobody would know it for a partition
  bool isHidden = false;  // a reserved partition lies over its start: it may be older, and sways no other find
  std::shared_ptr<const FXQPartitionItem> details;
  Doubt doubt = Doubt::none;
  bool isNoFile = false;  // it and what lies across it are no files in each other: one of them is older
  /// The kind of the foreign volume, the label of the other find (which may have none) or the name of the partition.
  Common::WString liesIn;
  /// First sector and end of what a lost GPT, or the hybrid MBR beside it, names in its place, or of foreign volumes in
  /// or around it, if neither is a file of the other: liesIn is their kind then. That is lost when the find comes back,
  /// and nothing but the user's word tells which is right.
  std::vector<std::pair<std::uint64_t, std::uint64_t>> rivals;
  std::optional<resizer::FileBirths> fileBirths;
  std::optional<resizer::LvmGroup> lvmGroup;           // of an LVM that belongs to one
  mutable std::shared_ptr<resizer::FileFinder> files;  // once somebody has asked for one
  std::uint64_t birth = 0;                             // of its volume, in seconds since 1970; 0: it tells none
  std::uint64_t lastWrite = 0;                         // to the volume, as far as it tells, in the same way
  std::uint64_t volumeLength = 0;                      // what its file system takes; the partition may be longer
  std::uint64_t oldTable = 0;                          // the sector of the one in front of it; 0: none
  std::uint64_t oldLength = 0;                         // of its partition, as that table has it; 0: it tells none
};
