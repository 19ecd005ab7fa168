#include "app/recovery/undelete_class.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "app/recovery/doubts.h"
#include "app/recovery/doubts/surroundings.h"
#include "app/recovery/outside_regions.h"
#include "app/recovery/probe.h"
#include "common/steady_time.h"
#include "engine/lu_api.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/layout.h"
#include "engine/model/lost_volumes.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/volume_pieces.h"
#include "resizer/errors.h"
#include "texts/left_out.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace {

constexpr unsigned probesPerStep = 10;
constexpr std::uint64_t millisPerStep = 10;
constexpr std::uint64_t bytesPerRead = 16 << 20;  // what a complete search reads before it lets others in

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

stddisk* selectDisk(std::uint64_t disk) {
  lu_api_set(Do::selectDisk, disk);
  return static_cast<stddisk*>(reinterpret_cast<Fdisk::SimpleDisk*>(lu_api_get(Ask::diskObject)));
}

std::uint64_t damagedSectors(const Fdisk::SimpleDisk* disk) {
  const auto* counting = dynamic_cast<const smart_op_disk*>(disk);
  return counting ? counting->unreadableSectors() : 0;
}

/// Asked before anything is queued there.
std::uint64_t reachOf(const stddisk& disk, const SearchRegion& region) {
  const holder* item = disk.holders.head;
  while (item && !(item->isFreeSpace() && item->first == region.first)) item = item->link.next;
  return item ? getLastSectorFor(*item) + 1 : region.first + region.count;
}

}  // namespace

void undelete_class::startSearch() {
  finds.clear();
  foreignVolumes.clear();
  notes_.clear();
  done_ = 0;
  unreadableBytes_ = 0;
  lostDisks_.clear();
  stopRequested_ = 0;
  active_ = true;
  onRestarted();
  for (SearchRegion& region : regions) {
    stddisk* disk = selectDisk(region.disk);
    if (!disk) continue;
    region.reach = reachOf(*disk, region);
    disk->lostVolumes.clear();
    disk->forgetUnreadable();  // what couldn't be read last time may be readable now, and is counted anew
  }
  setupRegion(0);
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
    const stddisk* disk = selectDisk(region.disk);
    if (!disk || lostDisks_.contains(region.disk)) continue;
    const bool isFirst = &region == &*std::ranges::find(regions, region.disk, &SearchRegion::disk);
    const bool countsStart = isFirst && disk->getLayout(layoutAsRead).state.mayStartHidePartition();
    const std::uint64_t from = countsStart ? 0 : region.first;
    for (const auto& [first, count] : disk->unreadablePlaces()) {
      const std::uint64_t begin = std::max(first, from);
      const std::uint64_t end = std::min(first + count, region.first + region.count);
      if (begin < end) bytes += (end - begin) * disk->sectorSize();
    }
  }
  return bytes;
}

void undelete_class::setupRegion(std::size_t region) {
  region_ = region;
  state_ = {};
  state_.cancelFlag = &stopRequested_;
  if (region_ >= regions.size()) return;
  const SearchRegion& current = regions[region_];
  next_ = current.first;
  state_.notes = &notes_[current.disk];
  hasSeenOutside_ = false;
  if (isFirstOfDisk()) metInFinds_.clear();
  closeLook_ = CloseLook(current, state_);
  const stddisk* disk = selectDisk(current.disk);
  boundaries_ = method == complete
                    ? completeSearchBoundaries(next_)
                    : quickSearchBoundaries(next_, static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize)),
                                            static_cast<std::uint32_t>(lu_api_get(Ask::sectorsPerTrack)),
                                            static_cast<std::uint32_t>(lu_api_get(Ask::lastHead) + 1));
  if (disk && method == quick) addPlacesOfTables(*disk);
}

bool undelete_class::isFirstOfDisk() const {
  return region_ == 0 || regions[region_ - 1].disk != regions[region_].disk;
}

// Dynamic volumes begin at no usual place, nor need the partitions that a hybrid MBR names.
void undelete_class::addPlacesOfTables(const stddisk& disk) {
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  if (!asRead.gpt()) return;
  std::set<std::uint64_t> lost, besideGpt;
  for (const GptSlot& slot : asRead.gpt()->table->slots) {
    if (!slot.inUse || slot.first <= next_) continue;
    if (slot.type == Fdisk::GptType::lostLdmData) {
      closeLook_.addStart(slot.first);
    } else if (asRead.state.origin == TableOrigin::planned) {
      lost.insert(slot.first);
    }
  }
  // What lies behind the start of those may be files.
  for (const SectorRange& place : partitionsBesideGpt(disk)) {
    if (place.first > next_) besideGpt.insert(place.first);
  }
  boundaries_.push_back(std::make_unique<NamedSearchBoundary>(std::move(lost), true));
  boundaries_.push_back(std::make_unique<NamedSearchBoundary>(std::move(besideGpt), false));
}

