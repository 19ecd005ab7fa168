/*
 * Checks the bitmap and the counted views on it against slower, simpler ways to the same answers.
 * Random ranges are set, then counts and searches are compared with a list of bools, a walk bit by
 * bit, or the bitmap itself. The seeds are fixed, so a failure comes back on every run. Ranges
 * include their first bit but not their last.
 */
#include "resizer/framework/bitmap.h"

#include <gtest/gtest.h>

#include <random>

#include "resizer/errors.h"
#include "resizer/framework/counted_set.h"

namespace {

TEST(Bitmap, AnswersLikeAPlainListOfBits) {
  std::mt19937 random(1);
  // Sizes on both sides of 64 test the borders between words.
  for (const std::uint64_t size : {0, 1, 8, 63, 64, 65, 200}) {
    resizer::Bitmap bitmap(size);
    std::vector<bool> plain(size);
    for (int round = 0; round < 200; ++round) {
      // The range may be reversed or start past the end. It is empty then, and must change nothing
      // and not throw.
      const std::uint64_t first = random() % (size + 3), last = random() % (size + 1);
      const bool value = random() % 2;
      bitmap.SetRange(first, last, value);
      for (std::uint64_t i = first; i < last; ++i) plain[i] = value;

      std::vector<std::uint64_t> set;
      for (std::uint64_t i = first; i < last; ++i) {
        if (plain[i]) set.push_back(i);
      }
      ASSERT_EQ(bitmap.CountSet(first, last), set.size());
      for (std::uint64_t n = 0; n < set.size(); ++n) ASSERT_EQ(bitmap.FindNthSet(first, n, last), set[n]);
      ASSERT_EQ(bitmap.FindNthSet(first, set.size(), last), resizer::Bitmap::notFound);
    }
  }
}

TEST(Bitmap, CountedViewAndClearBitsAgreeWithAWalk) {
  std::mt19937 random(2);
  for (const std::uint64_t size : {0, 7, 128, 200, 1000}) {
    resizer::Bitmap bitmap(size);
    for (int round = 0; round < 300; ++round) {
      bitmap.SetRange(random() % (size + 1), random() % (size + 1), random() % 2);
      const resizer::CountedBitmap counted(bitmap);
      const std::uint64_t first = random() % (size + 9), last = random() % (size + 9), n = random() % (size + 2);
      std::uint64_t clear = first;
      // Set bits are passed freely, clear ones use up left. With bits 1 0 1 0 and n = 1 the walk
      // stops at position 3. Bits past the end count as clear, so it always ends.
      for (std::uint64_t left = n; bitmap.test(clear) || left--;) ++clear;
      ASSERT_EQ(resizer::FindNthClearBit(bitmap.bytes().first((size + 7) / 8), first, size, n), clear);
      ASSERT_EQ(counted.FindNthClear(first, n), clear);
      ASSERT_EQ(counted.CountSet(first, last), bitmap.CountSet(first, last));
      ASSERT_EQ(counted.FindNthSet(first, n / 4, last), bitmap.FindNthSet(first, n / 4, last));
    }
    // Start and count add up to more than 64 bits hold; the answer must not wrap round to a small
    // position.
    EXPECT_EQ(bitmap.FindNthClear(size + 2, ~std::uint64_t{0} - 1), resizer::Bitmap::notFound);
  }
}

TEST(Bitmap, RefusesAndForgetsWhatLiesPastItsEnd) {
  resizer::Bitmap bitmap(8);
  EXPECT_THROW(bitmap.SetRange(0, 9, true), Common::Error);
  // Writing to the bytes goes round the range check, so trim() has to drop what lies past bit 8.
  // 0xC3 leaves bits 0, 1, 6 and 7.
  std::ranges::fill(bitmap.bytes(), std::byte{0xC3});
  bitmap.trim();
  EXPECT_EQ(bitmap.CountSet(), 4u);
  EXPECT_EQ(bitmap.MinimalSizeEstimate(), 6u);
}

}  // namespace

TEST(CountedSet, AnswersAsItsMembersDo) {
  using resizer::PredicateSet;
  resizer::Bitmap bits(2000);
  bits.SetRange(100, 500, true);  // full chunks, empty ones, and mixed ones
  for (std::uint64_t bit = 900; bit < 2000; bit += 1 + bit % 7) bits.SetRange(bit, bit + 1, true);
  for (const auto& [from, to] :
       {std::pair<std::uint64_t, std::uint64_t>{0, 2000}, {101, 231}, {37, 1317}, {600, 800}, {9, 5}}) {
    // The set reads the bits through this function, which holds them by reference. The pair {9, 5}
    // makes an empty set.
    const resizer::CountedSet set({[&](std::uint64_t position) { return bits.wordFrom(position); }, from, to});
    for (std::uint64_t first = 0; first < 2100; first += 53) {
      const std::uint64_t low = std::max(first, from);
      for (const std::uint64_t last : {first + 1, first + 127, first + 700, PredicateSet::notFound}) {
        const std::uint64_t high = std::min(last, to), count = bits.CountSet(low, high);
        ASSERT_EQ(set.Count(first, last), count);
        // With a count of 0, count - 1 wraps to the largest number, which must simply not be
        // found.
        for (const std::uint64_t n : {std::uint64_t{0}, count / 2, count - 1, count}) {
          ASSERT_EQ(set.Find(first, n, last), bits.FindNthSet(low, n, high));
        }
      }
      // A run ends at the first clear bit, the set's end or the limit. In the whole range, 106
      // gives the full 300, while 212 gives 500 - 212 = 288.
      ASSERT_EQ(set.runFrom(first, 300),
                first < from || first >= to ? 0 : std::min({bits.FindNthClear(first, 0), to, first + 300}) - first);
    }
  }
}
