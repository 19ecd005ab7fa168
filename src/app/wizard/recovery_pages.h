// The pages of the recovery wizard: what they are made of, and how they are filled. recover_wizard leads through them.
#pragma once

#include <map>
#include <set>

#include "app/disks/fxq_lu_browser.h"
#include "app/wizard/wizard_search.h"
#include "gui/wizard/fxq_wizard_dialog.h"

class FXQWizardBaseItem;
class FXQWizardDeletedPartitionList;
class FXQWizardProgressBar;
class FXQWizardSwitcher;
class FXQWizardTextView;

struct RecoveryPageIds {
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
};

class RecoveryPages : RecoveryPageIds {
 public:
  enum Mode : std::uint32_t { automatic = 14, manual = 15 };

  /// Adds them to the wizard.
  RecoveryPages(FXQWizardDialog& wizard, FXIcon* welcomePicture);

  // What the user has chosen on them
  std::uint32_t searchChoice = automatic;
  std::uint32_t method = undelete_class::quick;
  /// By disk and start.
  std::vector<SearchRegion> chosenRegions() const;
  std::set<DiskPlace> tickedFinds() const;

  /// Whether the finds have check boxes.
  void setTicking(bool ticking);
  bool isTicking() const;
  /// While the search page is shown. The queued ones are ticked.
  void showFinds(const SearchNews& news);
  void showProgress(double share, const Common::WString& text);
  void showRegions();
  /// Reads the disks as they will be. Null when the user gave up waiting.
  const LuProcessor::Computer* showResult(const SearchNews& news);
  /// The part of a page that depends on the disks. Mark-up.
  void setNotes(Page page, const Common::WString& notes);
  /// The first texts of the end pages: what the search has led to.
  void setEndTexts(const SearchNews& news);
  /// The summary stays in view behind the commit, and mustn't say any more that nothing was written.
  void setUntouched(bool untouched);

 private:
  struct Banner {
    TextId title, subtitle;
  };
  struct Choice {
    std::uint32_t value;
    TextId name, description;
  };
  void add(Page id, std::unique_ptr<FXQWizardBaseItem> content, Banner banner);
  void addFullColour(Page id, std::unique_ptr<FXQWizardBaseItem> content, std::uint32_t flags);
  void addChoices(Page id, Banner banner, TextId question, std::uint32_t& value, std::initializer_list<Choice> choices);
  FXQWizardTextView* addEnd(Page id, TextId text);
  void addNotes(Page id, FXQWizardBaseItem& content);
  void addWelcome(FXIcon* picture);
  void addSearch();
  void addResult();
  void addRegions();
  void addConflict();
  void addSummary();

  FXQWizardDialog& wizard_;
  std::map<Page, FXQWizardTextView*> notes_;
  FXQWizardTextView *status_ = nullptr, *progressText_ = nullptr, *advice_ = nullptr, *untouched_ = nullptr;
  FXQWizardTextView *stoppedText_ = nullptr, *completeNothingText_ = nullptr, *manualNothingText_ = nullptr;
  FXQWizardSwitcher* progress_ = nullptr;
  FXQWizardProgressBar* bar_ = nullptr;
  FXQWizardDeletedPartitionList* list_ = nullptr;
  const Processor::CountedPtr<FXQLuBrowser> regionDisks_ = Processor::makeCounted<FXQLuBrowser>();
  const Processor::CountedPtr<FXQLuBrowser> resultDisks_ = Processor::makeCounted<FXQLuBrowser>();
};
