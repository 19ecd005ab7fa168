/*
 * Leads the user from choosing where to search, through the search itself, to writing the found
 * partitions back. getNextPage hands each page to a function that returns the next page, STAY or
 * END, while canGoBack undoes what the later page had set up. The finds and the queue of those to
 * restore live in search_, and pages_ only shows them. On the search page a timer and the callback
 * given to search_ both end in showNews, which redraws the list. Finds must be queued before
 * leaveResultPage makes plan_ from them, and leaveSummary writes only after that plan has been
 * shown. Disk reading goes through readDisks, and a wait that the user gives up keeps the page or
 * leaves a note out.
 */
#include "app/wizard/recover_wizard.h"

#include <algorithm>

#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"
#include "app/recovery/recovery_queue.h"
#include "app/wizard/help_file.h"
#include "app/wizard/last_window.h"
#include "app/wizard/opened_disks.h"
#include "app/wizard/recovery_texts.h"
#include "app/wizard/rights.h"
#include "app/wizard/search_disks.h"
#include "boot/survey/survey.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/wizard/fxq_wizard_button.h"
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
  // The jobs passed here hold what they capture by value, so none of them refers to a local of a
  // caller that has stopped waiting.
  return app.runEngineJob<decltype(job())>(catalogueTexts[Text::readingDisks], std::move(job), true);
}

// Places are pairs of disk and start, so two finds on disk 1 give a single entry for that disk.
std::set<std::uint64_t> disksOf(const std::set<DiskPlace>& places) {
  std::set<std::uint64_t> disks;
  for (const DiskPlace& place : places) disks.insert(place.first);
  return disks;
}

}  // namespace

// withHelp runs as an argument of the base constructor, so the help file is set before the dialog
// is built. The order of the members matters too: the pages are made before the search, whose
// callback uses them, and they outlive it at destruction.
recover_wizard::recover_wizard(FXQLuApp* app, Common::WStringView title, FXIcon* windowIcon, FXIcon* logo,
                               FXIcon* welcomePicture)
    : FXQWizardDialog(withHelp(app), title.empty() ? WString(catalogueTexts[Text::wizardTitle]) : WString(title),
                      logo ? logo : app->loadIcon("quorvex"), wizardOptions),
      app_(app),
      pages_(std::in_place, *this, welcomePicture ? welcomePicture : app->loadIcon("welcome")),
      search_(std::in_place, *app, [this] { showNews(); }) {
  setIcon(windowIcon ? windowIcon : app->loadIcon("salvadex"));
}

recover_wizard::~recover_wizard() = default;

// The topic goes back through data, which must point to a 32-bit number.
long recover_wizard::onHelpId(FXObject*, FXSelector, void* data) {
  *static_cast<std::uint32_t*>(data) = helpTopic;
  return 1;
}

// Forwards

int recover_wizard::getNextPage(int id) {
  switch (id) {
    case welcomePage:
      return needsRights() ? askForRights() : leaveWelcome();
    case modePage:
      return leaveModePage();
    case regionPage:
      // Set on each way out of the region page, so the method page opens with the quick search
      // chosen even if a complete one was chosen earlier.
      pages_->method = undelete_class::quick;
      return methodPage;
    case methodPage:
      return searchChosenRegions();
    case searchPage:
      return leaveSearchPage();
    case searchAgainPage:
      // On this page the choices share the variable of the method page, and quick stands for
      // stopping here.
      if (pages_->method == undelete_class::quick) return stoppedPage;
      return searchAllDisks(undelete_class::complete);
    case conflictPage:
      // Certain finds that can't all be restored together are left to the user: the queue is
      // emptied, the list gets check boxes and the stopped search goes on. Back from the search
      // page then leads to the conflict page.
      search_->queueOnly({});
      beforeSearch_ = conflictPage;
      pages_->setTicking(true);
      continueSearch();
      return searchPage;
    case resultPage:
      return leaveResultPage();
    case summaryPage:
      return leaveSummary();
    case nothingToSearchPage:
    case stoppedPage:
    case completeNothingPage:
    case manualNothingPage:
      return END;
    default:
      return welcomePage;
  }
}

