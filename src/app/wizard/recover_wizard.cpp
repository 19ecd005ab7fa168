#include "app/wizard/recover_wizard.h"

#include <atomic>
#include <thread>

#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"
#include "app/recovery/recovery_queue.h"
#include "app/wizard/help_file.h"
#include "app/wizard/opened_disks.h"
#include "app/wizard/recovery_texts.h"
#include "app/wizard/rights.h"
#include "common/escape_markup.h"
#include "common/threads.h"
#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/wizard/fxq_wizard_button.h"
#include "operations/partition_name.h"
#include "platform/windows/layer.h"
#include "texts/dialogs.h"
#include "texts/engine_errors.h"
#include "texts/recovery.h"

using Common::WString;
using Box = FXQMessageBox;

constexpr FXMapEntry recoverMap[] = {
    fxMap<&recover_wizard::onWatch>(SEL_TIMEOUT, 0),
    fxMap<&recover_wizard::onHelpId>(SEL_COMMAND, ID_HELP_ID),
};
FXIMPLEMENT(recover_wizard, FXQWizardDialog, recoverMap)

namespace {

constexpr std::uint32_t wizardOptions = DECOR_TITLE | DECOR_CLOSE | DECOR_MINIMIZE | DECOR_BORDER | DECOR_SHRINKABLE |
                                        DECOR_STRETCHABLE | WIZARD_HELP | WIZARD_BACK | WIZARD_NEXT | WIZARD_CANCEL;
constexpr std::uint32_t helpTopic = 7673;
constexpr unsigned watchInterval = 1000;

/// The frame makes its Help button only if there is help by then.
FXQuorvexApp* withHelp(FXQuorvexApp* app) {
  if (const WString file = findHelpFile(); !file.empty()) app->setHelp(file);
  return app;
}

/// Nothing when the user gave up waiting.
template <class Job>
auto readDisks(FXQuorvexApp& app, Job job) {
  return app.runEngineJob<decltype(job())>(catalogueTexts[Text::readingDisks], std::move(job), true);
}

struct LockedRegions {
  std::vector<SearchRegion> regions;
  WString otherDisks;  // a line for each that another program holds
};

LockedRegions collectLockedRegions() {
  std::vector<LockedDisk> disks;
  LockedRegions locked{collectSearchRegions(&disks), {}};
  for (const LockedDisk& disk : disks) {
    const WString program = disk.program.empty() ? WString(catalogueTexts[Text::anotherProgram]) : disk.program;
    const WString name = LuProcessor::getDiskName(static_cast<std::uint32_t>(disk.disk)).toWString();
    if (!locked.otherDisks.empty()) locked.otherDisks += u'\n';
    locked.otherDisks += fillText(Text::diskInUse, escapeMarkup(name), escapeMarkup(program));
  }
  return locked;
}

std::set<DiskPlace> queuedPlaces(const SearchNews& news) {
  std::set<DiskPlace> places;
  for (const FoundPartition& find : news.finds) {
    if (find.state == FoundPartition::queued) places.insert({find.disk, find.start});
  }
  return places;
}

std::set<std::uint64_t> queuedDisks(const SearchNews& news) {
  std::set<std::uint64_t> disks;
  for (const DiskPlace& place : queuedPlaces(news)) disks.insert(place.first);
  return disks;
}

}  // namespace

recover_wizard::recover_wizard(FXQLuApp* app)
    : FXQWizardDialog(withHelp(app), catalogueTexts[Text::wizardTitle], app->loadIcon("quorvex"), wizardOptions),
      app_(app),
      pages_(std::in_place, *this),
      search_(WizardSearch::create(*app, [this](const SearchNews& news) { takeNews(news); })) {
  setIcon(app->loadIcon("salvadex"));
}

recover_wizard::~recover_wizard() {
  if (search_) search_->forget();
}

