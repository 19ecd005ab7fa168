/*
 * Puts one set of hooks in place of those of the engine and the disk model while handlers are
 * registered, and leads each hook to the handler pushed last. A hook goes through callTop() or
 * askTop(), which fetch the handler with top() and mostly run the call on its serializer's thread;
 * the change notice goes to the handler directly. The list and the saved hooks share one lock.
 * push() and remove() hold it while they call installHooks() or restoreHooks(), which take it
 * again, so the same thread must be able to enter it twice.
 */
#include "operations/callback_controller.h"

#include <algorithm>

#include "engine/lu_api.h"
#include "processor/serializer.h"

using Processor::CountedPtr;

namespace LuProcessor {

namespace {

/// What a handler asks of the engine must not make it forget why it called.
class LastErrorKeeper {
 public:
  LastErrorKeeper() { lu_api_getLastError(error_); }
  ~LastErrorKeeper() { lu_api_setLastError(error_); }
  LastErrorKeeper(const LastErrorKeeper&) = delete;
  LastErrorKeeper& operator=(const LastErrorKeeper&) = delete;

 private:
  Common::Error error_;
};

enum class On { serializersThread, thisThread };

/// Calls the function with the handler in charge, on its serializer's thread if it has one.
template <class Function>
void callTop(Function function, On thread = On::serializersThread) {
  // This counted reference keeps the handler alive during the call, even if the handler removes
  // itself or another thread does.
  const CountedPtr<CallbackHandler> handler = CallbackController::instance().top();
  if (!handler) return;
  // Stands before the serializer is asked for, so that the error is put back only after the call
  // is over and the serializer let go.
  const LastErrorKeeper keeper;
  const CountedPtr<Processor::Serializer> serializer = Processor::query<Processor::Serializer>(handler);
  if (!serializer || thread == On::thisThread) return function(*handler);
  // The closure and what it refers to lie on this stack, so run() must not come back before the
  // call is done.
  auto call = [&] { function(*handler); };
  serializer->run(
      [](void* closure) -> std::uint32_t {
        (*static_cast<decltype(call)*>(closure))();
        return 0;
      },
      &call);
}

template <class Answer, class Function>
Answer askTop(Answer noAnswer, Function function, On thread = On::serializersThread) {
  // The default is overwritten in place: with no handler the function never runs and the default
  // is the answer, so a disk error without a handler is answered with errorAbort.
  callTop([&](CallbackHandler& handler) { noAnswer = function(handler); }, thread);
  return noAnswer;
}

// The order is that of EngineHooks.
const EngineHooks controllersHooks = {
    [](std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
       const Common::Error& error) -> std::uint32_t {
      return askTop(errorAbort,
                    [&](CallbackHandler& h) { return h.onDiskIoError(disk, operation, sector, count, error); });
    },
    [](std::uint32_t holder, std::uint32_t flags, const std::vector<OpenFiles>& files,
       const Common::Error& error) -> std::uint32_t {
      return askTop(lockFails, [&](CallbackHandler& h) { return h.onVolumeLockFailed(holder, flags, files, error); });
    },
    [](std::uint32_t holder, std::uint32_t current, std::uint32_t total, std::uint32_t kind) {
      callTop([&](CallbackHandler& h) { h.onLockProgress(holder, current, total, kind); });
    },
    []() -> std::uint64_t {
      // Straight to the handler: this thread may hold what the serializer's waits for.
      if (const CountedPtr<CallbackHandler> handler = CallbackController::instance().top()) handler->onModelChanged();
      return 0;
    },
    [](std::uint32_t disk, const char16_t* owner, const Common::Error& error) -> std::uint32_t {
      // The owner may be null here; handlers get an empty text instead.
      const Common::WStringView name = owner ? owner : u"";
      return askTop(diskLockCancels, [&](CallbackHandler& h) { return h.onDiskLockFailed(disk, name, error); });
    },
    [](std::uint32_t) { return askTop(Common::WString(), [](CallbackHandler& h) { return h.getLockOwnerName(); }); },
    [](std::uint32_t id, void* snapshot, std::uint8_t state) {
      callTop([&](CallbackHandler& h) { h.onSnapshotEvent(id, snapshot, state != 0); });
    },
    [](std::uint32_t holder, std::uint8_t running, std::uint32_t done, std::uint32_t total) {
      callTop([&](CallbackHandler& h) { h.onProgress(holder, running != 0, done, total); });
    },
    [](std::uint32_t kind) -> std::uint64_t {
      callTop([&](CallbackHandler& h) { h.onEvent(kind); });
      return 0;
    },
    [](std::uint32_t disk, std::uint32_t holder, std::uint32_t kind, Common::Error error, std::uint8_t flag) {
      callTop([&](CallbackHandler& h) { h.onError(disk, holder, kind, error, flag != 0); });
    },
    [](std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) {
      callTop([&](CallbackHandler& h) { h.onBytesProgress(done, total, bytes, savedBytes); });
    },
    [](std::uint32_t serial, std::uint64_t current, std::uint64_t* wanted) {
      // Stays on the calling thread, unlike most of the questions. The handler may change the
      // wanted value in place, since it gets a reference to the caller's variable; without a
      // handler the answer is false.
      return askTop(
          false, [&](CallbackHandler& h) { return h.confirmOperation(serial, current, *wanted); }, On::thisThread);
    },
    [](std::uint32_t serial, std::uint64_t) -> std::uint64_t {
      callTop([&](CallbackHandler& h) { h.releaseOperation(serial); }, On::thisThread);
      return 0;
    },
    [](std::uint32_t serial, std::uint64_t* current, std::uint64_t* wanted, std::uint64_t* duration) {
      // The three results are written straight into the caller's variables. Without a handler they
      // keep what they held.
      callTop([&](CallbackHandler& h) { h.queryOperation(serial, *current, *wanted, *duration); });
    },
};

}  // namespace

EngineHooks EngineHooks::installed() {
  // The values are matched to the fields by position. A new hook needs its place in the struct,
  // here, in install() and in controllersHooks, or it won't be put back.
  return {getErrorCallBackHook(),     getVolumeLockFailedHook(), getLockNotifyHook(),     getChangeNotifyHook(),
          getDiskLockFailedHook(),    getLockQueryHook(),        getSnapshotEventHook(),  Engine::getProgressHook(),
          Engine::getEventHook(),     Engine::getErrorHook(),    Engine::getNotifyHook(), Engine::getConfirmHook(),
          Engine::getOperationHook(), Engine::getQueryHook()};
}

void EngineHooks::install() const {
  setErrorCallBackHook(errorCallBack);
  setVolumeLockFailedHook(volumeLockFailed);
  setLockNotifyHook(lockNotify);
  setChangeNotifyHook(changeNotify);
  setDiskLockFailedHook(diskLockFailed);
  setLockQueryHook(lockQuery);
  setSnapshotEventHook(snapshotEvent);
  Engine::setProgressHook(progress);
  Engine::setEventHook(event);
  Engine::setErrorHook(error);
  Engine::setNotifyHook(notify);
  Engine::setConfirmHook(confirm);
  Engine::setOperationHook(operation);
  Engine::setQueryHook(query);
}

CallbackController& CallbackController::instance() {
  static auto* controller = new CallbackController;  // stays: threads may report until the process ends
  return *controller;
}

void CallbackController::push(CallbackHandler* handler) {
  // Both references are declared before the guard, so they are let go after it has unlocked. The
  // new one is taken first, which keeps a handler that is already listed alive while it moves.
  CountedPtr<CallbackHandler> added = CountedPtr<CallbackHandler>::share(handler), removed;
  const Common::ScopedLock guard(lock_);
  // Hooks change before the handler is listed, but a report from another thread waits in top() for
  // the lock and then finds it.
  if (handlers_.empty()) installHooks();
  // Taking it out first keeps the list free of duplicates: with A and B listed, pushing A leaves
  // B, A, and A is in charge.
  take(handler, removed);
  handlers_.push_back(std::move(added));
}

void CallbackController::remove(const CallbackHandler* handler) {
  CountedPtr<CallbackHandler> removed;  // released behind the lock
  const Common::ScopedLock guard(lock_);
  // For a handler that isn't listed nothing is taken out; the hooks still go back if the list is
  // empty.
  take(handler, removed);
  if (handlers_.empty()) restoreHooks();
}

void CallbackController::shutdown() {
  std::vector<CountedPtr<CallbackHandler>> removed;  // released behind the lock
  const Common::ScopedLock guard(lock_);
  // The whole list changes hands at once, so the destructors of the handlers run when the lock is
  // free and may call the controller.
  std::swap(removed, handlers_);
  restoreHooks();
}

void CallbackController::installHooks() {
  const Common::ScopedLock guard(lock_);
  // A second call would save the controller's own hooks as the earlier ones, and restoreHooks()
  // could then never bring those back.
  if (before_) return;
  before_ = EngineHooks::installed();
  controllersHooks.install();
}

void CallbackController::restoreHooks() {
  const Common::ScopedLock guard(lock_);
  if (before_) before_->install();
  // Emptied so that the next installHooks() reads the hooks afresh, and a second restore does
  // nothing.
  before_.reset();
}

// The caller holds the lock. The reference moves out to the caller, who lets it go after
// unlocking; it stays as it was when the handler isn't found.
void CallbackController::take(const CallbackHandler* handler, CountedPtr<CallbackHandler>& removed) {
  const auto found = std::ranges::find(handlers_, handler, [](const auto& each) { return each.get(); });
  if (found == handlers_.end()) return;
  removed = std::move(*found);
  handlers_.erase(found);
}

bool CallbackController::contains(const CallbackHandler* handler) const {
  // Compares addresses only, so the pointer may be one of a handler that is already gone.
  const Common::ScopedLock guard(lock_);
  return std::ranges::any_of(handlers_, [&](const auto& each) { return each.get() == handler; });
}

CountedPtr<CallbackHandler> CallbackController::top() const {
  const Common::ScopedLock guard(lock_);
  // The copy is made under the lock, so the handler outlives a removal for as long as the caller
  // keeps it.
  return handlers_.empty() ? nullptr : handlers_.back();
}

}  // namespace LuProcessor
