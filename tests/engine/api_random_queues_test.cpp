// Queues of any commands on partitions, in any order: replays and commits come to what their caller saw.
#include <gtest/gtest.h>

#include <random>

#include "engine/marked_partitions.h"
#include "engine/model/holders.h"
#include "engine/model/model.h"
#include "engine/queue/replay.h"
#include "engine/seeds.h"
#include "engine/state/engine_state.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

// Feeds the engine random commands for partitions on two disks and checks that its record of them
// is enough to rebuild the result. queueAnything makes the disks and one Recovery for all rounds.
// In each round a RandomCaller sends 25 calls, then the entries are listed, the description is
// discarded, the journal is applied, and the list must come out the same. Every fifth round also
// commits and compares again. The caller's log goes into the failure trace.
constexpr std::uint64_t sectors = 65536, lost = 59392;

/// All partitions with their entries, read without a command: "3 220 2048+8192 type 131 slot 0 active".
std::vector<std::string> listEntries() {
  std::vector<std::string> entries;
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (!item->isPartition()) continue;
    // These strings are all that is compared, so a replay has to give the same ids and slots as
    // well as the same places.
    entries.push_back(std::to_string(getHolderDiskNumber(item)) + " " + std::to_string(item->getId()) + " " +
                      std::to_string(item->first) + "+" + std::to_string(item->count) + " type " +
                      std::to_string(item->getTypeByte()) + " slot " + std::to_string(item->entryIndex) +
                      (item->isActive() ? " active" : "") + (item->getEntryValue() ? " hidden" : ""));
  }
  return entries;
}

class RandomCaller {
 public:
  explicit RandomCaller(unsigned seed) : random_(seed) {}

  void run(std::uint64_t count) {
    while (count-- > 0) {
      // Of the 20 values, 2 undo or redo, 1 asks for a summary, 1 searches, 5 begin an operation
      // and 11 send a single command.
      const std::uint64_t kind = pick(1, 20);
      if (kind <= 2) {
        lu_api_undoRedo(pick(0, 2) == 0, false, static_cast<std::uint32_t>(pick(0, 1)));
        log += " undo/redo";
      } else if (kind == 3) {
        Recovery::summary();
        log += " summary";
      } else if (kind == 4) {
        // The caller's other commands run with trial mode off, so it is on just for the search and
        // goes off again right after.
        lu_api_set(Do::setTrialMode, 1);
        Recovery::search();
        lu_api_set(Do::setTrialMode, 0);
        log += " search";
      } else if (kind <= 9) {
        begin();
      } else {
        say();
      }
    }
  }

  std::string log;

