// Threads, locks and clocks.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

namespace Common {

/// Recursive: drivers and commits enter it again while they hold it.
class CriticalSection {
 public:
  void enter() { mutex_.lock(); }
  void leave() { mutex_.unlock(); }
  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }
  bool try_lock() { return mutex_.try_lock(); }

 private:
  std::recursive_mutex mutex_;
};
using ScopedLock = std::scoped_lock<CriticalSection>;
using LightMutex = CriticalSection;

class Semaphore {
 public:
  explicit Semaphore(int count) : count_(count) {}
  void release() { releaseMany(1); }
  void releaseMany(int n);
  void wait();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  int count_;
};

class Event {
 public:
  explicit Event(bool manual = false, bool set = false) : manual_(manual), set_(set) {}
  void set();
  void reset();
  void wait();
  /// False when the time ran out.
  bool waitFor(unsigned milliseconds);

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  const bool manual_;
  bool set_;
};

/// Its destructor joins the thread, unless detach() let it go.
class Thread {
 public:
  explicit Thread(std::function<void()> routine) : thread_(std::move(routine)) {}
  ~Thread() {
    if (thread_.joinable()) thread_.join();
  }
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;
  void join() { thread_.join(); }
  void detach() { thread_.detach(); }

 private:
  std::thread thread_;
};
std::unique_ptr<Thread> startThread(std::function<void()> routine);

/// Calls a function once, after the given time, on a thread of its own, unless it is cancelled before. The destructor
/// waits for a call that has begun.
class TimeoutImpl {
 public:
  TimeoutImpl(void (*function)(void*), void* argument, unsigned milliseconds);
  ~TimeoutImpl();
  /// A call that has begun goes on: the function may be waiting for a lock that the caller holds.
  void cancel() { cancelled_.set(); }

 private:
  Event cancelled_{true};
  std::unique_ptr<Thread> thread_;
};

std::uint64_t currentTimeMillis();
std::int64_t timeZoneBiasMillis();

constexpr std::uint32_t makeLong(std::uint16_t low, std::uint16_t high) {
  return low | static_cast<std::uint32_t>(high) << 16;
}
constexpr std::uint16_t lowWord(std::uint32_t value) { return static_cast<std::uint16_t>(value); }
constexpr std::uint16_t highWord(std::uint32_t value) { return static_cast<std::uint16_t>(value >> 16); }

struct NonCopyable {
  NonCopyable() = default;
  NonCopyable(const NonCopyable&) = delete;
  NonCopyable& operator=(const NonCopyable&) = delete;
  virtual ~NonCopyable() = default;
};

}  // namespace Common
