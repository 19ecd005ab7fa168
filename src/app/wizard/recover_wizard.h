// The recovery wizard: what happens on the way from one of its pages to the next.
#pragma once

#include <optional>

#include "app/wizard/recovery_pages.h"
#include "app/wizard/search_control.h"

class FXQLuApp;

class recover_wizard : public FXQWizardDialog, public RecoveryPageIds {
  FXDECLARE(recover_wizard)

 public:
  recover_wizard() = default;
  /// What isn't given is the program's own.
  explicit recover_wizard(FXQLuApp* app, Common::WStringView title = {}, FXIcon* windowIcon = nullptr,
                          FXIcon* logo = nullptr, FXIcon* welcomePicture = nullptr);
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
  int searchAllDisks(undelete_class::Method method);
  int searchChosenRegions();
  int leaveSearchPage();
  int leaveResultPage();
  int leaveSummary();
  void updateNext();

  // The search
  const SearchNews& news() const { return search_->getNews(); }
  int startSearch(undelete_class::Method method, std::vector<SearchRegion> regions);
  void continueSearch();
  bool discardSearch();
  void showNews();
  void showFinds();
  void showSearchHeading();
  Common::WString omissions(const SearchNews& seen) const;
  Common::WString adviceOnUncertainFinds() const;

  // The choice
  /// An automatic search that ends with uncertain finds gets check boxes, with the certain ones ticked.
  bool offerUncertainFinds();
  void applyTicks();
  int chooseAgain();

  void showResultPage();

  FXQLuApp* app_ = nullptr;
  std::optional<RecoveryPages> pages_;
  std::optional<SearchControl> search_;
  RecoveryPlan plan_;
  Common::WString leftOutDisks_, lockedDisks_;  // a line for each
  int beforeSearch_ = modePage;                 // where Back leads from the search page
  bool hasOffered_ = false, questionOpen_ = false, committed_ = false;
};
