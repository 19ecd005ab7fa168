// A number for each of very many things, of which nearly all are 0 or 1.
#pragma once

#include <map>

#include "resizer/framework/bitmap.h"

namespace resizer::Ext {

class SparseCounter {
 public:
  explicit SparseCounter(std::uint64_t size = 0) : isNotZero_(size) {}

  std::int64_t get(std::uint64_t index) const {
    if (!isNotZero_.test(index)) return 0;
    const auto other = others_.find(index);
    return other == others_.end() ? 1 : other->second;
  }

  void add(std::uint64_t index, std::int64_t amount) {
    if (amount == 0) return;
    const std::int64_t value = get(index) + amount;
    isNotZero_.SetRange(index, index + 1, value != 0);
    if (value == 0 || value == 1) {
      others_.erase(index);
    } else {
      others_[index] = value;
    }
  }

  const Bitmap& notZero() const { return isNotZero_; }

 private:
  Bitmap isNotZero_;
  std::map<std::uint64_t, std::int64_t> others_;
};

}  // namespace resizer::Ext
