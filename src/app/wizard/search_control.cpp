/*
 * Keeps the window's copy of the search's state and changes the search through jobs. News come in
 * by takeNews() or as the answer of a job, and their serial decides which is later. The times of
 * start and stop are kept here too, so that a pause doesn't count as time spent searching.
 */
#include "app/wizard/search_control.h"

#include "app/recovery/recovery_queue.h"
#include "app/wizard/recovery_texts.h"
#include "common/steady_time.h"
#include "gui/frame/fx_quorvex_app.h"
#include "texts/dialogs.h"
#include "texts/recovery.h"

SearchControl::SearchControl(FXQuorvexApp& app, std::function<void()> tell)
    : app_(app),
      tell_(std::move(tell)),
      search_(WizardSearch::create(app, [this](const SearchNews& news) { takeNews(news); })) {}

void SearchControl::takeNews(const SearchNews& news) {
  // News wait in the event queue, and the answer of a later job may have passed them.
  if (news.serial < news_.serial) return;
  // This overwrites the share as well, with the one from when the news were made.
  news_ = news;
  readProgress();  // the search has gone on since, and the bar never goes back
  tell_();
}

Common::WString SearchControl::describeProgress() const {
  const std::uint64_t lastStep = search_->getLastStep();  // before now: the search goes on
  const std::uint64_t now = Common::steadyTimeMillis();
  return ::describeProgress(news_.share, now - began_, now - lastStep);
}

void SearchControl::start(undelete_class::Method method, std::vector<SearchRegion> regions) {
  // The serial is carried over since WizardSearch goes on counting. From zero, news older than
  // those already taken would pass as new.
  news_ = {.serial = news_.serial, .method = method, .progress = SearchNews::running};
  began_ = Common::steadyTimeMillis();
  search_->start(method, std::move(regions));
}

bool SearchControl::stop() {
  search_->requestStop();
  const auto news = app_.runEngineJob<SearchNews>(
      catalogueTexts[Text::readingDisks],
      [search = search_] {
        // The job holds its own reference to the search. Stopping and reading happen in one job,
        // so the news show the stopped state.
        search->stop();
        return search->getNews();
      },
      true);
  if (!news) {
    search_->goOn();
    return false;
  }
  news_ = *news;
  stopped_ = Common::steadyTimeMillis();
  return true;
}

void SearchControl::goOn() {
  if (news_.progress != SearchNews::stopped) return;
  news_.progress = SearchNews::running;
  // Moves the start by the length of the pause. Began at 1000, stopped at 5000, going on at 9000:
  // it becomes 5000, and 4000 have passed, as when it stopped.
  began_ += Common::steadyTimeMillis() - stopped_;
  search_->goOn();
}

void SearchControl::discardFinds() {
  // Comes first, because its answer brings the finds back into news_. Finished then keeps goOn()
  // from doing anything.
  queueOnly({});
  news_.finds.clear();
  news_.progress = SearchNews::finished;
}

void SearchControl::forget() {
  news_ = {.serial = news_.serial};
  app_.runEngineJob({}, [search = search_] { search->unlockDisks(); });
}

void SearchControl::end() {
  search_->requestStop();
  // From here on the window hears nothing more, though the job below is still to come.
  search_->forget();
  app_.runEngineJob({}, [search = search_] {
    search->stop();
    unqueueChosenPartitions(search->finds);
  });
}

// What is to be restored

std::set<DiskPlace> SearchControl::getQueuedPlaces() const {
  std::set<DiskPlace> places;
  for (const FoundPartition& find : news_.finds) {
    if (find.state == FoundPartition::queued) places.insert({find.disk, find.start});
  }
  return places;
}

void SearchControl::changeFinds(const std::function<void(WizardSearch&)>& change) {
  const auto news = app_.runEngineJob<SearchNews>(
      catalogueTexts[Text::checkingWhatFits],
      [search = search_, change] {
        change(*search);
        return search->getNews();
      },
      false);
  // News that arrived meanwhile may be later than this answer. tell_ isn't called, since the
  // caller asked for the change.
  if (news && news->serial > news_.serial) news_ = *news;
}

bool SearchControl::queueCertainFinds() {
  // Shared with the job, so it doesn't depend on this function's stack. It stays false unless the
  // job says otherwise.
  const auto fitTogether = std::make_shared<bool>(false);
  changeFinds([fitTogether](WizardSearch& search) { *fitTogether = queueChosenPartitions(search.finds); });
  return *fitTogether;
}

void SearchControl::queueOnly(const std::set<DiskPlace>& places) {
  changeFinds([places](WizardSearch& search) { search.queueOnly(places); });
}
