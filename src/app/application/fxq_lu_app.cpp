/*
 * Starts the engine, runs jobs on its thread while the caller waits, and leads a commit from the
 * queue to its last message. commitPending() resets the commit, opens the dialog, runs the work
 * and closes the dialog again. Within that work, the calls to commit() and finish() come back from
 * the commit object to runCommit() and finishCommit(), where a subclass can step in. create() has
 * to come before run(), because the start job sets the flag that run() reads.
 */
#include "app/application/fxq_lu_app.h"

#include "app/application/carry_out.h"
#include "app/application/fxq_lu_app_commit.h"
#include "engine/lu_api.h"
#include "operations/open_computer.h"
#include "operations/resize_error_text.h"
#include "processor/message_format.h"
#include "resizer/errors.h"
#include "texts/boot_repair.h"
#include "texts/dialogs.h"

constexpr FXMapEntry luAppMap[] = {
    fxMap<&FXQLuApp::onLockHolders>(SEL_COMMAND, FXQLuApp::ID_LOCK_HOLDERS),
    fxMap<&FXQLuApp::onShowCommit>(SEL_COMMAND, FXQLuApp::ID_SHOW_COMMIT),
    fxMap<&FXQLuApp::onHideCommit>(SEL_COMMAND, FXQLuApp::ID_HIDE_COMMIT),
    fxMap<&FXQLuApp::onRefreshModel>(SEL_CHORE, FXQLuApp::ID_REFRESH_MODEL),
};
FXIMPLEMENT_ABSTRACT(FXQLuApp, FXQuorvexApp, luAppMap)

FXQLuApp::FXQLuApp(Common::WStringView name, Common::WStringView vendor, std::string instanceName)
    : FXQuorvexApp(name, vendor, std::move(instanceName)), commit_(Processor::makeCounted<FXQLuAppCommit>(*this)) {
  commit_->setHandler(getMessenger());
}

FXQLuApp::~FXQLuApp() {
  // Goes first, so that the engine no longer calls into an application that is being taken apart.
  commit_->unregisterCallback();
  endWorker();  // what it runs may still speak to the commit
  setEngineThreadCheck(nullptr);
}

// The engine's life

void FXQLuApp::create() {
  FXQuorvexApp::create();
  commit_->registerCallback();
  // The check passes, too, when no application exists, as there is no thread to compare with then.
  setEngineThreadCheck([] { return !FXQuorvexApp::instance() || FXQuorvexApp::instance()->mayCallEngine(); });
  startEngine();
}

void FXQLuApp::destroy() {
  FXQuorvexApp::destroy();
  commit_->shutdownController();
  atEngineEnd(shutdownEngineModel);
}

int FXQLuApp::run() { return engineStartFailed_ ? -1 : FXQuorvexApp::run(); }

void FXQLuApp::startEngine() {
  const std::uint32_t options = engineStartOptions();
  const auto start = [options] {
    LuProcessor::provideResizeErrorTexts();
    lu_api_startup();
    startEngineModel(options);
  };
  // Without disks it takes no time, and whatever needs the engine is a later job.
  if (options & engineStartsWithoutDisks) {
    // This way reports no result, so engineStartFailed_ stays false and run() enters the event
    // loop.
    runEngineJob({}, start);
    return;
  }
  runEngineJob(catalogueTexts[Text::readingDisks], [this, start] {
    start();
    engineStartFailed_ = !commit_->reportResult({}, true);
  });
}

// Computers

std::uint32_t FXQLuApp::openComputer(std::uint64_t key) {
  const auto number = runEngineJob<std::uint32_t>(
      catalogueTexts[Text::readingDisks],
      [commit = commit_, key] {
        // A computer that is known already is answered at once, without a report. A failed opening
        // gives 0, and so does a job that brings no value.
        if (const std::uint32_t known = LuProcessor::findComputer(key)) return known;
        Common::Error error;
        const std::uint32_t opened = LuProcessor::openComputer(key, error);
        return commit->reportResult(error, true) ? opened : 0;
      },
      true);
  return number.value_or(0);
}

bool FXQLuApp::closeComputer(std::uint32_t number) {
  return runEngineJob<bool>(
             catalogueTexts[Text::readingDisks], [number] { return LuProcessor::closeComputer(number); }, false)
      .value_or(false);
}