 private:
  std::uint64_t pick(std::uint64_t least, std::uint64_t most) {
    return std::uniform_int_distribution<std::uint64_t>(least, most)(random_);
  }
  void set(std::uint32_t code, std::uint64_t argument) {
    lu_api_set(code, argument);
    log += " " + std::to_string(code) + ":" + std::to_string(argument) + (lastError().failed() ? "!" : "");
  }
  std::uint64_t anyPartition() {
    // The 0 keeps the list from being empty, for which size() - 1 would wrap. With three
    // partitions it comes up one time in four.
    std::vector<std::uint64_t> ids = {0};
    for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
      if (item->isPartition()) ids.push_back(item->getId());
    }
    return ids[pick(0, ids.size() - 1)];
  }

  void select() {
    set(Do::selectDisk, 3 + 2 * pick(0, 1));
    set(Do::selectHolderId, anyPartition());
  }

  void begin() {
    log += "\n";
    // A step or a selection is sometimes left out, so that an operation also begins inside an
    // older step or on whatever was selected before.
    if (pick(1, 3) > 1) set(Do::beginStep, 0);
    if (pick(1, 4) > 1) select();
    const std::uint32_t kinds[] = {Do::changePartition, Do::changePartitionKeepType, Do::changePartitionKeepType,
                                   Do::copyPartition,   Do::createPartition,         Do::deletePartition,
                                   Do::endOperation};
    const std::uint32_t kind = kinds[pick(0, 6)];
    set(kind, 0);
    if (kind == Do::copyPartition || kind == Do::createPartition) {
      if (pick(1, 3) == 1) {
        set(Do::setPlacementMode, 1);
      } else if (pick(1, 3) > 1) {
        set(Do::setFileSystem, 0);
      }
    }
  }

  void say() {
    // The whole table is built for each call, so values are drawn for the unused entries too. A
    // quarter of the starts aim at the volume that no table lists.
    const Commands all = {{Do::setStart, pick(1, 4) == 1 ? lost : pick(0, sectors)},
                          {Do::setLength, pick(0, 12000)},
                          {Do::setPrimary, pick(0, 1)},
                          {Do::setOperationDisk, 3 + 2 * pick(0, 1)},
                          {Do::setOperationArea, pick(0, 1) ? anyPartition() : 0},
                          {Do::setAlignmentUnit, pick(0, 3)},
                          {Do::setAlignmentSectors, pick(0, 1) * 8},
                          {Do::setPlacementMode, pick(0, 1)},
                          {Do::makeActive, 0},
                          {Do::setHidden, pick(0, 1)},
                          {Do::setPartitionType, pick(0, 1) ? 7 : 0x83},
                          {Do::moveEntry, pick(0, 5)},
                          {Do::endOperation, 0},
                          {Do::convertToCopy, resizer::FSType::linuxSwap},
                          {Do::setFileSystem, pick(0, 1) * resizer::FSType::linuxSwap},
                          {Do::linkSource, anyPartition()},
                          {Do::copyFromSource, pick(0, 1)},
                          {Do::setLabel, reinterpret_cast<std::uint64_t>(u"label")},
                          {Do::wipePartition, 1},
                          {Do::selectHolderId, anyPartition()},
                          {Do::selectHolderId, Do::holderOfOperation}};
    const auto& [code, argument] = all[pick(0, all.size() - 1)];
    // The setting must be saved under its code before it is changed, for restoreSetting names no
    // code.
    const bool isGivenBack = (code == Do::moveEntry || code == Do::setHidden) && pick(0, 1);
    if (isGivenBack) set(Do::saveSetting, code);
    set(code, argument);
    if (isGivenBack) set(Do::restoreSetting, 0);
  }

  std::mt19937_64 random_;
};

void queueAnything(unsigned seed) {
  DiskImage first(sectors), second(sectors);
  // The type 5 entry spans sectors 16384 to 49151, so the three entries after it are logical and
  // the one at 53248 is primary again.
  first.sfdisk("label: dos\n2048,8192,83\n16384,32768,5\n18432,3000,83\n24576,4096,83\n36864,2048,83\n53248,4096,83\n");
  second.sfdisk(seed % 2 ? "label: gpt\n4096,4096\n20480,5000\n" : "label: dos\n2048,4096,83\n16384,8192,83\n");
  markPartitions(first.path());
  markPartitions(second.path(), 'M');
  // Sectors 59392 to 63487 lie behind the last partition of either disk, so this swap area can be
  // found but has no entry.
  for (DiskImage* disk : {&first, &second}) disk->put(makeVolume("mkswap", 4096 * 512), lost);
  const Recovery recovery(first.path() + ":" + second.path());
  lu_api_set(Do::setTrialMode, 0);
  // A failure ends the rounds, since later ones would go on from a state that is already wrong.
  for (unsigned round = 0; round < 30 && !testing::Test::HasFailure(); ++round) {
    RandomCaller caller(seed * 100 + round);
    caller.run(25);
    // The trace copies the log, so it has to come after run has filled it.
    SCOPED_TRACE("seed " + std::to_string(seed) + caller.log);
    const std::vector<std::string> seen = listEntries();
    discardDescription(engineState());
    applyJournal(engineState());
    EXPECT_EQ(listEntries(), seen);
    if (round % 5 == 4) {
      EXPECT_EQ(Common::toUtf8(Recovery::commit().describe()), "");
      EXPECT_EQ(listEntries(), seen);
      lu_api_set(Do::setTrialMode, 0);
    }
    lu_api_undoRedo(false, true, 0);
  }
}

TEST(RandomQueues, AreReplayedToWhatTheirCallerSaw) { forEachSeed(queueAnything); }

}  // namespace
