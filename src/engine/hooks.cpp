/*
 * Holds the functions that the caller has registered and passes the engine's reports and questions
 * to them. Each call goes through askHook with the answer that stands in when the hook gives none.
 * The resizer's progress takes the same way, through a callback object that forwards it to the
 * notify hook. The series count in getProgressCount is shared state, begun and ended by
 * resetProgress.
 */
#include "engine/hooks.h"

#include <utility>
#include "common/trace.h"
#include "engine/model/ask_hook.h"
#include "engine/model/smart_op_disk.h"
#include "resizer/resizer_callback.h"

namespace {

class LuResizerCallBackClass : public ResizerCallback {
 public:
  void progress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::uint64_t value) override {
    // Reports come from the resizer's threads; the lock lets them through one at a time, so the
    // caller's hook isn't entered twice at once from here.
    const Common::ScopedLock turn(transferHookLock());
    Engine::callNotifyHook(done, total, bytes, static_cast<std::int64_t>(value));
  }
  void error(const Common::Error& error) override { traceText(3, error); }
};

}  // namespace

namespace Engine {

// The hooks are atomic because they may be read on a worker thread while another one sets them.
static std::atomic<ProgressHook> progressHook{nullptr};
static std::atomic<EventHook> eventHook{nullptr};
static std::atomic<ErrorHook> errorHook{nullptr};
static std::atomic<NotifyHook> notifyHook{nullptr};
static std::atomic<ConfirmHook> confirmHook{nullptr};
static std::atomic<OperationHook> operationHook{nullptr};
static std::atomic<QueryHook> queryHook{nullptr};
static std::atomic<ComputerHook> computerHook{nullptr};

void setProgressHook(ProgressHook hook) { progressHook = hook; }
ProgressHook getProgressHook() { return progressHook; }
void setEventHook(EventHook hook) { eventHook = hook; }
EventHook getEventHook() { return eventHook; }
void setErrorHook(ErrorHook hook) { errorHook = hook; }
ErrorHook getErrorHook() { return errorHook; }
void setNotifyHook(NotifyHook hook) { notifyHook = hook; }
NotifyHook getNotifyHook() { return notifyHook; }
void setConfirmHook(ConfirmHook hook) { confirmHook = hook; }
ConfirmHook getConfirmHook() { return confirmHook; }
void setOperationHook(OperationHook hook) { operationHook = hook; }
OperationHook getOperationHook() { return operationHook; }
void setQueryHook(QueryHook hook) { queryHook = hook; }
QueryHook getQueryHook() { return queryHook; }
void setComputerHook(ComputerHook hook) { computerHook = hook; }

void callProgressHook(std::uint32_t holderId, std::uint8_t running, std::uint32_t done, std::uint32_t total) {
  askHook(progressHook, 0, holderId, running, done, total);
}

ProgressCount& getProgressCount() {
  static ProgressCount count;
  return count;
}

void resetProgress(std::uint32_t total) {
  // The old count is taken out while the new one is put in. After resetProgress(5),
  // resetProgress(0) reports 5 of 5 with running 0, even if fewer were done. A second
  // resetProgress(0) finds a total of 0 and reports nothing.
  const ProgressCount ended = std::exchange(getProgressCount(), {0, total});
  if (total == 0 && ended.total != 0) callProgressHook(0, 0, ended.total, ended.total);
}

std::uint64_t callEventHook(std::uint32_t kind) { return askHook<std::uint64_t>(eventHook, 0, kind); }

void callErrorHook(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                   std::uint8_t flag) {
  askHook(errorHook, 0, disk, holderId, kind, error, flag);
}

void callNotifyHook(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) {
  askHook(notifyHook, 0, done, total, bytes, savedBytes);
}

ResizerCallback* getResizerCallback() {
  static LuResizerCallBackClass callback;
  // The object is static, so the pointer stays valid after the hook is taken away. Whether there
  // is a hook is checked only at this call.
  return notifyHook ? &callback : nullptr;
}

lu_computer* callComputerHook(std::uint64_t argument, std::uint32_t startFlags) {
  return askHook<lu_computer*>(computerHook, nullptr, argument, startFlags);
}

bool callConfirmHook(std::uint32_t serial, std::uint64_t current, std::uint64_t* wanted) {
  // One that throws has not agreed.
  return askHook(confirmHook, !confirmHook.load(), serial, current, wanted);
}

std::uint64_t callReleaseHook(std::uint32_t serial, std::uint64_t value) {
  return askHook<std::uint64_t>(operationHook, 0, serial, value);
}

void callQueryHook(std::uint32_t serial, std::uint64_t* current, std::uint64_t* wanted, std::uint64_t* duration) {
  askHook(queryHook, 0, serial, current, wanted, duration);
}

}  // namespace Engine
