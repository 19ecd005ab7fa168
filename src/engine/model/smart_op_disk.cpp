#include "engine/model/smart_op_disk.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/error_codes.h"
#include "engine/model/notify.h"
#include "fdisk/buffer.h"
#include "fdisk/failed_sectors.h"

// The commit that runs, numbered from 1; 0: none.
static std::atomic<std::uint64_t> runningCommit{0};
static std::atomic<std::uint64_t> givenUpReads{0};
static Common::CriticalSection givenUpPlacesLock;
static std::vector<VolumeExtent> givenUpPlaces;
static std::atomic<bool> cancelIsDue{false};
static std::atomic<std::uint64_t> writes{0};

AskAboutFailedSectors::AskAboutFailedSectors() {
  static std::uint64_t lastCommit = 0;
  {
    const Common::ScopedLock guard(givenUpPlacesLock);
    givenUpPlaces.clear();
  }
  cancelIsDue = false;
  runningCommit = ++lastCommit;
}
AskAboutFailedSectors::~AskAboutFailedSectors() { runningCommit = 0; }

std::uint64_t countGivenUpReads() { return givenUpReads; }
bool isCancelDue() { return cancelIsDue; }
std::uint64_t countWrites() { return writes; }

static void noteGivenUp(std::uint32_t disk, std::uint64_t first, std::uint64_t count) {
  ++givenUpReads;
  const Common::ScopedLock guard(givenUpPlacesLock);
  VolumeExtent* last = givenUpPlaces.empty() ? nullptr : &givenUpPlaces.back();
  if (last && last->diskId == disk && last->first + last->count == first) {
    last->count += count;
  } else {
    givenUpPlaces.push_back({.diskId = disk, .first = first, .count = count});
  }
}

std::vector<VolumeExtent> listGivenUpReads() {
  const Common::ScopedLock guard(givenUpPlacesLock);
  std::ranges::sort(givenUpPlaces, {}, [](const VolumeExtent& place) { return std::pair(place.diskId, place.first); });
  std::vector<VolumeExtent> merged;
  for (const VolumeExtent& place : givenUpPlaces) {
    VolumeExtent* last = merged.empty() ? nullptr : &merged.back();
    if (last && last->diskId == place.diskId && place.first <= last->first + last->count) {
      last->count = std::max(last->count, place.first + place.count - last->first);
    } else {
      merged.push_back(place);
    }
  }
  return merged;
}

Common::CriticalSection& transferHookLock() {
  static Common::CriticalSection lock;
  return lock;
}

struct smart_op_disk::Attempt {
  IoOp operation;
  std::uint64_t commit;
  Common::Error result;  // the first failure that stays one
  bool stopped = false;
};

// One after the other. A disk that was unplugged may call every sector damaged.
static constexpr std::uint32_t mostFailedWrites = 256;

// Whether a failure may lie with some sectors only. Of a disk that is gone or refuses access none would answer.
static bool concernsSectors(const Common::Error& failure) {
  const Common::Error cause = failure.find(Common::ErrorCode::operatingSystem);
  const auto* code = cause.field("code");
  const auto* number = code ? std::get_if<std::int64_t>(code) : nullptr;
  if (!number) return false;
  switch (*number & 0xFFFF) {
    case 23:    // bad data
    case 27:    // sector not found
    case 29:    // write fault
    case 30:    // read fault
    case 31:    // general failure
    case 121:   // time ran out
    case 1117:  // I/O error
      return true;
    default:
      return false;
  }
}

Common::Error smart_op_disk::transfer(IoOp, std::uint64_t, void*, std::uint64_t) {
  return Common::ErrorRecord::create(Common::ErrorCode::noTransfer);
}

Common::Error smart_op_disk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation != IoOp::Read && operation != IoOp::Write) return transfer(operation, first, buffer, count);
  Attempt attempt{operation, runningCommit, {}};
  auto* bytes = static_cast<std::byte*>(buffer);
  if (operation == IoOp::Write && commitOfFailures_.exchange(attempt.commit) != attempt.commit) failedWrites_ = 0;
  const bool skipsKnown = operation == IoOp::Read && !attempt.commit;
  while (count && !attempt.stopped) {
    std::uint64_t good = count, bad = 0;
    if (skipsKnown) {
      Common::ScopedLock guard(lock_);
      auto place = unreadable_.upper_bound(first);
      if (place != unreadable_.begin() && std::prev(place)->first + std::prev(place)->second > first) --place;
      if (place != unreadable_.end() && place->first < first + count) {
        good = place->first > first ? place->first - first : 0;
        bad = std::min(place->first + place->second, first + count) - (first + good);
      }
    }
    if (good) tryRange(attempt, first, bytes, good);
    std::memset(bytes + good * sectorSize(), 0, bad * sectorSize());
    first += good + bad;
    bytes += (good + bad) * sectorSize();
    count -= good + bad;
  }
  if (operation == IoOp::Write && !attempt.stopped) attempt.result.setField(Fdisk::restIsWrittenField, std::int64_t{1});
  return attempt.result;
}

