#include "resizer/framework/bitmap.h"

#include <gtest/gtest.h>

#include <random>

#include "resizer/errors.h"

namespace {

TEST(Bitmap, AnswersLikeAPlainListOfBits) {
  std::mt19937 random(1);
  for (const std::uint64_t size : {0, 1, 8, 63, 64, 65, 200}) {
    resizer::Bitmap bitmap(size);
    std::vector<bool> plain(size);
    for (int round = 0; round < 200; ++round) {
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
      for (std::uint64_t left = n; bitmap.test(clear) || left--;) ++clear;
      ASSERT_EQ(resizer::FindNthClearBit(bitmap.bytes().first((size + 7) / 8), first, size, n), clear);
      ASSERT_EQ(counted.FindNthClear(first, n), clear);
      ASSERT_EQ(counted.CountSet(first, last), bitmap.CountSet(first, last));
      ASSERT_EQ(counted.FindNthSet(first, n / 4, last), bitmap.FindNthSet(first, n / 4, last));
    }
    EXPECT_EQ(bitmap.FindNthClear(size + 2, ~std::uint64_t{0} - 1), resizer::Bitmap::notFound);
  }
}

TEST(Bitmap, RefusesAndForgetsWhatLiesPastItsEnd) {
  resizer::Bitmap bitmap(8);
  EXPECT_THROW(bitmap.SetRange(0, 9, true), Common::Error);
  std::ranges::fill(bitmap.bytes(), std::byte{0xC3});
  bitmap.trim();
  EXPECT_EQ(bitmap.CountSet(), 4u);
  EXPECT_EQ(bitmap.MinimalSizeEstimate(), 6u);
}

}  // namespace
