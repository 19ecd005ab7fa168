// Numbers by cluster, of which most follow from the one before, as nearly every cluster of a file does from the last.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace resizer::Fat {

/// Takes a bit for each number, and four bytes more only for one that doesn't follow: that is not larger by the step,
/// or, below 0, not the same. An index or a number out of range throws.
class RunArray {
 public:
  explicit RunArray(std::int32_t step = 1) : step_(step) {}

  /// All are this number afterwards, which is below 0 unless the step is 0.
  void Reset(std::uint64_t size, std::int64_t number);
  std::uint64_t size() const { return size_; }

  std::int64_t operator[](std::uint64_t index) const;
  void set(std::uint64_t index, std::int64_t number);
  void append(std::int64_t number);

 private:
  static constexpr std::size_t pageSize = 1024;

  struct Page {
    explicit Page(std::int32_t number) : firsts{number} { flip(0); }

    bool begins(std::size_t place) const { return starts[place / 64] >> place % 64 & 1; }
    void flip(std::size_t place);
    /// The number of runs that begin up to that place, which is in the last of them.
    std::size_t runsUpTo(std::size_t place) const;
    std::size_t startOfRun(std::size_t place) const;

    std::array<std::uint64_t, pageSize / 64> starts{};
    std::array<std::uint16_t, pageSize / 64> runsBefore{};  // in front of each word, as counting bits takes long
    std::vector<std::int32_t> firsts;
  };

  std::int32_t after(std::int32_t number, std::size_t distance = 1) const {
    return number < 0 ? number : number + step_ * static_cast<std::int32_t>(distance);
  }
  std::int32_t numberAt(const Page& page, std::size_t place) const;
  Page& pageOf(std::uint64_t index);

  std::int32_t step_;
  std::uint64_t size_ = 0;
  std::vector<Page> pages_;
};

}  // namespace resizer::Fat