Common::Error smart_op_disk::readExactly(std::uint64_t first, void* buffer, std::uint64_t count) {
  Common::Error known = knownFailureAt(first);
  return known.failed() ? known : transfer(IoOp::Read, first, buffer, count);
}

void smart_op_disk::tryRange(Attempt& attempt, std::uint64_t first, std::byte* buffer, std::uint64_t count) {
  const std::uint64_t unit = std::max<std::uint32_t>(sectorsPerPhysical(), 1);
  const bool isSingle = first / unit == (first + count - 1) / unit;
  Common::Error failure;
  bool again = true;
  while (again) {
    failure = transfer(attempt.operation, first, buffer, count);
    if (failure.ok()) {
      if (attempt.operation == IoOp::Write) noteWritten(first, count);
      return;
    }
    if (attempt.operation == IoOp::Write) ++failedWrites_;
    if (!isSingle && concernsSectors(failure)) break;
    again = handleFailed(attempt, first, buffer, count, std::move(failure));
  }
  if (!again) return;
  if (const auto* stop = stopFlag_.load(); stop && *stop && !attempt.commit) {
    attempt.result = std::move(failure);
    attempt.stopped = true;
    return;
  }
  if (givesUpAreas(attempt) && isDeadArea(attempt.operation, first, buffer, count, unit)) {
    if (attempt.operation == IoOp::Write) {
      attempt.stopped = failedWrites_ >= mostFailedWrites;
      return Common::keepFirst(attempt.result, std::move(failure));
    }
    std::memset(buffer, 0, count * sectorSize());
    noteUnreadable(first, count);
    return;
  }
  // The middle lies on a border between physical sectors, past the first one.
  const std::uint64_t middle = std::max((first + count / 2) / unit, first / unit + 1) * unit;
  tryRange(attempt, first, buffer, middle - first);
  if (!attempt.stopped) tryRange(attempt, middle, buffer + (middle - first) * sectorSize(), first + count - middle);
}

// What can't be written is lost, so writing only begins to save tries where none has succeeded for a while.
bool smart_op_disk::givesUpAreas(const Attempt& attempt) const {
  constexpr std::uint32_t enoughTries = 64;
  if (attempt.operation == IoOp::Read) return !attempt.commit;
  return attempt.commit && ignoresErrorsOfCommit_ == attempt.commit && failedWrites_ >= enoughTries;
}

// A dying disk may take half a minute for each sector that it can't read, and each try wears it down further. Where all
// samples of an area fail, the rest of it isn't tried.
bool smart_op_disk::isDeadArea(IoOp operation, std::uint64_t first, std::byte* buffer, std::uint64_t count,
                               std::uint64_t unit) {
  constexpr std::uint64_t fewEnoughToTry = 4;
  if (count <= fewEnoughToTry * unit) return false;
  return std::ranges::all_of(std::array{std::uint64_t{0}, count / 2, count - 1}, [&](std::uint64_t sample) {
    const Common::Error failure = transfer(operation, first + sample, buffer + sample * sectorSize(), 1);
    if (operation == IoOp::Write) failure.ok() ? noteWritten(first + sample, 1) : void(++failedWrites_);
    return concernsSectors(failure);
  });
}

std::uint32_t smart_op_disk::decide(const Attempt& attempt, std::uint64_t first, std::uint64_t count,
                                    const Common::Error& failure) {
  if (!attempt.commit) return attempt.operation == IoOp::Read ? errorIgnore : errorAbort;
  const Common::ScopedLock turn(transferHookLock());
  if (ignoresErrorsOfCommit_ == attempt.commit) return errorIgnore;
  const Place place = placeForQuestions(first);
  std::uint32_t answer =
      callErrorCallBackHook(place.disk, static_cast<std::uint32_t>(attempt.operation), place.sector,
                            static_cast<std::uint32_t>(std::min<std::uint64_t>(count, 0xFFFFFFFF)), failure);
  const bool cancels = answer != errorRetry && answer != errorIgnore && answer != errorIgnoreAll;
  // Programs answer so by themselves for a disk that is gone. What needs it fails, and says why.
  if (cancels && concernsSectors(failure)) cancelIsDue = true;
  if (cancels && Fdisk::NoWayBack::isReached()) answer = errorIgnoreAll;
  if (answer == errorIgnoreAll) ignoresErrorsOfCommit_ = attempt.commit;
  return answer;
}

