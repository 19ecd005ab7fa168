/*
 * Runs the search as a chain of short jobs on the engine's thread. start() and goOn() queue the
 * first, and each step queues the next while there is more to do, so that other jobs get in
 * between. News cross to the GUI thread through one slot under newsLock_, where later ones replace
 * those not yet fetched. Share and time of the last step are atomic and can be read without
 * waiting for a job.
 */
#include "app/wizard/wizard_search.h"

#include <algorithm>
#include <utility>

#include "app/recovery/recovery_queue.h"
#include "common/steady_time.h"
#include "engine/model/model.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/partition_name.h"

namespace {

constexpr std::uint64_t newsInterval = 100;  // in milliseconds

}  // namespace

std::size_t SearchNews::countQueued() const {
  return static_cast<std::size_t>(std::ranges::count(finds, FoundPartition::queued, &FoundPartition::state));
}

bool SearchNews::hasCertainFinds() const { return std::ranges::any_of(finds, &FoundPartition::isCertain); }

bool SearchNews::hasUncertainFinds() const {
  return std::ranges::any_of(finds, [](const FoundPartition& find) {
    return !find.isCertain() && find.doubt != FoundPartition::Doubt::overlapsPartition;
  });
}

// Splits the finds in two and keeps their order. Blocked are hidden ones that aren't older, and
// certain ones without rivals that lack room in the table.
std::vector<FoundPartition> SearchNews::takeBlockedFinds() {
  const auto isOutdated = [&](const FoundPartition& find) {
    // Only a queued find can outdate another, so the result depends on what is ticked at the
    // moment.
    return std::ranges::any_of(finds, [&](const FoundPartition& other) {
      return other.state == FoundPartition::queued && find.isOutdatedBy(other);
    });
  };
  std::vector<FoundPartition> blocked, others;
  for (const FoundPartition& find : finds) {
    // What lies in front of an older one under the same reserved partition is of its time.
    const bool isOlder = std::ranges::any_of(finds, [&](const FoundPartition& next) {
      // A find is compared with itself too. A hidden one that is outdated therefore counts as
      // older and stays with the others.
      return next.isHidden && next.disk == find.disk && next.start >= find.start && isOutdated(next);
    });
    const bool isSound = find.isCertain() && find.rivals.empty();
    ((find.isHidden && !isOlder) || (isSound && find.lacksRoom()) ? blocked : others).push_back(find);
  }
  // Not before the loop's end, since the checks above look through the whole list for each find.
  finds = std::move(others);
  return blocked;
}

bool SearchNews::hasOnlyBlockedFinds() const {
  // Works on a copy, because taking the blocked ones out changes the list. Without any finds the
  // answer is false.
  SearchNews others = *this;
  return !others.takeBlockedFinds().empty() && others.finds.empty();
}

bool SearchNews::isTableFull() const {
  return countQueued() == 0 && std::ranges::any_of(finds, &FoundPartition::lacksRoom);
}

std::shared_ptr<WizardSearch> WizardSearch::create(FXQuorvexApp& app, std::function<void(const SearchNews&)> tell) {
  // The deleter doesn't delete but hands the pointer to a job, which drops it on the engine's
  // thread. The app must therefore outlive the last reference.
  return {new WizardSearch(app, std::move(tell)),
          [&app](WizardSearch* search) { app.runEngineJob({}, [last = std::shared_ptr<WizardSearch>(search)] {}); }};
}

void WizardSearch::start(Method how, std::vector<SearchRegion> where) {
  // Set here and not in the job, so the window doesn't see the values of the last search while the
  // job waits its turn.
  share_ = 0;
  lastStep_ = Common::steadyTimeMillis();
  app_.runEngineJob({}, [self = shared_from_this(), how, where = std::move(where)]() mutable {
    self->method = how;
    self->regions = std::move(where);
    self->wasStopped_ = false;
    self->namesBefore_ = readPartitionNames();
    for (const SearchRegion& region : self->regions) {
      const auto number = static_cast<std::uint32_t>(region.disk);
      // A disk that answers gets its name anew. For one that is gone the old name stays, as
      // emplace() doesn't overwrite.
      if (findDiskByNumber(number)) self->diskNames_.erase(region.disk);
      self->diskNames_.emplace(region.disk, LuProcessor::getDiskName(number).toWString());
    }
    self->startSearch();
    self->sendNews();
    self->post();
  });
}

void WizardSearch::goOn() {
  lastStep_ = Common::steadyTimeMillis();
  app_.runEngineJob({}, [self = shared_from_this()] {
    self->wasStopped_ = false;
    self->continueSearch();
    self->post();
  });
}

void WizardSearch::stop() {
  // Has to be asked before stopSearch(). A search that had already finished isn't marked as
  // stopped, and a second call keeps the mark.
  wasStopped_ |= isActive();
  stopSearch();
}

void WizardSearch::unlockDisks() {
  for (SearchRegion& region : regions) region.lock.reset();
}

