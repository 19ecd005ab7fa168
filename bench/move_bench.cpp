// What a move of sectors costs beside dd, which moves the same ones within the same image.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <chrono>

#include "engine/api_support.h"
#include "engine/hooks.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

// Moves a partition of 512 MiB to and fro between two places of one image, in turns with dd, and
// reports the ratio of the total times as timesDd. The places start at MiB 1 and 513, so they
// touch without overlapping. The engine changes direction with each round, while dd copies from
// the first place to the second every time; as both are filled with the same pattern, that changes
// no contents.
constexpr std::uint64_t mebibyte = 2048, mebibytes = 512;
constexpr std::uint64_t places[] = {1, 1 + mebibytes};  // in MiB

/// Both places are written already, so neither side pays for filling holes.
const DiskImage& disk() {
  static DiskImage image((2 * mebibytes + 2) * mebibyte);
  // Runs once, at the first call. The first MiB is left out by seek=1 and holds the table, written
  // afterwards.
  [[maybe_unused]] static const bool isMade = [] {
    runTool("yes | dd of=" + image.path() +
            " bs=1M iflag=fullblock conv=notrunc,fsync status=none seek=1 count=" + std::to_string(2 * mebibytes));
    image.sfdisk("label: dos\n2048," + std::to_string(mebibytes * mebibyte) + ",da\n");
    return true;
  }();
  return image;
}

void moveByDd() {
  const std::string& path = disk().path();
  runTool("dd if=" + path + " of=" + path + " bs=1M conv=notrunc,fdatasync status=none skip=1 seek=" +
          std::to_string(places[1]) + " count=" + std::to_string(mebibytes));
}

bool moveByEngine(bool isBack) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectDisk, 3);
  // With isBack false this is sector 2048, and the new start is 513 * 2048 = 1050624; with true
  // they are swapped.
  lu_api_set(Do::selectHolderAtSector, places[isBack] * mebibyte);
  lu_api_set(Do::changePartitionKeepType, 0);
  lu_api_set(Do::setStart, places[!isBack] * mebibyte);
  // Nothing is committed if a step before it failed.
  return lastError().ok() && Recovery::commit().ok();
}

template <class Function>
double secondsOf(Function function) {
  const auto begin = std::chrono::steady_clock::now();
  function();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

/// They take turns, so that both meet the same load.
void MoveOfSectors(benchmark::State& state) {
  // The first call of disk(), so the filling isn't timed.
  const Recovery recovery(disk().path());
  Engine::setNotifyHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::int64_t) {});
  double ours = 0, theirs = 0;
  bool isBack = false;
  for (auto _ : state) {
    theirs += secondsOf(moveByDd);
    const double seconds = secondsOf([&] {
      // The flag flips with each round, so an even number of moves ends at the first place.
      if (!moveByEngine(std::exchange(isBack, !isBack))) state.SkipWithError("the partition wasn't moved");
    });
    state.SetIterationTime(seconds);
    ours += seconds;
  }
  rusage usage{};
  // The peak of this process alone, in KiB; dd runs in another.
  getrusage(RUSAGE_SELF, &usage);
  state.counters["timesDd"] = ours / theirs;
  state.counters["peakMiB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

BENCHMARK(MoveOfSectors)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);

}  // namespace
