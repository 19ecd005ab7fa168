#include "app/recovery/undelete_class.h"

#include <chrono>
#include <thread>

#include "engine/lu_api.h"
#include "engine/model/smart_op_disk.h"
#include "resizer/recognition.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace {

constexpr unsigned probesPerStep = 10;
constexpr std::uint64_t millisPerStep = 10;
constexpr std::uint64_t bytesPerRead = 16 << 20;  // what a complete search reads before it lets others in

std::uint64_t now() {
  using namespace std::chrono;
  return static_cast<std::uint64_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

/// Asks the engine about places. Others may prepare operations of their own between two steps.
class Probing {
 public:
  Probing() {
    lu_api_set(Do::createPartition, 0);
    lu_api_set(Do::setPlacementMode, 1);
  }
  ~Probing() { lu_api_set(Do::endOperation, 0); }
  Probing(const Probing&) = delete;
  Probing& operator=(const Probing&) = delete;
};

/// Lets a read of damaged places end when the search is to stop.
class StoppableReads {
 public:
  StoppableReads(Fdisk::SimpleDisk* disk, const std::atomic<std::uint8_t>& stop)
      : disk_(dynamic_cast<smart_op_disk*>(disk)) {
    if (disk_) disk_->setStopFlag(&stop);
  }
  ~StoppableReads() {
    if (disk_) disk_->setStopFlag(nullptr);
  }
  StoppableReads(const StoppableReads&) = delete;
  StoppableReads& operator=(const StoppableReads&) = delete;

 private:
  smart_op_disk* const disk_;
};

Fdisk::SimpleDisk* selectDisk(std::uint64_t disk) {
  lu_api_set(Do::selectDisk, disk);
  return reinterpret_cast<Fdisk::SimpleDisk*>(lu_api_get(Ask::diskObject));
}

std::uint64_t damagedSectors(const Fdisk::SimpleDisk* disk) {
  const auto* counting = dynamic_cast<const smart_op_disk*>(disk);
  return counting ? counting->unreadableSectors() : 0;
}

}  // namespace

void undelete_class::startSearch() {
  finds.clear();
  done_ = 0;
  unreadableBytes_ = 0;
  lostDisks_.clear();
  stopRequested_ = 0;
  active_ = true;
  onRestarted();
  for (const SearchRegion& region : regions) {
    // What couldn't be read last time may be readable now, and is counted anew.
    if (auto* disk = dynamic_cast<smart_op_disk*>(selectDisk(region.disk))) disk->forgetUnreadable();
  }
  beginRegion(0);
}

void undelete_class::continueSearch() {
  stopRequested_ = 0;
  active_ = true;
}

void undelete_class::stopSearch() {
  if (active_) finish();
}

void undelete_class::finish() {
  active_ = false;
  onFinished();
}

std::uint64_t undelete_class::totalSectors() const {
  std::uint64_t total = 0;
  for (const SearchRegion& region : regions) total += region.count;
  return total;
}

std::uint64_t undelete_class::unreadableBytes() const {
  std::uint64_t bytes = unreadableBytes_;
  for (const SearchRegion& region : regions) {
    // The disk takes damaged sectors for zeros, so that the search goes on behind them, and keeps their places.
    const auto* disk = dynamic_cast<smart_op_disk*>(selectDisk(region.disk));
    if (!disk || lostDisks_.contains(region.disk)) continue;
    for (const auto& [first, count] : disk->unreadablePlaces()) {
      const std::uint64_t begin = std::max(first, region.first);
      const std::uint64_t end = std::min(first + count, region.first + region.count);
      if (begin < end) bytes += (end - begin) * disk->sectorSize();
    }
  }
  return bytes;
}

void undelete_class::beginRegion(std::size_t region) {
  region_ = region;
  state_ = {};
  state_.cancelFlag = &stopRequested_;
  if (region_ >= regions.size()) return;
  next_ = regions[region_].first;
  lu_api_set(Do::selectDisk, regions[region_].disk);
  boundaries_ = quickSearchBoundaries(next_, static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize)),
                                      static_cast<std::uint32_t>(lu_api_get(Ask::sectorsPerTrack)),
                                      static_cast<std::uint32_t>(lu_api_get(Ask::lastHead) + 1));
}

