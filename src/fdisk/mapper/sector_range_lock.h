// Lets requests for the same sectors take turns, and all others run side by side.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>

namespace Fdisk::DM {

class SectorRangeLock {
 public:
  /// Holds the sectors while it lives. Of no sectors it holds nothing.
  class Guard {
   public:
    Guard(SectorRangeLock& lock, std::uint64_t first, std::uint64_t count) : lock_(lock), first_(first), count_(count) {
      if (count_) lock_.lock(first_, count_);
    }
    ~Guard() {
      if (count_) lock_.unlock(first_);
    }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

   private:
    SectorRangeLock& lock_;
    std::uint64_t first_, count_;
  };

  /// Waits until nobody holds any of the sectors, of which there is at least one.
  void lock(std::uint64_t first, std::uint64_t count);
  void unlock(std::uint64_t first);

 private:
  std::mutex mutex_;
  std::condition_variable released_;
  std::map<std::uint64_t, std::uint64_t> held_;  // first and last sector
};

}  // namespace Fdisk::DM
