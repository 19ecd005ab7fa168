// Queues of random moves and copies between two disks: each partition ends up with what the model promised.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "engine/hooks.h"
#include "engine/model/model.h"
#include "engine/planned_partitions.h"
#include "engine/seeds.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

constexpr std::uint64_t sectors = 65536;
// The entry of type 5 is the extended partition, from 16384 up to 49152. The three that follow lie
// inside it and are logical ones, and the last is primary again. A start such as 18432 with 3000
// sectors gives an end that is on no round boundary.
constexpr char mbrTable[] =
    "label: dos\n2048,8192,83\n16384,32768,5\n18432,3000,83\n24576,4096,83\n36864,2048,83\n53248,4096,83\n";
constexpr char gptTable[] = "label: gpt\n4096,4096\n20480,5000\n";

// The ends are exclusive, so neighbours don't meet: 2048 with 8192 sectors ends at 10240, and one
// that starts there is free of it.
bool meets(const ListedPartition& a, const ListedPartition& b) {
  return a.first < b.first + b.count && b.first < a.first + a.count;
}

// Queues random steps and remembers by id which mark each partition has to carry in the end. The
// engine must be open on the two paths, in the order of diskNumbers, before this is built.
class RandomQueue {
 public:
  // Nothing is queued yet, so the model's places are those on the disks and the marks can be read
  // there.
  RandomQueue(unsigned seed, std::array<std::string, 2> paths) : random_(seed), paths_(std::move(paths)) {
    for (const Planned& p : listModel()) marks_[p.id] = markOf(p);
  }

  // Compares the model before and after the step. The list from before is a copy of its own, so
  // the chosen partition can still be looked at after the model has changed.
  void addStep() {
    const std::vector<Planned> before = listModel();
    if (before.empty()) return;
    const Planned& chosen = before[pick(0, before.size() - 1)];
    const Commands commands = chooseCommands(chosen, before[pick(0, before.size() - 1)]);
    const bool isRefused = queueStep(commands).failed();
    log += describeStep(commands);
    log += isRefused ? " refused" : "";
    const bool isTakenBack = pick(1, 6) == 1;
    if (isTakenBack) Recovery::takeBack();
    log += isTakenBack ? " undone" : "";
    for (const Planned& p : listModel()) {
      // An id that wasn't there before is taken for a copy of the chosen partition, so it has to
      // carry the same mark.
      if (std::ranges::count(before, p.id, &Planned::id) == 0) marks_[p.id] = marks_[chosen.id];
      // Moved on its own disk to a place that overlaps the old one: 2048 with 8192 sectors that
      // goes to 6048 is written over its own sectors up to 10240. Such a partition may be lost if
      // the commit is interrupted.
      if (p.id == chosen.id && p.disk == chosen.disk && p.first != chosen.first && meets(p, chosen)) {
        writtenOverThemselves_.insert(marks_[p.id]);
      }
    }
  }

  /// Answers the partitions as they were planned.
  std::vector<Planned> commitAndCheck() {
    const std::vector<Planned> planned = listModel();
    const std::vector<std::string> entries = listEntries();
    EXPECT_EQ(Common::toUtf8(Recovery::commit().describe()), "");
    checkThat(planned);
    // The model must show the same entries after the commit as it promised before it.
    EXPECT_EQ(listEntries(), entries);
    return planned;
  }

  /// The partitions are where they were planned, with their contents.
  void checkThat(const std::vector<Planned>& planned) const {
    const std::vector<MarkedPartition> written[] = {listMarked(paths_[0]), listMarked(paths_[1])};
    // The equal totals rule out partitions that nobody planned; the loop below finds the planned
    // ones that are missing.
    EXPECT_EQ(written[0].size() + written[1].size(), planned.size());
    for (const Planned& p : planned) {
      const auto isThere = [&](const ListedPartition& entry) { return entry == p; };
      EXPECT_TRUE(std::ranges::any_of(written[p.disk == diskNumbers[1]], isThere)) << p;
      const char mark = marks_.at(p.id);
      // A '?' stands for contents without a known mark, so there is nothing to compare.
      EXPECT_TRUE(mark == '?' || markOf(p) == mark) << p << " lacks " << mark;
    }
  }

