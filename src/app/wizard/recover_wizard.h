// The recovery wizard: what happens on the way from one of its pages to the next.
#pragma once

#include <memory>
#include <optional>

#include "app/wizard/recovery_pages.h"

class FXQLuApp;
struct CommitResult;

class recover_wizard : public FXQWizardDialog, public RecoveryPageIds {
  FXDECLARE(recover_wizard)

 public:
  recover_wizard() = default;
  explicit recover_wizard(FXQLuApp* app);
  ~recover_wizard() override;

  int getNextPage(int id) override;
  int getPrevPage(int id) override;
  bool canGoBack(int id) override;
  bool canClose() override;
  void onPageEntered(int id) override;
  long onPageCommand(FXObject*, int id, void*) override;
  long onWatch(FXObject*, FXSelector, void*);
  long onHelpId(FXObject*, FXSelector, void*);

 private:
  // Next
  int leaveWelcome();
  int askForRights();
  int leaveModePage();
  int leaveSearchPage();
  int leaveResultPage();
  int leaveSummary();
  void updateNext();

  // The search
  /// The free areas; nothing when the user gave up. Disks that others hold are left out when the user says so.
  std::optional<std::vector<SearchRegion>> lockRegions();
  int startSearch(undelete_class::Method method, std::optional<std::vector<SearchRegion>> regions);
  void continueSearch();
  /// Waits for the search to end, and takes what it found.
  bool stopSearch();
  bool discardSearch();
  void takeNews(const SearchNews& news);
  void showNews();

  // The choice
  /// Does something with the finds on the engine's thread, and takes what has become of them.
  void changeFinds(const std::function<void(WizardSearch&)>& change);
  bool queueCertainFinds();
  void unqueueAll();
  /// An automatic search that ends with uncertain finds gets check boxes, with the certain ones ticked.
  bool offerUncertainFinds();
  void applyTicks();
  int chooseAgain();

  // The end
  void showResultPage();
  void showOutcome(const CommitResult& result, const std::vector<Renaming>& renamings);
  Common::WString omissions() const;

  FXQLuApp* app_ = nullptr;
  std::optional<RecoveryPages> pages_;
  std::shared_ptr<WizardSearch> search_;
  SearchNews news_;
  RecoveryPlan plan_;
  Common::WString leftOutDisks_, lockedDisks_;  // a line for each
  int beforeSearch_ = modePage;                 // where Back leads from the search page
  std::uint64_t searchBegan_ = 0, searchStopped_ = 0;
  bool hasOffered_ = false, questionOpen_ = false, committed_ = false;
};
