// What the engine's commands and queries cost on a computer with 10 disks and 200 partitions, 100 more of them lost.

#include <benchmark/benchmark.h>

#include <list>
#include <optional>

#include "engine/api_support.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// Sets up ten disk images, has the engine search them once, and then times single calls of its
// interface. The computer is made at the first use and shared by the benchmarks, as are the
// engine's selection and its queue of operations. So a benchmark first selects what it needs,
// outside the timed loop, and those that queue something take it back.
constexpr std::uint64_t mebibyte = 2048, size = 4 * mebibyte;

class Computer {
 public:
  Computer() {
    std::string names;
    for (int number = 0; number < 10; ++number) {
      const bool isLost = number == 9;
      // Nine disks with 22 partitions make 198. The two extra sizes leave room for the first MiB
      // and for the GPT's copy at the end.
      const std::uint64_t partitions = isLost ? 100 : 22;
      DiskImage& disk = disks_.emplace_back((partitions + 2) * size);
      std::string table = "label: gpt\n";
      // The tenth disk gets an empty table: its partitions exist by their contents alone.
      for (std::uint64_t i = 0; i < partitions && !isLost; ++i) {
        table += std::to_string(mebibyte + i * size) + "," + std::to_string(size) + "\n";
      }
      disk.sfdisk(table);
      if (isLost) fill(disk, partitions);
      names += (names.empty() ? "" : ":") + disk.path();
    }
    recovery_.emplace(names);
    finds = Recovery::search();
  }

  std::vector<Find> finds;

 private:
  static void fill(DiskImage& disk, std::uint64_t partitions) {
    const Volume volume = makeVolume("mkswap", size * 512);
    for (std::uint64_t i = 0; i < partitions; ++i) {
      // These eight sectors are the first 4 KiB, where mkswap puts its header, so the rest needn't
      // be copied.
      for (std::uint64_t sector = 0; sector < 8; ++sector) {
        disk.setSector(mebibyte + i * size + sector, volume.sector(sector));
      }
    }
  }

  // A list, so that a disk stays in place when more are added. It comes before the engine, which
  // is thus closed first.
  std::list<DiskImage> disks_;
  std::optional<Recovery> recovery_;
};

Computer& computer() {
  static Computer one;
  return one;
}

/// The last partition of the last disk but one: whatever is looked for from the front, it comes late.
void selectLatePartition() {
  // The finds lie on the tenth disk. Ids go up in twos, so 2 less is the ninth.
  const std::uint64_t disk = computer().finds.front().disk - 2;
  lu_api_set(Do::selectDisk, disk);
  lu_api_set(Do::selectPartitionNumber, 22);
}

void Query(benchmark::State& state) {
  selectLatePartition();
  const auto code = static_cast<std::uint32_t>(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(lu_api_get(code));
}

void SelectPartition(benchmark::State& state) {
  selectLatePartition();
  const std::uint64_t id = lu_api_get(Ask::holderId);
  for (auto _ : state) lu_api_set(Do::selectHolderId, id);
}

void WalkFilteredList(benchmark::State& state) {
  selectLatePartition();
  lu_api_set(Do::filterDisk, 0);
  std::int64_t steps = 0;
  for (auto _ : state) {
    lu_api_set(Do::nextFilteredHolder, 0);
    ++steps;
  }
  state.SetItemsProcessed(steps);
}

void ProbeEmptyPlaces(benchmark::State& state) {
  const std::uint64_t disk = computer().finds.front().disk;
  const std::vector<FreeArea> areas = Recovery::freeAreas();
  // The lost disk has no partitions in its table, so it has a free area to be found here.
  const FreeArea area = *std::ranges::find(areas, disk, &FreeArea::disk);
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
  std::uint64_t place = area.first + 9;
  for (auto _ : state) {
    lu_api_set(Do::setOperationDisk, area.disk);
    lu_api_set(Do::setStart, place);
    benchmark::DoNotOptimize(lu_api_get(Ask::fileSystem));
    place += place < area.first + area.count - 1 ? 1 : -area.count / 2;
  }
  // Ends the creation begun before the loop, so that the next benchmark doesn't meet it.
  lu_api_set(Do::endOperation, 0);
}

void TestConflict(benchmark::State& state) {
  const Find& find = computer().finds.back();
  for (auto _ : state) benchmark::DoNotOptimize(Recovery::test(find));
}

void Queue100AndTakeBack(benchmark::State& state) {
  const std::vector<Find>& finds = computer().finds;
  for (auto _ : state) {
    for (const Find& find : finds) std::ignore = Recovery::queue(find);
    state.PauseTiming();
    // Takes back the whole queue, untimed. Otherwise the next round would queue the finds where
    // they already are.
    lu_api_undoRedo(false, true, 0);
    state.ResumeTiming();
  }
}

void Replay100(benchmark::State& state) {
  for (const Find& find : computer().finds) std::ignore = Recovery::queue(find);
  // The results of queue() are ignored above, so the count has to show that nothing was refused.
  // After an error the loop doesn't run, but the queue is still taken back.
  if (Recovery::summary().size() != 100) state.SkipWithError("not all partitions could be queued");
  for (auto _ : state) lu_api_set(Do::prepareCommit, 1);
  lu_api_undoRedo(false, true, 0);
}

BENCHMARK(Query)
    ->ArgName("code")
    ->Arg(Ask::computer)
    ->Arg(Ask::lastSector)
    ->Arg(Ask::firstSector)
    ->Arg(Ask::fileSystem)
    ->Arg(Ask::deviceName)
    ->Arg(Ask::diskDeviceName)
    ->Arg(Ask::volumeName)
    ->Arg(Ask::volumeReady);
BENCHMARK(SelectPartition);
BENCHMARK(WalkFilteredList);
BENCHMARK(ProbeEmptyPlaces);
BENCHMARK(TestConflict);
BENCHMARK(Queue100AndTakeBack)->Unit(benchmark::kMillisecond);
BENCHMARK(Replay100)->Unit(benchmark::kMillisecond);

}  // namespace
