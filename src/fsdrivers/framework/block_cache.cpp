/*
 * Keeps runs of sectors in a map sorted by first sector, and drops clean ones when the caches of
 * one key together exceed the limit. A run is in clean_ only while it isn't dirty, so
 * DropOldest(), which looks nowhere else, can't lose a change. Get() answers a run of the exact
 * shape or replaces what overlaps it. The BlockRef counts as a holder, and its end leads through
 * ReleaseRef() to Release().
 */
#include "fsdrivers/framework/block_cache.h"

#include <mutex>

using Cache = FileSystemDriver::FileSystemCache;

struct Cache::Budget {
  // Atomic because each cache changes it under its own driver's lock, not under the one below.
  std::atomic<std::uint64_t> total{0};
  std::mutex lock;  // of the members
  std::vector<Cache*> members;

  static std::shared_ptr<Budget> of(std::uint32_t key) {
    static std::mutex registryLock;
    static std::map<std::uint32_t, std::weak_ptr<Budget>> registry;
    const std::scoped_lock guard(registryLock);
    std::shared_ptr<Budget> budget = registry[key].lock();
    if (!budget) registry[key] = budget = std::make_shared<Budget>();
    return budget;
  }
};

Cache::FileSystemCache(FileSystemDriver& driver, std::uint32_t key) : driver_(driver), budget_(Budget::of(key)) {}

Cache::~FileSystemCache() {
  // Comes first, so that no Trim() of another driver reaches the runs while they go: it holds the
  // budget's lock for its whole round.
  CloseToOthers();
  while (!runs_.empty()) Remove(runs_.begin()->second);
}

void Cache::OpenToOthers() {
  if (std::exchange(isOpenToOthers_, true)) return;
  const std::scoped_lock guard(budget_->lock);
  budget_->members.push_back(this);
}

void Cache::CloseToOthers() {
  const std::scoped_lock guard(budget_->lock);
  std::erase(budget_->members, this);
}

CachedRun* Cache::From(std::uint64_t sector) {
  auto next = runs_.upper_bound(sector);
  if (next != runs_.begin()) {
    CachedRun& before = std::prev(next)->second;
    // With a run of 8 at sector 100, sector 103 gives 3 < 8 and so that run; 108 gives 8 and goes
    // on to the next.
    if (sector - before.first < before.count) return &before;
  }
  return next == runs_.end() ? nullptr : &next->second;
}

BlockRef Cache::Get(std::uint64_t first, std::uint32_t count, bool noRead) {
  if (const auto found = runs_.find(first); found != runs_.end() && found->second.count == count) {
    return BlockRef(found->second);
  }
  if (count == 0) throw FileCorrupt();
  driver_.CheckRange(first, count);

  // Runs of other shapes give way, and pass their changes on.
  const std::optional<WritePhase> dirty = LatestPhaseIn(first, count);
  std::vector<std::byte> bytes(std::size_t{count} * driver_.GetBlockSize());
  // Before Discard(): if the read throws, the old runs and their changes are still there.
  if (!noRead) driver_.ReadDirect(bytes.data(), first, count);
  Discard(first, count);
  Trim();
  // Comes after Trim(), for the new run has no holder yet and could be dropped at once. Without
  // reading, the old changes are given up, so it starts clean.
  return BlockRef(Insert(first, std::move(bytes), noRead ? std::nullopt : dirty));
}

void Cache::ReleaseRef(CachedRun* run) {
  if (run && --run->holders == 0) run->driver.cache_->Release(*run);
}

void Cache::Release(CachedRun& run) {
  if (!run.dirty) clean_.splice(clean_.end(), clean_, run.age);
  // Up to one run over the limit is usual, and the next new one makes room among all drivers.
  if (budget_->total > limit + limit / 8) DropOldest();
}

std::optional<WritePhase> Cache::LatestPhaseIn(std::uint64_t first, std::uint64_t count) {
  std::optional<WritePhase> latest;
  for (CachedRun* run = From(first); run && run->first < first + count; run = From(run->first + run->count)) {
    if (run->holders) throw FileCorrupt();
    // An empty optional is less than any phase, so clean runs don't count.
    latest = std::max(latest, run->dirty);
  }
  return latest;
}

CachedRun& Cache::Add(std::uint64_t first, std::vector<std::byte> bytes) {
  Trim();
  return Insert(first, std::move(bytes), std::nullopt);
}