bool smart_op_disk::handleFailed(Attempt& attempt, std::uint64_t first, std::byte* buffer, std::uint64_t count,
                                 Common::Error failure) {
  const std::uint32_t answer = decide(attempt, first, count, failure);
  if (answer == errorRetry) return true;
  const bool goesOn = (answer == errorIgnore || answer == errorIgnoreAll) && concernsSectors(failure) &&
                      (attempt.operation == IoOp::Read || failedWrites_ < mostFailedWrites);
  if (goesOn && attempt.operation == IoOp::Read) {
    std::memset(buffer, 0, count * sectorSize());
    if (attempt.commit) {
      const Place place = placeForQuestions(first);
      noteGivenUp(place.disk, place.sector, count);
    } else {
      noteUnreadable(first, count);
    }
    return false;
  }
  if (attempt.result.ok()) attempt.result = std::move(failure);
  attempt.stopped = !goesOn;
  return false;
}

void smart_op_disk::noteUnreadable(std::uint64_t first, std::uint64_t count) {
  Common::ScopedLock guard(lock_);
  auto place = unreadable_.insert_or_assign(first, count).first;
  if (place != unreadable_.begin() && std::prev(place)->first + std::prev(place)->second == first) {
    const auto before = std::prev(place);
    before->second += count;
    unreadable_.erase(place);
    place = before;
  }
  const auto after = std::next(place);
  if (after != unreadable_.end() && place->first + place->second == after->first) {
    place->second += after->second;
    unreadable_.erase(after);
  }
}

// Disks put written sectors elsewhere when their place is damaged.
void smart_op_disk::noteWritten(std::uint64_t first, std::uint64_t count) {
  ++writes;
  failedWrites_ = 0;
  Common::ScopedLock guard(lock_);
  if (first < badStart_) badStart_ = 0;
  const std::uint64_t end = first + count;
  auto place = unreadable_.upper_bound(first);
  if (place != unreadable_.begin()) --place;
  while (place != unreadable_.end() && place->first < end) {
    const auto [badFirst, badCount] = *place;
    const std::uint64_t badEnd = badFirst + badCount;
    if (badEnd <= first) {
      ++place;
      continue;
    }
    place = unreadable_.erase(place);
    if (badFirst < first) unreadable_[badFirst] = first - badFirst;
    if (badEnd > end) unreadable_[end] = badEnd - end;
  }
}

std::map<std::uint64_t, std::uint64_t> smart_op_disk::unreadablePlaces() const {
  Common::ScopedLock guard(lock_);
  return unreadable_;
}

std::uint64_t smart_op_disk::unreadableSectors() const {
  Common::ScopedLock guard(lock_);
  std::uint64_t sum = 0;
  for (const auto& [first, count] : unreadable_) sum += count;
  return sum;
}

void smart_op_disk::forgetUnreadable() {
  Common::ScopedLock guard(lock_);
  unreadable_.clear();
  if (badStart_) unreadable_.emplace(0, badStart_);
}

void smart_op_disk::noteBadStart(std::uint64_t count, const Common::Error& error) {
  {
    Common::ScopedLock guard(lock_);
    std::erase_if(unreadable_, [&](const auto& place) { return place.first < count; });
  }
  noteUnreadable(0, count);
  Common::ScopedLock guard(lock_);
  badStart_ = count;
  badStartError_ = error;
}

Common::Error smart_op_disk::knownFailureAt(std::uint64_t sector) const {
  Common::ScopedLock guard(lock_);
  return sector < badStart_ ? badStartError_ : Common::Error();
}

bool smart_op_disk::tryStartAgain() {
  Fdisk::AlignedBuffer sector(sectorSize());
  if (transfer(IoOp::Read, 0, sector.data(), 1).failed()) return false;
  Common::ScopedLock guard(lock_);
  unreadable_.erase(0);
  badStart_ = 0;
  return true;
}
