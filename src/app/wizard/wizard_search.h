// The search as the wizard runs it: on the engine's thread, with news for the window.
#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "app/recovery/undelete_class.h"

class FXQuorvexApp;

/// What the window shows of a search.
struct SearchNews {
  std::vector<FoundPartition> finds;
  double share = 0;  // of the work done
  std::uint64_t unreadableBytes = 0;
  std::vector<Common::WString> lostDisks;  // by name: they don't answer any more
  bool active = false;
};

class WizardSearch : public undelete_class, public std::enable_shared_from_this<WizardSearch> {
 public:
  /// Tells the window the news, on the GUI thread and never more often than the eye follows. Whoever has the search
  /// last, it ends on the engine's thread: the locks of its disks belong there.
  static std::shared_ptr<WizardSearch> create(FXQuorvexApp& app, std::function<void(const SearchNews&)> tell);

  // On the GUI thread; each returns at once
  void start(Method how, std::vector<SearchRegion> where);
  void goOn();
  /// No more news after it.
  void forget() { tell_ = nullptr; }
  // On any thread, also while the disk keeps a step waiting
  double getShare() const { return share_; }
  std::uint64_t getLastStep() const { return lastStep_; }

  // On the engine's thread
  SearchNews getNews() const;

 private:
  WizardSearch(FXQuorvexApp& app, std::function<void(const SearchNews&)> tell) : app_(app), tell_(std::move(tell)) {}
  void step();
  void post();
  void sendNews();

  FXQuorvexApp& app_;
  std::function<void(const SearchNews&)> tell_;  // GUI thread
  std::uint64_t lastNews_ = 0;
  std::atomic<double> share_{0};
  std::atomic<std::uint64_t> lastStep_{0};  // when it ended
};
