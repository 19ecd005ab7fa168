#include "app/wizard/recover_wizard.h"

#include <atomic>
#include <thread>

#include "app/disks/fxq_lu_browser.h"
#include "app/recovery/recovery_queue.h"
#include "app/wizard/opened_disks.h"
#include "app/wizard/rights.h"
#include "app/wizard/wizard_commit.h"
#include "app/wizard/wizard_subitems.h"
#include "common/error_codes.h"
#include "common/escape_markup.h"
#include "common/threads.h"
#include "engine/lu_api.h"
#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/dialogs/fxq_progress_commit.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/wizard/fxq_wizard_button.h"
#include "gui/wizard/fxq_wizard_items.h"
#include "operations/computer_check.h"
#include "operations/number_text.h"
#include "operations/operation_texts.h"
#include "operations/partition_name.h"
#include "operations/resize_error_text.h"
#include "operations/type_names.h"
#include "platform/linux/voltrax.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "platform/windows/layer.h"
#include "processor/message_format.h"
#include "texts/dialogs.h"
#include "texts/engine_errors.h"
#include "texts/recovery.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

constexpr FXMapEntry recoverMap[] = {fxMap<&recover_wizard::onWatch>(SEL_TIMEOUT, 0)};
FXIMPLEMENT(recover_wizard, FXQWizardDialog, recoverMap)

namespace {

constexpr std::uint32_t wizardOptions = DECOR_TITLE | DECOR_CLOSE | DECOR_MINIMIZE | DECOR_BORDER | DECOR_SHRINKABLE |
                                        DECOR_STRETCHABLE | WIZARD_HELP | WIZARD_BACK | WIZARD_NEXT | WIZARD_CANCEL;
constexpr std::uint32_t barTotal = 400;

const char16_t* text(TextId number) { return catalogueTexts[number]; }

template <class... Args>
Common::WString fill(TextId number, const Args&... arguments) {
  return Processor::formatMessage(text(number), {arguments...}).toWString();
}

/// What failed, and why as far as anybody knows. Mark-up.
Common::WString reasonOf(const Common::Error& error) {
  constexpr int enough = 3;  // behind them come words of the system
  Common::WString reason;
  Common::Error part = error;
  for (int i = 0; i < enough && part.failed(); ++i, part = part.cause()) {
    if (part.code() == Common::ErrorCode::systemStatus) continue;  // only a name
    const Common::WString line = escapeMarkup(LuProcessor::describeResizeError(part));
    if (line.empty() || reason.find(line) != Common::WString::npos) continue;
    reason += (reason.empty() ? u"" : u" ") + line;
  }
  return reason;
}

/// "sda1 Ext4, 120 GB photos", a line for each.
Common::WString listOf(const std::vector<FoundPartition>& finds) {
  Common::WString lines;
  for (const FoundPartition& find : finds) {
    if (!lines.empty()) lines += u'\n';
    const FXQPartitionItem& item = *find.details;
    lines += fill(Text::partitionListLine, escapeMarkup(item.name.empty() ? item.diskName : item.name),
                  LuProcessor::getFileSystemTypeName(item.fileSystem),
                  LuProcessor::formatSizeText(find.length, item.sectorSize), escapeMarkup(item.label));
  }
  return lines.empty() ? Common::WString(text(Text::noPartitions)) : lines;
}

/// A line for each change that the commit will make; nothing when a disk went away with some of them.
Common::WString describeChanges(const std::set<std::uint64_t>& disks, std::size_t partitions) {
  const auto operations = LuProcessor::describeQueuedOperations();
  if (operations.size() < partitions) return {};
  Common::WString lines;
  for (const LuProcessor::OperationTextLine& operation : operations) {
    lines += (lines.empty() ? u"" : u"\n") + operation.line.toWString();
  }
  for (const std::uint64_t disk : disks) {
    lu_api_set(Do::selectDisk, disk);
    if (lu_api_get(Ask::lacksTable))
      lines += u"\n" + fill(Text::diskGetsNewTable, escapeMarkup(LuProcessor::getDiskName()));
  }
  return lines;
}

/// What a search didn't see.
Common::WString describeGaps(const SearchNews& news) {
  Common::WString lines;
  const auto add = [&](const Common::WString& line) { lines += (lines.empty() ? u"<b>" : u"\n<b>") + line + u"</b>"; };
  for (const Common::WString& disk : news.lostDisks) add(fill(Text::diskLostInSearch, escapeMarkup(disk)));
  if (news.unreadableBytes) add(fill(Text::unreadSectors, LuProcessor::formatSizeText(news.unreadableBytes, 1)));
  return lines;
}

Common::WString timeLeft(std::uint64_t elapsed, double share) {
  constexpr std::uint64_t tooEarly = 2000;
  if (elapsed < tooEarly || share <= 0.001) return text(Text::workingOutTimeLeft);
  const double minutes = static_cast<double>(elapsed) / 60000 * (1 - share) / share;
  constexpr double manyMinutes = 90;
  if (minutes < 1) return text(Text::lessThanAMinuteLeft);
  if (minutes < manyMinutes) return fill(Text::minutesLeft, static_cast<std::uint32_t>(minutes + 0.5));
  return fill(Text::hoursLeft, static_cast<std::uint32_t>(minutes / 60 + 0.5));
}

}  // namespace

