// The search as the wizard runs it: on the engine's thread, with news for the window.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "app/recovery/undelete_class.h"
#include "app/wizard/recovery_plan.h"

class FXQuorvexApp;

/// What the window shows of a search.
struct SearchNews {
  enum Progress { running, stopped, finished };

  std::size_t countQueued() const;
  bool hasCertainFinds() const;
  /// Those that come back if the user ticks them.
  bool hasUncertainFinds() const;
  /// Others are only shown: they lie under a partition.
  bool hasRestorableFinds() const { return hasCertainFinds() || hasUncertainFinds(); }
  /// Takes out those that only a reserved partition or a full table keeps off. The user can delete what is in the way.
  std::vector<FoundPartition> takeBlockedFinds();
  /// Whether there are only such finds. No other search helps then.
  bool hasOnlyBlockedFinds() const;
  /// Whether the table has no room for any that the user has ticked.
  bool isTableFull() const;

  /// What a lost GPT names besides all that is queued: it comes back as a whole.
  struct OldEntry {
    std::uint64_t disk, first, end;
    std::uint32_t sectorSize;
    Common::WString diskName;

    /// Whether it was the volume's partition: a shorter one is of another time.
    bool holds(const FoundPartition& find) const {
      return disk == find.disk && first == find.start && end >= find.volumeEnd();
    }
    bool holds(const ForeignVolume& volume) const {
      return disk == volume.disk && first == volume.start && (!volume.tellsLength || end >= first + volume.length);
    }
  };
  /// Of a find, or a foreign volume.
  bool comesBackWithTable(const auto& volume) const {
    return std::ranges::any_of(oldEntries, [&](const OldEntry& entry) { return entry.holds(volume); });
  }

  std::uint64_t serial = 0;  // later news have higher ones
  undelete_class::Method method = undelete_class::quick;
  Progress progress = finished;
  double share = 0;                   // of the work done
  std::vector<SearchRegion> regions;  // without their locks
  std::vector<FoundPartition> finds;  // without swap files
  std::vector<ForeignVolume> foreignVolumes;
  std::vector<OldEntry> oldEntries;
  std::uint64_t unreadableBytes = 0;
  std::vector<Common::WString> lostDisks;  // by name: they don't answer any more
};

class WizardSearch : public undelete_class, public std::enable_shared_from_this<WizardSearch> {
 public:
  /// Tells the window the news, on the GUI thread and never more often than the eye follows. A window that is slower
  /// gets only the latest. Whoever has the search last, it ends on the engine's thread: the locks of its disks belong
  /// there.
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
  void stop();
  /// Other programs, and the desktop, may have the disks again.
  void unlockDisks();
  /// Queues exactly these, as far as they fit together.
  void queueOnly(const std::set<DiskPlace>& places);
  SearchNews getNews();
  /// What the queue makes of the names of partitions that were there already.
  std::vector<Renaming> getRenamings() const { return findRenamings(namesBefore_); }
  /// Besides those that were found: a lost one may still have an entry, without its type.
  bool hadPartitions() const;

 private:
  WizardSearch(FXQuorvexApp& app, std::function<void(const SearchNews&)> tell) : app_(app), tell_(std::move(tell)) {}
  void onFinished() override;
  void step();
  void post();
  void sendNews();
  void tellNews();

  FXQuorvexApp& app_;
  std::function<void(const SearchNews&)> tell_;  // GUI thread
  std::uint64_t serial_ = 0;
  std::atomic<std::uint64_t> lastNews_{0};  // when they were sent, or the window was done with them
  std::mutex newsLock_;
  std::optional<SearchNews> waitingNews_;  // for the window
  bool wasStopped_ = false;
  PartitionNames namesBefore_;
  std::map<std::uint64_t, Common::WString> diskNames_;  // a disk that is gone has none
  std::atomic<double> share_{0};
  std::atomic<std::uint64_t> lastStep_{0};  // when it ended
};
