// How a driver's changes reach the disk: the mark for a check, the order of writes, and the reuse of freed space.
#include "common/trace.h"
#include "fsdrivers/framework/block_cache.h"
#include "fsdrivers/framework/driver_objects.h"

namespace {

constexpr std::size_t largestJoinedWrite = 1 << 20;

/// These come out of nowhere in the middle of a change. After any other error a driver has left things in order.
bool mayLeaveHalfDone(const Common::Error& error) {
  using namespace Common::ErrorCode;
  const std::uint32_t code = error.code();
  return code == fileReadFailed || code == fileWriteFailed || code == fileCorrupt || code == fileNoMemory;
}

}  // namespace

void FileSystemDriver::RefuseChanges(ReadOnlyReason reason) {
  if (refusal_.ok()) refusal_ = readOnlyError(reason);
}

void FileSystemDriver::PrepareBlockWrite() {
  if (writeState_ == WriteState::marking) return;
  if (refusal_.failed()) throw refusal_;
  if (writeState_ != WriteState::changing) MarkForCheck();
  ++changes_;
}

void FileSystemDriver::MarkForCheck() {
  if (writeState_ == WriteState::untouched) {
    CheckWritable();
    writeState_ = WriteState::marking;
    const Common::Error error = NewHandlerGuard::run([this] {
      CommitDeviceOverlay();
      if (SetCheckMark(true)) keepsMark_ = true;
    });
    writeState_ = error.ok() ? WriteState::markUnwritten : WriteState::untouched;
    if (error.failed()) throw error;
  }
  // Nothing else has changed yet, so a disk that refuses this is simply one that can't be written.
  const Common::Error error = NewHandlerGuard::run([this] { WriteBackMark(); });
  if (error.failed()) throw FileWriteProtected().setCause(error);
  writeState_ = WriteState::changing;
}

/// The system reports only once that a sync has lost something. So what it was for stays changed, and is written again
/// with the next change.
void FileSystemDriver::WriteBackMark() {
  std::vector<std::pair<CachedRun*, WritePhase>> runs;
  for (CachedRun* run : cache_->DirtyRuns()) runs.emplace_back(run, *run->dirty);
  const Common::Error error = NewHandlerGuard::run([this] { WriteBackDirtyBlocks(); });
  if (error.ok()) return;
  for (const auto& [run, phase] : runs) cache_->SetDirty(*run, phase);
  throw error;
}

void FileSystemDriver::TakeMarkOff() {
  writeState_ = WriteState::marking;  // all else is on the disk, so a failure loses no changes
  const Common::Error error = NewHandlerGuard::run([this] {
    SetCheckMark(false);
    WriteBackMark();
  });
  if (error.ok()) {
    writeState_ = WriteState::untouched;
    return;
  }
  // Nobody knows what the disk says now. The next change must find the mark there.
  keepsMark_ = true;
  const Common::Error failure = NewHandlerGuard::run([this] { SetCheckMark(true); });
  writeState_ = failure.ok() ? WriteState::markUnwritten : WriteState::untouched;
  throw error;
}

void FileSystemDriver::SetDeviceOverlay(std::unique_ptr<Fdisk::SimpleDisk> overlay,
                                        std::function<Common::Error()> commit) {
  cache_->Discard(0, GetBlockCount());
  overlay_ = std::move(overlay);
  commitOverlay_ = std::move(commit);
}

void FileSystemDriver::CommitDeviceOverlay() {
  if (!overlay_) return;
  needsSync_ = true;
  if (const Common::Error error = commitOverlay_(); error.failed()) throw FileWriteFailed().setCause(error);
  Sync();
  commitOverlay_ = nullptr;
  overlay_.reset();
}

void FileSystemDriver::Sync() {
  if (!needsSync_) return;
  if (const Common::Error error = volume_.sync(); error.failed()) {
    keepsMark_ = true;
    // The system reports such a loss once, and the next sync would pass for a success.
    if (writeState_ == WriteState::changing) lostWrites_ = FileWriteFailed().setCause(error);
    throw FileWriteFailed().setCause(error);
  }
  needsSync_ = false;
}

void FileSystemDriver::WriteBack(std::uint64_t first, std::span<const std::byte> sectors) {
  WriteDevice(sectors.data(), first, sectors.size() / GetBlockSize());
}

/// Neighbours go in one transfer. One that fails doesn't keep the others from being tried.
void FileSystemDriver::WriteRuns(const std::vector<CachedRun*>& runs) {
  Common::Error firstError;
  // Kept, for touching fresh memory costs more than the copying does.
  thread_local std::vector<std::byte> joined;
  for (std::size_t next = 0; next < runs.size();) {
    const std::size_t first = next;
    joined.clear();
    do {
      joined.insert(joined.end(), runs[next]->bytes.begin(), runs[next]->bytes.end());
      ++next;
    } while (next < runs.size() && runs[next]->first == runs[next - 1]->first + runs[next - 1]->count &&
             joined.size() < largestJoinedWrite);

    const Common::Error error = NewHandlerGuard::run([&] { WriteBack(runs[first]->first, joined); });
    for (std::size_t i = first; i < next && error.ok(); ++i) cache_->SetClean(*runs[i]);
    if (firstError.ok()) firstError = error;
  }
  if (firstError.failed()) throw firstError;
}

