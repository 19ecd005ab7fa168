// Volumes over several disks, with faults from the error simulator.
#include <gmock/gmock.h>

#include <cstring>
#include <deque>
#include <random>
#include <thread>

#include "core_support.h"
#include "fdisk/mapper/plextor.h"
#include "fdisk/simulation/disk_error_simulator.h"
#include "support/memory_disk.h"

using namespace Fdisk;
using namespace Fdisk::DM;
using Bytes = std::string;

namespace {

// A member disk has 10 + 288 = 298 sectors. The first 37 sectors of its share lie at disk sectors
// 261 to 297, the other 251 at 10 to 260, so disk sector 30 is share sector 30 - 10 + 37 = 57. As
// 37 is no multiple of chunk, the chunk from 32 to 39 is split between the two pieces.
constexpr unsigned chunk = 8, memberSectors = 288, firstPiece = 37, offset = 10;

struct Layout {
  const char* name;
  PlexType type;
  unsigned plexes, columns, disksInColumn;
  LayoutType rotation{};

  bool hasParity() const { return type == PlexType::raid4 || type == PlexType::raid5; }
  unsigned members() const { return plexes * columns * disksInColumn; }
  // The bool counts as one column given up to parity: raid5 has (4 - 1) * 1 * 288 = 864 sectors.
  // Plexes are left out because they repeat the same data.
  unsigned sectors() const { return (columns - hasParity()) * disksInColumn * memberSectors; }
};
constexpr Layout spanned{"spanned", PlexType::simple, 1, 1, 3}, striped{"striped", PlexType::striped, 1, 3, 1};
constexpr Layout mirrored{"mirrored", PlexType::simple, 2, 1, 2}, raid10{"raid10", PlexType::striped, 2, 2, 1};
constexpr Layout raid4{"raid4", PlexType::raid4, 1, 3, 1};
constexpr Layout raid5(LayoutType rotation) { return {"raid5", PlexType::raid5, 1, 4, 1, rotation}; }

/// Each member has two sub-disks, the second in front of the first.
struct Members {
  // The disks belong to the caller and must outlive this object. The deque grows only as far as it
  // is short, so a second Members over it finds what the first one wrote.
  Members(const Layout& wanted, std::deque<MemoryDisk>& sectors, std::optional<unsigned> absent = {}) : layout(wanted) {
    while (sectors.size() < layout.members()) sectors.emplace_back(offset + memberSectors);
    Parameters properties;
    properties.set(Keys::plexTypeName, layout.type);
    properties.set(Keys::layoutName, layout.rotation);
    properties.set(Keys::chunkSize, chunk);
    // Ids run through one plex after the other. In mirrored, ids 2 and 3 form the second plex, and
    // id 3 has inPlex 1 and column 1 / 2 = 0; in raid10 the same id gets column 1.
    for (unsigned id = 0; id < layout.members(); ++id) {
      const unsigned inPlex = id % (layout.members() / layout.plexes), column = inPlex / layout.disksInColumn;
      // A deque leaves its elements in place when it grows at the end, so the pointers in views
      // stay valid.
      views[id] = &disks.emplace_back(std::make_unique<TestDisk>(id, sectors[id])).simpleDisk();
      if (inPlex == 0) plexIds.push_back(volume.addPlex(properties, views));
      auto& plex = static_cast<SimplePlex&>(volume.getPlex(plexIds.back()));
      // The piece added first holds the lower sectors of the column, though it lies higher on the
      // disk. An empty optional differs from each id, so without an absent member the last
      // argument is true.
      plex.addSubDisk(column, offset + memberSectors - firstPiece, firstPiece, id, listeners, id != absent);
      plex.addSubDisk(column, offset, memberSectors - firstPiece, id, listeners, id != absent);
    }
  }

  // Sectors are counted on the disk, not in the volume. The rule sits in this object's simulator,
  // so another Members over the same sectors does not have it.
  void fail(unsigned member, IoOp operation, std::uint64_t first = 0, std::uint64_t count = offset + memberSectors) {
    disks[member].mapper().addRule(operation, first, count, ErrorSimulation::makeAborted());
  }
  std::uint32_t write(std::uint64_t first, Bytes bytes) {
    return volume.plextorIo().io(IoOp::Write, first, bytes.data(), bytes.size() / 512).code();
  }
  /// Empty after a failure.
  Bytes read(std::uint64_t first, std::uint64_t count) {
    Bytes bytes(count * 512, '?');
    return volume.plextorIo().io(IoOp::Read, first, bytes.data(), count).ok() ? bytes : Bytes();
  }
  Bytes all() { return read(0, layout.sectors()); }

