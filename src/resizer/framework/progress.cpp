/*
 * Turns a count of finished units into steps from first_ to last_ and queues each as a Record for
 * the one Reporter, whose thread calls the callback. SetCallback must come before Start, which
 * does nothing without a callback. In between reports SetCurrent costs just a comparison with
 * threshold_.
 */
#include "resizer/framework/progress.h"

#include "resizer/framework/job_queue.h"

namespace resizer {

namespace {

__extension__ using Wide = unsigned __int128;

struct Record : JobQueue::Job {
  Record(std::uint32_t share, std::uint64_t position, std::uint64_t own) : done(share), bytes(position), value(own) {}
  std::uint32_t done;
  std::uint64_t bytes, value;
};

class Reporter : public JobQueue::Thread {
 public:
  explicit Reporter(ResizerCallback& callback) : callback_(callback) {}
  void Run(JobQueue::Job& job) override {
    const auto& record = static_cast<const Record&>(job);
    callback_.progress(record.done, Progress::whole, record.bytes, record.value);
  }

 private:
  ResizerCallback& callback_;
};

}  // namespace

Progress::Progress(std::uint32_t first, std::uint32_t last) : first_(first), last_(last) {}

Progress::~Progress() {
  // The next operation with the same base goes on counting from here.
  if (base_) *base_ += unitSize_ * current_;
}

void Progress::SetCallback(ResizerCallback* callback, std::uint64_t* base) {
  callback_ = callback;
  base_ = base;
  threshold_ = never;
  current_ = 0;
}

void Progress::Start(std::uint64_t units, std::uint32_t unitSize) {
  threshold_ = never;
  if (!callback_ || first_ >= last_ || units == 0) return;
  constexpr std::size_t waitingReports = 8;
  total_ = units;
  unitSize_ = unitSize;
  // The largest count that is still step 0: with 2500 units and 1000 steps it is 2, as 3 * 1000 /
  // 2500 gives 1.
  threshold_ = (total_ - 1) / (last_ - first_);
  if (!queue_) queue_ = std::make_unique<JobQueue>(std::make_unique<Reporter>(*callback_), waitingReports);
  if (first_ == 0) send(0);
}

void Progress::send(std::uint32_t done) {
  queue_->Push(std::make_unique<Record>(done, (base_ ? *base_ : 0) + unitSize_ * current_, CurrentValue()));
}

void Progress::Report() {
  if (!queue_) return;
  if (current_ >= total_) {
    threshold_ = never;
    send(last_);
    // Waits for the queued reports and throws the error if the callback failed.
    std::exchange(queue_, nullptr)->Finish(true);
    return;
  }
  const std::uint32_t range = last_ - first_;
  // The product can exceed 64 bits.
  const auto steps = static_cast<std::uint32_t>(Wide{current_} * range / total_);
  // The last count before the next step: in the example above, step 1 gives (2 * 2500 - 1) / 1000
  // = 4.
  threshold_ = static_cast<std::uint64_t>((Wide{steps + 1} * total_ - 1) / range);
  send(first_ + steps);
}

}  // namespace resizer
