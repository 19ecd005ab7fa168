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
  void set(std::uint64_t index, std::int64_t number) { set(index, {number, 1}); }
  void append(std::int64_t number) { append({number, 1}); }

  /// Numbers that follow one another: each is larger by the step, or, below 0, the same.
  struct Run {
    std::int64_t number;  // the first
    std::uint64_t count;
  };
  /// As many as are known at once, from that index on.
  Run runFrom(std::uint64_t index) const;
  void set(std::uint64_t index, Run run);
  void append(Run run);

 private:
  static constexpr std::size_t pageSize = 1024;

  /// Keeps numbers less their place in it, so that all of a run are the same.
  class Page {
   public:
    explicit Page(std::int32_t code) : codes_{code} { flip(0); }

    std::int32_t at(std::size_t place) const { return codes_[runOf(place)]; }
    /// Where the run ends that has this place.
    std::size_t endOfRun(std::size_t place) const;
    /// From place to end.
    void set(std::size_t place, std::size_t end, std::int32_t code);

   private:
    bool begins(std::size_t place) const { return starts_[place / 64] >> place % 64 & 1; }
    void flip(std::size_t place);
    std::size_t runOf(std::size_t place) const;

    std::array<std::uint64_t, pageSize / 64> starts_{};
    std::array<std::uint16_t, pageSize / 64> runsBefore_{};  // in front of each word, as counting bits takes long
    std::vector<std::int32_t> codes_;                        // of the runs
  };

  std::int32_t encode(std::int64_t number, std::size_t place) const;
  std::int64_t decode(std::int32_t code, std::size_t place) const;

  std::int32_t step_;
  std::uint64_t size_ = 0;
  std::vector<Page> pages_;
};

}  // namespace resizer::Fat
