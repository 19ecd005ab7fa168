/*
 * Builds the wizard's pages once, in the constructor, and later fills them with what the search
 * has found. Each page's content is handed over to the wizard, and the pointers kept here serve
 * only to change texts, list and progress afterwards. The radio buttons write straight into
 * searchChoice and method, which the wizard reads when the user moves on. Two disk maps are kept
 * apart: one takes the selection of regions to search, the other shows the disks as they will be
 * with the queued finds.
 */
#include "app/wizard/recovery_pages.h"

#include <algorithm>

#include "app/wizard/recovery_texts.h"
#include "app/wizard/rights.h"
#include "app/wizard/wizard_subitems.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/type_names.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "texts/dialogs.h"
#include "texts/recovery.h"

namespace {

// The places of the two children in the switcher below the list. addSearch must add them in this
// order, as showFinds picks them by these numbers.
enum BelowTheList { progressBar, adviceText };

// The item owns the new view; the returned pointer is only for changing its text.
FXQWizardTextView* addText(FXQWizardBaseItem& item, TextId text) {
  return item.addSubitem(std::make_unique<FXQWizardTextView>(catalogueTexts[text]));
}

// The graph and its colour panel share one browser, so they show the same disks and one load
// serves both.
void addMap(FXQWizardBaseItem& item, const Processor::CountedPtr<FXQLuBrowser>& disks, bool isSelectable) {
  item.addSubitem(std::make_unique<FXQWizardLuGraphView>(disks, isSelectable));
  item.addSubitem(std::make_unique<FXQWizardLuColorPanel>(disks));
}

// The first match wins, so the order matters. A finished search with a single uncertain find gives
// searchFinishedUncertain with check boxes, but searchFoundNothingRestorable without them. A
// stopped search says so whatever it has found.
TextId adviceAfter(const SearchNews& news, bool isTicking) {
  if (news.progress == SearchNews::stopped) return Text::searchIsStopped;
  if (news.finds.empty() && news.foreignVolumes.empty()) return Text::searchFoundNothing;
  if (isTicking && news.isTableFull()) return Text::tableIsFull;
  if (news.hasUncertainFinds() && isTicking) return Text::searchFinishedUncertain;
  if (!news.hasCertainFinds()) return Text::searchFoundNothingRestorable;
  return isTicking ? Text::searchFinishedTick : Text::searchFinished;
}

}  // namespace

RecoveryPages::RecoveryPages(FXQWizardDialog& wizard, FXIcon* welcomePicture) : wizard_(wizard) {
  addWelcome(welcomePicture);
  addChoices(modePage, {Text::modeTitle, Text::modeSubtitle}, Text::modeQuestion, searchChoice,
             {{automatic, Text::automaticMode, Text::automaticModeDescription},
              {manual, Text::manualMode, Text::manualModeDescription}});
  addRegions();
  addChoices(methodPage, {Text::methodTitle, Text::methodSubtitle}, Text::methodQuestion, method,
             {{undelete_class::quick, Text::quickMethod, Text::quickMethodDescription},
              {undelete_class::complete, Text::completeMethod, Text::completeMethodDescription}});
  addSearch();
  // Bound to the same variable as the method page. Quick is not another search here but the choice
  // to stop, and the wizard's getNextPage relies on that.
  addChoices(searchAgainPage, {Text::nothingQuicklyTitle, Text::nothingQuicklySubtitle}, Text::nothingQuicklyQuestion,
             method,
             {{undelete_class::complete, Text::searchEverySector, Text::searchEverySectorDescription},
              {undelete_class::quick, Text::stopHere, Text::stopHereDescription}});
  addConflict();
  addResult();
  addSummary();
  addEnd(nothingToSearchPage, Text::noFreeSpace);
  // These three texts depend on how the search went, so their views are kept for setEndTexts. The
  // text about missing free space above never changes.
  stoppedText_ = addEnd(stoppedPage, Text::searchStopped);
  completeNothingText_ = addEnd(completeNothingPage, Text::nothingFound);
  manualNothingText_ = addEnd(manualNothingPage, Text::nothingInChosenPlaces);
}