/// A phase that fails ends it: the later ones would point to what isn't there. What a sync has lost is no longer in the
/// cache as changed, so after that nothing more is written.
void FileSystemDriver::WritePhases(std::vector<CachedRun*> runs) {
  if (lostWrites_.failed()) throw lostWrites_;
  std::ranges::stable_sort(runs, {}, [](const CachedRun* run) { return *run->dirty; });
  for (auto next = runs.begin(); next != runs.end();) {
    const WritePhase phase = *(*next)->dirty;
    const auto end = std::find_if(next, runs.end(), [&](const CachedRun* run) { return run->dirty != phase; });
    if (phase != WritePhase::data) Sync();
    WriteRuns({next, end});
    next = end;
  }
  Sync();
}

void FileSystemDriver::WriteBackDirtyBlocks() {
  WritePhases(cache_->DirtyRuns());
  ++writeBacks_;
}

void FileSystemDriver::WriteBackAreas(std::vector<SectorRun>& areas) {
  std::vector<CachedRun*> runs = cache_->DirtyRuns();
  std::erase_if(runs, [&](const CachedRun* run) {
    return std::ranges::none_of(areas, [&](const SectorRun& area) {
      return area.count != 0 && run->first < area.first + area.count && area.first < run->first + run->count;
    });
  });
  WritePhases(std::move(runs));
  areas.clear();
}

void FileSystemDriver::FreeLater(std::uint64_t first, std::uint64_t count) {
  PrepareBlockWrite();
  if (!waitingSpace_.empty() && waitingSpace_.back().first + waitingSpace_.back().count == first) {
    waitingSpace_.back().count += count;
  } else {
    waitingSpace_.push_back({first, count});
  }
  waitingUnits_ += count;
}

bool FileSystemDriver::ReclaimFreedSpace() {
  if (waitingSpace_.empty() || isWritingBack_) return false;
  WriteBackAll();
  return true;
}

void FileSystemDriver::WriteBackAll() {
  isWritingBack_ = true;
  const Common::Error error = NewHandlerGuard::run([this] {
    FlushMetadata();
    WriteBackDirtyBlocks();
    while (!waitingSpace_.empty()) {
      waitingUnits_ = 0;
      for (const SectorRun& space : std::exchange(waitingSpace_, {})) FreeNow(space.first, space.count);
      FlushMetadata();
      WriteBackDirtyBlocks();
    }
  });
  isWritingBack_ = false;
  if (error.failed()) {
    keepsMark_ = true;
    throw error;
  }
  vacatedPath_.clear();
}

// A sector from which a name was removed is written last, with all that is new in it. Were the new name of a move among
// that, a power cut could take the old name first, and with a directory's all that is in it. So a move shares its
// write-back with no other removal.

void FileSystemDriver::PrepareMove(Common::WStringView to) {
  // A file that takes the place of one that was moved aside: the name is not to be missing from the disk in between.
  if (writeState_ != WriteState::changing || to == vacatedPath_) return;
  const auto isRemoval = [](const CachedRun* run) { return run->dirty == WritePhase::removal; };
  if (std::ranges::any_of(cache_->DirtyRuns(), isRemoval)) WriteBackAll();
}

void FileSystemDriver::PrepareRemoval() {
  if (writeState_ == WriteState::changing && !vacatedPath_.empty()) WriteBackAll();
}

void FileSystemDriver::Flush() {
  const Common::ScopedLock lock(operationLock_);
  Common::Error first = std::exchange(unreported_, {});
  const auto attempt = [&](const auto& step) {
    const Common::Error error = NewHandlerGuard::run(step);
    if (first.ok()) first = error;
  };
  for (FileObject* file : writtenFiles_) attempt([&] { file->Flush(); });
  for (const DirectoryPtr& directory : std::list(directories_)) attempt([&] { directory->Flush(); });
  if (writeState_ == WriteState::changing) {
    attempt([this] { WriteBackAll(); });
    if (first.ok()) first = lostWrites_;
    if (first.failed()) keepsMark_ = true;
    if (!keepsMark_) TakeMarkOff();
  }
  if (first.ok()) return;
  traceText(3, first);  // not every caller looks at it
  throw first;
}

/// Between operations, when all structures agree. Data alone needs no order and no sync, and mostly is enough.
void FileSystemDriver::MakeRoom() {
  if (writeState_ != WriteState::changing || cache_->DirtyBytes() <= FileSystemCache::limit / 4 * 3) return;
  std::vector<CachedRun*> data = cache_->DirtyRuns();
  std::erase_if(data, [](const CachedRun* run) { return run->dirty != WritePhase::data; });
  WriteRuns(data);
  if (cache_->DirtyBytes() > FileSystemCache::limit / 2) WriteBackAll();
}

Common::Error FileSystemDriver::FinishOperation(Common::Error error, std::uint64_t changesBefore) {
  cache_->OpenToOthers();
  if (changes_ == changesBefore) return error;
  if (error.ok()) return NewHandlerGuard::run([this] { MakeRoom(); });
  if (mayLeaveHalfDone(error)) keepsMark_ = true;
  return error;
}
