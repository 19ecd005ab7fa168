// How fast a disk is searched for lost partitions, next to how fast it can be read.
//
// The image lies in the page cache, so that the disk itself costs nothing. SALVADEX_BENCH_GIB sets its size.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>

#include "fdisk/buffer.h"
#include "resizer/candidates.h"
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

void expectAll(benchmark::State& state, std::uint64_t found) {
  if (found != lostPartitions) state.SkipWithError("not all partitions were found");
}

void CompleteSearch(benchmark::State& state) {
  DiskImage& disk = writtenDisk();
  for (auto _ : state) {
    std::uint64_t found = 0;
    resizer::SearchState search;
    for (std::uint64_t sector = 0; const auto next = resizer::nextCandidate(disk, sector, disk.lastSector(), search);) {
      ++found;
      sector = *next + 1;
    }
    expectAll(state, found);
  }
  setSpeed(state, disk);
}
BENCHMARK(CompleteSearch)->Unit(benchmark::kMillisecond);

/// Looks where partitions of all times begin: at cylinders, heads and whole MiB.
void quickSearch(benchmark::State& state, DiskImage& disk) {
  constexpr std::uint64_t head = 63, cylinder = 255 * head, unit = MiB / 512;
  for (auto _ : state) {
    std::uint64_t found = 0;
    for (const auto& [first, step] :
         {std::pair{unit, unit}, {unit + 7, unit}, {std::uint64_t{0}, cylinder}, {head, cylinder}}) {
      resizer::SearchState search;
      for (std::uint64_t sector = first; sector <= disk.lastSector(); sector += step) {
        found += resizer::nextCandidate(disk, sector, sector, search).has_value();
      }
    }
    expectAll(state, found);
  }
}
void QuickSearch(benchmark::State& state) { quickSearch(state, writtenDisk()); }
BENCHMARK(QuickSearch)->Unit(benchmark::kMillisecond);
void QuickSearchOfAnEmptyTebibyte(benchmark::State& state) { quickSearch(state, sparseDisk()); }
BENCHMARK(QuickSearchOfAnEmptyTebibyte)->Unit(benchmark::kMillisecond);

}  // namespace