// Building

void RecoveryPages::add(Page id, std::unique_ptr<FXQWizardBaseItem> content, Banner banner) {
  FXQWizardDialog::HistoryEntry page(id, WIZARDPAGE_FRAME, std::move(content));
  page.title = catalogueTexts[banner.title];
  page.subtitle = catalogueTexts[banner.subtitle];
  wizard_.addPage(std::move(page));
}

// For pages without a banner: title and subtitle stay unset.
void RecoveryPages::addFullColour(Page id, std::unique_ptr<FXQWizardBaseItem> content, std::uint32_t flags) {
  wizard_.addPage({id, WIZARDPAGE_WELCOME | WIZARDPAGE_FRAME | flags, std::move(content)});
}

// The view starts empty and is found again by its page. setNotes may be called only for pages that
// passed through here, which the welcome, region and search pages don't.
void RecoveryPages::addNotes(Page id, FXQWizardBaseItem& content) {
  notes_[id] = content.addSubitem(std::make_unique<FXQWizardTextView>(u""));
}

// The group keeps the address of value, so it must live as long as the page. A value set from
// outside, as the wizard does with method, decides which button is chosen.
void RecoveryPages::addChoices(Page id, Banner banner, TextId question, std::uint32_t& value,
                               std::initializer_list<Choice> choices) {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  auto* group = content->addSubitem(std::make_unique<FXQWizardChooseItem>(catalogueTexts[question], &value));
  for (const Choice& choice : choices) {
    group->addSubitem(std::make_unique<FXQWizardRadio>(choice.value, catalogueTexts[choice.name],
                                                       catalogueTexts[choice.description]));
  }
  addNotes(id, *content);
  add(id, std::move(content), banner);
}

// The notes come below the main text, so that omissions and advice follow the result they belong
// to.
FXQWizardTextView* RecoveryPages::addEnd(Page id, TextId text) {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  content->setSpacing(12);
  FXQWizardTextView* view = addText(*content, text);
  addNotes(id, *content);
  addFullColour(id, std::move(content), WIZARDPAGE_FINISH);
  return view;
}

void RecoveryPages::addWelcome(FXIcon* picture) {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  content->addSubitem(std::make_unique<FXQWizardStatic>(u"", picture));
  // Decided once, when the page is built. Without missing rights the paragraph isn't there at all.
  if (needsRights()) content->addSubitem(std::make_unique<FXQWizardTextView>(describeMissingRights()));
  for (const TextId text : {Text::welcome, Text::welcomePromise, Text::welcomeAdvice}) addText(*content, text);
  addFullColour(welcomePage, std::move(content), 0);
}

void RecoveryPages::addRegions() {
  regionDisks_->setMode(FXQBrowser::selectsItem | FXQBrowser::toggles);
  // Everything is switched off first and free space on last. chosenRegions depends on this,
  // because it treats each selected item as a piece of disk space.
  regionDisks_->setAllKindsSelectable(false);
  for (const auto disk : {LuProcessor::volumeDisk, LuProcessor::gptDisk}) regionDisks_->setKindSelectable(disk, false);
  regionDisks_->setKindSelectable(LuProcessor::freeSpace, true);
  auto content = std::make_unique<FXQWizardVerticalItem>(catalogueTexts[Text::areasHint]);
  addMap(*content, regionDisks_, true);
  add(regionPage, std::move(content), {Text::areasTitle, Text::areasSubtitle});
}

