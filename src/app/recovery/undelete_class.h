// The search for lost partitions. It runs in short steps on the thread that owns the engine.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "app/recovery/close_look.h"
#include "app/recovery/foreign_volume.h"
#include "app/recovery/found_partition.h"
#include "app/recovery/search_boundary.h"
#include "app/recovery/search_region.h"
#include "resizer/candidates.h"
#include "resizer/foreign/foreign_notes.h"

class stddisk;

/// Everything but requestStop belongs to the engine's thread, the on… functions too.
class undelete_class {
 public:
  enum Method : std::uint32_t { quick = 0, complete = 1 };

  undelete_class() = default;
  undelete_class(const undelete_class&) = delete;
  undelete_class& operator=(const undelete_class&) = delete;
  virtual ~undelete_class() = default;

  /// From the first region on; earlier finds are forgotten.
  void startSearch();
  /// From where the search was stopped. Finds stay.
  void continueSearch();
  /// Looks at the next places, for some milliseconds or a few file systems. False: there is nothing more to do.
  bool searchStep();
  void stopSearch();
  /// Ends a step early that waits for a slow disk. From any thread.
  void requestStop() { stopRequested_ = 1; }

  std::uint64_t totalSectors() const;
  std::uint64_t searchedSectors() const { return done_; }
  /// On the disks that still answer.
  std::uint64_t unreadableBytes() const;
  /// Those that stopped answering. The rest of them isn't searched.
  const std::set<std::uint64_t>& lostDisks() const { return lostDisks_; }
  bool isActive() const { return active_; }

  Method method = quick;
  std::vector<SearchRegion> regions;
  /// Rows are only added while a search runs, but what comes later may cast doubt on an earlier one, or lift it.
  std::vector<FoundPartition> finds;
  std::vector<ForeignVolume> foreignVolumes;

 protected:
  virtual void onRestarted() {}
  virtual void onFound(const FoundPartition& /*found*/) {}
  virtual void onFinished() {}

 private:
  void setupRegion(std::size_t region);
  bool isFirstOfDisk() const;
  void addPlacesOfTables(const stddisk& disk);
  struct Candidate {
    std::uint64_t place;
    bool isCloselySeen = false;  // at a place that a quick search would have passed
  };
  /// The next place worth asking the engine about, or nothing when the time for this step is up.
  std::optional<Candidate> findCandidate(std::uint64_t untilMillis);
  bool comesBack(std::uint64_t disk) const;
  void probe(Candidate candidate);
  void add(const FoundPartition& found);
  bool isCopy(const FoundPartition& found) const;
  void lookOutside(stddisk& disk);
  void weigh(std::uint64_t disk);
  void finish();

  std::size_t region_ = 0;
  std::uint64_t next_ = 0;  // the first sector of the region that wasn't looked at
  std::uint64_t done_ = 0;
  SearchBoundaries boundaries_;
  resizer::SearchState state_;
  CloseLook closeLook_;
  std::vector<FoundPartition> metInFinds_;  // at a close look; they count once another find is the same volume
  std::map<std::uint64_t, resizer::ForeignNotes> notes_;  // by disk
  bool hasSeenOutside_ = false;                           // what lies around the region
  std::uint64_t unreadableBytes_ = 0;
  std::set<std::uint64_t> lostDisks_;
  std::atomic<std::uint8_t> stopRequested_{0};
  bool active_ = false;
};