std::optional<undelete_class::Candidate> undelete_class::findCandidate(std::uint64_t untilMillis) {
  const SearchRegion& region = regions[region_];
  const std::uint64_t end = region.first + region.count;
  stddisk* disk = selectDisk(region.disk);
  if (!disk || lostDisks_.contains(region.disk)) {
    lostDisks_.insert(region.disk);
    next_ = end;
    return std::nullopt;
  }
  const StoppableReads reads(disk, stopRequested_);

  std::optional<Candidate> candidate;
  const auto unreadableSectors = [&] { return state_.unreadableSectors + closeLook_.unreadableSectors(); };
  const std::uint64_t unreadableBefore = unreadableSectors(), damagedBefore = damagedSectors(disk);
  const std::size_t notesBefore = state_.notes->size();
  if (!hasSeenOutside_) lookOutside(*disk);
  // What is noted must be weighed first: its end is a place to look at closely.
  while (!candidate && state_.notes->size() == notesBefore && next_ < end && !state_.isCanceled() &&
         Common::steadyTimeMillis() < untilMillis) {
    const std::uint64_t usualPlace = nextPlace(boundaries_);
    if (method == quick && closeLook_.isDue(*disk, usualPlace)) {
      if (const std::optional<std::uint64_t> place = closeLook_.nextCandidate(*disk, usualPlace))
        candidate = Candidate{*place, true};
      continue;
    }
    next_ = std::min(usualPlace, end);
    if (next_ == end) break;
    const bool isUsual = std::ranges::any_of(
        boundaries_, [&](const auto& boundary) { return boundary->sector == next_ && boundary->isUsual(); });
    const std::uint64_t last = method == quick ? next_ : std::min(end, next_ + bytesPerRead / disk->sectorSize()) - 1;
    const std::optional<std::uint64_t> place = resizer::nextCandidate(*disk, next_, last, state_);
    if (state_.isCanceled()) break;  // the same places have their turn when the search goes on
    next_ = place.value_or(last) + 1;
    passPlace(boundaries_, next_ - 1);
    closeLook_.pass(next_);
    if (place) candidate = Candidate{*place, !isUsual};
  }
  const std::uint64_t unreadable = unreadableSectors() - unreadableBefore;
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
  const std::uint64_t until = Common::steadyTimeMillis() + longestReset;
  while (!state_.isCanceled() && !isAnswering(disk)) {
    if (Common::steadyTimeMillis() > until) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  return true;
}

void undelete_class::lookOutside(stddisk& disk) {
  if (isFirstOfDisk()) {
    for (const FoundPartition& covered : lookOutsideRegions(disk, regions, finds, state_)) add(covered);
  }
  lookAtEnds(disk, regions[region_], state_);
  hasSeenOutside_ = !state_.isCanceled();
}

/// A copy of a boot sector or a superblock leads to no folders. A volume that was moved a little has its own.
bool undelete_class::isCopy(const FoundPartition& found) const {
  const bool isVolume = !found.hasLostFolders && found.details->error.code() != resizer::ErrorCode::corruptStructure;
  return !isVolume && std::ranges::any_of(finds, [&](const FoundPartition& earlier) {
    return earlier.disk == found.disk && !earlier.isHidden && found.start - earlier.start < earlier.length &&
           found.isSameVolume(earlier);
  });
}

static resizer::ForeignNotes::Volume makeDynamicVolume(std::uint64_t start, std::uint64_t count) {
  return {start, count, start, Common::toUtf8(catalogueTexts[Text::kindDynamicVolume])};
}

/// The first piece of a spanned or striped volume begins like all of it. As a partition it would lie over its
/// neighbours.
static bool noteAsPieceOfDynamicVolume(stddisk& disk, const FoundPartition& found, resizer::ForeignNotes& notes) {
  const std::uint64_t slack = (1 << 20) / disk.sectorSize();  // a file system ends with its last whole cluster
  for (const Fdisk::Ldm::VolumePiece& piece : Fdisk::Ldm::findVolumePieces(disk)) {
    if (piece.start != found.start || piece.volumeSize - found.volumeLength > slack) continue;
    notes.volumes.push_back(makeDynamicVolume(piece.start, std::min(piece.count, disk.lastSector() + 1 - piece.start)));
    return true;
  }
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  const bool isRefuted = isGptRefuted(disk, layoutAsRead);
  const std::uint64_t end = isRefuted ? 0 : endOfRoomForDynamicVolume(asRead, found);
  if (end == 0 || found.volumeEnd() <= end) return false;
  notes.volumes.push_back(makeDynamicVolume(found.start, end - found.start));
  return true;
}

/// Nor does the rest of such a volume lie on a larger disk that this one was copied from.
static void shortenToPieces(stddisk& disk, std::vector<resizer::ForeignNotes::Volume>& volumes) {
  using Fdisk::Ldm::VolumePiece;
  const auto isCutOff = [](const auto& volume) { return volume.obstacle == resizer::ForeignNotes::Obstacle::diskEnd; };
  if (std::ranges::none_of(volumes, isCutOff)) return;
  const std::vector<VolumePiece> pieces = Fdisk::Ldm::findVolumePieces(disk);
  for (resizer::ForeignNotes::Volume& volume : volumes) {
    const auto isPiece = [&](const VolumePiece& p) { return p.start == volume.start && p.volumeSize > volume.length; };
    const auto piece = std::ranges::find_if(pieces, isPiece);
    if (isCutOff(volume) && piece != pieces.end())
      volume = makeDynamicVolume(piece->start, std::min(piece->count, volume.length));
  }
}

void undelete_class::probe(Candidate candidate) {
  const std::uint64_t place = candidate.place;
  stddisk* disk = selectDisk(regions[region_].disk);
  const std::optional<FoundPartition> found = disk ? probePlace(*disk, regions[region_], place) : std::nullopt;
  if (!found || isCopy(*found) || noteAsPieceOfDynamicVolume(*disk, *found, *state_.notes)) return;
  const auto isSame = [&](const FoundPartition& other) {
    return other.disk == found->disk && !other.isHidden && other.isSameVolume(*found);
  };
  // A file in one that is certain, or what swapping has left, would only raise a question. What lies in any other may
  // be newer than that, and one that a hybrid MBR names has raised it already.
  const auto isAround = [&](const FoundPartition& other) {
    const bool isSwapArea = !other.hasLostFolders && other.details->fileSystem == resizer::FSType::linuxSwap;
    return other.disk == found->disk && (other.isCertain() || isSwapArea) && place > other.start &&
           place < other.volumeEnd() && std::ranges::count(other.rivals, place, &SectorRange::first) == 0;
  };
  if (candidate.isCloselySeen && std::ranges::any_of(finds, isAround) && std::ranges::none_of(finds, isSame)) {
    metInFinds_.push_back(*found);
    return;
  }
  const auto show = [&](const FoundPartition& find) {
    lookAround(*disk, find, *state_.notes);
    add(find);
  };
  show(*found);
  for (const FoundPartition& other : metInFinds_) {
    if (isSame(other)) show(other);
  }
  std::erase_if(metInFinds_, isSame);
}

void undelete_class::add(const FoundPartition& found) {
  finds.push_back(found);
  if (found.isHidden) return;
  closeLook_.addStart(found.start + 1);
  closeLook_.addStart(found.volumeEnd());
}

void undelete_class::weigh(std::uint64_t number) {
  stddisk* disk = selectDisk(number);
  if (!disk) return;
  std::erase_if(foreignVolumes, [&](const ForeignVolume& volume) { return volume.disk == number; });
  shortenToPieces(*disk, notes_[number].volumes);
  for (const ForeignVolume& volume : weighFinds(*disk, regions, notes_[number], finds)) {
    foreignVolumes.push_back(volume);
    if (volume.tellsLength) closeLook_.addStart(volume.start + volume.length);
  }
  // What the search hasn't come to may reach the disk's end, where a GPT would put its second copy.
  const bool isSearched = std::none_of(regions.begin() + static_cast<std::ptrdiff_t>(region_), regions.end(),
                                       [&](const SearchRegion& region) { return region.disk == number; });
  if (!isSearched) disk->lostVolumes.push_back({disk->lastSector() + 1, 0, LostVolume::overwritten});
}

bool undelete_class::searchStep() {
  if (!active_) return false;
  const Probing probing;
  const std::uint64_t until = Common::steadyTimeMillis() + millisPerStep;
  for (unsigned probes = 0; probes < probesPerStep && Common::steadyTimeMillis() < until && stopRequested_ == 0;) {
    if (region_ >= regions.size()) {
      finish();
      return false;
    }
    const std::uint64_t before = next_;
    const std::size_t findsBefore = finds.size(), notesBefore = state_.notes->size();
    if (const std::optional<Candidate> candidate = findCandidate(until)) {
      probe(*candidate);
      ++probes;
    }
    if (finds.size() != findsBefore || state_.notes->size() != notesBefore) weigh(regions[region_].disk);
    for (std::size_t i = findsBefore; i < finds.size(); ++i) onFound(finds[i]);
    done_ += next_ - before;
    if (next_ < regions[region_].first + regions[region_].count) continue;
    const std::uint64_t disk = regions[region_].disk;
    const bool isLastOfDisk = region_ + 1 == regions.size() || regions[region_ + 1].disk != disk;
    stddisk* searched = isLastOfDisk && !lostDisks_.contains(disk) ? selectDisk(disk) : nullptr;
    if (searched && method == quick) {
      const StoppableReads reads(searched, stopRequested_);
      lookForRaidsAtEnds(*searched, finds, state_);
    }
    if (stopRequested_ == 0) setupRegion(region_ + 1);  // else the ends have their turn when the search goes on
    weigh(disk);
  }
  return stopRequested_ == 0;
}