long recover_wizard::onHelpId(FXObject*, FXSelector, void* data) {
  *static_cast<std::uint32_t*>(data) = helpTopic;
  return 1;
}

// Forwards

int recover_wizard::getNextPage(int id) {
  switch (id) {
    case noPage:
      return welcomePage;
    case welcomePage:
      return needsRights() ? askForRights() : leaveWelcome();
    case modePage:
      return leaveModePage();
    case regionPage:
      pages_->method = undelete_class::quick;
      return methodPage;
    case methodPage:
      return startSearch(static_cast<undelete_class::Method>(pages_->method), pages_->chosenRegions());
    case searchPage:
      return leaveSearchPage();
    case searchAgainPage:
      if (pages_->method == undelete_class::quick) return stoppedPage;
      return startSearch(undelete_class::complete, std::nullopt);
    case conflictPage:
      unqueueAll();
      beforeSearch_ = conflictPage;
      pages_->setTicking(true);
      continueSearch();
      return searchPage;
    case resultPage:
      return leaveResultPage();
    case summaryPage:
      return leaveSummary();
    default:
      return END;
  }
}

int recover_wizard::askForRights() {
  hide();
  std::optional<int> code;
  std::atomic<bool> answered = false;
  std::thread question([&] {
    code = runWithRights();
    answered = true;
    app_->wakeEventLoop();
  });
  while (!answered) app_->runOneEvent();
  question.join();
  if (code) {
    app_->exit(*code);
    return END;
  }
  show(PLACEMENT_SCREEN);
  return STAY;
}

int recover_wizard::leaveWelcome() {
  while (true) {
    const std::optional<OpenedDisks> opened = readDisks(*app_, openDisks);
    if (!opened) return STAY;
    if (!opened->problem.empty()) {
      Box::show({.owner = this, .flags = Box::kindError, .text = opened->problem, .buttons = Box::buttonOk});
      return STAY;
    }
    leftOutDisks_ = opened->leftOut;
    const int next = opened->hasFreeSpace ? modePage : nothingToSearchPage;
    if (leftOutDisks_.empty()) return next;
    const std::uint32_t answer = Box::show({.owner = this,
                                            .flags = Box::kindWarning,
                                            .text = fillText(Text::someDisksLeftOut, leftOutDisks_),
                                            .buttons = Box::buttonGoOn | Box::buttonTryAgain});
    if (answer & Box::buttonGoOn) return next;
    if (!(answer & Box::buttonTryAgain)) return STAY;
  }
}

int recover_wizard::leaveModePage() {
  if (pages_->searchChoice == RecoveryPages::manual) return regionPage;
  std::optional<std::vector<SearchRegion>> regions = lockRegions();
  if (!regions) return STAY;
  if (regions->empty()) return nothingToSearchPage;
  return startSearch(undelete_class::quick, std::move(regions));
}

int recover_wizard::leaveSearchPage() {
  if (!stopSearch() || offerUncertainFinds()) return STAY;
  if (!pages_->isTicking() && news_.hasCertainFinds() && !queueCertainFinds()) return conflictPage;
  if (news_.countQueued()) return resultPage;
  const bool isManual = pages_->searchChoice == RecoveryPages::manual;
  if (isManual || news_.progress == SearchNews::stopped) return manualNothingPage;
  if (news_.method == undelete_class::complete) return completeNothingPage;
  pages_->method = undelete_class::complete;
  return searchAgainPage;
}

int recover_wizard::leaveResultPage() {
  const auto plan = readDisks(
      *app_, [search = search_] { return std::pair(readRecoveryPlan(search->finds), search->getRenamings()); });
  if (!plan) return STAY;
  plan_ = plan->first;
  if (plan_.operations.empty()) return chooseAgain();
  pages_->setUntouched(true);
  pages_->setNotes(summaryPage, paragraphs({describeRisks(plan_, news_.finds), describePlan(plan_),
                                            describeRenamings(plan->second), omissions()}));
  return summaryPage;
}

