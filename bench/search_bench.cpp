// How fast a disk is searched for lost partitions, next to how fast it can be read.
//
// The image lies in the page cache, so that the disk itself costs nothing. SALVADEX_BENCH_GIB sets its size.

#include <benchmark/benchmark.h>

#include <sys/resource.h>

#include <cstdlib>
#include <random>

#include "app/recovery/undelete_class.h"
#include "engine/lu_api.h"
#include "fdisk/buffer.h"
#include "support/volume.h"

namespace {

constexpr std::uint64_t MiB = 1 << 20, GiB = 1 << 30;
constexpr std::uint64_t chunk = 4 * MiB;
constexpr std::uint64_t lostPartitions = 20;

/// A disk on which lost partitions lie at whole MiB.
class LostDisk : public DiskImage {
 public:
  explicit LostDisk(std::uint64_t bytes, bool written) : DiskImage(bytes / 512) {
    if (written) fill();
    Volume volume = makeVolume("mkfs.ext4 -q", 16 * MiB);
    const std::uint64_t distance = bytes / lostPartitions / MiB * MiB / 512;
    const std::string place =
        "dd conv=notrunc,sparse bs=1M status=none if=" + volume.path() + " of=" + path() + " seek=";
    for (std::uint64_t i = 0; i < lostPartitions; ++i)
      runTool(place + std::to_string((i * distance + 2048) * 512 / MiB));
  }

 private:
  /// Data that neither the kernel nor the search can pass over.
  void fill() {
    std::vector<std::uint64_t> words(chunk / 8);
    std::mt19937_64 random(1);
    for (std::uint64_t done = 0; done <= lastSector(); done += chunk / 512) {
      for (std::uint64_t& word : words) word = random();
      const auto bytes = std::as_bytes(std::span(words));
      setSector(done, bytes.first(std::min(chunk, (lastSector() + 1 - done) * 512)));
    }
  }
};

LostDisk& writtenDisk() {
  const char* size = std::getenv("SALVADEX_BENCH_GIB");
  static LostDisk disk((size ? std::strtoull(size, nullptr, 10) : 8) * GiB, true);
  return disk;
}

LostDisk& sparseDisk() {
  static LostDisk disk(1024 * GiB, false);
  return disk;
}

void setSpeed(benchmark::State& state, const Fdisk::SimpleDisk& disk) {
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * (disk.lastSector() + 1) * 512));
}

void PlainRead(benchmark::State& state) {
  DiskImage& disk = writtenDisk();
  Fdisk::AlignedBuffer buffer(chunk);
  for (auto _ : state) {
    for (std::uint64_t sector = 0; sector <= disk.lastSector(); sector += chunk / 512) {
      if (disk.io(IoOp::Read, sector, buffer.data(), chunk / 512).failed()) state.SkipWithError("unreadable");
    }
  }
  setSpeed(state, disk);
}
BENCHMARK(PlainRead)->Unit(benchmark::kMillisecond);

/// The search of the wizard, from the list of free areas to the last find.
void search(benchmark::State& state, DiskImage& disk, undelete_class::Method method) {
  setenv("SALVADEX_DISKS", disk.path().c_str(), 1);
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks);
  lu_api_set(EngineCommand::openLocalComputer, 0);
  for (auto _ : state) {
    undelete_class search;
    search.method = method;
    search.regions = collectSearchRegions();
    search.startSearch();
    while (search.searchStep()) {
    }
    if (search.finds.size() != lostPartitions) state.SkipWithError("not all partitions were found");
  }
  shutdownEngineModel();
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  state.counters["peakMiB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

void CompleteSearch(benchmark::State& state) {
  search(state, writtenDisk(), undelete_class::complete);
  setSpeed(state, writtenDisk());
}
BENCHMARK(CompleteSearch)->Unit(benchmark::kMillisecond);

void QuickSearch(benchmark::State& state) { search(state, writtenDisk(), undelete_class::quick); }
BENCHMARK(QuickSearch)->Unit(benchmark::kMillisecond);
void QuickSearchOfAnEmptyTebibyte(benchmark::State& state) { search(state, sparseDisk(), undelete_class::quick); }
BENCHMARK(QuickSearchOfAnEmptyTebibyte)->Unit(benchmark::kMillisecond);

}  // namespace
