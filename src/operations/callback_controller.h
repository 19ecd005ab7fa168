// Hands what the engine and the disk model tell or ask to the handler that is in charge.
#pragma once

#include <optional>
#include <vector>

#include "engine/hooks.h"
#include "operations/callback_handler.h"

namespace LuProcessor {

/// All hooks through which they call out.
struct EngineHooks {
  ErrorCallBackHook errorCallBack = nullptr;
  VolumeLockFailedHook volumeLockFailed = nullptr;
  LockNotifyHook lockNotify = nullptr;
  ChangeNotifyHook changeNotify = nullptr;
  DiskLockFailedHook diskLockFailed = nullptr;
  LockQueryHook lockQuery = nullptr;
  SnapshotEventHook snapshotEvent = nullptr;
  Engine::ProgressHook progress = nullptr;
  Engine::EventHook event = nullptr;
  Engine::ErrorHook error = nullptr;
  Engine::NotifyHook notify = nullptr;
  Engine::ConfirmHook confirm = nullptr;
  Engine::OperationHook operation = nullptr;
  Engine::QueryHook query = nullptr;

  static EngineHooks installed();
  void install() const;

  bool operator==(const EngineHooks&) const = default;
};

/// Only the handler that was pushed last is called. While there is one, the hooks are the controller's. The lock is
/// never held during a call, so that a handler may push and remove others.
class CallbackController {
 public:
  static CallbackController& instance();

  /// A handler that is there already moves to the top.
  void push(CallbackHandler* handler);
  void remove(const CallbackHandler* handler);
  bool contains(const CallbackHandler* handler) const;
  bool isEmpty() const { return !top(); }
  /// Removes all of them.
  void shutdown();
  /// Null when there is none.
  Processor::CountedPtr<CallbackHandler> top() const;

  /// Keeps the hooks that are there, and takes their places. Comes with the first handler.
  void installHooks();
  /// With the last one.
  void restoreHooks();

 private:
  void take(const CallbackHandler* handler, Processor::CountedPtr<CallbackHandler>& removed);

  mutable Common::CriticalSection lock_;
  std::vector<Processor::CountedPtr<CallbackHandler>> handlers_;  // the last is in charge
  std::optional<EngineHooks> before_;                             // those that were replaced
};

}  // namespace LuProcessor