recover_wizard::recover_wizard(FXQuorvexApp* app)
    : FXQWizardDialog(app, text(Text::wizardTitle), app->loadIcon("quorvex"), wizardOptions), app_(app) {
  setIcon(app->loadIcon("salvadex"));
  search_ = WizardSearch::create(*app, [this](const SearchNews& news) { showNews(news); });
  addPages();
}

recover_wizard::~recover_wizard() {
  if (search_) search_->forget();
}

void recover_wizard::addPages() {
  const auto addText = [](FXQWizardBaseItem& item, TextId number) {
    return item.addSubitem(std::make_unique<FXQWizardTextView>(text(number)));
  };
  const auto add = [this](Page id, std::uint32_t flags, std::unique_ptr<FXQWizardBaseItem> content,
                          std::array<TextId, 2> titles = {}) {
    HistoryEntry page(id, flags, std::move(content));
    if (titles[0]) {
      page.title = text(titles[0]);
      page.subtitle = text(titles[1]);
    }
    addPage(std::move(page));
  };
  const auto addEnd = [&](Page id, TextId number) {
    auto content = std::make_unique<FXQWizardVerticalItem>();
    addText(*content, number);
    gaps_[id] = content->addSubitem(std::make_unique<FXQWizardTextView>(u""));
    add(id, WIZARDPAGE_WELCOME | WIZARDPAGE_FINISH, std::move(content));
  };
  const auto addChoice = [&](Page id, std::array<TextId, 2> title, TextId caption, std::uint32_t* value,
                             std::initializer_list<std::tuple<std::uint32_t, TextId, TextId>> choices) {
    auto content = std::make_unique<FXQWizardChooseItem>(text(caption), value);
    for (const auto& [answer, name, description] : choices) {
      content->addSubitem(std::make_unique<FXQWizardRadio>(answer, text(name), text(description)));
    }
    add(id, 0, std::move(content), title);
  };

  auto welcome = std::make_unique<FXQWizardVerticalItem>();
  welcome->addSubitem(std::make_unique<FXQWizardStatic>(u"", app_->loadIcon("welcome")));
  if (needsRights()) addText(*welcome, Text::noRights);
  for (const TextId number : {Text::welcome, Text::welcomePromise, Text::welcomeAdvice}) addText(*welcome, number);
  add(welcomePage, WIZARDPAGE_WELCOME, std::move(welcome));

  addEnd(nothingToSearchPage, Text::noFreeSpace);
  addEnd(stoppedPage, Text::searchStopped);
  addEnd(completeNothingPage, Text::nothingFound);
  addEnd(manualNothingPage, Text::nothingInChosenPlaces);
  addChoice(modePage, {Text::modeTitle, Text::modeSubtitle}, Text::modeQuestion, &mode_,
            {{automatic, Text::automaticMode, Text::automaticModeDescription},
             {manual, Text::manualMode, Text::manualModeDescription}});
  addChoice(methodPage, {Text::methodTitle, Text::methodSubtitle}, Text::methodQuestion, &method_,
            {{undelete_class::quick, Text::quickMethod, Text::quickMethodDescription},
             {undelete_class::complete, Text::completeMethod, Text::completeMethodDescription}});
  addChoice(searchAgainPage, {Text::nothingQuicklyTitle, Text::nothingQuicklySubtitle}, Text::nothingQuicklyQuestion,
            &method_,
            {{undelete_class::complete, Text::searchEverySector, Text::searchEverySectorDescription},
             {undelete_class::quick, Text::stopHere, Text::stopHereDescription}});

  auto search = std::make_unique<FXQWizardVerticalItem>();
  status_ = addText(*search, Text::searchingAutomatically);
  list_ = search->addSubitem(std::make_unique<FXQWizardDeletedPartitionList>());
  progress_ = search->addSubitem(std::make_unique<FXQWizardSwitcher>());
  auto running = std::make_unique<FXQWizardVerticalItem>(u"", LAYOUT_FILL_X);
  bar_ = running->addSubitem(std::make_unique<FXQWizardProgressBar>());
  progressText_ = addText(*running, Text::workingOutTimeLeft);
  progress_->addSubitem(std::move(running));
  for (const TextId number : {Text::searchFinished, Text::searchFoundNothing, Text::searchFinishedTick})
    addText(*progress_, number);
  add(searchPage, 0, std::move(search), {Text::searchTitle, Text::searchSubtitle});

  auto result = std::make_unique<FXQWizardVerticalItem>();
  resultDisks_ = Processor::makeCounted<FXQLuBrowser>();
  result->addSubitem(std::make_unique<FXQWizardLuGraphView>(resultDisks_, false));
  result->addSubitem(std::make_unique<FXQWizardLuColorPanel>(resultDisks_));
  addText(*result, Text::welcomePromise);
  add(resultPage, 0, std::move(result), {Text::resultTitle, Text::resultSubtitle});

  auto region = std::make_unique<FXQWizardVerticalItem>(text(Text::areasHint));
  regionDisks_ = Processor::makeCounted<FXQLuBrowser>();
  regionDisks_->setMode(FXQBrowser::selectsItem | FXQBrowser::toggles);
  regionDisks_->setAllKindsSelectable(false);
  regionDisks_->setKindSelectable(LuProcessor::freeSpace, true);
  region->addSubitem(std::make_unique<FXQWizardLuGraphView>(regionDisks_, true));
  region->addSubitem(std::make_unique<FXQWizardLuColorPanel>(regionDisks_));
  add(regionPage, 0, std::move(region), {Text::areasTitle, Text::areasSubtitle});

  auto conflict = std::make_unique<FXQWizardVerticalItem>();
  addText(*conflict, Text::conflictExplanation);
  add(conflictPage, 0, std::move(conflict), {Text::conflictTitle, Text::conflictSubtitle});

  auto summary = std::make_unique<FXQWizardVerticalItem>();
  addText(*summary, Text::summaryHead);
  summary_ = addText(*summary, Text::summaryHead);
  untouched_ = addText(*summary, Text::summaryFoot);
  add(summaryPage, WIZARDPAGE_WELCOME | WIZARDPAGE_PROCEED, std::move(summary));
}

