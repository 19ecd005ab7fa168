// Chores and calls from other threads.
#include <poll.h>

#include <atomic>
#include <climits>

#include "common/error_codes.h"
#include "common/threads.h"
#include "gui/frame/engine_thread.h"
#include "gui/frame/fx_quorvex_app.h"
#include "platform/toolkit/fx_window.h"

/// A function that another thread wants to have run here.
struct FXQuorvexApp::Call : choreParam {
  std::function<void()> function;
  bool fromEngine = false;
  struct Outcome {
    Common::Event event;
    // Tells a waiting thread whether its function was started or the call was thrown away unused.
    // The event alone can't, since it is set in both cases.
    bool ran = false;
  };
  std::shared_ptr<Outcome> outcome;  // null when nobody waits

  // The one place where the waiting thread is woken. It covers a call that has run, one whose
  // function threw, one that was dropped and one that queue() refused.
  ~Call() override {
    if (outcome) outcome->event.set();
  }
};

bool FXQuorvexApp::queue(ChoreEntry entry, bool replace) {
  if (replace) {
    // Comes before the lock is taken below, because dropChores() takes the same one and it isn't
    // recursive.
    dropChores([&](const ChoreEntry& old) {
      return old.target == entry.target && (entry.message == 0 || old.message == entry.message);
    });
  }
  expect(entry.target);
  const std::lock_guard lock(choreLock_);  // to the end: once the chore is there the program may go
  if (closed_) return false;
  chores_.push_back(std::move(entry));
  wakeEventLoop();
  return true;
}

bool FXQuorvexApp::postChore(FXObject* target, unsigned message, std::unique_ptr<choreParam> data, bool replace) {
  return queue({target, message, std::move(data), 0}, replace);
}

bool FXQuorvexApp::postChore(FXObject* target, unsigned message, std::intptr_t word, bool replace) {
  return queue({target, message, nullptr, word}, replace);
}

void FXQuorvexApp::dropChores(const std::function<bool(const ChoreEntry&)>& which) {
  // Their data goes after the lock: it may post chores itself.
  std::list<ChoreEntry> dropped;
  // Declared after the list of dropped chores and so released before that is destroyed.
  const std::lock_guard lock(choreLock_);
  for (std::list<ChoreEntry>* list : {&chores_, &parked_}) {
    for (auto i = list->begin(); i != list->end();) {
      // Fetched before the splice, after which i belongs to the other list and would lead the loop
      // there.
      const auto next = std::next(i);
      if (which(*i)) dropped.splice(dropped.end(), *list, i);
      i = next;
    }
  }
}

void FXQuorvexApp::removeChores(FXObject* target, unsigned message,
                                const std::function<bool(const choreParam*)>& predicate) {
  dropChores([&](const ChoreEntry& entry) {
    return entry.target == target && (message == 0 || entry.message == message) &&
           (!predicate || predicate(entry.data.get()));
  });
}

void FXQuorvexApp::execute(const std::function<void()>& function, bool forEngine) {
  // Waiting for a chore on the thread that runs the chores would never end. Here an error goes
  // straight to the caller instead of being shown by the event loop.
  if (isGuiThread()) return function();
  auto call = std::make_unique<Call>();
  call->function = function;
  // A call from the engine's own thread counts as one for the engine even if the caller didn't say
  // so. Helper threads have to say it through executeForEngine().
  call->fromEngine = forEngine || engine_->isCurrent();
  call->outcome = std::make_shared<Call::Outcome>();
  // A share of its own, since the call, and its share with it, may be gone before this thread
  // wakes.
  const std::shared_ptr<Call::Outcome> outcome = call->outcome;
  queue({this, ID_RUN_CALL, std::move(call), 0}, false);
  outcome->event.wait();
  // The function never started. An error thrown inside it doesn't lead here: ran is set by then,
  // and the event loop shows the error.
  if (!outcome->ran) throw Common::ErrorRecord::create(Common::ErrorCode::fileCancelled);
}

void FXQuorvexApp::postCall(std::function<void()> function) {
  auto call = std::make_unique<Call>();
  call->function = std::move(function);
  queue({this, ID_RUN_CALL, std::move(call), 0}, false);
}

