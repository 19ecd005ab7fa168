/*
 * Builds semaphores, events and timeouts on a mutex and a condition variable, and reads the wall
 * clock. Waiters test count_ or set_ under the mutex, so a signal given before the wait isn't
 * lost.
 */
#include "common/threads.h"

#include <chrono>
#include <ctime>

namespace Common {

void Semaphore::releaseMany(int n) {
  {
    const std::scoped_lock lock(mutex_);
    count_ += n;
  }
  // Several permits can satisfy several waiters, so all are woken; those that find count_ at 0
  // sleep on.
  n == 1 ? changed_.notify_one() : changed_.notify_all();
}

void Semaphore::wait() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return count_ > 0; });
  --count_;
}

void Event::set() {
  const std::scoped_lock lock(mutex_);
  set_ = true;
  manual_ ? changed_.notify_all() : changed_.notify_one();
}

void Event::reset() {
  const std::scoped_lock lock(mutex_);
  set_ = false;
}

void Event::wait() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return set_; });
  // Without manual_, the waiter that gets through takes the signal with it.
  if (!manual_) set_ = false;
}

bool Event::waitFor(unsigned milliseconds) {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return set_; })) return false;
  if (!manual_) set_ = false;
  return true;
}

std::unique_ptr<Thread> startThread(std::function<void()> routine) {
  return std::make_unique<Thread>(std::move(routine));
}

// The new thread may use cancelled_ at once, so that member must be declared before thread_.
TimeoutImpl::TimeoutImpl(void (*function)(void*), void* argument, unsigned milliseconds)
    : thread_(startThread([this, function, argument, milliseconds] {
        if (!cancelled_.waitFor(milliseconds)) function(argument);
      })) {}

TimeoutImpl::~TimeoutImpl() {
  cancel();
  // Gives the thread up before the members that its routine uses are destroyed.
  thread_.reset();
}

std::uint64_t currentTimeMillis() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

std::int64_t timeZoneBiasMillis() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // tm_gmtoff counts seconds east of UTC, so two hours ahead, 7200, give -7200000.
  return -std::int64_t{local.tm_gmtoff} * 1000;
}

}  // namespace Common