int recover_wizard::leaveSummary() {
  if (const WString question = askAboutForeignBytes(plan_); !question.empty() && !Box::confirm(this, question)) {
    return STAY;
  }
  pages_->setUntouched(false);
  FXQLuAppCommit& commit = app_->getCommit();
  commit.setWrittenDisks(queuedDisks(news_));
  CommitResult result;
  std::vector<Renaming> renamings;
  app_->commitPending([&] {
    result = commitFinds(search_->finds, commit);
    if (result.disksChanged) return;
    renamings = search_->getRenamings();
    // Only then does the desktop show what the next window tells the user to open.
    search_->unlockDisks();
  });
  if (result.disksChanged) return chooseAgain();
  committed_ = true;
  showOutcome(result, renamings);
  return END;
}

void recover_wizard::updateNext() {
  bool enabled = true;
  if (getCurrentPage() == regionPage) enabled = !pages_->chosenRegions().empty();
  if (getCurrentPage() == searchPage) {
    const bool hasEnded = news_.progress != SearchNews::running;
    enabled = pages_->isTicking() ? news_.countQueued() || (hasEnded && !news_.hasCertainFinds())
                                  : hasEnded || (news_.method == undelete_class::complete && news_.hasCertainFinds());
  }
  enabled ? getNextButton()->enable() : getNextButton()->disable();
}

void recover_wizard::onPageEntered(int id) {
  switch (id) {
    case regionPage:
      pages_->showRegions();
      break;
    case searchPage:
      showNews();
      app_->removeTimeouts(this, 0);
      app_->addTimeout(this, 0, watchInterval);
      break;
    case conflictPage:
      pages_->setNotes(conflictPage, fillText(Text::conflictExplanation, describeConflicts(news_.finds)));
      break;
    case resultPage:
      showResultPage();
      break;
    case nothingToSearchPage:
    case completeNothingPage:
    case stoppedPage:
    case manualNothingPage:
    case searchAgainPage:
      pages_->setOnlyLeftOut(!news_.finds.empty() || !news_.foreignVolumes.empty());
      pages_->setNotes(static_cast<Page>(id), omissions());
      // The others say what else can be tried.
      if (id == nothingToSearchPage || (id == completeNothingPage && !news_.hasUncertainFinds())) {
        getBackButton()->disable();
      }
      break;
  }
  updateNext();
}

long recover_wizard::onPageCommand(FXObject*, int id, void*) {
  if (id == searchPage && pages_->isTicking()) applyTicks();
  if (id == regionPage) updateNext();
  return 1;
}

// Backwards

int recover_wizard::getPrevPage(int id) {
  // Not the summary, from which a changed disk has led here.
  if (id == searchPage) return beforeSearch_;
  // The quick search is gone when a complete one was begun.
  if (id == searchAgainPage && news_.method == undelete_class::complete) return modePage;
  return FXQWizardDialog::getPrevPage(id);
}

bool recover_wizard::canGoBack(int id) {
  if (getCurrentPage() == searchPage && id == conflictPage) {
    if (!stopSearch()) return false;
    unqueueAll();
    queueCertainFinds();
    pages_->setTicking(false);
    beforeSearch_ = news_.method == undelete_class::complete ? searchAgainPage : modePage;
  } else if (getCurrentPage() == searchPage && !discardSearch()) {
    return false;
  }
  if (id == searchPage) {
    if (!pages_->isTicking()) unqueueAll();
    continueSearch();
  }
  if (id == modePage) {
    news_ = {.serial = news_.serial};
    lockedDisks_.clear();
    app_->runEngineJob({}, [search = search_] { search->unlockDisks(); });
  }
  return true;
}

