// The compact tables of the processors, against plain ones.
#include <gtest/gtest.h>

#include <random>

#include "resizer/errors.h"
#include "resizer/fat/run_array.h"
#include "resizer/framework/free_block_counter.h"
#include "resizer/framework/number_array.h"
#include "resizer/framework/remap_table.h"

namespace {

using resizer::RemapTable;

TEST(PackedNumbers, KeepWhatTheyAreGivenInEveryWidth) {
  constexpr std::uint64_t count = 5000;
  std::mt19937_64 random(1);
  for (const unsigned width : {0, 1, 8, 9, 33, 63, 64}) {
    // Width 0 is set apart because a shift by 64 bits is undefined; width 9 gives ~0 >> 55 = 511.
    const std::uint64_t largest = width ? ~std::uint64_t{0} >> (64 - width) : 0;
    NumberArray numbers;
    numbers.Reset(count, largest);
    EXPECT_EQ(numbers.width(), width);
    // A stored zero reads as -3, which makes -3 the least biased value; the next test expects -4
    // to be refused.
    EXPECT_EQ(numbers.GetBiased(0), -3);
    resizer::PackedPairArray pairs(count, 5, largest);
    for (std::uint64_t i = 0; i < count; ++i) pairs.PushBack(i % 6, 0);
    std::vector<std::uint64_t> plain(count);
    // Three writes per entry on average, in random order, so overwriting an entry must leave its
    // neighbours' bits alone.
    for (std::uint64_t round = 0; round < 3 * count; ++round) {
      const std::uint64_t i = random() % count;
      numbers.Set(i, plain[i] = random() & largest);
      pairs.Set(i, i % 6, plain[i]);
    }
    for (std::uint64_t i = 0; i < count; ++i) {
      ASSERT_EQ(numbers.Get(i), plain[i]);
      ASSERT_EQ(std::pair(pairs.GetFirst(i), pairs.GetSecond(i)), std::pair(i % 6, plain[i]));
    }
  }
}

TEST(PackedNumbers, RefuseWhatIsOutOfRange) {
  NumberArray numbers;
  // 200 takes eight bits, which could also hold 201, yet the limit is the stated largest value and
  // not the width.
  numbers.Reset(10, 200);
  numbers.Shrink(9);
  EXPECT_THROW(numbers.Get(9), Common::Error);
  EXPECT_THROW(numbers.Set(0, 201), Common::Error);
  EXPECT_THROW(numbers.SetBiased(0, -4), Common::Error);
  EXPECT_THROW(numbers.Shrink(10), Common::Error);
  resizer::PackedPairArray pairs(1, 1, 1);
  EXPECT_THROW(pairs.PushBack(2, 0), Common::Error);
  // The refused push left nothing behind, so even entry 0 does not exist yet. After the next push
  // the single place is used up.
  EXPECT_THROW(pairs.GetSecond(0), Common::Error);
  pairs.PushBack(1, 1);
  EXPECT_THROW(pairs.PushBack(1, 1), Common::Error);
}

TEST(RunArray, KeepsWhatItIsGivenHoweverItFollows) {
  // Within a run, step 0 repeats a number and step 1 raises it by one per place; negative numbers
  // repeat in both cases.
  for (const std::int32_t step : {0, 1}) {
    std::mt19937 random(step);
    resizer::Fat::RunArray numbers(step);
    std::vector<std::int64_t> plain;
    while (plain.size() < 3000) numbers.append(plain.emplace_back(random() % 3 ? plain.size() : -1));
    for (int round = 0; round < 20'000; ++round) {
      const std::int64_t number = static_cast<std::int64_t>(random() % 5) - 3;
      const std::size_t first = random() % plain.size(), longest = random() % 50 ? 9 : plain.size();
      // May equal first, so empty runs are tried too; about one round in fifty can reach across
      // the whole array.
      const std::size_t end = std::min(plain.size(), first + random() % longest);
      for (std::size_t i = first; i < end; ++i) {
        plain[i] = number < 0 ? number : number + static_cast<std::int64_t>(i) * step;
        // Odd rounds write place by place, even ones write the range as one run; both ways have to
        // agree with the plain vector.
        if (round % 2) numbers.set(i, plain[i]);
      }
      if (round % 2 == 0) numbers.set(first, {plain[first], end - first});
      const std::size_t seen = random() % plain.size();
      const auto run = numbers.runFrom(seen);
      for (std::size_t i = 0; i < run.count; ++i) {
        ASSERT_EQ(plain[seen + i], run.number < 0 ? run.number : run.number + static_cast<std::int64_t>(i) * step);
      }
    }
    for (std::size_t i = 0; i < plain.size(); ++i) ASSERT_EQ(numbers[i], plain[i]);
    EXPECT_THROW(numbers[plain.size()], Common::Error);
  }
}

TEST(RemapTable, TakesTheLastEntryOfABatchUnlessItWasRevoked) {
  RemapTable table;
  for (const std::uint64_t target : {9, 3, 7, 4}) table.AddPending(target, 100, false);
  table.Commit();
  // Revoking holds for the whole batch: 7 stays out although 300 follows. The dropped 4 goes as
  // well, the entry without a target leaves no trace, and 9 keeps 201, its last source.
  table.AddPending(7, RemapTable::none, false);
  table.AddPending(7, 300, false);
  table.AddPending(4, RemapTable::dropped, false);
  table.AddPending(RemapTable::none, 5, false);
  table.AddPending(9, 200, false);
  table.AddPending(9, 201, true);
  EXPECT_EQ(table.Find(4).target, 4u) << "nothing counts before the commit";
  table.Commit();

  NumberArray targets;
  table.ToNumberArray(targets);
  ASSERT_EQ(targets.size(), 2u);
  EXPECT_EQ(targets.Get(0), 3u);
  // 4 is gone, so the search yields the next higher target, 9; past the last target it yields
  // none.
  const RemapTable::Entry found = table.Find(4);
  EXPECT_EQ(std::tuple(found.target, found.source, found.isEscaped), std::tuple(9u, 201u, true));
  EXPECT_EQ(table.Find(10).source, RemapTable::none);
  EXPECT_THROW(table.Source(2), Common::Error);
}

TEST(FreeBlockCounter, AddsWhatHasToMoveAndNoticesAWrongCount) {
  const auto count = [](std::uint64_t freeBlocks, int chunks) {
    const std::byte pieces[] = {std::byte{0xF7}, std::byte{0xFC}};  // four bits each: 0, 1, 2 and 6, 7
    resizer::FreeBlockCounter counter(8, freeBlocks, 4);
    for (int i = 0; i < chunks; ++i) counter.feed({&pieces[i], 1});
    return counter.finish();
  };
  EXPECT_EQ(count(3, 2), 7u);
  EXPECT_THROW(count(2, 2), Common::Error);
  // One free block was seen and four were never fed. 1 + 4 = 5 would fit, but an incomplete bitmap
  // is refused.
  EXPECT_THROW(count(5, 1), Common::Error);
  EXPECT_THROW(count(9, 2), Common::Error);
}

}  // namespace
