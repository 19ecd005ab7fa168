// The search as the window has it: what is known of it, and its finds with what is to become of them. Whatever changes
// them is a job of the engine's thread, for which these functions wait.
#pragma once

#include "app/wizard/wizard_search.h"

class SearchControl {
 public:
  /// Tells the window of news, unless it asked for them itself.
  SearchControl(FXQuorvexApp& app, std::function<void()> tell);
  ~SearchControl() { search_->forget(); }
  SearchControl(const SearchControl&) = delete;
  SearchControl& operator=(const SearchControl&) = delete;

  const SearchNews& getNews() const { return news_; }
  /// For jobs.
  const std::shared_ptr<WizardSearch>& getSearch() const { return search_; }
  /// As mark-up: how much is done, and how long the rest takes.
  Common::WString describeProgress() const;
  /// A damaged place of a disk can keep the search from sending news for minutes.
  void readProgress() { news_.share = search_->getShare(); }

  void start(undelete_class::Method method, std::vector<SearchRegion> regions);
  /// Waits for its end, and takes what it found. False when the user gave up: it goes on then.
  bool stop();
  /// Only if it was stopped.
  void goOn();
  /// Takes back what was queued, and forgets the finds.
  void discardFinds();
  /// As if there had been no search. Others may have the disks again.
  void forget();
  /// For good, and without waiting. Nothing stays queued that the next commit would write.
  void end();

  // What is to be restored
  std::set<DiskPlace> getQueuedPlaces() const;
  /// False when the user has to decide.
  bool queueCertainFinds();
  /// These, as far as they fit together.
  void queueOnly(const std::set<DiskPlace>& places);

 private:
  void takeNews(const SearchNews& news);
  void changeFinds(const std::function<void(WizardSearch&)>& change);

  FXQuorvexApp& app_;
  const std::function<void()> tell_;
  const std::shared_ptr<WizardSearch> search_;
  SearchNews news_;
  std::uint64_t began_ = 0, stopped_ = 0;  // in milliseconds
};