int recover_wizard::askForRights() {
  // The wizard is out of sight while runWithRights runs. An exit code from there becomes this
  // program's own; without one the wizard comes back and stays on the welcome page.
  hide();
  if (const std::optional<int> code = app_->runInWorkerThread(runWithRights)) {
    app_->exit(*code);
    return END;
  }
  show(PLACEMENT_SCREEN);
  Box::show({.owner = this, .flags = Box::kindWarning, .text = describeRefusedRights(), .buttons = Box::buttonOk});
  return STAY;
}

int recover_wizard::leaveWelcome() {
  // Each turn reads the disks anew, so a disk that the user has freed in the meantime drops out of
  // the warning.
  while (true) {
    const std::optional<OpenedDisks> opened = readDisks(*app_, openDisks);
    if (!opened) return STAY;
    if (!opened->problem.empty()) {
      Box::show({.owner = this, .flags = Box::kindError, .text = opened->problem, .buttons = Box::buttonOk});
      return STAY;
    }
    // Kept before the question is asked, since omissions() tells of these disks again on later
    // pages.
    leftOutDisks_ = opened->leftOut;
    const int next = opened->hasFreeSpace ? modePage : nothingToSearchPage;
    if (leftOutDisks_.empty()) return next;
    const std::uint32_t answer = Box::show({.owner = this,
                                            .flags = Box::kindWarning,
                                            .text = fillText(Text::someDisksLeftOut, leftOutDisks_),
                                            .buttons = Box::buttonGoOn | Box::buttonTryAgain});
    if (answer & Box::buttonGoOn) return next;
    // An answer with neither button set counts as a wish to stay.
    if (!(answer & Box::buttonTryAgain)) return STAY;
  }
}

int recover_wizard::leaveModePage() {
  return pages_->searchChoice == RecoveryPages::manual ? regionPage : searchAllDisks(undelete_class::quick);
}

int recover_wizard::searchAllDisks(undelete_class::Method method) {
  // Used for the quick search from the mode page and for the complete one from the page that
  // offers another search. The disks are locked anew each time, so the list of those held by other
  // programs fits the search that follows.
  std::optional<SearchDisks> disks = lockSearchDisks(*this);
  if (!disks) return STAY;
  lockedDisks_ = disks->otherPrograms;
  if (disks->regions.empty()) return nothingToSearchPage;
  return startSearch(method, std::move(disks->regions));
}

int recover_wizard::searchChosenRegions() {
  // The selection is read while the capture is made, before the job starts, so the job itself
  // never touches the map.
  auto regions = readDisks(*app_, [chosen = pages_->chosenRegions()] { return findChosenRegions(chosen); });
  if (!regions) return STAY;
  return startSearch(static_cast<undelete_class::Method>(pages_->method), std::move(*regions));
}

int recover_wizard::leaveSearchPage() {
  // The search must stand still before its finds are judged. If uncertain finds are offered now,
  // the user stays to tick them and presses Next again.
  if (!search_->stop() || offerUncertainFinds()) return STAY;
  // This also queues: an automatic search puts its certain finds in the queue here, and a refusal
  // means that they exclude each other. With check boxes the queue already holds the user's choice
  // and is left alone.
  const bool isOpen = !pages_->isTicking() && news().hasCertainFinds() && !search_->queueCertainFinds();
  if (isOpen && !news().hasOnlyBlockedFinds()) return conflictPage;
  if (news().countQueued()) return resultPage;
  const bool isManual = pages_->searchChoice == RecoveryPages::manual;
  if (isManual || news().progress == SearchNews::stopped) return manualNothingPage;
  if (news().method == undelete_class::complete) return completeNothingPage;
  const bool isBlocked = news().hasOnlyBlockedFinds();
  // Preselects the likelier answer on the next page. A quick search that found nothing suggests
  // the complete one; when all that was found is blocked, more searching wouldn't help, so
  // stopping is suggested.
  pages_->method = isBlocked ? undelete_class::quick : undelete_class::complete;
  auto* page = findPage(searchAgainPage);
  page->title = catalogueTexts[isBlocked ? Text::foundButBlockedTitle : Text::nothingQuicklyTitle];
  page->subtitle = catalogueTexts[isBlocked ? Text::partitionInTheWay : Text::nothingQuicklySubtitle];
  return searchAgainPage;
}

