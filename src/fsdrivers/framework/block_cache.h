// The sectors that a driver keeps in memory.
#pragma once

#include "fsdrivers/framework/driver.h"

/// No two runs overlap. All drivers with one key share a budget of memory, over which runs that are neither held nor
/// changed go, the oldest first. The cache itself never writes. Like its driver, it stands under the driver's lock.
class FileSystemDriver::FileSystemCache {
 public:
  static constexpr std::uint64_t limit = 4 << 20;

  FileSystemCache(FileSystemDriver& driver, std::uint32_t key);
  ~FileSystemCache();

  /// The run of exactly these sectors. Without reading, what wasn't cached in this shape is zeros.
  BlockRef Get(std::uint64_t first, std::uint32_t count, bool noRead = false);
  /// The end of a BlockRef. Null is nothing.
  static void ReleaseRef(CachedRun* run);
  /// The last holder has given the run back: it is the newest now, and what it kept over the budget may go.
  void Release(CachedRun& run);
  /// The run that holds the sector, else the next one behind it; null without one.
  CachedRun* From(std::uint64_t sector);
  /// For sectors of which none is cached.
  CachedRun& Add(std::uint64_t first, std::vector<std::byte> bytes);
  /// Forgets these sectors, but for runs that are held.
  void Discard(std::uint64_t first, std::uint64_t count);
  /// To sectors that nobody holds.
  void Move(CachedRun& run, std::uint64_t first);

  void SetDirty(CachedRun& run, WritePhase phase);
  void SetClean(CachedRun& run);
  std::uint64_t DirtyBytes() const { return dirtyBytes_; }
  /// In the order of the disk.
  std::vector<CachedRun*> DirtyRuns();

  /// From now on the other drivers of the budget may take memory from this one while its lock is free.
  void OpenToOthers();
  void CloseToOthers();

 private:
  struct Budget;

  /// Counts the bookkeeping too.
  static std::uint64_t chargeOf(std::size_t bytes) { return bytes + sizeof(CachedRun); }
  CachedRun& Insert(std::uint64_t first, std::vector<std::byte> bytes, std::optional<WritePhase> dirty);
  void Remove(CachedRun& run);
  void SplitAt(std::uint64_t sector);
  /// Throws FileCorrupt when one of them is held: two structures claim the same sectors.
  std::optional<WritePhase> LatestPhaseIn(std::uint64_t first, std::uint64_t count);
  void Trim();
  void DropOldest();

  FileSystemDriver& driver_;
  std::shared_ptr<Budget> budget_;
  bool isOpenToOthers_ = false;
  std::map<std::uint64_t, CachedRun> runs_;
  std::list<CachedRun*> clean_;  // the oldest in front
  std::uint64_t dirtyBytes_ = 0;
};
