// The application of programs that change disks: it starts the engine, asks what the engine wants to know, and shows
// how a commit goes.
#pragma once

#include <atomic>

#include "app/application/fxq_lu_pending_dialog.h"
#include "gui/dialogs/fxq_progress_commit.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/commit.h"

class FXQLuAppCommit;

class FXQLuApp : public FXQuorvexApp {
  FXDECLARE(FXQLuApp)

 public:
  enum : unsigned { ID_SHOW_COMMIT = 2, ID_HIDE_COMMIT = 3, ID_LOCK_HOLDERS = 9, ID_REFRESH_MODEL = 10 };

  FXQLuApp(Common::WStringView name, Common::WStringView vendor, std::string instanceName = {});
  ~FXQLuApp() override;
  static FXQLuApp* instance() { return dynamic_cast<FXQLuApp*>(FXApp::instance()); }

  /// Starts the engine, too.
  void create() override;
  void destroy() override;
  /// -1 when the engine couldn't start.
  int run() override;
  bool updateModalWait(const WaitUpdate& update) override;

  // Computers. Each waits for a job of the engine.
  /// As LuProcessor::openComputer; says why when one that is opened can't be used, and answers 0 then.
  virtual std::uint32_t openComputer(std::uint64_t key = 0);
  bool openLocalComputer() { return openComputer() != 0; }
  virtual bool closeComputer(std::uint32_t number = 0);
  /// Acts on what the system has reported of its disks.
  virtual void refreshModel();
  /// The same on the engine's thread. Answers EngineChange.
  virtual std::uint32_t pollEngineChanges();

  // The commit
  /// Does the work on the engine's thread, with the commit's dialog in front, and answers the code of what failed
  /// first.
  std::uint32_t commitPending(const std::function<void()>& work);
  /// All that is queued.
  std::uint32_t commitPending();
  // The work of that, on the engine's thread, for whoever must do something of his own before or behind a part of it
  /// Writes the disks and repairs the systems on them.
  virtual void runBootRestore();
  /// Begins it: the queue is ready, and nothing is written yet. False: nothing will be.
  virtual bool runCommit(LuProcessor::Review review) { return runCommitBase(review); }
  /// Comes last. One that the user has cancelled counts as cancelled, however far it came.
  virtual void finishCommit();
  // What the commit itself does then
  bool runCommitBase(LuProcessor::Review review);
  void finishCommitBase();
  void setMessenger(Processor::CountedPtr<Processor::Messenger> messenger) override;
  FXQLuAppCommit& getCommit() const { return *commit_; }
  /// From commitPending() on, until it is back. Any thread.
  bool isCommitting() const { return isCommitting_; }
  virtual bool isCommitCancelled() const;
  /// Of what the commit has kept, when the error is none.
  virtual FXWString errorText(const Common::Error& error) const;

  virtual std::unique_ptr<FXQLuPendingDialog> createCommitDialog();
  /// Follows the commit from now on. Whether there is a dialog.
  virtual bool showCommitDialog();
  virtual void hideCommitDialog();

  // What the engine asks and tells. It waits for the window's thread meanwhile, which may ask it for names.
  virtual ErrorAnswer askDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                     std::uint32_t count, const Common::Error& error);
  /// The flags are those of engine/model/volume_lock_flags.h.
  virtual VolumeLockAnswer askVolumeLocked(std::uint32_t holderId, std::uint32_t flags,
                                           const std::vector<OpenFiles>& files, const Common::Error& error);
  virtual DiskLockAnswer askDiskLocked(std::uint32_t disk, Common::WStringView owner, const Common::Error& error);
  virtual Common::WString lockOwnerName() const;
  /// How a user may go on without the lock of a partition, by the commit's target: see CallbackHandler::query0.
  virtual std::uint32_t callbackQuery0() const;
  virtual std::uint32_t callbackQuery1() const;
  // Values of a caller's own in the queue. They go to their OperationTextHandler
  virtual bool confirmExternalOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted);
  virtual void queryExternalOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                                      std::uint64_t& duration);
  virtual void releaseExternalOperation(std::uint32_t serial);
  /// An operation has failed: the commit ends with the first such error.
  virtual void recordError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                           bool flag);
  // In the commit's dialog
  /// An operation begins. EngineCommand::commitFinished ends the last.
  virtual void showOperationEvent(std::uint32_t kind);
  /// How far it is.
  virtual void showBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes);
  // In the wait window, outside a commit
  virtual void showLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t kind);
  virtual void showEngineProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total);

  long onShowCommit(FXObject*, FXSelector, void*);
  long onHideCommit(FXObject*, FXSelector, void*);
  long onLockHolders(FXObject*, FXSelector, void*);
  long onRefreshModel(FXObject*, FXSelector, void*);

 protected:
  /// One of EngineStartFlag.
  virtual std::uint32_t engineStartOptions() const { return 0; }
  virtual void startEngine();

 private:
  void showStep(TextId pattern, const Common::WString& name, std::uint32_t current, std::uint32_t total);

  const Processor::CountedPtr<FXQLuAppCommit> commit_;
  Processor::CountedPtr<FXQProgressCommit> progress_;  // while the dialog is there
  std::atomic<bool> isCommitting_ = false;
  bool engineStartFailed_ = false;
  Common::WString startTroubles_;  // why systems may not start after the last commit

  // Of the last question about a partition in use
  std::vector<OpenFiles> lockHolders_;
  Common::WString lockedVolumeName_;
};
