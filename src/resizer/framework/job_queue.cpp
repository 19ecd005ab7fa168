/*
 * Hands jobs from a bounded queue to one or more worker threads. One mutex guards the queue, the
 * error and the closed flag, and one condition variable signals every change of them, so pushers
 * and workers wake together and each checks its own condition again. An error that ends one worker
 * makes take return null to the others and Push throw.
 */
#include "resizer/framework/job_queue.h"

#include <algorithm>

#include "resizer/framework/entry.h"

namespace resizer {

JobQueue::JobQueue(std::unique_ptr<Thread> worker, std::size_t capacity) : capacity_(capacity) {
  static const unsigned processors = std::clamp(std::thread::hardware_concurrency(), 1u, 64u);
  for (std::unique_ptr<Thread> next = std::move(worker); next;) {
    workers_.push_back(std::move(next));
    next = workers_.size() < processors ? workers_.front()->Clone() : nullptr;
  }
  threads_.reserve(workers_.size());
  try {
    // Each thread keeps a reference to an element of workers_, so that vector must be complete
    // before the first one starts.
    for (const auto& each : workers_) threads_.push_back(Common::startThread([this, &each] { work(*each); }));
  } catch (const std::exception&) {
    // No destructor runs for an object whose constructor throws, so the threads that did start are
    // ended here.
    Finish(false);
    throw NotEnoughMemory();
  }
}

void JobQueue::Push(std::unique_ptr<Job> job) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return error_.failed() || isClosed_ || jobs_.size() < capacity_; });
  if (error_.failed() || isClosed_) {
    // FreeJob runs with the mutex held, here and in dropJobs, so it must not call back into the
    // queue.
    workers_.front()->FreeJob(std::move(job));
    throw error_.failed() ? error_ : internalError("shutdown in progress");
  }
  jobs_.push_back(std::move(job));
  changed_.notify_all();
}

std::unique_ptr<JobQueue::Job> JobQueue::take() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return error_.failed() || isClosed_ || !jobs_.empty(); });
  if (error_.failed() || jobs_.empty()) return nullptr;
  std::unique_ptr<Job> job = std::move(jobs_.front());
  jobs_.pop_front();
  changed_.notify_all();
  return job;
}

void JobQueue::work(Thread& worker) {
  const Common::Error failure = runEntry([&] {
    while (const std::unique_ptr<Job> job = take()) worker.Run(*job);
  });
  const std::scoped_lock lock(mutex_);
  if (error_.ok()) error_ = failure;
  changed_.notify_all();
}

void JobQueue::dropJobs() {
  for (std::unique_ptr<Job>& job : jobs_) workers_.front()->FreeJob(std::move(job));
  jobs_.clear();
}

void JobQueue::Finish(bool wait) {
  std::unique_lock lock(mutex_);
  // A second call returns at once and throws nothing, so the destructor may follow an explicit
  // Finish.
  if (std::exchange(isClosed_, true)) return;
  if (!wait) dropJobs();
  changed_.notify_all();
  // Workers still need the mutex to take jobs and to record how they ended.
  lock.unlock();
  threads_.clear();
  lock.lock();
  // After a failure take leaves the waiting jobs in the queue, and they reach FreeJob here.
  dropJobs();
  if (wait && error_.failed()) throw error_;
}

}  // namespace resizer
