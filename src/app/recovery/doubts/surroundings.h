// What a search met on a disk, and what old tables say of a place there. Whoever judges a find looks at this.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "app/recovery/foreign_volume.h"
#include "app/recovery/found_partition.h"
#include "app/recovery/search_region.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/stddisk.h"
#include "engine/model/table_holders.h"
#include "resizer/foreign/foreign_notes.h"

using ForeignNote = resizer::ForeignNotes::Volume;

/// Windows makes such a partition when it initialises a disk, and never writes to it.
bool isReservedByWindows(const holder& partition);

/// Of one disk.
struct Surroundings {
  /// The finds are the disk's, by start.
  Surroundings(stddisk& disk, const std::vector<SearchRegion>& regions, const resizer::ForeignNotes& notes,
               const std::vector<FoundPartition*>& finds, bool trustsLostGpt);

  const DiskLayout& layout() const { return disk.getLayout(layoutAsRead); }
  const SearchRegion* regionAt(std::uint64_t sector) const;
  /// The one that a volume which begins there would lie in. Nothing is ever written to a reserved partition, so that
  /// may cover the start.
  const SearchRegion* regionFrom(std::uint64_t start) const;
  const holder* partitionAt(std::uint64_t start) const;
  const holder* partitionOver(std::uint64_t sector) const;

  /// The first find that holds the sector behind its own start and is as wanted.
  template <class Test>
  const FoundPartition* findAround(std::uint64_t sector, Test isWanted) const {
    for (const FoundPartition* find : finds) {
      if (find->start >= sector) break;
      if (sector < find->volumeEnd() && isWanted(*find)) return find;
    }
    return nullptr;
  }

  /// The entries of a GPT that is lost.
  std::span<const GptSlot> oldEntries() const;
  /// By the old table in front of it; 0 without one.
  std::uint64_t lengthOfLogicalAt(std::uint64_t start) const;
  /// What any old table says of a partition that begins there; 0 without one.
  std::uint64_t oldLengthAt(std::uint64_t start) const;

  /// Whether the next partition begins there, give or take what aligning takes. A volume that reaches over that place
  /// is older than both, or newer than both.
  bool hasNextAt(std::uint64_t end) const;
  /// Whether somebody made it anew, and shorter than its volume.
  bool mayBeTooShort(const holder& partition) const { return !hasNextAt(partition.first + partition.count); }

  /// The end of the first volume around it that has one, or of the region.
  std::uint64_t endOfFilesAt(std::uint64_t sector) const;
  /// Whether the table of a disk image names it.
  bool isGuest(std::uint64_t start, std::uint64_t length) const;
  bool isGuest(const FoundPartition& find) const { return isGuest(find.start, find.volumeLength); }
  bool looksLikeFile(const FoundPartition& find) const;
  /// Of the place of a partition that remains tell of: whether nothing that was found shows them to be older. Where
  /// they are trusted, any volume may be a file.
  bool holdsOnlyFiles(std::uint64_t first, std::uint64_t end, bool isTrusted) const;

  stddisk& disk;
  const resizer::ForeignNotes& notes;
  const bool trustsLostGpt;
  const std::uint64_t mebibyte;        // in sectors
  std::vector<SectorRange> besideGpt;  // read once: a chain of logical partitions may be long
  std::vector<SearchRegion> regions;
  std::vector<const FoundPartition*> finds;   // by start
  std::vector<const holder*> partitions;      // in the table, without those that are only queued
  std::vector<ForeignVolume> foreignVolumes;  // those weighed so far: see foreign_volumes.h
};

inline bool isSound(const FoundPartition& find) { return !find.hasLostFolders; }