int recover_wizard::leaveResultPage() {
  // Plan and renamings are read in one job, so both describe the same state of the queue.
  const auto plan = readDisks(*app_, [search = search_->getSearch()] {
    return std::pair(readRecoveryPlan(search->finds), search->getRenamings());
  });
  if (!plan) return STAY;
  plan_ = plan->first;
  // A plan without operations is taken as a sign that the disks have changed, and the user chooses
  // again.
  if (plan_.operations.empty()) return chooseAgain();
  pages_->setUntouched(true);
  SearchNews others = news();
  // With 1536 unreadable bytes, 512 of them in the plan, the omissions name 1024. The minimum
  // keeps the difference from falling below zero.
  others.unreadableBytes -= std::min(plan_.unreadStartBytes, others.unreadableBytes);  // the risks tell of them
  pages_->setNotes(summaryPage, paragraphs({describeRisks(plan_, others.finds), describePlan(plan_),
                                            describeRenamings(plan->second), omissions(others)}));
  return summaryPage;
}

int recover_wizard::leaveSummary() {
  // Asked before anything is written, so a refusal leaves the summary as it was.
  if (const WString question = askAboutForeignBytes(plan_); !question.empty() && !Box::confirm(this, question)) {
    return STAY;
  }
  // Must go before the writing begins, since the text holds only for disks that haven't been
  // changed. Each way back to the summary sets it again.
  pages_->setUntouched(false);
  FXQLuAppCommit& commit = app_->getCommit();
  const std::set<std::uint64_t> disks = disksOf(search_->getQueuedPlaces());
  commit.setWrittenDisks(disks);
  WizardSearch& search = *search_->getSearch();
  CommitResult result;
  std::vector<Renaming> renamings;
  // A copy, because bytes and blocked finds are taken out of it below and the search's own news
  // must keep them.
  SearchNews others = news();
  // Reads result by reference, so it gives the current answer both inside the job and after it.
  const auto canTryAgain = [&] { return !result.hasBegun && result.unknown.empty(); };
  app_->commitPending([&] {
    result = commitFinds(search.finds, commit);
    // Leaves the disks locked and the renamings empty, as the user goes back to an earlier step.
    if (result.disksChanged || canTryAgain()) return;
    renamings = search.getRenamings();
    // They may say that a first sector can't be read, which has been written now.
    if (!plan_.unreadStarts.empty()) leftOutDisks_ = describeLeftOutDisks();
    // If the plan had 1024 unread bytes at the starts and 512 still can't be read, 512 were mended
    // and no longer count as unreadable. Should more be unread than before, the minimum makes it
    // 0.
    const std::uint64_t mended =
        plan_.unreadStartBytes - std::min(countUnreadStartBytes(disks), plan_.unreadStartBytes);
    others.unreadableBytes -= std::min(mended, others.unreadableBytes);
    // Only then does the desktop show what the next window tells the user to open.
    search.unlockDisks();
  });
  if (result.disksChanged) return chooseAgain();
  if (canTryAgain()) {
    // A user who cancelled knows why nothing was written and gets no message.
    if (!result.cancelled) {
      Box::show({.owner = this,
                 .flags = Box::kindWarning | Box::comesUnasked,
                 .text = describeObstacle(result),
                 .buttons = Box::buttonOk});
    }
    pages_->setUntouched(true);  // also if the user doesn't wait for the new summary
    // Queues the same places anew, and leaveResultPage then makes a fresh plan and summary, as the
    // old plan belongs to the failed attempt.
    search_->queueOnly(search_->getQueuedPlaces());
    return leaveResultPage();
  }
  // From here canClose no longer asks, since there is nothing left to lose.
  committed_ = true;
  // Blocked finds are reported only with a whole result.
  if (result.isWhole()) result.blocked = others.takeBlockedFinds();
  // A disk that took none of its finds has no new table.
  std::erase_if(others.oldEntries, [&](const SearchNews::OldEntry& entry) {
    return std::ranges::count(result.restored, entry.disk, &FoundPartition::disk) == 0;
  });
  const auto isLeft = [&](const auto& volume) { return !others.comesBackWithTable(volume); };
  // Tells the last window that something may still be missing. One uncertain find that is no file,
  // wasn't queued and doesn't come back with the table is enough, even if every byte was readable.
  result.mayLackSome =
      others.unreadableBytes != 0 || !others.lostDisks.empty() || std::ranges::any_of(others.foreignVolumes, isLeft) ||
      std::ranges::any_of(others.finds, [&](const FoundPartition& find) {
        return !find.isCertain() && find.isNoFile && find.state != FoundPartition::queued && isLeft(find);
      });
  showLastWindow(this, result, paragraphs({describeOutcome(result, renamings), omissions(others)}));
  return END;
}