bool recover_wizard::canClose() {
  if (questionOpen_) return false;
  const bool mayLose = news_.progress != SearchNews::finished || !news_.finds.empty();
  if (mayLose && !committed_ && getCurrentPage() != END) {
    questionOpen_ = true;
    const bool ends = Box::confirm(this, catalogueTexts[Text::quitQuestion]);
    questionOpen_ = false;
    if (!ends) return false;
  }
  search_->requestStop();
  search_->forget();
  return true;
}

// The search

std::optional<std::vector<SearchRegion>> recover_wizard::lockRegions() {
  while (true) {
    std::optional<LockedRegions> locked = readDisks(*app_, collectLockedRegions);
    if (!locked) return std::nullopt;
    if (locked->otherDisks.empty()) return std::move(locked->regions);
    const bool canGoOn = !locked->regions.empty();
    const std::uint32_t answer =
        Box::show({.owner = this,
                   .flags = Box::kindWarning,
                   .text = paragraphs(
                       {locked->otherDisks, catalogueTexts[canGoOn ? Text::closeProgramOrGoOn : Text::closeProgram]}),
                   .buttons = Box::buttonTryAgain | Box::buttonCancel | (canGoOn ? Box::buttonCustom1 : 0u),
                   .customButtons = catalogueTexts[Text::goOnWithoutDisk]});
    if (answer & Box::buttonCustom1) {
      lockedDisks_ = locked->otherDisks;
      return std::move(locked->regions);
    }
    // The disks are unlocked where they were locked.
    app_->runEngineJob({}, [regions = std::move(locked->regions)] {});
    if (!(answer & Box::buttonTryAgain)) return std::nullopt;
  }
}

int recover_wizard::startSearch(undelete_class::Method method, std::optional<std::vector<SearchRegion>> regions) {
  news_ = {.serial = news_.serial, .method = method, .progress = SearchNews::running};
  beforeSearch_ = getCurrentPage();
  hasOffered_ = false;
  pages_->setTicking(pages_->searchChoice == RecoveryPages::manual);
  searchBegan_ = Common::currentTimeMillis();
  search_->start(method, std::move(regions));
  return searchPage;
}

void recover_wizard::continueSearch() {
  if (news_.progress != SearchNews::stopped) return;
  news_.progress = SearchNews::running;
  hasOffered_ = false;
  searchBegan_ += Common::currentTimeMillis() - searchStopped_;
  search_->goOn();
}

bool recover_wizard::stopSearch() {
  search_->requestStop();
  const std::optional<SearchNews> news = readDisks(*app_, [search = search_] {
    search->stop();
    return search->getNews();
  });
  if (!news) {
    search_->goOn();
    return false;
  }
  news_ = *news;
  searchStopped_ = Common::currentTimeMillis();
  return true;
}

bool recover_wizard::discardSearch() {
  const bool tookLong =
      news_.method == undelete_class::complete && (news_.progress != SearchNews::finished || !news_.finds.empty());
  if (tookLong && !Box::confirm(this, catalogueTexts[Text::discardSearchQuestion])) return false;
  if (!stopSearch()) return false;
  unqueueAll();
  news_.finds.clear();
  news_.progress = SearchNews::finished;
  return true;
}

void recover_wizard::takeNews(const SearchNews& news) {
  // News wait in the event queue, and the answer of a later job may have passed them.
  if (news.serial < news_.serial) return;
  news_ = news;
  // Else a job or a question is waited for, and the list may hold a tick that isn't queued yet.
  const FXWindow* front = app_->getModalWindow();
  if (getCurrentPage() == searchPage && (!front || front == this) && !offerUncertainFinds()) showNews();
}

void recover_wizard::showNews() {
  pages_->showFinds(news_);
  const std::uint64_t now = Common::currentTimeMillis();
  pages_->showProgress(news_.share, describeProgress(news_.share, now - searchBegan_, now - search_->getLastStep()));
  updateNext();
}