  /// Something has ended the commit somewhere. One that was being written over itself may be lost, and nothing else.
  /// Answers false when nothing has.
  bool commitAndCountLosses(bool isCut) {
    const std::vector<Planned> planned = listModel();
    const std::string message = Common::toUtf8(Recovery::commit().describe());
    std::string left;
    for (const std::string& path : paths_) {
      const std::vector<MarkedPartition> written = listMarked(path);
      for (const MarkedPartition& p : written) {
        left += p.mark;
        const auto isInTheWay = [&](const MarkedPartition& other) {
          // On its way from one table to the other a partition is in both, maybe still at the place that it has left.
          const char moved = p.mark == '?' ? other.mark : p.mark;
          const bool isInBothTables = (p.mark == '?' || other.mark == '?') && writtenOverThemselves_.contains(moved);
          // Two entries of one table may not overlap, except for the partition on its way that is
          // described above.
          return p.number != other.number && meets(p, other) && !isInBothTables;
        };
        EXPECT_TRUE(std::ranges::none_of(written, isInTheWay)) << p;
      }
    }
    // Starts with the marks of all planned partitions and strikes out those found on either disk.
    // A partition that was to be deleted isn't planned and can't count as lost, and one surviving
    // copy is enough for its mark.
    std::set<char> lost;
    for (const Planned& p : planned) lost.insert(marks_[p.id]);
    std::erase_if(lost, [&](char mark) { return mark == '?' || left.find(mark) != std::string::npos; });
    // The condition counts as 1 or 0: one loss is allowed after a cut or when the message speaks
    // of damage, and otherwise none. The next check wants that one to be among those written over
    // themselves; includes needs sorted ranges, which sets are.
    EXPECT_LE(lost.size(), isCut || message.find("damaged") != std::string::npos) << message;
    EXPECT_TRUE(std::ranges::includes(writtenOverThemselves_, lost)) << std::string(lost.begin(), lost.end());
    return !message.empty();
  }

  std::string log;
  bool staysOnDisk = false;

 private:
  // Both bounds are included. The steps of a seed depend on the order of these calls, so adding or
  // moving one changes every queue that follows.
  std::uint64_t pick(std::uint64_t least, std::uint64_t most) {
    return std::uniform_int_distribution<std::uint64_t>(least, most)(random_);
  }
  char markOf(const Planned& p) const { return markAt(paths_[p.disk == diskNumbers[1]], p.first, p.count); }

  // Of ten kinds one deletes, three copy and six change the partition. Its place is the area of
  // another one in one case of ten, near the old place in four, and anywhere on a disk in five.
  Commands chooseCommands(const Planned& chosen, const Planned& other) {
    Commands commands = {{Do::selectHolderId, chosen.id}};
    const std::uint64_t kind = pick(1, 10), where = pick(1, 10);
    if (kind == 1) return {commands[0], {Do::deletePartition, 0}};
    commands.push_back({kind > 4 ? Do::changePartitionKeepType : Do::copyPartition, 0});
    if (kind <= 4) commands.push_back({Do::setFileSystem, 0});
    if (where == 1) {
      commands.push_back({Do::setOperationArea, other.id});
    } else if (where <= 5) {
      // Shifts the start by -6000 to 6000 sectors. The 6000 are subtracted last and from at least
      // 6001, so the unsigned value can't wrap: 2048 + 0 is raised to 6001 and gives 1.
      commands.push_back({Do::setStart, std::max<std::uint64_t>(chosen.first + pick(0, 12000), 6001) - 6000});
    } else {
      commands.insert(commands.end(), {{Do::setOperationDisk, diskNumbers[staysOnDisk ? 0 : pick(0, 1)]},
                                       {Do::setStart, pick(0, sectors)}});
    }
    if (pick(1, 3) == 1) commands.push_back({Do::setLength, pick(1, 9000)});
    if (pick(1, 6) == 1) commands.push_back({Do::setPrimary, pick(0, 1)});
    if (pick(1, 6) == 1) commands.push_back({Do::setAlignmentUnit, pick(0, 3)});
    for (std::uint64_t left = pick(1, 3); left > 1; --left) {
      const std::uint8_t types[] = {0, 7, 0x0C, 0x82, 0x83};
      // All arguments are drawn though one command is taken. A braced list is evaluated from left
      // to right, so a seed gives the same values everywhere.
      const Commands others = {{Do::makeActive, 0},
                               {Do::setHidden, pick(0, 1)},
                               {Do::moveEntry, pick(0, 5)},
                               {Do::setPartitionType, types[pick(0, 4)]},
                               {Do::beginStep, 0}};
      // Place 2 is the first one behind the selection and the command that begins the operation,
      // which have to stay in front.
      const auto place = static_cast<std::ptrdiff_t>(pick(2, commands.size()));
      commands.insert(commands.begin() + place, others[pick(0, 4)]);
    }
    return commands;
  }