void FXQLuApp::refreshModel() {
  runEngineJob({}, [this] { pollEngineChanges(); });
}

std::uint32_t FXQLuApp::pollEngineChanges() { return handleDeviceChange(); }

long FXQLuApp::onRefreshModel(FXObject*, FXSelector, void*) {
  refreshModel();
  return 1;
}

// The commit

std::uint32_t FXQLuApp::commitPending(const std::function<void()>& work) {
  // The destructor undoes the state on each way out, an exception included. The dialog goes before
  // isCommitting_ falls, so progress isn't sent to the wait window while the commit's dialog is
  // still up.
  struct Running {
    FXQLuApp& app;
    explicit Running(FXQLuApp& owner) : app(owner) {
      app.isCommitting_ = true;
      app.commit_->begin();
      app.commit_->registerCallback();  // to the top
      app.showCommitDialog();
    }
    ~Running() {
      app.hideCommitDialog();
      app.isCommitting_ = false;
    }
  } running{*this};
  // progress_ is set here because the constructor of Running has just called showCommitDialog().
  progress_->run(work);
  return commit_->getError().code();
}

std::uint32_t FXQLuApp::commitPending() {
  // The work fills startTroubles_ on the engine's thread. It is read only after
  // commitPending(work) is back, when the dialog is closed and the code is already kept.
  startTroubles_.clear();
  const std::uint32_t code = commitPending([this] {
    runBootRestore();
    commit_->finish();
  });
  if (!startTroubles_.empty()) {
    Processor::MessageRecord message;
    message.text = startTroubles_;
    message.flags = Processor::Messenger::warningKind | Processor::Messenger::okButton;
    commit_->callHandler(message);
  }
  return code;
}

void FXQLuApp::runBootRestore() {
  for (const auto& trouble : carryOutPending(*commit_).troubles) {
    // Two troubles give one text with an empty line between them, and a single one has no
    // separator.
    if (!startTroubles_.empty()) startTroubles_ += u"\n\n";
    startTroubles_ += Processor::formatMessage(catalogueTexts[Text::alsoMayNotStart], {trouble.system, trouble.text});
  }
}

void FXQLuApp::finishCommit() {
  // Set before the base finishes, so that finishing already finds the commit counted as cancelled.
  if (isCommitCancelled()) commit_->setError(resizer::Canceled());
  finishCommitBase();
}

// The qualified name matters here and in finishCommitBase(): a virtual call would reach
// FXQLuAppCommit, which calls the application again, without end.
bool FXQLuApp::runCommitBase(LuProcessor::Review review) { return commit_->LuProcessor::CommitImpl::commit(review); }
void FXQLuApp::finishCommitBase() { commit_->LuProcessor::CommitImpl::finish(); }

void FXQLuApp::setMessenger(Processor::CountedPtr<Processor::Messenger> messenger) {
  commit_->setHandler(messenger);
  FXQuorvexApp::setMessenger(std::move(messenger));
}

bool FXQLuApp::isCommitCancelled() const { return commit_->isCancelled(); }

FXWString FXQLuApp::errorText(const Common::Error& error) const {
  return FXWString(LuProcessor::describeResizeError(error.failed() ? error : commit_->getError()));
}

std::unique_ptr<FXQLuPendingDialog> FXQLuApp::createCommitDialog() {
  return std::make_unique<FXQLuPendingDialog>(*this);
}

bool FXQLuApp::showCommitDialog() {
  // A second call keeps the dialog and listener that exist, so progress isn't shown twice.
  if (!progress_) {
    progress_ = Processor::makeCounted<FXQProgressCommit>(this, commit_, [this] { return createCommitDialog(); });
    commit_->addListener(progress_);
    progress_->showDialog();
  }
  return progress_->getDialog();
}

void FXQLuApp::hideCommitDialog() {
  if (!progress_) return;
  // The listener is taken off before its dialog closes, so no later progress reaches a closed
  // window.
  commit_->removeListener(progress_.get());
  progress_->closeDialog();
  progress_ = {};
}

long FXQLuApp::onShowCommit(FXObject*, FXSelector, void*) { return showCommitDialog(); }

long FXQLuApp::onHideCommit(FXObject*, FXSelector, void*) {
  hideCommitDialog();
  return 1;
}
