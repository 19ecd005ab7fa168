// Random moves on disks that other programs have worked on for years, ended by a failure at each of their writes.
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <set>

#include "engine/planned_partitions.h"
#include "engine/seeds.h"
#include "fdisk/format/mbr.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

// Both tables in Disks place the extended partition here: 12288 + 36864 = 49152.
constexpr std::uint64_t sectors = 65536, extendedFirst = 12288, extendedEnd = 49152;

class Dice {
 public:
  explicit Dice(unsigned seed) : engine(seed) {}
  // Both bounds can come up. With the same standard library a seed repeats its draws as long as
  // the order of calls stays the same, so a failing seed can be run again.
  std::uint64_t operator()(std::uint64_t least, std::uint64_t most) {
    return std::uniform_int_distribution<std::uint64_t>(least, most)(engine);
  }
  std::mt19937_64 engine;
};

/// A table of the extended partition, with its partition if it has any.
struct Link {
  // A count of 0 stands for a table that has lost its partition.
  std::uint64_t table, first, count;
};

/// Tables lie anywhere in front of their partitions, some have lost theirs, and the links may be in any order.
std::vector<Link> chooseOldChain(Dice& pick) {
  std::vector<Link> chain;
  // More than 6000 sectors must be left: a partition begins at most 4500 after its table and has
  // at most 1400, 5900 together, so it ends within the extended partition.
  for (std::uint64_t at = extendedFirst; at + 6000 < extendedEnd;) {
    const std::uint64_t distances[] = {1, 63, 2048, pick(2, 4500)}, first = at + distances[pick(0, 3)];
    chain.push_back({at, first, pick(1, 6) == 1 ? 0 : pick(200, 1400)});
    at = first + chain.back().count + (pick(0, 2) ? pick(0, 8000) : 0);
  }
  // The first table stays in front, since the chain is entered at the first sector of the extended
  // partition.
  if (pick(0, 2) == 0) std::shuffle(chain.begin() + 1, chain.end(), pick.engine);
  return chain;
}

void writeChain(DiskImage& disk, const std::vector<Link>& chain) {
  for (std::size_t i = 0; i < chain.size(); ++i) {
    Fdisk::Format::MbrSector table{};
    table.bootSignature = 0xAA55;
    // Starts are relative: to the table itself for its own partition, to the extended partition
    // for the link. With a table at 30000 and its partition at 39000 the entry says 9000, while
    // the link to that table says 30000 - 12288 = 17712.
    const auto enter = [&](int slot, std::uint8_t type, std::uint64_t first, std::uint64_t end, std::uint64_t base) {
      table.entries[slot].type = type;
      table.entries[slot].start = static_cast<std::uint32_t>(first - base);
      table.entries[slot].count = static_cast<std::uint32_t>(end - first);
    };
    if (const Link& own = chain[i]; own.count) enter(0, 0x83, own.first, own.first + own.count, own.table);
    if (i + 1 < chain.size()) enter(1, 5, chain[i + 1].table, chain[i + 1].first + chain[i + 1].count, extendedFirst);
    disk.setSector(chain[i].table, std::as_bytes(std::span(&table, 1)));
  }
}

struct Disks {
  explicit Disks(Dice& pick) {
    const char* const tables[] = {"label: dos\n63,1000,83\n12288,36864,5\n53248,1024,83\n",
                                  "label: dos\n12288,36864,f\n60000,700,83\n11000,1288,83\n49152,512,83\n"};
    images[0].sfdisk(tables[pick(0, 1)]);
    writeChain(images[0], chooseOldChain(pick));
    images[1].sfdisk(pick(0, 1) ? "label: gpt\nx7 : start=20480,size=500\nx2 : start=4096,size=1024\n"
                                : "label: dos\n2048,1024,83\n");
    // The inner call runs first and its result goes into the outer one, so the first disk is
    // marked before the second.
    markPartitions(images[1].path(), markPartitions(images[0].path()));
  }
  // The images are created afresh and then filled, so a commit on the copy leaves the original as
  // it was. commitWith relies on this by taking its disks by value.
  Disks(const Disks& other) {
    runTool("cp " + other.images[0].path() + " " + images[0].path() + " && cp " + other.images[1].path() + " " +
            images[1].path());
  }
  std::string paths() const { return images[0].path() + ":" + images[1].path(); }

  DiskImage images[2] = {DiskImage(sectors), DiskImage(sectors)};
};