void RecoveryPages::addSearch() {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  status_ = addText(*content, Text::searchingAutomatically);
  list_ = content->addSubitem(std::make_unique<FXQWizardDeletedPartitionList>());
  // Shows either the bar with the time left or the closing advice, never both. The running part is
  // added first and the advice second, to match BelowTheList.
  progress_ = content->addSubitem(std::make_unique<FXQWizardSwitcher>());
  auto* running = progress_->addSubitem(std::make_unique<FXQWizardVerticalItem>(u"", LAYOUT_FILL_X));
  bar_ = running->addSubitem(std::make_unique<FXQWizardProgressBar>());
  progressText_ = addText(*running, Text::workingOutTimeLeft);
  advice_ = addText(*progress_, Text::searchFinished);
  add(searchPage, std::move(content), {Text::searchTitle, Text::searchSubtitle});
}

void RecoveryPages::addConflict() {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  addNotes(conflictPage, *content);
  add(conflictPage, std::move(content), {Text::conflictTitle, Text::conflictSubtitle});
}

void RecoveryPages::addResult() {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  // This map is only to be looked at; its check marks are set by showResult.
  addMap(*content, resultDisks_, false);
  addNotes(resultPage, *content);
  add(resultPage, std::move(content), {Text::resultTitle, Text::resultSubtitle});
}

void RecoveryPages::addSummary() {
  auto content = std::make_unique<FXQWizardVerticalItem>();
  content->setSpacing(12);
  // First: behind a long list it would be out of view.
  untouched_ = addText(*content, Text::summaryFoot);
  addNotes(summaryPage, *content);
  addFullColour(summaryPage, std::move(content), WIZARDPAGE_PROCEED);
}

// Filling

void RecoveryPages::setNotes(Page page, const Common::WString& notes) { notes_.at(page)->setText(notes); }

// Chooses between having found nothing, having found something that isn't restored, and having
// found only what is blocked. The last is tested first, since blocked finds also count as found.
void RecoveryPages::setEndTexts(const SearchNews& news) {
  const bool hasFound = !news.finds.empty() || !news.foreignVolumes.empty(), isBlocked = news.hasOnlyBlockedFinds();
  const auto choose = [&](TextId nothingFound, TextId leftOut) {
    return catalogueTexts[isBlocked ? Text::nothingRestoredBlocked : hasFound ? leftOut : nothingFound];
  };
  stoppedText_->setText(choose(Text::searchStopped, Text::nothingRestoredYet));
  completeNothingText_->setText(choose(Text::nothingFound, Text::nothingRestored));
  // Only a complete search that ran to its end may say that the places hold nothing. A quick or
  // stopped one gets the more careful texts.
  const bool sawEverySector = news.method == undelete_class::complete && news.progress == SearchNews::finished;
  manualNothingText_->setText(sawEverySector ? choose(Text::nothingInSearchedPlaces, Text::nothingRestoredInPlaces)
                                             : choose(Text::nothingInChosenPlaces, Text::nothingRestoredYet));
}

void RecoveryPages::setUntouched(bool untouched) {
  untouched_->setText(untouched ? catalogueTexts[Text::summaryFoot] : u"");
}

void RecoveryPages::setTicking(bool ticking) { list_->setTicking(ticking); }
bool RecoveryPages::isTicking() const { return list_->isTicking(); }

// A find is known by its disk and start, the same key the search uses for its queue, so the wizard
// can compare both sets directly.
std::set<DiskPlace> RecoveryPages::tickedFinds() const {
  std::set<DiskPlace> places;
  for (const FoundPartition& find : list_->getList()->getChosen()) places.insert({find.disk, find.start});
  return places;
}

// Called again for each piece of news, so it sets every text anew, whatever was shown before.
void RecoveryPages::showFinds(const SearchNews& news) {
  list_->getList()->showFinds(news.finds);
  const bool isRunning = news.progress == SearchNews::running;
  Common::WString status = catalogueTexts[isTicking() ? Text::searchingManually : Text::searchingAutomatically];
  if (!isRunning) {
    const Common::WString covered = isTicking() ? describeCoveredFinds(news.finds) : Common::WString();
    const Common::WString advice = paragraphs({catalogueTexts[adviceAfter(news, isTicking())], covered});
    // With an empty list the advice moves up to the status line and the place below stays blank,
    // so it isn't said twice. With finds the status line only introduces the list and the advice
    // stands under it.
    status = news.finds.empty() ? advice : catalogueTexts[Text::searchFinishedList];
    advice_->setText(news.finds.empty() ? u"" : advice);
  }
  // The gaps stay in view when the search has ended: what wasn't read may be what the user looks for.
  const Common::WString gaps = describeGaps(news);
  status_->setText(gaps.empty() ? status : status + (u"\n" + gaps));
  progress_->setCurrent(isRunning ? progressBar : adviceText);
}