/// Another program has made the partition since the search.
static void nameInFindsUnder(const DiskPlace& place, const Common::WString& name, std::vector<FoundPartition>& finds) {
  const holder* partition = findDiskByNumber(static_cast<std::uint32_t>(place.first))->holders.head;
  while (partition && !(partition->isPartition() && partition->first == place.second)) partition = partition->link.next;
  for (FoundPartition& find : finds) {
    // Two ranges overlap when each starts before the other ends. A partition of 50 sectors from
    // 100 ends at 150: a find from 120 to 180 is under it, one that starts at 150 is not.
    const bool isUnder = partition && find.disk == place.first && find.start < partition->first + partition->count &&
                         partition->first < find.volumeEnd();
    if (isUnder && find.isCertain() && find.rivals.empty()) find.liesIn = name;
  }
}

void WizardSearch::queueOnly(const std::set<DiskPlace>& places) {
  // Starts from nothing queued, so places is the whole choice and no addition to the former one.
  unqueueChosenPartitions(finds);
  const PartitionNames before = std::exchange(namesBefore_, readPartitionNames());  // a table may have been read anew
  for (const auto& [place, name] : namesBefore_) {
    if (!before.contains(place)) nameInFindsUnder(place, name, finds);
  }
  // Returns only now, so that the names are brought up to date even when nothing is to be queued.
  if (places.empty()) return;
  applyChosenPartitions(finds, [&](const FoundPartition& find) { return places.contains({find.disk, find.start}); });
}

bool WizardSearch::hadPartitions() const {
  const auto isFind = [&](const DiskPlace& place) {
    return std::ranges::any_of(finds, [&](const auto& find) { return place == DiskPlace(find.disk, find.start); });
  };
  // True if some partition known before starts where no find does. Without any partitions it is
  // false.
  return !std::ranges::all_of(namesBefore_, isFind, &PartitionNames::value_type::first);
}

// What was ticked before the end is queued anew: what was met since may speak for another table.
void WizardSearch::onFinished() {
  applyChosenPartitions(finds, [](const FoundPartition&) { return false; });
}

void WizardSearch::post() {
  app_.runEngineJob({}, [self = shared_from_this()] { self->step(); });
}

// One step of the search, behind which everything else has its turn.
void WizardSearch::step() {
  // The number of finds before the step tells afterwards whether it met a new one.
  const std::size_t before = finds.size();
  const bool more = searchStep();
  const std::uint64_t total = totalSectors();
  // Without any sectors to search the work counts as done, which also avoids dividing by zero.
  share_ = total ? static_cast<double>(searchedSectors()) / static_cast<double>(total) : 1;
  lastStep_ = Common::steadyTimeMillis();
  // Before the news are sent, so that they show a new find with its conflicts.
  if (finds.size() != before) markConflicts(finds);
  // New finds and the end are told at once. Mere progress waits until the interval is over.
  if (finds.size() != before || !more || Common::steadyTimeMillis() - lastNews_ >= newsInterval) sendNews();
  if (more) post();
}

SearchNews WizardSearch::getNews() {
  // Every call takes a new serial, whether the news are sent or returned by a job, so the two
  // kinds can be put in order.
  SearchNews news{.serial = ++serial_,
                  .method = method,
                  .progress = isActive()    ? SearchNews::running
                              : wasStopped_ ? SearchNews::stopped
                                            : SearchNews::finished,
                  .share = share_,
                  .finds = finds,
                  .foreignVolumes = foreignVolumes,
                  .unreadableBytes = unreadableBytes()};
  // Removed from the copy alone; the search keeps its swap files.
  std::erase_if(news.finds, [](const FoundPartition& find) { return find.isSwapFile; });
  // The null stands in place of the lock: a copy of the news must not hold a disk.
  for (const SearchRegion& region : regions) news.regions.push_back({region.disk, region.first, region.count, nullptr});
  for (const auto& [disk, name] : diskNames_) {
    for (const auto& [first, end] : findOldEntries(disk)) {
      news.oldEntries.push_back(
          {disk, first, end, findDiskByNumber(static_cast<std::uint32_t>(disk))->sectorSize(), name});
    }
  }
  for (const std::uint64_t disk : lostDisks()) news.lostDisks.push_back(diskNames_.at(disk));
  return news;
}

void WizardSearch::sendNews() {
  lastNews_ = Common::steadyTimeMillis();
  std::optional<SearchNews> news = getNews();
  {
    const std::lock_guard lock(newsLock_);
    waitingNews_.swap(news);
  }
  // After the swap, news holds what was waiting. If that was nothing, no call is under way and one
  // is posted. Three sendings before the window reacts make one call, which finds the third.
  if (!news) app_.postCall([self = shared_from_this()] { self->tellNews(); });
}

// On the GUI thread
void WizardSearch::tellNews() {
  std::optional<SearchNews> news;
  {
    const std::lock_guard lock(newsLock_);
    // Empties the slot, so the next sendNews() posts a call again. The window is told after the
    // lock is released and doesn't hold up the engine's thread meanwhile.
    waitingNews_.swap(news);
  }
  if (tell_) tell_(*news);
  lastNews_ = Common::steadyTimeMillis();  // a window that is always busy with them hears no click
}