void recover_wizard::updateNext() {
  bool enabled = true;
  if (getCurrentPage() == regionPage) enabled = !pages_->chosenRegions().empty();
  if (getCurrentPage() == searchPage) {
    const bool hasEnded = news().progress != SearchNews::running;
    // With check boxes a single tick opens Next even while the search runs, but an ended search
    // with certain finds and no tick keeps it shut. Without them the search must have ended, or be
    // a complete one with a certain find, which spares the user hours of waiting.
    enabled = pages_->isTicking() ? news().countQueued() || (hasEnded && !news().hasCertainFinds())
                                  : hasEnded || (news().method == undelete_class::complete && news().hasCertainFinds());
  }
  enabled ? getNextButton()->enable() : getNextButton()->disable();
}

void recover_wizard::onPageEntered(int id) {
  switch (id) {
    case regionPage:
      pages_->showRegions();
      break;
    case searchPage:
      showFinds();
      // The page can be entered again while a timeout is pending. Removing it first keeps a single
      // chain of timeouts going.
      app_->removeTimeouts(this, 0);
      app_->addTimeout(this, 0, watchInterval);
      break;
    case conflictPage:
      pages_->setNotes(conflictPage, fillText(Text::conflictExplanation, describeConflicts(news().finds)));
      break;
    case resultPage:
      showResultPage();
      break;
    case nothingToSearchPage:
    case completeNothingPage:
    case stoppedPage:
    case manualNothingPage:
    case searchAgainPage:
      pages_->setEndTexts(news());
      // What keeps off a find says itself what to do about it.
      pages_->setNotes(static_cast<Page>(id),
                       paragraphs({omissions(news()), adviceOnUncertainFinds(),
                                   news().hasOnlyBlockedFinds() ? WString() : adviseOnNewPartitions(news())}));
      // The others say what else can be tried.
      if (id == nothingToSearchPage || (id == completeNothingPage && !news().hasUncertainFinds())) {
        getBackButton()->disable();
      }
      break;
  }
  updateNext();
}

long recover_wizard::onPageCommand(FXObject*, int id, void*) {
  // Only the ticks change the queue. A selection on the region page is read when the user moves
  // on, so there only the button needs an update.
  if (id == searchPage && pages_->isTicking()) applyTicks();
  if (id == regionPage) updateNext();
  return 1;
}

// Backwards

