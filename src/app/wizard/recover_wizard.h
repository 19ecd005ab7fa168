// The recovery wizard: its pages, and what happens on the way from one to the next.
#pragma once

#include <map>
#include <memory>
#include <set>

#include "app/wizard/commit_runner.h"
#include "app/wizard/wizard_search.h"
#include "gui/wizard/fxq_wizard_dialog.h"

class FXQDeletedPartitionList;
class FXQLuBrowser;
class FXQuorvexApp;
class FXQWizardProgressBar;
class FXQWizardSwitcher;
class FXQWizardTextView;
class FXQWizardDeletedPartitionList;

class recover_wizard : public FXQWizardDialog {
  FXDECLARE(recover_wizard)

 public:
  enum Page : int {
    welcomePage = 0,
    nothingToSearchPage = 1,
    modePage = 2,
    searchPage = 3,
    resultPage = 4,
    summaryPage = 5,
    searchAgainPage = 6,
    stoppedPage = 7,
    completeNothingPage = 8,
    conflictPage = 9,
    regionPage = 10,
    methodPage = 11,
    manualNothingPage = 12
  };

  recover_wizard() = default;
  explicit recover_wizard(FXQuorvexApp* app);
  ~recover_wizard() override;

  int getNextPage(int id) override;
  int canEnterPage(int id) override;
  bool canGoBack(int id) override;
  bool canClose() override;
  void onPageEntered(int id) override;
  long onPageCommand(FXObject*, int id, void*) override;
  long onWatch(FXObject*, FXSelector, void*);

 private:
  using Place = std::pair<std::uint64_t, std::uint64_t>;
  enum Mode : std::uint32_t { automatic = 14, manual = 15 };

  // Pages
  void addPages();
  int leaveWelcome();
  int leaveModePage();
  int leaveSearchPage();
  int leaveResultPage();
  void updateNext();
  void showNews(const SearchNews& news);
  void showStatus();
  std::vector<SearchRegion> chosenRegions() const;

  // The engine's work
  /// The free areas; empty when the user gave up. Disks that others hold are left out when the user says so.
  std::optional<std::vector<SearchRegion>> lockRegions();
  void startSearch(undelete_class::Method method, std::vector<SearchRegion> regions);
  /// Waits for the search to end, and takes what it found.
  bool stopSearch();
  bool queueAll();
  void unqueueAll();
  void applyChoice();
  bool commit();
  void showOutcome(const CommitResult& result, bool isWhole);
  std::set<Place> queuedPlaces() const;

  FXQuorvexApp* app_ = nullptr;
  std::shared_ptr<WizardSearch> search_;
  SearchNews news_;
  std::uint64_t searchBegan_ = 0;
  std::uint32_t mode_ = automatic;
  std::uint32_t method_ = undelete_class::quick;
  bool questionOpen_ = false, applying_ = false, committed_ = false;

  FXQWizardTextView *status_ = nullptr, *progressText_ = nullptr, *summary_ = nullptr, *untouched_ = nullptr;
  std::map<int, FXQWizardTextView*> gaps_;  // on the pages that end the program: what couldn't be read
  FXQWizardSwitcher* progress_ = nullptr;
  FXQWizardProgressBar* bar_ = nullptr;
  FXQWizardDeletedPartitionList* list_ = nullptr;
  Processor::CountedPtr<FXQLuBrowser> regionDisks_, resultDisks_;
};