  std::mt19937_64 random_;
  const std::array<std::string, 2> paths_;
  std::map<std::uint64_t, char> marks_;  // by id
  std::set<char> writtenOverThemselves_;
};

// Odd seeds give the other disk a GPT, even ones an MBR. Its marks begin with M to keep them apart
// from those of the first disk. The engine is closed on return, so the caller may look at the disk
// himself.
std::vector<Planned> moveAtRandom(unsigned seed, const std::string& disk) {
  DiskImage other(sectors);
  other.sfdisk(seed % 2 ? gptTable : mbrTable);
  markPartitions(other.path(), 'M');
  const Recovery recovery(disk + ":" + other.path());
  RandomQueue queue(seed, {disk, other.path()});
  for (int step = 0; step < 10; ++step) queue.addStep();
  SCOPED_TRACE("seed " + std::to_string(seed) + queue.log);
  return queue.commitAndCheck();
}

TEST(RandomMoves, BringEachPartitionWhereTheModelShowsIt) {
  forEachSeed([](unsigned seed) {
    DiskImage disk(sectors);
    disk.sfdisk(mbrTable);
    // Boot code lies where types of hidden partitions would be noted.
    if (seed % 2) runTool("yes | dd of=" + disk.path() + " bs=440 count=1 iflag=fullblock conv=notrunc status=none");
    markPartitions(disk.path());
    moveAtRandom(seed, disk.path());
  });
}

TEST(RandomMoves, LoseNoMoreThanTheOneThatAnInterruptionMeets) {
  forEachSeed([](unsigned seed) {
    std::mt19937 random(seed);
    enum : unsigned { isCut, losesDisk, fails, isCanceled };
    const unsigned kind = seed % 4;
    DiskImage disk(sectors), other(sectors);
    disk.sfdisk(random() % 2 ? mbrTable : gptTable);
    markPartitions(disk.path());
    // For a cut the other disk stays empty and the queue keeps to the first one, which is the disk
    // that the fault names.
    other.sfdisk(kind == isCut ? "label: dos\n" : gptTable);
    markPartitions(other.path(), 'M');
    const std::string writes = std::to_string(random() % 2 + 1) + " write " + std::to_string(random() % 16 + 1);
    // With "2 write 5" the first fault becomes "disk 1 write 5- lost", since substr(1) drops the
    // disk's number, while the others keep disk 2.
    const std::string faults[] = {"disk 1" + writes.substr(1) + "- lost", "disk " + writes + " gone",
                                  "disk " + writes + " fails", ""};
    const Recovery recovery(disk.path() + ":" + other.path(), faults[kind]);
    RandomQueue queue(seed, {disk.path(), other.path()});
    queue.staysOnDisk = kind == isCut;
    for (int step = 0; step < 8; ++step) queue.addStep();
    SCOPED_TRACE("seed " + std::to_string(seed) + ", " + faults[kind] + queue.log);
    static std::uint64_t reportsLeft = 0;
    reportsLeft = random() % 20;
    if (kind == isCanceled) {
      Engine::setNotifyHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::int64_t) {
        // With 3 reports left the fourth one cancels. The unsigned counter then wraps to its
        // greatest value, so the request is made once. It is static because the hook can't capture
        // anything.
        if (reportsLeft-- == 0) lu_api_set(Do::requestCancel, 1);
      });
    }
    const bool wasStopped = queue.commitAndCountLosses(kind == isCut);
    Engine::setNotifyHook(nullptr);

    if (!wasStopped || kind == losesDisk || kind == isCut) return;
    // Reads the marks from the disks again, so that what the stopped commit has lost isn't
    // expected any more. The same engine has to carry out a further queue without error.
    RandomQueue next(seed, {disk.path(), other.path()});
    for (int step = 0; step < 4; ++step) next.addStep();
    SCOPED_TRACE("then" + next.log);
    next.commitAndCheck();
  });
}

