// The one thread that calls the engine, and the queue of its jobs.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

struct EngineJob {
  enum State { queued, running, done, withdrawn };

  explicit EngineJob(std::function<void()> function) : work(std::move(function)) {}

  std::function<void()> work;
  std::exception_ptr error;  // when done
  std::atomic<State> state = queued;
  std::atomic<bool> left = false;  // nobody waits for it any more
};

/// A job that hangs in the kernel can't be stopped: the thread then goes on by itself, with all that it needs.
class EngineThread {
 public:
  EngineThread();
  /// Lets the thread go.
  ~EngineThread();

  /// ended is called on the thread.
  void post(std::shared_ptr<EngineJob> job, std::function<void()> ended);
  /// Takes a job back that hasn't begun.
  bool withdraw(EngineJob& job);
  /// Runs on the thread when it ends, after everything else.
  void atEnd(std::function<void()> function);
  /// Drops what is queued. Whether the thread has ended within the time.
  bool stop(unsigned milliseconds);

  bool isCurrent() const { return std::this_thread::get_id() == id_; }
  /// A job runs that its caller has left.
  bool hangs() const;

 private:
  struct Shared;
  const std::shared_ptr<Shared> shared_;
  std::thread::id id_;
};