  Layout layout;
  std::deque<ErrorSimulation::DiskErrorSimulator> disks;
  SectorDisks views;
  Listeners listeners;
  Plextor volume{Parameters()};
  std::vector<std::uint32_t> plexIds;
};

/// Writes and reads at random places; the model follows.
void churn(Members& members, Bytes& model, const std::set<std::uint32_t>& allowedResults) {
  static std::mt19937 random;
  const std::uint64_t sectors = model.size() / 512;
  for (unsigned round = 0; round < 60; ++round) {
    // first is below sectors, so the divisor is at least 1 and the range ends inside the volume.
    // Up to 70 sectors can cover whole stripes as well as parts of them.
    const std::uint64_t first = random() % sectors, count = 1 + random() % std::min<std::uint64_t>(sectors - first, 70);
    if (round % 2) {
      ASSERT_TRUE(members.read(first, count) == model.substr(first * 512, count * 512));
      continue;
    }
    // The model changes before the write is made, so even a write that returns a permitted error
    // must leave its data readable.
    for (std::uint64_t sector = first; sector < first + count; ++sector) {
      std::memset(&model[sector * 512], static_cast<int>(random()), 512);
    }
    ASSERT_THAT(allowedResults, testing::Contains(members.write(first, model.substr(first * 512, count * 512))));
  }
  ASSERT_TRUE(members.all() == model);
}

}  // namespace

TEST(Mapper, ChunksLieWhereLinuxPutsThem) {
  // For each stripe the chunk in each column, as md(4) draws them.
  const std::pair<Layout, std::string> cases[] = {
      {striped, "012 345 "},
      {raid4, "01P 23P "},
      {raid5(LayoutType::leftAsymmetric), "012P 34P5 6P78 "},
      {raid5(LayoutType::leftSymmetric), "012P 45P3 8P67 "},
      {raid5(LayoutType::rightAsymmetric), "P012 3P45 67P8 "},
      {raid5(LayoutType::rightSymmetric), "P012 5P34 78P6 "},
  };
  for (const auto& [layout, expected] : cases) {
    std::deque<MemoryDisk> sectors;
    Members members(layout, sectors);
    // The second byte has a single bit set: 1, 2 or 4 in turn. Parity is the XOR of a stripe, so
    // it has more than one: 1 ^ 2 ^ 4 = 7 with three data columns, 4 ^ 1 = 5 for chunks 2 and 3 in
    // raid4.
    for (char name = '0'; name <= '8'; ++name) {
      ASSERT_EQ(
          members.write((name - '0') * chunk, Bytes{name, static_cast<char>(1 << (name - '0') % 3)} + Bytes(510, 0)),
          0u);
    }
    std::string found;
    for (unsigned stripe = 0; found.size() < expected.size(); ++stripe, found += ' ') {
      for (MemoryDisk& disk : sectors) {
        const auto bytes = disk.sector(offset + memberSectors - firstPiece + stripe * chunk);
        found += std::has_single_bit(std::to_integer<unsigned>(bytes[1])) ? std::to_integer<char>(bytes[0]) : 'P';
      }
    }
    EXPECT_EQ(found, expected);
  }
}

TEST(Mapper, EveryLayoutIsReadAndWrittenAtAnyOffset) {
  for (const Layout& layout : {spanned, striped, mirrored, raid10, raid4, raid5(LayoutType::leftSymmetric)}) {
    SCOPED_TRACE(layout.name);
    std::deque<MemoryDisk> sectors;
    Members members(layout, sectors);
    Bytes model(layout.sectors() * 512, 0);
    EXPECT_EQ(members.write(layout.sectors(), Bytes(512, 1)), ErrorCode::allPlexesFailed);
    // The last sector number plus 2 wraps round to 1, so a range check on the plain sum would let
    // this through.
    EXPECT_TRUE(members.read(~0ull, 2).empty());
    churn(members, model, {0});
    // The same sectors are opened again without one member. A layout with neither mirror nor
    // parity must then fail the whole read.
    for (unsigned lost = 0; lost < layout.members(); ++lost) {
      const bool isRedundant = layout.plexes > 1 || layout.hasParity();
      EXPECT_TRUE(Members(layout, sectors, lost).all() == (isRedundant ? model : Bytes())) << "without " << lost;
    }
  }
}