TEST(RandomMoves, AreMadeTogetherOrNotAtAllOnceADiskTakesNoMore) {
  forEachSeed([](unsigned seed) {
    DiskImage disk(sectors), other(sectors);
    disk.sfdisk(mbrTable);
    other.sfdisk(gptTable);
    // Marks the first disk and passes the answer on as the first mark of the other, so the marks
    // differ across both.
    markPartitions(other.path(), markPartitions(disk.path()));
    const std::string before = describeMarks(disk.path()) + describeMarks(other.path());
    const Recovery recovery(disk.path() + ":" + other.path());
    RandomQueue queue(seed, {disk.path(), other.path()});
    for (int step = 0; step < 4; ++step) queue.addStep();
    SCOPED_TRACE("seed " + std::to_string(seed) + queue.log);
    const std::vector<Planned> planned = listModel();
    findDiskByNumber(static_cast<std::uint32_t>(diskNumbers[seed % 2]))->readOnly = true;
    // The commit may succeed when no step needs the read-only disk. Then everything planned must
    // be there; otherwise both disks must be as before.
    if (Recovery::commit().ok()) {
      queue.checkThat(planned);
    } else {
      EXPECT_EQ(describeMarks(disk.path()) + describeMarks(other.path()), before);
    }
  });
}

TEST(RandomMoves, LeaveAMountedVolumeAloneAndTellTheKernelOfTheRest) {
  SKIP_WITHOUT_LOOP_DEVICES();
  forEachSeed([](unsigned seed) {
    const LoopDevice device(sectors * 512, mbrTable);
    markPartitions(device.path());
    runTool("mkfs.ext4 -qF " + device.partition(1));
    {
      // The folder is mounted for this block alone; the file system is checked after it has been
      // unmounted.
      const MountedFolder folder(device.partition(1));
      runTool("seq 50000 > " + folder.path() + "/file");
      const std::vector<Planned> planned = moveAtRandom(seed, device.path());
      // The steps are random and may choose the mounted partition as well, but it must keep its
      // number, place and length.
      EXPECT_EQ(static_cast<const ListedPartition&>(planned.at(0)), (ListedPartition{1, 2048, 8192}));
      for (const Planned& p : planned) {
        if (p.disk != diskNumbers[0]) continue;
        // Cuts "/dev/" off the device's path to get its name in sysfs, where start and size are
        // given in sectors of 512 bytes. Only the first disk is a loop device that the kernel
        // knows.
        const std::string node = "/sys/class/block/" + device.partition(static_cast<int>(p.number)).substr(5);
        EXPECT_EQ(outputOf("cat " + node + "/start " + node + "/size | xargs"),
                  std::to_string(p.first) + " " + std::to_string(p.count) + "\n")
            << "seed " << seed;
      }
    }
    runTool("e2fsck -fn " + device.partition(1));
    // Reads the file out of the unmounted file system and compares it with the same numbers made
    // anew.
    EXPECT_EQ(outputOf("debugfs -R 'cat file' " + device.partition(1) + " 2>/dev/null | cksum"),
              outputOf("seq 50000 | cksum"));
  });
}

}  // namespace