int recover_wizard::getNextPage(int id) {
  switch (id) {
    case noPage:
      return welcomePage;
    case welcomePage:
      return leaveWelcome();
    case modePage:
      return leaveModePage();
    case searchPage:
      return leaveSearchPage();
    case resultPage:
      return leaveResultPage();
    case summaryPage:
      return commit() ? END : STAY;
    case searchAgainPage:
      if (method_ == undelete_class::quick) return stoppedPage;
      startSearch(undelete_class::complete, search_->regions);
      return searchPage;
    case conflictPage:
      unqueueAll();
      mode_ = manual;
      return searchPage;
    case regionPage:
      method_ = undelete_class::quick;
      return methodPage;
    case methodPage:
      startSearch(static_cast<undelete_class::Method>(method_), chosenRegions());
      return searchPage;
    default:
      return END;
  }
}

int recover_wizard::leaveWelcome() {
  if (needsRights()) {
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
  while (true) {
    const auto opened = app_->runEngineJob<OpenedDisks>(text(Text::readingDisks), openDisks, true);
    if (!opened) return STAY;
    if (!opened->problem.empty()) {
      FXQMessageBox::show({.owner = this,
                           .flags = FXQMessageBox::kindError,
                           .text = opened->problem,
                           .buttons = FXQMessageBox::buttonOk});
      return STAY;
    }
    const int next = opened->hasFreeSpace ? modePage : nothingToSearchPage;
    if (opened->leftOut.empty()) return next;
    const std::uint32_t answer =
        FXQMessageBox::show({.owner = this,
                             .flags = FXQMessageBox::kindWarning,
                             .text = fill(Text::someDisksLeftOut, opened->leftOut),
                             .buttons = FXQMessageBox::buttonGoOn | FXQMessageBox::buttonTryAgain});
    if (answer & FXQMessageBox::buttonGoOn) return next;
    if (!(answer & FXQMessageBox::buttonTryAgain)) return STAY;
  }
}

int recover_wizard::canEnterPage(int id) {
  if (id == searchPage) list_->setManual(mode_ == manual);
  return 1;
}

int recover_wizard::leaveModePage() {
  if (mode_ == manual) return regionPage;
  std::optional<std::vector<SearchRegion>> regions = lockRegions();
  if (!regions) return STAY;
  if (regions->empty()) return nothingToSearchPage;
  method_ = undelete_class::quick;
  startSearch(undelete_class::quick, std::move(*regions));
  return searchPage;
}

std::optional<std::vector<SearchRegion>> recover_wizard::lockRegions() {
  struct Locked {
    std::vector<SearchRegion> regions;
    Common::WString others;
  };
  while (true) {
    auto locked = app_->runEngineJob<Locked>(
        text(Text::readingDisks),
        [] {
          std::vector<LockedDisk> disks;
          Locked result{collectSearchRegions(&disks), {}};
          for (const LockedDisk& disk : disks) {
            const Common::WString program =
                disk.program.empty() ? Common::WString(text(Text::anotherProgram)) : disk.program;
            const Common::WString name = LuProcessor::getDiskName(static_cast<std::uint32_t>(disk.disk)).toWString();
            result.others += fill(Text::diskInUse, escapeMarkup(name), escapeMarkup(program)) + u"\n";
          }
          return result;
        },
        true);
    if (!locked) return std::nullopt;
    if (locked->others.empty()) return locked->regions;
    const bool hasOthers = !locked->regions.empty();
    const std::uint32_t answer = FXQMessageBox::show(
        {.owner = this,
         .flags = FXQMessageBox::kindWarning,
         .text = locked->others + u"\n" + text(hasOthers ? Text::closeProgramOrGoOn : Text::closeProgram),
         .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonCancel |
                    (hasOthers ? FXQMessageBox::buttonCustom1 : 0u),
         .customButtons = text(Text::goOnWithoutDisk)});
    if (answer & FXQMessageBox::buttonCustom1) return locked->regions;
    // The disks are unlocked where they were locked.
    app_->runEngineJob({}, [regions = std::move(locked->regions)] {});
    if (!(answer & FXQMessageBox::buttonTryAgain)) return std::nullopt;
  }
}

void recover_wizard::startSearch(undelete_class::Method method, std::vector<SearchRegion> regions) {
  news_ = {};
  news_.active = true;
  searchBegan_ = Common::currentTimeMillis();
  search_->start(method, std::move(regions));
}

bool recover_wizard::stopSearch() {
  search_->requestStop();
  const auto news = app_->runEngineJob<SearchNews>(
      text(Text::readingDisks),
      [search = search_] {
        search->stopSearch();
        return search->getNews();
      },
      true);
  if (news) news_ = *news;
  return news.has_value();
}

int recover_wizard::leaveSearchPage() {
  if (!stopSearch()) return STAY;
  if (news_.finds.empty()) {
    if (mode_ == manual) return manualNothingPage;
    if (search_->method == undelete_class::complete) return completeNothingPage;
    method_ = undelete_class::complete;
    return searchAgainPage;
  }
  if (mode_ == automatic && !queueAll()) return conflictPage;
  return resultPage;
}

int recover_wizard::leaveResultPage() {
  const std::set<Place> places = queuedPlaces();
  const auto changes = app_->runEngineJob<Common::WString>(
      text(Text::readingDisks),
      [places] {
        std::set<std::uint64_t> disks;
        for (const auto& [disk, start] : places) disks.insert(disk);
        return describeChanges(disks, places.size());
      },
      true);
  if (!changes) return STAY;
  if (!changes->empty()) {
    summary_->setText(*changes);
    return summaryPage;
  }
  FXQMessageBox::show({.owner = this,
                       .flags = FXQMessageBox::kindWarning,
                       .text = text(Text::disksHaveChanged),
                       .buttons = FXQMessageBox::buttonOk});
  unqueueAll();
  mode_ = manual;
  return searchPage;
}

bool recover_wizard::queueAll() {
  bool isWhole = false;
  const auto news = app_->runEngineJob<SearchNews>(
      text(Text::checkingWhatFits),
      [search = search_, &isWhole] {
        isWhole = queueChosenPartitions(search->finds);
        return search->getNews();
      },
      false);
  if (news) news_ = *news;
  return isWhole;
}

void recover_wizard::unqueueAll() {
  const auto news = app_->runEngineJob<SearchNews>(
      text(Text::checkingWhatFits),
      [search = search_] {
        unqueueChosenPartitions(search->finds);
        return search->getNews();
      },
      false);
  if (news) news_ = *news;
}

// After a tick: what is ticked is queued anew, and the rest is tested beside it.
void recover_wizard::applyChoice() {
  FXQDeletedPartitionList* list = list_->getList();
  if (!list || applying_) return;
  std::set<Place> chosen;
  for (const FoundPartition& find : news_.finds) {
    if (list->isChosen(find)) chosen.insert({find.disk, find.start});
  }
  if (chosen == queuedPlaces()) return;
  applying_ = true;
  const auto news = app_->runEngineJob<SearchNews>(
      text(Text::checkingWhatFits),
      [search = search_, chosen] {
        unqueueChosenPartitions(search->finds);
        applyChosenPartitions(search->finds, [&](const FoundPartition& find) {
          return chosen.contains({find.disk, find.start});
        });
        return search->getNews();
      },
      false);
  applying_ = false;
  if (news) showNews(*news);
}

std::set<recover_wizard::Place> recover_wizard::queuedPlaces() const {
  std::set<Place> places;
  for (const FoundPartition& find : news_.finds) {
    if (find.state == FoundPartition::queued) places.insert({find.disk, find.start});
  }
  return places;
}

void recover_wizard::showNews(const SearchNews& news) {
  news_ = news;
  if (getCurrentPage() != searchPage) return;
  FXQDeletedPartitionList* list = list_->getList();
  if (!list) return;
  for (std::size_t row = static_cast<std::size_t>(list->getList()->getNumItems()); row < news_.finds.size(); ++row) {
    list->addFoundPartition(news_.finds[row]);
  }
  list->updateItems(news_.finds);
  showStatus();
  updateNext();
}

void recover_wizard::showStatus() {
  // The gaps stay in view when the search has ended: what wasn't read may be what the user looks for.
  const Common::WString status = text(!news_.active     ? Text::searchFinishedList
                                      : mode_ == manual ? Text::searchingManually
                                                        : Text::searchingAutomatically),
                        gaps = describeGaps(news_);
  status_->setText(gaps.empty() ? status : status + u"\n" + gaps);
  if (!news_.active) {
    progress_->setCurrent(news_.finds.empty() ? 2 : mode_ == manual ? 3 : 1);
    return;
  }
  progress_->setCurrent(0);
  if (FXProgressBar* bar = bar_->getBar()) {
    bar->setTotal(barTotal);
    bar->setProgress(static_cast<std::uint32_t>(news_.share * barTotal));
  }
  constexpr std::uint64_t patience = 10000;
  const std::uint64_t now = Common::currentTimeMillis();
  progressText_->setText(fill(Text::searchProgress, static_cast<std::uint32_t>(news_.share * 100),
                              now - search_->getLastStep() > patience ? Common::WString(text(Text::diskIsSlow))
                                                                      : timeLeft(now - searchBegan_, news_.share)));
}

// A damaged place of a disk can keep the search from sending news for minutes.
long recover_wizard::onWatch(FXObject*, FXSelector, void*) {
  if (!news_.active || getCurrentPage() != searchPage) return 1;
  news_.share = search_->getShare();
  showStatus();
  app_->addTimeout(this, 0, 1000);
  return 1;
}

void recover_wizard::updateNext() {
  bool enabled = true;
  if (getCurrentPage() == regionPage) enabled = !regionDisks_->getSet(FXQBrowser::selection).empty();
  if (getCurrentPage() == searchPage) {
    const bool isComplete = search_->method == undelete_class::complete;
    enabled = mode_ == manual ? !queuedPlaces().empty() || (!news_.active && news_.finds.empty())
                              : !news_.active || (isComplete && !news_.finds.empty());
  }
  enabled ? getNextButton()->enable() : getNextButton()->disable();
}

std::vector<SearchRegion> recover_wizard::chosenRegions() const {
  std::vector<SearchRegion> regions;
  for (const FXQBrowserItemPtr& item : regionDisks_->getSet(FXQBrowser::selection)) {
    const auto& space = *static_cast<FXQLuBrowserItem&>(*item).as<LuProcessor::DiskSpace>();
    regions.push_back({space.disk, space.first, space.count, nullptr});
  }
  return regions;
}

void recover_wizard::onPageEntered(int id) {
  if (id == searchPage) {
    showNews(news_);
    app_->removeTimeouts(this, 0);
    app_->addTimeout(this, 0, 1000);
    FXList* list = list_->getList()->getList();
    for (int row = 0; mode_ == manual && row < list->getNumItems(); ++row) {
      if (news_.finds[static_cast<std::size_t>(row)].state == FoundPartition::queued) list->selectItem(row);
    }
  }
  if (id == resultPage) {
    resultDisks_->load(text(Text::readingDisks));
    resultDisks_->clearSet(FXQBrowser::checks, false);
    for (const auto& [disk, start] : queuedPlaces()) {
      const FXQBrowserItemPtr partition = resultDisks_->findSpace(disk, start);
      if (partition) resultDisks_->setInSet(FXQBrowser::checks, partition.get(), true, false);
    }
  }
  if (id == regionPage) regionDisks_->load(text(Text::readingDisks));
  if (const auto end = gaps_.find(id); end != gaps_.end()) {
    end->second->setText(describeGaps(news_));
    // The others say what else can be tried.
    if (id == nothingToSearchPage || id == completeNothingPage) getBackButton()->disable();
  }
  updateNext();
}

long recover_wizard::onPageCommand(FXObject*, int id, void*) {
  if (id == searchPage && mode_ == manual) applyChoice();
  if (id == regionPage) updateNext();
  return 1;
}

bool recover_wizard::canGoBack(int id) {
  if (getCurrentPage() == searchPage) {
    if (!stopSearch()) return false;
    unqueueAll();
    if (id != conflictPage) news_ = {};
  }
  if (id == conflictPage) mode_ = automatic;
  if (id == searchPage && mode_ == automatic) unqueueAll();
  if (id == modePage) {
    // Other programs may have the disks again.
    app_->runEngineJob({}, [search = search_] { search->regions.clear(); });
  }
  return true;
}

bool recover_wizard::canClose() {
  if (questionOpen_) return false;
  const bool mayLose = !committed_ && getCurrentPage() != END && (news_.active || !news_.finds.empty());
  if (mayLose) {
    questionOpen_ = true;
    const bool ends = FXQMessageBox::confirm(this, text(Text::quitQuestion));
    questionOpen_ = false;
    if (!ends) return false;
  }
  search_->requestStop();
  search_->forget();
  return true;
}

bool recover_wizard::commit() {
  const std::size_t wanted = queuedPlaces().size();
  untouched_->setText(u"");  // the page stays in view
  const auto commit = Processor::makeCounted<WizardCommit>();
  commit->setHandler(app_->getMessenger());
  const auto progress = Processor::makeCounted<FXQProgressCommit>(app_, commit);
  commit->addListener(progress);
  const auto result = std::make_shared<CommitResult>();
  progress->run([=, search = search_] { *result = commitFinds(search->finds, *commit); });
  commit->removeListener(progress.get());
  committed_ = true;
  showOutcome(*result, result->restored.size() == wanted);
  return true;
}

void recover_wizard::showOutcome(const CommitResult& result, bool isWhole) {
  Common::WString message = fill(Text::partitionsAreBack, listOf(result.restored));
  if (result.cancelled) {
    message = fill(Text::recoveryStopped, listOf(result.restored), listOf(result.notRestored));
  } else if (!isWhole || result.error.failed()) {
    const Common::WString reason =
        result.error.ok() ? Common::WString(text(Text::disksHaveChanged)) : reasonOf(result.error);
    message = fill(Text::notEverythingRestored, reason, listOf(result.restored), listOf(result.notRestored));
  }
  if (!result.unknown.empty()) {
    message = fill(Text::diskLostInCommit, reasonOf(result.error), listOf(result.unknown), listOf(result.restored));
  }
  if (isWhole && result.error.ok()) {
    FXQFinishDialog(this, text(Text::wizardTitle), message).execute();
  } else {
    FXQMessageBox::show({.owner = this,
                         .flags = result.cancelled ? FXQMessageBox::kindInformation : FXQMessageBox::kindError,
                         .text = message,
                         .caption = text(Text::wizardTitle),
                         .buttons = FXQMessageBox::buttonOk});
  }
  if (result.restartRequired && FXQMessageBox::confirm(this, text(Text::restartQuestion))) {
    Windows::LayerNT::instance().restartComputer(false);
  }
}
