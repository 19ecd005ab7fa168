// Turns the sectors that an operation has written into at most a thousand reports.
#pragma once

#include <cstdint>
#include <memory>

#include "resizer/resizer_callback.h"

namespace resizer {

class JobQueue;

/// The callback runs on a thread of its own: whoever draws a bar doesn't hold up the disk.
class Progress {
 public:
  static constexpr std::uint32_t whole = 1000;

  /// The operation's share of the whole.
  explicit Progress(std::uint32_t first = 0, std::uint32_t last = whole);
  /// Adds the bytes that were done to the base.
  virtual ~Progress();
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;

  /// Either may be null. Positions in reports count from the base.
  void SetCallback(ResizerCallback* callback, std::uint64_t* base);
  void Start(std::uint64_t units, std::uint32_t unitSize);
  /// Reports if that is another thousandth. For one thread at a time.
  void SetCurrent(std::uint64_t units) {
    current_ = units;
    if (current_ > threshold_) Report();
  }
  /// The report of the last unit has reached the callback when this returns.
  void Report();

 protected:
  /// Goes with each report.
  virtual std::uint64_t CurrentValue() const { return 0; }

 private:
  static constexpr std::uint64_t never = ~std::uint64_t{0};

  void send(std::uint32_t done);

  const std::uint32_t first_, last_;
  ResizerCallback* callback_ = nullptr;
  std::uint64_t* base_ = nullptr;
  std::uint64_t total_ = 0, current_ = 0;
  std::uint64_t threshold_ = never;  // the next report is due behind it
  std::uint32_t unitSize_ = 0;
  std::unique_ptr<JobQueue> queue_;
};

}  // namespace resizer
