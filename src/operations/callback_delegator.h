// A handler that hands on to another one whatever it doesn't handle itself.
#pragma once

#include "common/threads.h"
#include "operations/callback_handler.h"

namespace LuProcessor {

/// Without a target it answers as CallbackHandler does. Operations that a caller has put into the queue are then looked
/// for among the operation-text handlers.
class CallbackDelegator : public Processor::Implement<Callback> {
 public:
  explicit CallbackDelegator(Processor::CountedPtr<Callback> target = {}) : target_(std::move(target)) {}

  /// At the end of a program: the engine's reports go to nobody any more.
  virtual void shutdownController();

  void setTarget(Processor::CountedPtr<Callback> target) override;
  Processor::CountedPtr<Callback> getTarget() const override;

  std::uint32_t query0() override;
  std::uint32_t query1() override;
  ErrorAnswer onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
                            const Common::Error& error) override;
  VolumeLockAnswer onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags, const std::vector<OpenFiles>& files,
                                      const Common::Error& error) override;
  DiskLockAnswer onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error& error) override;
  Common::WString getLockOwnerName() override;
  bool confirmOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted) override;
  void queryOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                      std::uint64_t& duration) override;

  void onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t kind) override;
  void onProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total) override;
  void onEvent(std::uint32_t kind) override;
  void onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
               bool flag) override;
  void onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) override;
  void onSnapshotEvent(std::uint32_t id, void* snapshot, bool begins) override;
  void releaseOperation(std::uint32_t serial) override;
  void onModelChanged() override;
  bool requestReboot() override;

 private:
  /// Kept while it is called.
  Processor::CountedPtr<Callback> target() const;

  mutable Common::CriticalSection lock_;
  Processor::CountedPtr<Callback> target_;
};

}  // namespace LuProcessor