CachedRun& Cache::Insert(std::uint64_t first, std::vector<std::byte> bytes, std::optional<WritePhase> dirty) {
  const auto count = static_cast<std::uint32_t>(bytes.size() / driver_.GetBlockSize());
  std::list<CachedRun*> place(1);  // nothing may fail once the run is in the map
  CachedRun made{driver_, first, count, std::move(bytes), std::vector<std::byte>(driver_.GetBlockTailSize())};
  CachedRun& run = runs_.emplace(first, std::move(made)).first->second;
  // The iterator stays valid when splice() moves the node into clean_.
  run.age = place.begin();
  *run.age = &run;
  clean_.splice(clean_.end(), place);
  budget_->total += chargeOf(run.bytes.size());
  if (dirty) SetDirty(run, *dirty);
  return run;
}

void Cache::Remove(CachedRun& run) {
  if (run.dirty) {
    dirtyBytes_ -= chargeOf(run.bytes.size());
  } else {
    clean_.erase(run.age);
  }
  budget_->total -= chargeOf(run.bytes.size());
  // A copy of the key, since run.first dies with the node.
  runs_.erase(std::uint64_t{run.first});
}

// A run of 8 at sector 100, split at 103, becomes one of 3 and one of 5, both with its phase;
// their tails start as zeros again. Held runs stay whole, as a BlockRef points to them.
void Cache::SplitAt(std::uint64_t sector) {
  CachedRun* run = From(sector);
  if (!run || run->first >= sector || run->holders) return;
  const std::uint64_t first = run->first;
  const std::optional<WritePhase> dirty = run->dirty;
  const auto border = run->bytes.begin() + static_cast<std::ptrdiff_t>((sector - first) * driver_.GetBlockSize());
  std::vector<std::byte> front(run->bytes.begin(), border), back(border, run->bytes.end());
  Remove(*run);
  Insert(first, std::move(front), dirty);
  Insert(sector, std::move(back), dirty);
}

void Cache::Discard(std::uint64_t first, std::uint64_t count) {
  SplitAt(first);
  SplitAt(first + count);
  for (auto next = runs_.lower_bound(first); next != runs_.end() && next->first < first + count;) {
    CachedRun& run = (next++)->second;
    if (!run.holders) Remove(run);
  }
}

void Cache::Move(CachedRun& run, std::uint64_t first) {
  if (first == run.first) return;
  LatestPhaseIn(first, run.count);
  Discard(first, run.count);
  // The node changes its key but not its address, so BlockRefs to the run stay valid.
  auto node = runs_.extract(run.first);
  node.key() = run.first = first;
  runs_.insert(std::move(node));
}

void Cache::SetDirty(CachedRun& run, WritePhase phase) {
  if (!run.dirty) {
    clean_.erase(run.age);
    dirtyBytes_ += chargeOf(run.bytes.size());
  }
  run.dirty = std::max(phase, run.dirty.value_or(phase));
}

void Cache::SetClean(CachedRun& run) {
  // Only for a dirty run: a clean one would get into the list twice.
  run.age = clean_.insert(clean_.end(), &run);
  run.dirty.reset();
  dirtyBytes_ -= chargeOf(run.bytes.size());
}

std::vector<CachedRun*> Cache::DirtyRuns() {
  std::vector<CachedRun*> dirty;
  if (dirtyBytes_ == 0) return dirty;
  for (auto& [first, run] : runs_) {
    if (run.dirty) dirty.push_back(&run);
  }
  return dirty;
}

void Cache::Trim() {
  if (budget_->total <= limit) return;
  {
    const std::scoped_lock guard(budget_->lock);
    for (Cache* other : budget_->members) {
      if (other == this) continue;
      // Only tries: this thread has its own driver's lock already, and two drivers that waited for
      // each other would never go on.
      const std::unique_lock isResting(other->driver_.operationLock_, std::try_to_lock);
      if (isResting) other->DropOldest();
    }
  }
  DropOldest();
}

void Cache::DropOldest() {
  // Runs that stay held must not cost a whole round for every new one.
  constexpr int mostHeld = 64;
  for (int held = 0; budget_->total > limit && !clean_.empty() && held < mostHeld;) {
    CachedRun& run = *clean_.front();
    if (run.holders) {
      clean_.splice(clean_.end(), clean_, run.age);
      ++held;
    } else {
      Remove(run);
    }
  }
}
