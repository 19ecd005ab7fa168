// ReFS is copied by its bitmap, on pages that the test builds.
#include <gtest/gtest.h>

#include "resizer/errors.h"
#include "resizer/rare_volumes.h"
#include "resizing/work_disk.h"

namespace {

using namespace rare;
namespace Do = EngineCommand;

TEST(Refs, IsCopiedAndMovedClusterByClusterButNeverShrunk) {
  // Used clusters are counted in 64 KiB, but the volume is built in pages, hence the factor
  // between them.
  constexpr std::uint64_t cluster = 64 << 10, size = RefsVolume::bytes, pages = cluster / RefsVolume::pageSize;
  RefsVolume volume;
  // Bits count from the lowest: forty bytes of FF take the clusters 0 to 319, and 05 takes 4096
  // and 4098 but leaves 4097 free.
  const std::string space = volume.addNode(120, allocator, {used(0, std::string(40, '\xFF')), used(4096, "\x05")});
  volume.addCheckpoint(130, 1, addLabel(volume, 100, u"Daten"), space);
  volume.addSuperblock(RefsVolume::superblock, {130, 130});
  // Cluster 4097 gets bytes although the bitmap calls it free. By them the test can tell a copy by
  // the bitmap from one of all sectors.
  for (const std::uint64_t number : {40, 56, 300, 4096, 4097, 4098}) {
    volume.addPages(number * pages, std::string(cluster, static_cast<char>('A' + number % 26)));
  }
  WorkDisk disk(3 * size), other(2 * size, 4096);
  // That is sector 2048 + 77 = 2125, which the table below has to repeat.
  constexpr std::uint64_t home = MiB + 77 * 512;  // on no border
  disk.sfdisk("label: dos\n2125,1048576,7");
  disk.put(volume, disk.sectorsIn(home));
  const Place front{cluster, 319 * cluster}, firstUsed{4096 * cluster, cluster}, unused{4097 * cluster, cluster};
  const auto at = [](const WorkDisk& where, std::uint64_t start, Place place) {
    return where.digest({start + place.start, place.size});
  };
  // Taken before the move, which writes over part of its own source.
  const std::string frontBytes = at(disk, home, front), usedBytes = at(disk, home, firstUsed);
  const auto expectWhole = [&](const WorkDisk& where, std::uint64_t start) {
    EXPECT_EQ(at(where, start, front), frontBytes);
    EXPECT_EQ(at(where, start, firstUsed), usedBytes);
    // A free cluster must look like one beyond the volume that nothing has written. After the move
    // it lies over the old clusters 4112 and 4113, which are empty too, so stray bytes of 4097
    // would show.
    EXPECT_EQ(at(where, start, unused), where.digest({size + 100 * MiB, cluster}));
    // The last sector repeats the first, and must still do so on the disk whose sectors have 4096
    // bytes.
    EXPECT_EQ(at(where, start, {0, where.sectorSize()}),
              at(where, start, {size - where.sectorSize(), where.sectorSize()}));
    EXPECT_EQ(where.ask({{Do::selectHolderAtSector, where.sectorsIn(start)}}, EngineQuery::fileSystem),
              resizer::FSType::refs);
  };

  // The smallest size is asked for, yet the partition keeps its full one.
  ASSERT_DONE(disk.move(home, {2 * MiB, WorkDisk::minimum}));
  EXPECT_EQ(disk.partitions().at(0), (Place{2 * MiB, size}));
  expectWhole(disk, 2 * MiB);
  ASSERT_DONE(disk.copy(2 * MiB, {MiB, size}, {}, &other));
  expectWhole(other, MiB);
  EXPECT_ENDS_WITH(disk.format({2 * size, 600 * MiB}, resizer::FSType::refs, u""),
                   resizer::ErrorCode::formatImpossible);
}

TEST(Refs, ThatIsDamagedOrTooNewIsRefusedUnchangedAndMovesAsSectors) {
  // Version 1 gets as far as the trees and fails on the pages that aren't there, while 3 is turned
  // down as unsupported.
  const std::pair<char, std::uint32_t> cases[] = {{1, resizer::ErrorCode::corruptNode},
                                                  {3, resizer::ErrorCode::unsupportedFS}};
  for (const auto& [version, reason] : cases) {
    SCOPED_TRACE(int{version});
    constexpr std::uint64_t size = RefsVolume::bytes;
    RefsVolume volume(128, size, 512, version);  // without the pages that its trees begin with
    volume.addPages(3000, std::string(RefsVolume::pageSize, 'd'));
    WorkDisk disk(size + 8 * MiB);
    disk.sfdisk("label: dos\n1M,512M,7");
    disk.put(volume, disk.sectorsIn(MiB));
    // The first digest covers the whole disk with its table, so that a refusal that had written
    // anything would show. The second is of the volume alone, to be found again at its new place.
    const std::string before = disk.digest(), contents = disk.digest({MiB, size});
    EXPECT_ENDS_WITH(disk.move(MiB, {3 * MiB, size}), reason);
    EXPECT_EQ(disk.digest(), before);
    ASSERT_DONE(disk.moveSectors(MiB, 5 * MiB));
    EXPECT_EQ(disk.partitions().at(0), (Place{5 * MiB, size}));
    EXPECT_EQ(disk.digest({5 * MiB, size}), contents);
  }
}

TEST(Refs, LosesOnlyDataOfFilesToUnreadableSectors) {
  constexpr std::uint64_t size = RefsVolume::bytes, hidden = 800, data = 1200;
  RefsVolume volume;
  const std::string space = volume.addNode(120, allocator, {used(0, std::string(40, '\xFF'))});
  // This page is named by a node inside the record of a file. The copy has to go down from the
  // table of objects through the folder and the file to learn that it matters.
  const std::string pieces = volume.addNode(hidden, 0x600, {{number(0), "a file's"}});
  const std::string folder =
      volume.addNode(110, 0x600, {{"file", RefsVolume::node({{"x", pieces}}, "its size", true)}});
  const std::string label = volume.addNode(100, information, {{number(0x510), utf16(u"Daten")}});
  const std::string objects =
      volume.addNode(101, objectTable, {{number(0) + number(0x500), label}, {number(0) + number(0x600), folder}});
  const std::string old = volume.addNode(121, allocator, {used(0, std::string(20, '\xFF'))});
  // Checkpoint 9 is the newer one. The bitmap of 8 ends after 20 × 8 = 160 clusters, so falling
  // back to it when page 134 can't be read would leave out the clusters 160 to 319.
  volume.addCheckpoint(130, 8, objects, old);
  volume.addCheckpoint(134, 9, objects, space);
  volume.addSuperblock(RefsVolume::superblock, {130, 134});
  volume.addSuperblock(RefsVolume::superblock + 1, {130, 134});
  volume.addPages(data, std::string(RefsVolume::pageSize, 'd'));
  WorkDisk disk(2 * size + 100 * MiB);
  disk.sfdisk("label: dos\n1M,512M,7");
  disk.put(volume, disk.sectorsIn(MiB));
  // Unreadable data is to be passed over, so the pages that still stop the copy below are those it
  // can't do without.
  disk.ignoresErrors = true;
  const std::string before = disk.digest({0, MiB + size});
  const auto copyWith = [&](const std::string& faults) {
    disk.faults = faults;
    return disk.copy(MiB, {size + 2 * MiB, size});
  };
  const auto copyWithout = [&](std::uint64_t page) {
    // Faults are given in sectors of the disk, so the 1 MiB before the volume is added to the
    // page's place.
    return copyWith("read at " + std::to_string((MiB + page * RefsVolume::pageSize) / 512) + " fails");
  };
  for (const std::uint64_t page : {std::uint64_t{134}, hidden, std::uint64_t{110}}) {
    SCOPED_TRACE(page);
    EXPECT_ENDS_WITH(copyWithout(page), resizer::ErrorCode::readFailed);
  }
  EXPECT_TRUE(copyWith("write 4- fails").failed());  // the table can't be written, either
  EXPECT_ENDS_WITH(copyWith("write 4 gone"), resizer::ErrorCode::writeFailed);
  disk.cancels = true;
  EXPECT_ENDS_WITH(copyWith(""), resizer::ErrorCode::canceled);
  disk.cancels = false;
  EXPECT_EQ(disk.digest({0, MiB + size}), before) << "the source, and the table";
  EXPECT_ENDS_WITH(copyWithout(data), resizer::ErrorCode::readFailed);  // but it is there
  // Of the page, its first 512 bytes are lost. They must equal the sector just before the copy, in
  // a gap that nothing fills, while the rest of the page arrives.
  const Place lost{data * RefsVolume::pageSize, 512}, rest{lost.start + 512, RefsVolume::pageSize - 512};
  EXPECT_EQ(disk.digest({size + 2 * MiB + lost.start, lost.size}), disk.digest({size + 2 * MiB - 512, 512}));
  EXPECT_EQ(disk.digest({size + 2 * MiB + rest.start, rest.size}), disk.digest({MiB + rest.start, rest.size}));
}

}  // namespace
