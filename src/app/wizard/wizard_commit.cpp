#include "app/wizard/wizard_commit.h"

#include "gui/dialogs/disk_questions.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/partition_name.h"

ErrorAnswer WizardCommit::onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                        std::uint32_t, const Common::Error&) {
  return static_cast<ErrorAnswer>(askDiskIoError(LuProcessor::getDiskName(disk), operation, sector));
}

VolumeLockAnswer WizardCommit::onVolumeLockFailed(std::uint32_t holderId, std::uint32_t,
                                                  const std::vector<OpenFiles>& files, const Common::Error&) {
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
    default:
      return lockFails;
  }
}

DiskLockAnswer WizardCommit::onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error&) {
  constexpr DiskLockAnswer tryAgain{};  // any other answer than the named ones
  return askDiskLocked(LuProcessor::getDiskName(disk), owner) ? tryAgain : diskLockCancels;
}
