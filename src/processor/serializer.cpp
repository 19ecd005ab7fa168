#include "processor/serializer.h"

#include <unistd.h>

#include <future>
#include <system_error>

#include "common/error_codes.h"

namespace Processor {

std::uint32_t SerializerImpl::run(std::uint32_t (*function)(void*), void* argument) {
  if (isLoopThread()) return function(argument);
  // Shared, since the caller may be gone before the loop has left the task.
  const auto task = std::make_shared<std::packaged_task<std::uint32_t()>>([=] { return function(argument); });
  std::future<std::uint32_t> result = task->get_future();
  if (post([task] { (*task)(); }) == 0) throw Common::ErrorRecord::create(Common::ErrorCode::fileCancelled);
  return result.get();
}

std::uint64_t SerializerImpl::post(void (*function)(void*), void* argument) {
  return post([=] { function(argument); });
}

std::uint64_t SerializerImpl::post(std::function<void()> job) {
  const std::scoped_lock lock(mutex_);
  if (stopped_) return 0;
  jobs_.push_back(std::move(job));
  changed_.notify_one();
  return ++posted_;
}

void SerializerImpl::loop() {
  std::unique_lock lock(mutex_);
  loopThread_ = std::this_thread::get_id();
  while (true) {
    changed_.wait(lock, [this] { return stopped_ || !jobs_.empty(); });
    if (jobs_.empty()) break;
    {
      const std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
    }
    lock.lock();
  }
  loopThread_ = {};
}

void SerializerImpl::stop() {
  const std::scoped_lock lock(mutex_);
  stopped_ = true;
  changed_.notify_all();
}

bool SerializerImpl::isLoopThread() {
  const std::scoped_lock lock(mutex_);
  return loopThread_ == std::this_thread::get_id();
}

bool ThreadImpl::start(std::function<void()> routine) {
  try {
    std::thread(std::move(routine)).detach();
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

std::uint32_t currentThreadId() { return static_cast<std::uint32_t>(gettid()); }

}  // namespace Processor
