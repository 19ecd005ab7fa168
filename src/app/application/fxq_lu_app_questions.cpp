// What the engine asks the user through the application, and what it tells while it is at work.
#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"
#include "engine/lu_api.h"
#include "engine/model/volume_lock_flags.h"
#include "gui/dialogs/disk_questions.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "operations/operation_text_list.h"
#include "operations/partition_name.h"
#include "operations/selection_guard.h"
#include "processor/message_format.h"
#include "texts/commit.h"
#include "texts/drive_errors.h"

ErrorAnswer FXQLuApp::askDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t,
                                     const Common::Error&) {
  // The question is told whether the operation at work changes a partition, since a failure may
  // then come in the middle of moving data.
  const bool mayBeMoving = LuProcessor::operationTexts().currentOperationKind() == EngineCommand::changePartition;
  // The leading :: picks the free function; without it the name would mean this member. The answer
  // is cast as it is, so its values must agree with ErrorAnswer.
  return static_cast<ErrorAnswer>(::askDiskIoError(LuProcessor::getDiskName(disk), operation, sector, mayBeMoving));
}

DiskLockAnswer FXQLuApp::askDiskLocked(std::uint32_t disk, Common::WStringView owner, const Common::Error&) {
  constexpr DiskLockAnswer tryAgain{};  // any other answer than the named ones
  return ::askDiskLocked(LuProcessor::getDiskName(disk), owner) ? tryAgain : diskLockCancels;
}

Common::WString FXQLuApp::lockOwnerName() const { return catalogueTexts[Text::thisProgram]; }

/// Which way to go on there is for the kind of question that the commit's target asks for.
static FXQLuLockDialog::Without wayWithoutLock(std::uint32_t kind, bool isVolume) {
  using Dialog = FXQLuLockDialog;
  // Only kind 1 depends on the disk: it gives way3 on a volume disk and way1 elsewhere. Kinds 2
  // and 3 both lead to going on unlocked. Any kind not listed, 0 included, offers no way.
  switch (kind) {
    case 1:
      return isVolume ? Dialog::way3 : Dialog::way1;
    case 2:
    case 3:
      return Dialog::unlocked;
    case 4:
      return Dialog::way4;
    default:
      return Dialog::noWay;
  }
}

static bool isOnVolumeDisk(std::uint32_t holderId) {
  // The query takes no partition, so the holder has to be selected first. The guard lives until
  // the return and so spans both calls.
  const LuProcessor::SelectionGuard guard;
  lu_api_set(EngineCommand::selectHolderId, holderId);
  return lu_api_get(EngineQuery::isVolumeDisk) != 0;
}

VolumeLockAnswer FXQLuApp::askVolumeLocked(std::uint32_t holderId, std::uint32_t flags,
                                           const std::vector<OpenFiles>& files, const Common::Error&) {
  const Common::WString name = LuProcessor::getPartitionShortName(holderId).toWString();
  const auto way = wayWithoutLock(callbackQuery0(), isOnVolumeDisk(holderId));
  // Kept in members because the dialog's button arrives as a message in onLockHolders(), which
  // gets neither the files nor the name.
  lockHolders_ = files;
  lockedVolumeName_ = name;
  FXWindow* const main = getMainWindow();
  // Freeing is offered only when the engine's flags allow a dismount; otherwise 0 adds nothing to
  // the options.
  const std::uint32_t freeing = flags & volumeMayBeDismounted ? FXQLuLockDialog::offersToFree : 0u;
  FXQLuLockDialog dialog(main ? main : getRootWindow(), name,
                         FXQLuLockDialog::usualOptions | freeing | FXQLuLockDialog::optionFor(way));
  dialog.setTarget(this);
  dialog.setSelector(ID_LOCK_HOLDERS);
  // Going on without the lock has no fixed answer: the commit's target supplies it through
  // callbackQuery1(). Every result not named here, such as a closed dialog, counts as a failed
  // lock.
  switch (dialog.execute()) {
    case FXQLuLockDialog::tryAgain:
      return lockIsRetried;
    case FXQLuLockDialog::freeNow:
      return volumeIsDismounted;
    case FXQLuLockDialog::goOnWithout:
      return static_cast<VolumeLockAnswer>(callbackQuery1());
    case FXQLuLockDialog::goOnUnlocked:
      return lockIsPutOff;
    default:
      return lockFails;
  }
}

