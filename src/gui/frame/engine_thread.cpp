#include "gui/frame/engine_thread.h"

struct EngineThread::Shared {
  struct Entry {
    std::shared_ptr<EngineJob> job;
    std::function<void()> ended;
  };

  std::mutex mutex;
  std::condition_variable changed;
  std::deque<Entry> jobs;
  std::shared_ptr<EngineJob> current;
  std::function<void()> atEnd;
  bool stopped = false, ended = false;

  void run() {
    std::unique_lock lock(mutex);
    while (!stopped) {
      if (jobs.empty()) {
        changed.wait(lock);
        continue;
      }
      Entry entry = std::move(jobs.front());
      jobs.pop_front();
      EngineJob::State expected = EngineJob::queued;
      if (!entry.job->state.compare_exchange_strong(expected, EngineJob::running)) continue;
      current = entry.job;
      lock.unlock();
      try {
        entry.job->work();
      } catch (...) {
        entry.job->error = std::current_exception();
      }
      entry.job->work = nullptr;  // what it owns goes on this thread
      entry.job->state = EngineJob::done;
      lock.lock();
      current.reset();
      // The application may have gone meanwhile, together with whoever waited.
      if (stopped) break;
      lock.unlock();
      if (entry.ended) entry.ended();
      lock.lock();
    }
    // What the dropped jobs own goes on this thread too.
    std::deque<Entry> dropped;
    dropped.swap(jobs);
    lock.unlock();
    dropped.clear();
    if (atEnd) atEnd();
    lock.lock();
    ended = true;
    changed.notify_all();
  }
};

EngineThread::EngineThread() : shared_(std::make_shared<Shared>()) {
  std::thread thread([shared = shared_] { shared->run(); });
  id_ = thread.get_id();
  thread.detach();
}

EngineThread::~EngineThread() { stop(0); }

void EngineThread::post(std::shared_ptr<EngineJob> job, std::function<void()> ended) {
  const std::lock_guard lock(shared_->mutex);
  if (shared_->stopped) return;
  shared_->jobs.push_back({std::move(job), std::move(ended)});
  shared_->changed.notify_all();
}

bool EngineThread::withdraw(EngineJob& job) {
  EngineJob::State expected = EngineJob::queued;
  return job.state.compare_exchange_strong(expected, EngineJob::withdrawn);
}

void EngineThread::atEnd(std::function<void()> function) {
  const std::lock_guard lock(shared_->mutex);
  shared_->atEnd = std::move(function);
}

bool EngineThread::stop(unsigned milliseconds) {
  std::unique_lock lock(shared_->mutex);
  shared_->stopped = true;
  shared_->changed.notify_all();
  return shared_->changed.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return shared_->ended; });
}

bool EngineThread::hangs() const {
  const std::lock_guard lock(shared_->mutex);
  return shared_->current && shared_->current->left;
}
