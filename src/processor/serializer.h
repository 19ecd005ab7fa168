// Runs functions one at a time on one thread.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "processor/interface.h"

namespace Processor {

class Serializer : public DefineInterface<0x1D03C610, Interface> {
 public:
  /// Comes back with the function's result when it has run, at once on the serializer's own thread.
  virtual std::uint32_t run(std::uint32_t (*function)(void*), void* argument) = 0;
  /// Comes back at once. 0 when the function will not run.
  virtual std::uint64_t post(void (*function)(void*), void* argument) {
    static_cast<void>(function), static_cast<void>(argument);
    return 0;
  }
};

/// A queue of jobs for the thread that calls loop().
class SerializerImpl final : public Implement<Serializer> {
 public:
  /// What the function throws, run throws too. Error 0x4000F when the queue has been stopped.
  std::uint32_t run(std::uint32_t (*function)(void*), void* argument) override;
  /// The function must not throw.
  std::uint64_t post(void (*function)(void*), void* argument) override;
  std::uint64_t post(std::function<void()> job);

  /// Runs the jobs in their order until stop() was called and none is left.
  void loop();
  /// Takes no more jobs.
  void stop();

 private:
  bool isLoopThread();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> jobs_;
  std::uint64_t posted_ = 0;
  std::thread::id loopThread_;
  bool stopped_ = false;
};

/// A thread that goes on by itself when this object is destroyed.
class ThreadImpl {
 public:
  /// False when the system has no thread to give.
  bool start(std::function<void()> routine);
};
std::uint32_t currentThreadId();

}  // namespace Processor