void RecoveryPages::showProgress(double share, const Common::WString& text) {
  constexpr std::uint32_t steps = 400;
  bar_->getBar()->setTotal(steps);
  // The share runs from 0 to 1. Half gives 200 of 400 steps, and 0.999 is cut down to 399, so the
  // bar is full only at the very end.
  bar_->getBar()->setProgress(static_cast<std::uint32_t>(share * steps));
  progressText_->setText(text);
}

void RecoveryPages::showRegions() {
  // The tables are read before the map loads, so that it offers the free space there is now and
  // not what an earlier visit saw.
  FXQuorvexApp::instance()->runEngineJob({}, readTablesAnew);
  regionDisks_->load(catalogueTexts[Text::readingDisks]);
}

std::vector<SearchRegion> RecoveryPages::chosenRegions() const {
  std::vector<SearchRegion> regions;
  for (const FXQBrowserItemPtr& item : regionDisks_->getSet(FXQBrowser::selection)) {
    // The cast is unchecked and holds because addRegions lets nothing but free space be selected.
    const auto& space = *static_cast<FXQLuBrowserItem&>(*item).as<LuProcessor::DiskSpace>();
    if (space.isOnVolumeDisk) continue;  // its sectors lie on other disks
    regions.push_back({space.disk, space.first, space.count, nullptr});
  }
  // The selection needn't come in disk order. Sorted by disk and then by first sector, a region on
  // disk 0 at 4096 comes before one on disk 1 at 2048.
  std::ranges::sort(regions, {}, [](const SearchRegion& region) { return DiskPlace(region.disk, region.first); });
  return regions;
}

/// Those that stay where they are, though no table names them.
static std::vector<ForeignVolume> volumesLeftInPlace(SearchNews news) {
  // The news is a copy of the caller's, so its volumes can be moved out and its blocked finds
  // taken without changing what the search knows.
  std::vector<ForeignVolume> volumes = std::move(news.foreignVolumes);
  for (const FoundPartition& find : news.takeBlockedFinds()) {
    // Each blocked find must carry its details, as they are read without a check.
    const FXQPartitionItem& item = *find.details;
    const Common::WString kind = LuProcessor::getFileSystemTypeName(item.fileSystem, item.fatWidth).toWString();
    volumes.push_back({find.disk, find.start, find.volumeLength, true, item.sectorSize, kind, item.diskName});
  }
  return volumes;
}

const LuProcessor::Computer* RecoveryPages::showResult(const SearchNews& news) {
  // Blocked finds and foreign volumes aren't restored but still take up room, so the map gets them
  // as lost volumes and doesn't show their space as merely free.
  resultDisks_->setLostVolumes(volumesLeftInPlace(news));
  const bool isRead = resultDisks_->load(catalogueTexts[Text::readingDisks]);
  // The page can be entered several times, and marks from an earlier choice must not remain.
  resultDisks_->clearSet(FXQBrowser::checks, false);
  for (const FoundPartition& find : news.finds) {
    if (find.state != FoundPartition::queued) continue;
    const FXQBrowserItemPtr partition = resultDisks_->findSpace(find.disk, find.start);
    // Marks the partitions that the queue will bring back. A find with no matching space on the
    // map is passed over.
    if (partition) resultDisks_->setInSet(FXQBrowser::checks, partition.get(), true, false);
  }
  // The browser keeps the ownership, so the caller should use the pointer at once and not store it
  // beyond the next load.
  return isRead ? resultDisks_->getComputer().get() : nullptr;
}