TEST(Mapper, RedundantLayoutsSurviveAnyOneMemberFailing) {
  // Places are disk sectors: 104 and 105, for instance, are share sectors 131 and 132, both in
  // chunk 16.
  const std::function<void(Members&, unsigned)> faults[] = {
      [](Members& m, unsigned id) { m.fail(id, IoOp::Read), m.fail(id, IoOp::Write); },
      [](Members& m, unsigned id) { m.fail(id, IoOp::Read, 30, 1); },
      [](Members& m, unsigned id) { m.fail(id, IoOp::Write, 104, 2); },
      [](Members& m, unsigned id) {
        for (const IoOp operation : {IoOp::Read, IoOp::Write}) {
          m.disks[id].mapper().addRule(operation, 20, 70, ErrorSimulation::makeSometimesAborted());
        }
      },
  };
  for (const Layout& layout : {mirrored, raid10, raid4, raid5(LayoutType::leftSymmetric)}) {
    for (unsigned member = 0; member < layout.members(); ++member) {
      for (const auto& fault : faults) {
        SCOPED_TRACE(testing::Message() << layout.name << ", member " << member << ", fault " << &fault - faults);
        std::deque<MemoryDisk> sectors;
        Members members(layout, sectors);
        Bytes model(layout.sectors() * 512, 0);
        churn(members, model, {0});
        fault(members, member);
        // Whether a write meets the fault depends on its place, so both results are allowed. Reads
        // must still match the model.
        churn(members, model, {0, ErrorCode::somePlexesFailed});
      }
    }
  }
}

TEST(Mapper, ABadSectorTakesNoOtherWithIt) {
  for (const Layout& layout : {spanned, striped, mirrored, raid10, raid5(LayoutType::leftSymmetric)}) {
    SCOPED_TRACE(layout.name);
    std::deque<MemoryDisk> sectors;
    Members members(layout, sectors);
    Bytes model(layout.sectors() * 512, 0);
    churn(members, model, {0});
    // Disk sectors 30 and 60 are share sectors 57 and 87, in chunks 7 and 10. In raid5 these are
    // different stripes, so each can be rebuilt; in striped they are volume sectors 169 and 263,
    // and both are lost.
    members.fail(0, IoOp::Read, 30, 1);
    members.fail(layout.members() - 1, IoOp::Read, 60, 1);
    unsigned unreadable = 0;
    for (std::uint64_t sector = 0; sector < layout.sectors(); ++sector) {
      const Bytes found = members.read(sector, 1);
      unreadable += found.empty();
      EXPECT_TRUE(found.empty() || found == model.substr(sector * 512, 512)) << sector;
    }
    EXPECT_EQ(unreadable, layout.plexes > 1 || layout.hasParity() ? 0u : 2u);
  }
}

TEST(Mapper, AHalfWrittenMirrorIsAnErrorAndIsToldOnce) {
  struct Counter : Listener, MessageVisitor {
    void onMessage(const Message& message) override { message.accept(*this); }
    void visitSubDiskError(const SubDiskErrorMessage& message) override { reasons.push_back(message.error.code()); }
    std::vector<std::uint32_t> reasons;
  };
  std::deque<MemoryDisk> sectors;
  Members members(mirrored, sectors);
  const auto counter = std::make_shared<Counter>();
  // The sub-disks were added earlier, so this works only if they look at the listeners member
  // itself and not at a copy of its empty state.
  members.listeners = {std::make_shared<Counter>(), counter};
  members.fail(0, IoOp::Write);
  EXPECT_EQ(members.write(0, Bytes(512, 1)), ErrorCode::somePlexesFailed);
  EXPECT_EQ(members.write(0, Bytes(512, 2)), ErrorCode::somePlexesFailed);
  EXPECT_EQ(members.volume.plextorIo().status(), VolumeStatus::degraded);
  EXPECT_THAT(counter->reasons, testing::ElementsAre(ErrorCode::simulatedFailure));
  // Member 2 is the first disk of the second plex, so volume sector 0 has no disk left that takes
  // it.
  members.fail(2, IoOp::Write);
  EXPECT_EQ(members.write(0, Bytes(512, 3)), ErrorCode::allPlexesFailed);
}

TEST(Mapper, APlexIsLeftOutUntilAllThatItMissedWasCopied) {
  std::deque<MemoryDisk> sectors;
  Members members(mirrored, sectors);
  constexpr std::uint64_t missed = 20;
  members.fail(0, IoOp::Write, offset + memberSectors - firstPiece + missed, 1);
  EXPECT_EQ(members.write(missed, Bytes(512, 1)), ErrorCode::somePlexesFailed);
  // The last argument is a count: sectors 0 to 19 are copied, ending just before the missed one.
  // The first plex still has old data there, so the read below must come from the second.
  EXPECT_TRUE(members.volume.plextorIo().copyPlexes(members.plexIds[1], {members.plexIds[0]}, missed).ok());
  EXPECT_EQ(members.read(missed, 1), Bytes(512, 1));
}

TEST(Mapper, TwoFailedColumnsAreAnErrorNeverWrongData) {
  std::deque<MemoryDisk> sectors;
  Members members(raid5(LayoutType::leftSymmetric), sectors, 0);
  members.fail(1, IoOp::Read);
  // Chunk 2 is on member 2 and its parity on member 3, which both work. With the other two members
  // out of reach the write must be refused before either is touched.
  EXPECT_NE(members.write(2 * chunk, Bytes(512, 1)), 0u);
  EXPECT_EQ(sectors[2].writes + sectors[3].writes, 0u);
  EXPECT_TRUE(members.read(0, 1).empty());
}

