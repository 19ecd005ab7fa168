// The commit of the application: what the engine asks and tells reaches the user through it.
#pragma once

#include <set>

#include "operations/commit.h"
#include "processor/serializer.h"

class FXQLuApp;

/// One for the whole run. What the engine asks and tells comes to the window's thread, and from there to the
/// application; the engine waits meanwhile. After one Cancel of a commit nothing more is asked until the next.
class FXQLuAppCommit : public LuProcessor::CommitImpl, public virtual Processor::Serializer {
 public:
  explicit FXQLuAppCommit(FXQLuApp& app) : app_(app) {}

  /// The disks that the commit writes, by the engine's numbers. The others are only looked at, and one that can't be
  /// read is no reason to frighten anybody now. Without any, all count.
  void setWrittenDisks(std::set<std::uint64_t> disks) { writtenDisks_ = std::move(disks); }

  Processor::InterfaceRef queryInterface(std::uint32_t id) override;
  const Processor::MetaClass& getMetaClass() const override { return CommitImpl::getMetaClass(); }
  /// On the window's thread.
  std::uint32_t run(std::uint32_t (*function)(void*), void* argument) override;

  /// Before everything else that belongs to a commit.
  void begin();
  // By way of the application
  bool commit(LuProcessor::Review review = LuProcessor::Review::queue) override;
  void finish() override;
  /// None: a target only says how a partition in use may be gone on with.
  Processor::CountedPtr<Callback> getTarget() const override { return {}; }

  ErrorAnswer onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
                            const Common::Error& error) override;
  VolumeLockAnswer onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags, const std::vector<OpenFiles>& files,
                                      const Common::Error& error) override;
  DiskLockAnswer onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error& error) override;
  Common::WString getLockOwnerName() override;
  void onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t kind) override;
  void onProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total) override;
  void onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
               bool flag) override;
  void onEvent(std::uint32_t kind) override;
  void onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) override;
  void onModelChanged() override;
  bool confirmOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted) override;
  void queryOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                      std::uint64_t& duration) override;
  void releaseOperation(std::uint32_t serial) override;

  // What becomes of the last two
  using CommitImpl::bytesProgress;
  using CommitImpl::operationStarted;

 private:
  FXQLuApp& app_;
  std::set<std::uint64_t> writtenDisks_;
  bool hasGivenUp_ = false;
};