std::optional<std::uint64_t> undelete_class::findCandidate(std::uint64_t untilMillis) {
  const SearchRegion& region = regions[region_];
  const std::uint64_t end = region.first + region.count;
  Fdisk::SimpleDisk* disk = selectDisk(region.disk);
  if (!disk || lostDisks_.contains(region.disk)) {
    lostDisks_.insert(region.disk);
    next_ = end;
    return std::nullopt;
  }
  const StoppableReads reads(disk, stopRequested_);

  std::optional<std::uint64_t> candidate;
  const std::uint64_t unreadableBefore = state_.unreadableSectors, damagedBefore = damagedSectors(disk);
  while (!candidate && next_ < end && !state_.isCanceled() && now() < untilMillis) {
    std::uint64_t last = next_;
    if (method == complete) {
      last = std::min(end - 1, next_ + bytesPerRead / disk->sectorSize() - 1);
    } else {
      last = next_ = std::min(nextPlace(boundaries_), end);
      if (next_ == end) break;
      passPlace(boundaries_, next_);
    }
    candidate = resizer::nextCandidate(*disk, next_, last, state_);
    if (!state_.isCanceled()) next_ = candidate.value_or(last) + 1;
  }
  const std::uint64_t unreadable = state_.unreadableSectors - unreadableBefore;
  const bool hasFailed = unreadable != 0 || damagedSectors(disk) != damagedBefore;
  if (hasFailed && !comesBack(region.disk)) {
    lostDisks_.insert(region.disk);
  } else {
    unreadableBytes_ += unreadable * disk->sectorSize();
  }
  return candidate;
}

// A cable or a port that is being reset takes a disk away for a moment, which must not end the search of a whole night.
bool undelete_class::comesBack(std::uint64_t disk) const {
  constexpr std::uint64_t longestReset = 3000;
  const std::uint64_t until = now() + longestReset;
  while (!state_.isCanceled() && !isAnswering(disk)) {
    if (now() > until) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  return true;
}

bool undelete_class::isCopy(const FoundPartition& found) const {
  const auto isKnown = [&](const FoundPartition& earlier) {
    const FXQPartitionItem &a = *earlier.details, &b = *found.details;
    const bool isSameKind =
        a.fileSystem == b.fileSystem || (resizer::IsExtFamily(a.fileSystem) && resizer::IsExtFamily(b.fileSystem));
    return earlier.disk == found.disk && found.start - earlier.start < earlier.length && isSameKind &&
           a.serialNumber == b.serialNumber && a.serialNumber != decltype(a.serialNumber){};
  };
  return std::ranges::any_of(finds, isKnown);
}

void undelete_class::probe(std::uint64_t place) {
  lu_api_set(Do::setOperationDisk, regions[region_].disk);
  lu_api_set(Do::setStart, place);
  Common::Error error;
  lu_api_getLastError(error);
  if (error.failed() || lu_api_get(Ask::fileSystem) == 0) return;

  const auto details = std::make_shared<FXQPartitionItem>();
  details->fill();
  FoundPartition found{regions[region_].disk,
                       place,
                       details->length,
                       details->has(FXQPartitionItem::isPrimary),
                       FoundPartition::found,
                       false,
                       details,
                       {},
                       {}};
  if (isCopy(found)) return;
  resizer::GenericPartitionInfo volume;
  volume.drive = selectDisk(found.disk);
  volume.start = place;
  volume.size = found.length;
  volume.type = details->fileSystem;
  found.hasLostFolders = volume.drive && resizer::HasLostItsFolders(volume);
  if (found.hasLostFolders) found.doubt = FoundPartition::Doubt::lostFolders;
  finds.push_back(found);
  onFound(found);
}

bool undelete_class::searchStep() {
  if (!active_) return false;
  const Probing probing;
  const std::uint64_t until = now() + millisPerStep;
  for (unsigned probes = 0; probes < probesPerStep && now() < until && stopRequested_ == 0;) {
    if (region_ >= regions.size()) {
      finish();
      return false;
    }
    const std::uint64_t before = next_;
    if (const std::optional<std::uint64_t> place = findCandidate(until)) {
      probe(*place);
      ++probes;
    }
    done_ += next_ - before;
    if (next_ >= regions[region_].first + regions[region_].count) beginRegion(region_ + 1);
  }
  return stopRequested_ == 0;
}