Commands chooseCommands(Dice& pick, const Planned& chosen, const Planned& other) {
  Commands commands = {{Do::selectHolderId, chosen.id}};
  const std::uint64_t kind = pick(1, 12), where = pick(1, 10);
  if (kind == 1) return {commands[0], {Do::deletePartition, 0}};
  // Of the 12 kinds, 1 deletes, 2 to 4 copy, and the rest change the partition itself.
  commands.push_back({kind > 4 ? Do::changePartitionKeepType : Do::copyPartition, 0});
  if (kind <= 4) commands.push_back({Do::setFileSystem, 0});
  if (pick(0, 1)) commands.push_back({Do::setAlignmentSectors, 1});
  if (where <= 2) commands.push_back({Do::setOperationArea, other.id});
  if (where == 3) commands.push_back({Do::setOperationDisk, diskNumbers[pick(0, 1)]});
  if (pick(1, 6) == 1) commands.push_back({Do::setPrimary, pick(0, 1)});
  if (pick(1, 3) == 1) commands.push_back({Do::setLength, pick(1, 7000)});
  // Lies from 5000 sectors before to 3000 after the partition's start. The numbers are unsigned,
  // so the maximum is taken before the subtraction: 63 + 100 becomes 5001 - 5000 = 1 and not a
  // huge number.
  const std::uint64_t near = std::max<std::uint64_t>((where == 2 ? other : chosen).first + pick(0, 8000), 5001) - 5000;
  const std::uint64_t start = where == 3 || where > 8 ? pick(0, sectors) : near;
  if (where > 1) commands.push_back({Do::setStart, start});
  const std::uint64_t end = (where == 2 ? other : chosen).first + (where == 2 ? other : chosen).count;
  if (start < end && pick(1, 4) == 1) commands.push_back({Do::setLength, end - start});
  return commands;
}

struct Queue {
  std::vector<Commands> steps;
  std::vector<Planned> result;
  std::map<std::uint64_t, char> marks;  // by id
  std::set<char> atRisk;                // deleted, replaced, or moved over themselves
  bool writesSecondDisk = false;
  std::string log;
};

Queue chooseQueue(const Disks& disks, Dice& pick) {
  const Recovery recovery(disks.paths());
  Queue queue;
  queue.result = listModel();
  for (const Planned& p : queue.result) {
    queue.marks[p.id] = markAt(disks.images[p.disk == diskNumbers[1]].path(), p.first, p.count);
  }
  for (std::uint64_t steps = pick(1, 3), tries = 0; queue.steps.size() < steps && tries < 30; ++tries) {
    const std::vector<Planned> before = queue.result;
    const Planned chosen = before[pick(0, before.size() - 1)];
    const Commands commands = chooseCommands(pick, chosen, before[pick(0, before.size() - 1)]);
    // A refused step is taken back and another one drawn, so that commitWith can replay the kept
    // steps and expect no error.
    if (queueStep(commands).failed()) {
      Recovery::takeBack();
      continue;
    }
    queue.steps.push_back(commands);
    queue.log += describeStep(commands);
    queue.result = listModel();
    for (const Planned& was : before) {
      const auto is = std::ranges::find(queue.result, was.id, &Planned::id);
      const bool isGone = is == queue.result.end();
      // Moved on the same disk to a place that overlaps the old one, so an interrupted copy may
      // have destroyed part of its source. From 2048,1024 to 2500 counts, as 2500 < 3072; a new
      // length at the same start does not.
      const bool overlaps = !isGone && is->disk == was.disk && is->first != was.first &&
                            is->first < was.first + was.count && was.first < is->first + is->count;
      if (isGone || overlaps) queue.atRisk.insert(queue.marks[was.id]);
    }
    for (const Planned& is : queue.result) {
      // An id that was not there before belongs to the copy, which carries the mark of its source.
      if (std::ranges::count(before, is.id, &Planned::id) == 0) queue.marks[is.id] = queue.marks[chosen.id];
      queue.writesSecondDisk |= is.disk == diskNumbers[1] && queue.marks[is.id] == queue.marks[chosen.id];
    }
    queue.writesSecondDisk |= chosen.disk == diskNumbers[1];
  }
  return queue;
}