int recover_wizard::getPrevPage(int id) {
  // Not the summary, from which a changed disk has led here.
  if (id == searchPage) return beforeSearch_;
  // The quick search is gone when a complete one was begun.
  if (id == searchAgainPage && news().method == undelete_class::complete) return modePage;
  return FXQWizardDialog::getPrevPage(id);
}

bool recover_wizard::canGoBack(int id) {
  if (getCurrentPage() == searchPage && id == conflictPage) {
    // Back to the conflict page undoes the manual choice: the certain finds are queued as far as
    // they go and the check boxes vanish. beforeSearch_ had been set to the conflict page and gets
    // the page where an automatic search of this method begins.
    if (!search_->stop()) return false;
    search_->queueOnly({});
    search_->queueCertainFinds();
    pages_->setTicking(false);
    beforeSearch_ = news().method == undelete_class::complete ? searchAgainPage : modePage;
  } else if (getCurrentPage() == searchPage && !discardSearch()) {
    return false;
  }
  if (id == searchPage) {
    // In an automatic search the queue is filled when the user leaves the page, so it is emptied
    // on the return. Ticks stay queued, as the list still shows them.
    if (!pages_->isTicking()) search_->queueOnly({});
    continueSearch();
  }
  if (id == modePage) {
    // The next search locks its disks anew, and a manual one wouldn't replace this list.
    lockedDisks_.clear();
    search_->forget();
  }
  return true;
}

bool recover_wizard::canClose() {
  // A second request to close while the question is on screen would otherwise open another one.
  if (questionOpen_) return false;
  // An unfinished search counts as a loss even without finds; a finished one only if something
  // could be restored.
  const bool mayLose = news().progress != SearchNews::finished || news().hasRestorableFinds();
  if (mayLose && !committed_ && getCurrentPage() != END) {
    questionOpen_ = true;
    const bool ends = Box::confirm(this, catalogueTexts[Text::quitQuestion]);
    questionOpen_ = false;
    if (!ends) return false;
  }
  search_->end();
  return true;
}

// The search

int recover_wizard::startSearch(undelete_class::Method method, std::vector<SearchRegion> regions) {
  // The mode, method or search-again page, whichever began this search.
  beforeSearch_ = getCurrentPage();
  hasOffered_ = false;
  pages_->setTicking(pages_->searchChoice == RecoveryPages::manual);
  search_->start(method, std::move(regions));
  return searchPage;
}

void recover_wizard::continueSearch() {
  // Read before the search goes on and its progress changes. More uncertain finds may turn up, so
  // they may be offered once more.
  if (news().progress == SearchNews::stopped) hasOffered_ = false;
  search_->goOn();
}

bool recover_wizard::discardSearch() {
  // Only a complete search is worth a question, and only if it is unfinished or has something to
  // restore. A quick one is repeated soon enough.
  const bool tookLong = news().method == undelete_class::complete &&
                        (news().progress != SearchNews::finished || news().hasRestorableFinds());
  if (tookLong && !Box::confirm(this, catalogueTexts[Text::discardSearchQuestion])) return false;
  if (!search_->stop()) return false;
  search_->discardFinds();
  return true;
}

void recover_wizard::showNews() {
  // While a job or a question is waited for, the list may hold a tick that isn't queued yet.
  const FXWindow* front = app_->getModalWindow();
  // The wizard may itself be the modal window, which doesn't count as something in front. An offer
  // that was made has already redrawn the list.
  if (getCurrentPage() == searchPage && (!front || front == this) && !offerUncertainFinds()) showFinds();
}

void recover_wizard::showFinds() {
  pages_->showFinds(news());
  pages_->showProgress(news().share, search_->describeProgress());
  showSearchHeading();
  updateNext();
}

