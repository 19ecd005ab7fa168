// Partitions anywhere on a disk, on its borders or off them, that are to shrink, grow, move and be copied.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/marked_partitions.h"
#include "engine/seeds.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// Asks the engine to resize, create, move and copy two swap areas at random places and checks that
// the answer goes the way that was asked. A RandomDisk holds the areas, and a Plan begins an
// operation, reads the sizes offered and ends it again. The first Plan gives the limits from which
// the lengths to try are drawn. Moves and copies that aren't refused are also queued, measured and
// taken back, so each trial starts from the same disk; nothing is committed.
constexpr std::uint64_t sectors = 500'000;

/// Has a primary and a logical swap area, whose table may lie far before it.
struct RandomDisk : DiskImage {
  RandomDisk(std::mt19937& random, std::uint32_t sectorSize) : DiskImage(sectors, sectorSize) {
    constexpr std::uint64_t track = 63, least = 256;
    const std::uint64_t grid = std::array{1, 8, 2048, 16065}[random() % 4];
    std::array<std::uint64_t, 6> borders;
    do {
      // Rounds down to the grid, counted from sector 63: with a grid of 2048, a remainder of 5000
      // gives 63 + 4096 = 4159.
      for (std::uint64_t& border : borders) border = track + random() % (sectors - track) / grid * grid;
      // Sorting lets a look at neighbours suffice. All six are drawn again until each pair is at
      // least 256 sectors apart, which also rules out duplicates and leaves room between a logical
      // area and its table.
      std::ranges::sort(borders);
    } while (std::ranges::adjacent_find(borders, [](auto a, auto b) { return b < a + least; }) != borders.end());
    // The rank decides the role: the first two bound the primary area, and the last four nest the
    // logical area inside the extended one.
    const auto [first, end, table, logical, logicalEnd, extendedEnd] = borders;
    const auto line = [](std::uint64_t from, std::uint64_t to, const char* type) {
      return std::to_string(from) + "," + std::to_string(to - from) + "," + type + "\n";
    };
    script = "label: dos\n" + line(first, end, "82") + line(table, extendedEnd, "5") + line(logical, logicalEnd, "82");
    DiskImage tables(sectors);  // they count sectors, whatever the size of these
    tables.sfdisk(script);
    // With a single logical partition there are just two tables, in sector 0 and at the start of
    // the extended partition.
    for (const std::uint64_t sector : {std::uint64_t{0}, table}) {
      std::vector<std::byte> bytes = tables.sector(sector);
      // Fills a larger sector up with zeros; the entries stay valid because they count sectors,
      // not bytes.
      bytes.resize(sectorSize);
      setSector(sector, bytes);
    }
    put(makeVolume("mkswap", (end - first) * sectorSize, sectorSize), first);
    put(makeVolume("mkswap", (logicalEnd - logical) * sectorSize, sectorSize), logical);
    partitions = {first, logical};
  }

  std::string script;
  std::vector<std::uint64_t> partitions;
};

/// What the engine says of an operation before it is queued, with the tables of logical partitions.
struct Plan {
  Plan(std::uint64_t partition, const Commands& commands) {
    partitionAt(partition);
    for (const auto& [code, argument] : commands) lu_api_set(code, argument);
    // The error and the answers belong to the open operation, so they are read before
    // endOperation.
    isRefused = lastError().failed();
    start = lu_api_get(Ask::placedStart);
    length = lu_api_get(Ask::placedLength);
    minimum = lu_api_get(Ask::minimumSize);
    maximum = lu_api_get(Ask::maximumSize);
    room = lu_api_get(Ask::freeAreaSize);
    lu_api_set(Do::endOperation, 0);
  }
  bool isRefused;
  std::uint64_t start, length, minimum, maximum, room;
};

TEST(RandomSizes, AreNeverTheContraryOfWhatIsAskedFor) {
  forEachSeed([](unsigned seed) {
    std::mt19937 random(seed);
    const std::uint32_t sectorSize = seed % 2 ? 512 : 4096;
    const std::uint64_t unit = sectorSize == 512 ? 16065 : 256;  // a cylinder, or 1 MiB
    const RandomDisk disk(random, sectorSize);
    SCOPED_TRACE("seed " + std::to_string(seed) + ", " + disk.script);
    const Recovery engine(disk.path() + "," + std::to_string(sectorSize));
    for (const std::uint64_t partition : disk.partitions) {
      const Plan before(partition, {{Do::changePartition, 0}, {Do::setFlag118, 0}});
      // The size that the partition has now, whereas before.length is what the engine would plan
      // without a wish.
      const std::uint64_t own = (partitionAt(partition), lu_api_get(Ask::sectorCount));
      EXPECT_LE(before.minimum, before.length);
      EXPECT_GE(before.maximum, before.length);
      std::vector<std::uint64_t> lengths = {before.minimum, before.maximum, before.length - 1, before.length + 1};
      while (lengths.size() < 12) {
        // The + 1 lets the maximum itself be drawn: limits of 100 and 109 give remainders from 0
        // to 9.
        lengths.push_back(before.minimum + random() % (before.maximum - before.minimum + 1));
      }
      for (const std::uint64_t& length : lengths) {
        SCOPED_TRACE(std::to_string(partition) + " to have " + std::to_string(length));
        // The first two lengths are the limits, told apart by their address; this needs the loop
        // to go by reference and the vector not to grow meanwhile.
        const bool isLimit = &length < &lengths[2], isCut = length < before.length;
        const Plan resized(partition, {{Do::changePartition, 0}, {Do::setLength, length}});
        EXPECT_FALSE(resized.isRefused);
        EXPECT_EQ(resized.start, before.start);
        EXPECT_TRUE(isCut ? resized.length <= before.length : resized.length >= before.length) << resized.length;
        // A limit must be met without going over it, while other lengths may be rounded up by less
        // than a unit. With 512-byte sectors, 20000 may become 36064 at most. A length below the
        // minimum is judged by the minimum.
        EXPECT_LT(resized.length, std::max(length, before.minimum) + (isLimit ? 1 : unit));

        const Commands ofNew = {
            {Do::createPartition, 0}, {Do::setFileSystem, resizer::FSType::linuxSwap}, {Do::setLength, length}};
        const Plan created(partition, ofNew);
        EXPECT_LT(created.length, std::max(length, created.minimum) + unit);

        // Half of the starts lie anywhere, the others at most 300 sectors from the planned one,
        // where rounding matters most.
        const std::uint64_t start = random() % 2 ? random() % sectors : before.start + random() % 600 - 300;
        for (const std::uint32_t kind : {Do::changePartition, Do::copyPartition}) {
          const Commands elsewhere = {{kind, 0}, {Do::setLength, length}, {Do::setStart, start}};
          const Plan plan(partition, elsewhere);
          if (plan.isRefused) continue;
          Commands commands = {{Do::selectHolderAtSector, partition}};
          commands.insert(commands.end(), elsewhere.begin(), elsewhere.end());
          EXPECT_EQ(queueStep(commands).describe(), u"");
          const std::uint64_t now = lu_api_get(Ask::sectorCount);
          // A cut may not end larger than the partition was. Growth may not end smaller, unless
          // the free area there has no more room than the partition already took.
          EXPECT_TRUE(isCut ? now <= own : now >= own || plan.room <= own)
              << (kind == Do::copyPartition ? "copied to " : "moved to ") << start << " with " << now;
          Recovery::takeBack();
        }
      }
    }
  });
}

}  // namespace
