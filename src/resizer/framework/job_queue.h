// Work that other threads do in the order in which it comes, while whoever brings it goes on.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "common/error.h"
#include "common/threads.h"

namespace resizer {

/// The first failure of a job stops all workers, and is thrown at whoever brings the next or waits for the end.
class JobQueue {
 public:
  struct Job {
    virtual ~Job() = default;
  };

  class Thread {
   public:
    virtual ~Thread() = default;
    virtual void Run(Job& job) = 0;
    /// Gets the jobs that are never run.
    virtual void FreeJob(std::unique_ptr<Job>) {}
    /// A worker that answers another like itself gets one for each processor. Jobs end in any order then.
    virtual std::unique_ptr<Thread> Clone() const { return nullptr; }
  };

  /// So many jobs can wait, besides those in the workers' hands.
  JobQueue(std::unique_ptr<Thread> worker, std::size_t capacity);
  ~JobQueue() { Finish(false); }
  JobQueue(const JobQueue&) = delete;
  JobQueue& operator=(const JobQueue&) = delete;

  /// Waits until there is room for it.
  void Push(std::unique_ptr<Job> job);
  /// Ends the workers: after all jobs if it waits, else after those in their hands, and without a word of a failure.
  void Finish(bool wait);

 private:
  /// Null when the worker is to end.
  std::unique_ptr<Job> take();
  void work(Thread& worker);
  void dropJobs();

  const std::size_t capacity_;
  std::vector<std::unique_ptr<Thread>> workers_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::unique_ptr<Job>> jobs_;
  Common::Error error_;
  bool isClosed_ = false;
  std::vector<std::unique_ptr<Common::Thread>> threads_;
};

}  // namespace resizer