// A damaged place of a disk can keep the search from sending news for minutes.
long recover_wizard::onWatch(FXObject*, FXSelector, void*) {
  if (getCurrentPage() != searchPage) return 1;
  app_->addTimeout(this, 0, watchInterval);
  news_.share = search_->getShare();
  takeNews(SearchNews(news_));
  return 1;
}

// The choice

void recover_wizard::changeFinds(const std::function<void(WizardSearch&)>& change) {
  const auto news = app_->runEngineJob<SearchNews>(
      catalogueTexts[Text::checkingWhatFits],
      [search = search_, change] {
        change(*search);
        return search->getNews();
      },
      false);
  if (news && news->serial > news_.serial) news_ = *news;
}

bool recover_wizard::queueCertainFinds() {
  const auto fitTogether = std::make_shared<bool>(false);
  changeFinds([fitTogether](WizardSearch& search) { *fitTogether = queueChosenPartitions(search.finds); });
  return *fitTogether;
}

void recover_wizard::unqueueAll() {
  changeFinds([](WizardSearch& search) { search.queueOnly({}); });
}

bool recover_wizard::offerUncertainFinds() {
  if (pages_->isTicking() || news_.progress == SearchNews::running || !news_.hasUncertainFinds()) return false;
  if (std::exchange(hasOffered_, true)) return false;
  if (news_.hasCertainFinds() && !queueCertainFinds()) {
    unqueueAll();  // the conflict page leads to the check boxes
    return false;
  }
  pages_->setTicking(true);
  showNews();
  return true;
}

void recover_wizard::applyTicks() {
  const std::set<DiskPlace> ticked = pages_->tickedFinds();
  if (ticked == queuedPlaces(news_)) return;
  changeFinds([ticked](WizardSearch& search) { search.queueOnly(ticked); });
  showNews();
}

int recover_wizard::chooseAgain() {
  Box::show({.owner = this,
             .flags = Box::kindWarning,
             .text = catalogueTexts[Text::disksHaveChanged],
             .buttons = Box::buttonOk});
  changeFinds([chosen = queuedPlaces(news_)](WizardSearch& search) { search.queueOnly(chosen); });
  pages_->setTicking(true);
  continueSearch();
  return searchPage;
}

// The end

WString recover_wizard::omissions() const {
  const bool hasBoth = !leftOutDisks_.empty() && !lockedDisks_.empty();
  return describeOmissions(news_, leftOutDisks_ + (hasBoth ? u"\n" : u"") + lockedDisks_);
}

void recover_wizard::showResultPage() {
  pages_->setNotes(resultPage, {});
  const LuProcessor::Computer* disks = pages_->showResult(news_.finds);
  const WString unexplained = disks ? describeUnexplainedSpace(news_, *disks) : WString();
  const auto renamings = disks ? readDisks(*app_, [search = search_] { return search->getRenamings(); }) : std::nullopt;
  const WString others = !renamings           ? WString()
                         : renamings->empty() ? catalogueTexts[Text::welcomePromise]
                                              : describeRenamings(*renamings);
  pages_->setNotes(resultPage, paragraphs({omissions(), others, unexplained}));
}

void recover_wizard::showOutcome(const CommitResult& result, const std::vector<Renaming>& renamings) {
  const WString message = paragraphs({describeOutcome(result, renamings), omissions()});
  if (result.isWhole() && result.boot.troubles.empty()) {
    FXQFinishDialog(this, catalogueTexts[Text::wizardTitle], message).execute();
  } else {
    const auto failure = result.cancelled ? Box::kindInformation : Box::kindError;
    Box::show({.owner = this,
               .flags = result.isWhole() ? Box::kindWarning : failure,
               .text = message,
               .caption = catalogueTexts[Text::wizardTitle],
               .buttons = Box::buttonOk});
  }
  if (result.restartRequired && Box::confirm(this, catalogueTexts[Text::restartQuestion])) {
    Windows::LayerNT::instance().restartComputer(false);
  }
}
