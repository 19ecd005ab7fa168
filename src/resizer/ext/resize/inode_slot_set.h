// The inodes of a source in the order in which their blocks will be written: which of these slots are in use.
#pragma once

#include "resizer/framework/bitmap.h"

namespace resizer {

class InodeSlotSet {
 public:
  explicit InodeSlotSet(Bitmap used) : used_(std::move(used)), counted_(used_) {}
  InodeSlotSet(const InodeSlotSet&) = delete;
  InodeSlotSet& operator=(const InodeSlotSet&) = delete;

  std::uint64_t size() const { return used_.size(); }
  bool isUsed(std::uint64_t slot) const { return used_.test(slot); }

  // n counts from 0.
  std::uint64_t CountUsed(std::uint64_t first, std::uint64_t last) const { return counted_.CountSet(first, last); }
  std::uint64_t FindUsed(std::uint64_t first, std::uint64_t n, std::uint64_t last) const {
    return counted_.FindNthSet(first, n, last);
  }
  /// All slots behind the last count as free.
  std::uint64_t FindFree(std::uint64_t first, std::uint64_t n) const { return counted_.FindNthClear(first, n); }

 private:
  const Bitmap used_;
  const CountedBitmap counted_;
};

}  // namespace resizer