/// Answers whether the commit failed.
bool commitWith(const Queue& queue, const Disks disks, const std::string& faults) {
  SCOPED_TRACE(faults);
  const Recovery recovery(disks.paths(), faults);
  for (const Commands& step : queue.steps) EXPECT_EQ(Common::toUtf8(queueStep(step).describe()), "");
  const Common::Error result = Recovery::commit();
  EXPECT_TRUE(result.ok() || !faults.empty()) << Common::toUtf8(result.describe());

  std::multiset<std::string> found, planned;
  std::set<char> marks;
  const auto describe = [](std::uint64_t disk, std::uint64_t first, std::uint64_t count, char mark) {
    return std::to_string(disk) + ":" + std::to_string(first) + "," + std::to_string(count) + "=" + mark;
  };
  for (const int i : {0, 1}) {
    const std::vector<MarkedPartition> listed = listMarked(disks.images[i].path());
    for (const MarkedPartition& p : listed) {
      found.insert(describe(diskNumbers[i], p.first, p.count, p.mark));
      marks.insert(p.mark);
      const auto overlaps = [&](const auto& q) {
        // On its way from one table to the other a partition is in both, maybe still at the place that it has left.
        const bool isInBothTables = q.number != p.number && (q.first == p.first || q.mark == '?' || p.mark == '?');
        return q.first < p.first + p.count && p.first < q.first + q.count && !isInBothTables;
      };
      // A partition overlaps itself, so exactly 1 means that it overlaps no other.
      EXPECT_EQ(std::ranges::count_if(listed, overlaps), 1) << describeMarks(disks.images[i].path());
    }
  }
  // This holds after a failed commit too: a partition's content must still be found somewhere
  // unless the queue itself put it at risk.
  for (const auto& [id, mark] : queue.marks) {
    EXPECT_TRUE(marks.contains(mark) || queue.atRisk.contains(mark)) << mark << testing::PrintToString(found);
  }
  for (const Planned& p : queue.result) planned.insert(describe(p.disk, p.first, p.count, queue.marks.at(p.id)));
  // The planned layout is demanded just of a commit that answers ok. Faults ending in "lost" are
  // exempt even then, and the checks above are all that applies to them.
  if (result.ok() && !faults.ends_with("lost")) {
    EXPECT_EQ(found, planned);
  }
  return result.failed();
}

TEST(MovesOnOldDisks, AreRefusedAtOnceIfTheirTableHasNowhereToGo) {
  for (const std::uint64_t replaced : {0, 12289}) {
    SCOPED_TRACE(replaced);
    DiskImage disk(sectors);
    disk.sfdisk("label: dos\n12288,36864,5\n");
    // The step below wants to start at 12288, the sector of the chain's first table, so it must be
    // refused while it is queued. In the second round it is to replace the partition right behind
    // that table, at 12289, which frees no sector in front of it.
    writeChain(disk, {{extendedFirst, replaced, replaced ? 1000u : 0u}, {30000, 39000, 1000}, {14000, 40000, 3000}});
    const Recovery recovery(disk.path());
    Commands overItsTable = {{Do::selectHolderAtSector, 40000}, {Do::changePartitionKeepType, 0}};
    if (replaced) overItsTable.push_back({Do::setOperationArea, partitionAt(replaced)});
    overItsTable.insert(overItsTable.end(),
                        {{Do::setAlignmentSectors, 1}, {Do::setStart, extendedFirst}, {Do::setLength, 3001}});
    EXPECT_EQ(queueStep(overItsTable).code(), EngineError::doesNotFit);
    EXPECT_EQ(Recovery::commit().describe(), u"");
  }
}

TEST(RandomMovesOnOldDisks, CostNoOtherPartitionAtAnyWrite) {
  forEachSeed([](unsigned seed) {
    Dice pick(seed);
    const Disks disks(pick);
    const Queue queue = chooseQueue(disks, pick);
    SCOPED_TRACE("seed " + std::to_string(seed) + ": " + describeMarks(disks.images[0].path()) + queue.log);
    commitWith(queue, disks, "");
    // Moves the fault one write further each time. Once the commit succeeds despite it, the number
    // is past the last write and the loop ends; a failed check ends it too.
    for (int write = 1; !testing::Test::HasFailure(); ++write) {
      const std::string fault = "write " + std::to_string(write);
      if (!commitWith(queue, disks, fault + " fails")) break;
      commitWith(queue, disks, fault + (queue.writesSecondDisk ? " gone" : "- lost"));
    }
  });
}

}  // namespace