void recover_wizard::showSearchHeading() {
  const bool isRunning = news().progress == SearchNews::running;
  const Common::WStringView title = catalogueTexts[isRunning ? Text::searchTitle : Text::searchEndedTitle];
  HistoryEntry& page = *findPage(searchPage);
  // News comes again and again, and the header is redrawn only when the search starts or ends.
  // Title and subtitle change together, so comparing the title is enough.
  if (page.title == title) return;
  page.title = title;
  page.subtitle = catalogueTexts[isRunning ? Text::searchSubtitle : Text::searchEndedSubtitle];
  updateHeader(page);
}

long recover_wizard::onWatch(FXObject*, FXSelector, void*) {
  // The timeout isn't renewed once the page is left, so the watch ends by itself until
  // onPageEntered starts it again.
  if (getCurrentPage() != searchPage) return 1;
  app_->addTimeout(this, 0, watchInterval);
  search_->readProgress();
  showNews();
  return 1;
}

// The choice

bool recover_wizard::offerUncertainFinds() {
  if (pages_->isTicking() || news().progress == SearchNews::running || !news().hasUncertainFinds()) return false;
  // Marks the offer as made even if the conflict below prevents it, so one search run asks at most
  // once.
  if (std::exchange(hasOffered_, true)) return false;
  if (news().hasCertainFinds() && !search_->queueCertainFinds()) {
    search_->queueOnly({});  // the conflict page leads to the check boxes
    return false;
  }
  pages_->setTicking(true);
  showFinds();
  return true;
}

void recover_wizard::applyTicks() {
  const std::set<DiskPlace> ticked = pages_->tickedFinds();
  // Ticks that match the queue need no new queue and no redrawing.
  if (ticked == search_->getQueuedPlaces()) return;
  search_->queueOnly(ticked);
  showFinds();
}

int recover_wizard::chooseAgain() {
  Box::show({.owner = this,
             .flags = Box::kindWarning | Box::comesUnasked,
             .text = catalogueTexts[Text::disksHaveChanged],
             .buttons = Box::buttonOk});
  // The queue is built again from the same places, and the check boxes appear even after an
  // automatic search, so the user can correct the choice.
  search_->queueOnly(search_->getQueuedPlaces());
  pages_->setTicking(true);
  continueSearch();
  return searchPage;
}

// The end

WString recover_wizard::omissions(const SearchNews& seen) const {
  // The line break is needed only between two lists; with one of them empty it would leave a blank
  // line.
  const bool hasBoth = !leftOutDisks_.empty() && !lockedDisks_.empty();
  return paragraphs(
      {describeOldEntries(seen), describeOmissions(seen, leftOutDisks_ + (hasBoth ? u"\n" : u"") + lockedDisks_)});
}

WString recover_wizard::adviceOnUncertainFinds() const {
  if (!news().hasUncertainFinds()) return {};
  return catalogueTexts[pages_->isTicking() && news().isTableFull() ? Text::tableIsFull : Text::tickWhatYouMiss];
}

void recover_wizard::showResultPage() {
  // The notes of an earlier choice would otherwise stand beside the new map while the disks are
  // read.
  pages_->setNotes(resultPage, {});
  // The partitions get the numbers that their systems know, and the map shall name them as the summary does.
  readDisks(*app_, kel::surveyQueuedPartitions);
  // Null when the map couldn't be read. Then neither the unexplained space nor the other
  // partitions are described.
  const LuProcessor::Computer* disks = pages_->showResult(news());
  const WString unexplained = disks ? describeUnexplainedSpace(news(), *disks) : WString();
  const auto describeOthers = [search = search_->getSearch()] {
    const std::vector<Renaming> renamings = search->getRenamings();
    // The promise that the present partitions stay as they are is repeated only if there were some
    // and none is renamed.
    const bool allStay = search->hadPartitions() && renamings.empty();
    return allStay ? WString(catalogueTexts[Text::welcomePromise]) : describeRenamings(renamings);
  };
  const auto others = disks ? readDisks(*app_, describeOthers) : std::nullopt;
  pages_->setNotes(resultPage, paragraphs({omissions(news()), others.value_or(WString()), unexplained}));
}
