/*
 * Answers the commit's errors by asking the user. The constructor notes which disks will be
 * written, since a read error elsewhere isn't worth a question. The three handlers share
 * hasGivenUp_: once it is set, each of them answers with failure at once, so that a single refusal
 * ends the whole commit without more dialogs.
 */
#include "app/wizard/wizard_commit.h"

#include "fdisk/simple_disk.h"
#include "gui/dialogs/disk_questions.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/partition_name.h"

WizardCommit::WizardCommit(const std::vector<FoundPartition>& finds) {
  for (const FoundPartition& find : finds) {
    // Finds that aren't queued don't make their disk a written one.
    if (find.state == FoundPartition::queued) writtenDisks_.insert(find.disk);
  }
}

ErrorAnswer WizardCommit::onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                        std::uint32_t, const Common::Error&) {
  // Other disks are only looked at, and one that can't be read is no reason to frighten anybody now.
  const bool isOnlyRead = operation == static_cast<std::uint32_t>(IoOp::Read) && !writtenDisks_.contains(disk);
  // A failed write is asked about on any disk, a failed read only on those that are to be written.
  if (hasGivenUp_ || isOnlyRead) return errorAbort;
  const DiskErrorAnswer answer = askDiskIoError(LuProcessor::getDiskName(disk), operation, sector);
  hasGivenUp_ = answer == DiskErrorAnswer::abort;
  // The cast needs both enumerations to keep the same values for the same answers.
  return static_cast<ErrorAnswer>(answer);
}

VolumeLockAnswer WizardCommit::onVolumeLockFailed(std::uint32_t holderId, std::uint32_t,
                                                  const std::vector<OpenFiles>& files, const Common::Error&) {
  if (hasGivenUp_) return lockFails;
  std::vector<LockHolder> holders;
  for (const OpenFiles& program : files) holders.push_back({program.pid, program.names});
  const Common::WString partition = LuProcessor::getPartitionShortName(holderId).toWString();
  const int answer = FXQuorvexApp::instance()->executeChore([&] {
    FXQLuLockDialog dialog(nullptr, partition, holders, FXQLuLockDialog::noWay, true);
    return dialog.execute();
  });
  switch (answer) {
    case FXQLuLockDialog::tryAgain:
      return lockIsRetried;
    case FXQLuLockDialog::freeNow:
      return volumeIsDismounted;
    // Closing the dialog in some other way counts as giving up too.
    default:
      hasGivenUp_ = true;
      return lockFails;
  }
}

DiskLockAnswer WizardCommit::onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error&) {
  constexpr DiskLockAnswer tryAgain{};  // any other answer than the named ones
  // The order matters: after giving up, the left side is true and the question isn't asked again.
  hasGivenUp_ = hasGivenUp_ || !askDiskLocked(LuProcessor::getDiskName(disk), owner);
  return hasGivenUp_ ? diskLockCancels : tryAgain;
}