// Runs while askVolumeLocked() is still inside execute(), so the members hold the partition now
// being asked about.
long FXQLuApp::onLockHolders(FXObject* sender, FXSelector, void*) {
  std::vector<LockHolder> holders;
  for (const OpenFiles& program : lockHolders_) holders.push_back({program.pid, program.names});
  FXQLockHoldersDialog(dynamic_cast<FXWindow*>(sender), lockedVolumeName_, holders).execute(PLACEMENT_SCREEN);
  return 1;
}

std::uint32_t FXQLuApp::callbackQuery0() const { return commit_->query0(); }
std::uint32_t FXQLuApp::callbackQuery1() const { return commit_->query1(); }

bool FXQLuApp::confirmExternalOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted) {
  // Names the base class to pass over the override in FXQLuAppCommit, which would call this method
  // again without end. The two methods below do the same.
  return commit_->CallbackDelegator::confirmOperation(serial, current, wanted);
}
void FXQLuApp::queryExternalOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                                      std::uint64_t& duration) {
  commit_->CallbackDelegator::queryOperation(serial, current, wanted, duration);
}
void FXQLuApp::releaseExternalOperation(std::uint32_t serial) { commit_->CallbackDelegator::releaseOperation(serial); }

void FXQLuApp::recordError(std::uint32_t, std::uint32_t, std::uint32_t, const Common::Error& error, bool) {
  commit_->setError(error);
}

// Progress

void FXQLuApp::showOperationEvent(std::uint32_t kind) { commit_->operationStarted(kind); }
void FXQLuApp::showBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes,
                                 std::int64_t savedBytes) {
  commit_->bytesProgress(done, total, bytes, savedBytes);
}

void FXQLuApp::showStep(TextId pattern, const Common::WString& name, std::uint32_t current, std::uint32_t total) {
  WaitUpdate update;
  // At 3 of 4 the update has the text and 75 percent; at 4 of 4 it has 100 percent and no new
  // text.
  if (current < total) {
    update.flags |= WaitUpdate::hasText;
    update.text = Processor::formatMessageArg(catalogueTexts[pattern], name);
  }
  // A single step has no useful percentage, and this also keeps a total of 0 from the division.
  if (total > 1) {
    update.flags |= WaitUpdate::hasPercent;
    // The product is made in 64 bits, as 100 times a count from 42949673 on would overflow 32. The
    // minimum keeps a count beyond the total at 100.
    update.percent = static_cast<std::uint32_t>(std::uint64_t{100} * std::min(current, total) / total);
  }
  updateModalWait(update);
}

void FXQLuApp::showLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t) {
  // After a cancel the wait text is left as it is, and no more names are looked up.
  if (isCommitCancelled()) return;
  const bool isRunning = current < total;
  showStep(Text::lockingPartition,
           isRunning ? LuProcessor::getPartitionShortName(holderId).toWString() : Common::WString(), current, total);
}

void FXQLuApp::showEngineProgress(std::uint32_t holderId, bool, std::uint32_t current, std::uint32_t total) {
  if (isCommitCancelled()) return;
  // Without a holder, 1 of 5 still shows the text, with an empty name, and 20 percent.
  const bool isNamed = current < total && holderId;
  showStep(Text::workingOnPartition,
           isNamed ? LuProcessor::getPartitionShortName(holderId).toWString() : Common::WString(), current, total);
}

bool FXQLuApp::updateModalWait(const WaitUpdate& update) {
  // The update is captured by reference and the answer handed back, so the chore must be done
  // before this returns.
  return executeChore([&] {
    FXQPendingDialog* dialog = progress_ ? progress_->getDialog() : nullptr;
    // A dialog that is missing or hidden can't show anything, so the usual wait window takes the
    // update instead.
    if (!dialog || !dialog->shown()) return FXQuorvexApp::updateModalWait(update);
    // Each part is applied only if its flag is set, so a percentage alone leaves the text
    // standing.
    if (update.flags & WaitUpdate::hasText) dialog->setSubText(FXWString(update.text));
    if (update.flags & WaitUpdate::hasPercent) {
      Processor::ProgressState state;
      state.flags = Processor::ProgressState::hasTotal | Processor::ProgressState::hasValue;
      state.total = 100;
      state.value = update.percent;
      dialog->showProgress(state);
    }
    return true;
  });
}