TEST(Mapper, CopyAndParityPassesMakeAVolumeRedundant) {
  for (const Layout& layout : {mirrored, raid5(LayoutType::rightAsymmetric)}) {
    std::deque<MemoryDisk> sectors;
    Members members(layout, sectors);
    // This goes past the volume, so the two mirror halves differ and the raid5 parity no longer
    // fits its data.
    std::ranges::fill(sectors[0].bytes(), std::byte{5});
    const Bytes model = members.all();
    FastPlextorIO& io = members.volume.plextorIo();
    const auto pass = [&] {
      return layout.hasParity() ? io.recalculateParity(members.plexIds[0], layout.sectors())
                                : io.copyPlexes(members.plexIds[0], {members.plexIds[1]}, layout.sectors());
    };
    EXPECT_TRUE(pass().ok());
    EXPECT_TRUE(Members(layout, sectors, 0).all() == model);
    // Both passes need this sector. In mirrored it belongs to the source plex; in raid5 it is in
    // stripe 7, whose parity is on member 3, so member 0 holds data there.
    members.fail(0, IoOp::Read, 30, 1);
    EXPECT_EQ(pass().code(), ErrorCode::plexFailed);
    EXPECT_EQ(io.copyPlexes(members.plexIds[0], {members.plexIds[0]}, 1).code(), ErrorCode::noPlex);
  }
}

TEST(Mapper, ThreadsShareTheStripesOfAParityPlex) {
  const Layout layout = raid5(LayoutType::leftSymmetric);
  std::deque<MemoryDisk> sectors;
  Members members(layout, sectors);
  std::vector<std::thread> threads;
  for (unsigned own = 0; own < 4; ++own) {
    threads.emplace_back([&members, own] {
      // Thread 0 writes sectors 0 to 5, thread 1 sectors 5 to 10, and so on up to 20. All lie in
      // the first stripe of 3 * 8 = 24 data sectors, so the threads update the same parity chunk.
      for (unsigned round = 0; round < 2000; ++round) members.write(own * 5 + round % 6, Bytes(512, round + own));
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Chunk 0 is rebuilt from parity on one side and read directly on the other. A lost parity
  // update makes them differ, whichever thread wrote a shared sector last.
  EXPECT_TRUE(Members(layout, sectors, 0).all() == members.all());
}

TEST(ErrorSimulation, AComputerWrapsTheDisksOfItsTable) {
  using namespace ErrorSimulation;
  MemoryDisk sectors(300);
  std::ranges::fill(sectors.bytes(), std::byte{7});
  CoreBench core({});
  core.computer.simulationTable[{{}, 0, 0, 1}] = {{IoOp::Read, 100, 5, allZeros, SimulationEntry::damaged},
                                                  {IoOp::Write, 100, 100}};
  core.computer.addDisk(std::make_unique<TestDisk>(1, sectors));
  core.computer.addDisk(std::make_unique<TestDisk>(2, sectors));
  EXPECT_FALSE(dynamic_cast<DiskErrorSimulator*>(core.computer.disks().at(2)));
  auto& disk = dynamic_cast<DiskErrorSimulator&>(*core.computer.disks().at(1));

  Bytes bytes(20 * 512, 0);
  EXPECT_TRUE(disk.simpleDisk().io(IoOp::Read, 90, bytes.data(), 20).ok());
  EXPECT_TRUE(bytes == Bytes(10 * 512, 7) + Bytes(5 * 512, 0) + Bytes(5 * 512, 7));
  bytes.assign(20 * 512, 1);
  // Sectors 90 to 99 come before the rule's first sector, and they stay written although the
  // request as a whole fails.
  EXPECT_EQ(disk.simpleDisk().io(IoOp::Write, 90, bytes.data(), 20).code(), ErrorCode::simulatedFailure);
  EXPECT_EQ(sectors.sector(99)[0], std::byte{1});
  EXPECT_EQ(sectors.sector(100)[0], std::byte{7});

  const auto add = [&](std::uint64_t first, std::uint64_t count) {
    return CoreBench::reasonOf([&] { disk.mapper().addRule(IoOp::Read, first, count, makeAborted()); }) == 0;
  };
  // 95 + 6 takes in sector 100, the first of the table's read rule, and 104 is its last. 290 + 11
  // = 301 passes the end of the 300 sectors, while 290 + 10 just reaches it.
  EXPECT_FALSE(add(95, 6));
  EXPECT_FALSE(add(104, 6));
  EXPECT_FALSE(add(290, 11));
  EXPECT_TRUE(add(290, 10));
}
