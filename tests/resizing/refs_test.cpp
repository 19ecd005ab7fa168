// ReFS is copied by its bitmap, on pages that the test builds.
#include <gtest/gtest.h>

#include "resizer/errors.h"
#include "resizer/rare_volumes.h"
#include "resizing/work_disk.h"

namespace {

using namespace rare;
namespace Do = EngineCommand;

TEST(Refs, IsCopiedAndMovedClusterByClusterButNeverShrunk) {
  constexpr std::uint64_t cluster = 64 << 10, size = RefsVolume::bytes, pages = cluster / RefsVolume::pageSize;
  RefsVolume volume;
  const std::string space = volume.addNode(120, allocator, {used(0, std::string(40, '\xFF')), used(4096, "\x05")});
  volume.addCheckpoint(130, 1, addLabel(volume, 100, u"Daten"), space);
  volume.addSuperblock(RefsVolume::superblock, {130, 130});
  for (const std::uint64_t number : {40, 56, 300, 4096, 4097, 4098}) {
    volume.addPages(number * pages, std::string(cluster, static_cast<char>('A' + number % 26)));
  }
  WorkDisk disk(3 * size), other(2 * size, 4096);
  disk.sfdisk("label: dos\n1M,512M,7");
  disk.put(volume, disk.sectorsIn(MiB));
  const Place front{cluster, 319 * cluster}, firstUsed{4096 * cluster, cluster}, unused{4097 * cluster, cluster};
  const auto at = [](const WorkDisk& where, std::uint64_t start, Place place) {
    return where.digest({start + place.start, place.size});
  };
  const std::string frontBytes = at(disk, MiB, front), usedBytes = at(disk, MiB, firstUsed);
  const auto expectWhole = [&](const WorkDisk& where, std::uint64_t start) {
    EXPECT_EQ(at(where, start, front), frontBytes);
    EXPECT_EQ(at(where, start, firstUsed), usedBytes);
    EXPECT_EQ(at(where, start, unused), where.digest({size + 100 * MiB, cluster}));
    EXPECT_EQ(at(where, start, {0, where.sectorSize()}),
              at(where, start, {size - where.sectorSize(), where.sectorSize()}));
    EXPECT_EQ(where.ask({{Do::selectHolderAtSector, where.sectorsIn(start)}}, EngineQuery::fileSystem),
              resizer::FSType::refs);
  };

  ASSERT_DONE(disk.move(MiB, {2 * MiB, WorkDisk::minimum}));
  EXPECT_EQ(disk.partitions().at(0), (Place{2 * MiB, size}));
  expectWhole(disk, 2 * MiB);
  ASSERT_DONE(disk.copy(2 * MiB, {MiB, size}, {}, &other));
  expectWhole(other, MiB);
  EXPECT_ENDS_WITH(disk.format({2 * size, 600 * MiB}, resizer::FSType::refs, u""),
                   resizer::ErrorCode::formatImpossible);
}

}  // namespace
