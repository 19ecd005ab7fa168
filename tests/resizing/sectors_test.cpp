// What needs no knowledge of files: swap areas, and volumes that travel as sectors.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "resizer/errors.h"
#include "resizing/work_disk.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class SwapAreas : public testing::TestWithParam<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Sectors, SwapAreas, testing::Values(512u, 4096u));

TEST_P(SwapAreas, KeepTheirLabelWhereverTheyGo) {
  WorkDisk disk(64 * MiB, GetParam()), other(16 * MiB, GetParam());
  ASSERT_DONE(disk.format({2 * MiB, 4 * MiB}, resizer::FSType::linuxSwap, u"spare"));
  ASSERT_DONE(disk.resize(2 * MiB, 8 * MiB));
  ASSERT_DONE(disk.move(2 * MiB, {4 * MiB, 7 * MiB}));
  ASSERT_DONE(disk.copy(4 * MiB, {3 * MiB, 2 * MiB}, {}, &other));
  ASSERT_DONE(disk.copySectors(4 * MiB, 20 * MiB));
  ASSERT_DONE(disk.moveSectors(20 * MiB, 22 * MiB));
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{4 * MiB, 7 * MiB}, Place{22 * MiB, 7 * MiB}));
  EXPECT_EQ(other.typeOf(3 * MiB), "82");
  EXPECT_THAT(other.cutOut(3 * MiB)->run("blkid -p"), HasSubstr("LABEL=\"spare\""));
  EXPECT_THAT(disk.cutOut(22 * MiB)->run("blkid -p"), HasSubstr("LABEL=\"spare\""));
}

TEST(SectorCopies, ThatAreCancelledLeaveNoEntry) {
  WorkDisk disk(64 * MiB);
  disk.add(makeVolume("mkfs.ext4 -q", 24 * MiB), MiB);
  disk.cancels = true;
  EXPECT_ENDS_WITH(disk.copySectors(MiB, 32 * MiB), resizer::ErrorCode::canceled);
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{MiB, 24 * MiB}));
}

}  // namespace