long FXQuorvexApp::runCall(FXObject*, FXSelector, void* data) {
  auto& call = *static_cast<Call*>(static_cast<choreParam*>(data));
  // Set before the function runs, so that a throw still counts as having run.
  if (call.outcome) call.outcome->ran = true;
  const struct Turn {
    bool& turn;
    const bool before;
    // Restored after a throw too. Calls nest when a function opens a dialog, whose event loop may
    // run further calls.
    ~Turn() { turn = before; }
  } turn{engineTurn_, std::exchange(engineTurn_, call.fromEngine)};
  call.function();
  return 1;
}

bool FXQuorvexApp::peekEvent() {
  if (FXApp::peekEvent()) return true;
  const std::lock_guard lock(choreLock_);
  // Parked chores don't count: they can't run before the super mode ends.
  return !chores_.empty();
}

bool FXQuorvexApp::dispatchChores() {
  std::list<ChoreEntry> taken;
  {
    const std::lock_guard lock(choreLock_);
    // One chore per round, moved out of the queue so that the lock is free while its handler runs.
    // The handler may post chores, or run an event loop that comes back here.
    if (!chores_.empty()) taken.splice(taken.begin(), chores_, chores_.begin());
  }
  if (taken.empty()) return FXApp::dispatchChores();
  refresh();
  ChoreEntry& entry = taken.front();
  void* data = entry.data ? static_cast<void*>(entry.data.get()) : fxData(entry.word);
  struct Running {
    std::vector<FXObject*>& targets;
    ~Running() { targets.pop_back(); }
  } running{handled_};
  handled_.push_back(entry.target);
  const long handled = entry.target->handle(this, fxSelector(SEL_CHORE, entry.message), data);
  // The second test is for a target that went away during its own chore: removeTarget() has put
  // null in its place. Its chore is then destroyed with the local list and not queued again.
  if (handled == 0 && handled_.back()) {
    {
      const std::lock_guard lock(choreLock_);
      chores_.splice(chores_.end(), taken);
    }
    // One that is always put off must not keep the others waiting.
    FXApp::dispatchChores();
  }
  return true;
}

void FXQuorvexApp::destroyWindow(FXWindow* window) {
  dropChores([&](const ChoreEntry& entry) { return entry.target == window; });
  FXApp::destroyWindow(window);
}

void FXQuorvexApp::removeTarget(FXObject* target) {
  // A stack, because handlers nest: one target may stand in it more than once, and each place is
  // cleared.
  std::ranges::replace(handled_, target, nullptr);
  dropChores([&](const ChoreEntry& entry) { return entry.target == target; });
  FXApp::removeTarget(target);
}

void FXQuorvexApp::beginSuperModeStub() {
  FXApp::beginSuperModeStub();
  // Only the outermost super mode parks. Chores posted after that go into the emptied queue and
  // run as usual.
  if (superModes_++ > 0) return;
  const std::lock_guard lock(choreLock_);
  parked_.splice(parked_.end(), chores_);
}

void FXQuorvexApp::endSuperModeStub() {
  if (superModes_ == 0 || --superModes_ > 0) return;
  {
    const std::lock_guard lock(choreLock_);
    chores_.splice(chores_.end(), parked_);
  }
  FXApp::endSuperModeStub();
  wakeEventLoop();
}

int FXQuorvexApp::runWhileEventsStub(FXWindow* window) {
  if (isGuiThread()) return FXApp::runWhileEventsStub(window);
  wakeEventLoop();
  return 0;
}

void FXQuorvexApp::runWorker(const std::function<void()>& job) {
  std::exception_ptr error;
  std::atomic<bool> done = false;
  {
    // The inner block joins the thread before error and done go out of scope, also when
    // runOneEvent() throws.
    const std::jthread worker([&] {
      try {
        job();
      } catch (...) {
        error = std::current_exception();
      }
      done = true;
      // Has to follow the change of done: the loop may be asleep in runOneEvent(), and looks at
      // done only after an event.
      wakeEventLoop();
    });
    while (!done) runOneEvent();
  }
  if (error) std::rethrow_exception(error);
}

int FXQuorvexApp::waitForHandle(int handle, unsigned milliseconds) {
  const FXWaitCursor cursor(this);
  runInWorkerThread([=] {
    pollfd what{handle, POLLIN, 0};
    // poll() takes a negative time as endless, so larger values are cut to INT_MAX: 4294967295
    // becomes 2147483647 and not -1.
    return poll(&what, 1, static_cast<int>(std::min<unsigned>(milliseconds, INT_MAX)));
  });
  return 0;
}
