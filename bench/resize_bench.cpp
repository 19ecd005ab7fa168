// What it costs to copy, shrink and grow a volume through a commit, beside the usual tool for its file system.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <chrono>

#include "resizing/work_disk.h"
#include "support/ntfs_3g.h"

namespace {

constexpr std::uint64_t volumeSize = 2048 * MiB, shrunkSize = 1408 * MiB, grownSize = 4096 * MiB;

/// Commands of the shell. The volume's image is $volume, that of a copy $copy, and a new size $bytes. Without a command
/// for it nothing is resized.
struct FileSystem {
  std::string name, partitionType;
  void (*fill)(const Volume&);
  std::string copy, resize;
};

/// 1.1 GiB in 2,000 files. As the ballast goes again, a good part lies behind the shrunk size.
const std::string makeBallast =
    "put() { yes | dd bs=1M iflag=fullblock status=none count=$1 $2; }; put 700 of=ballast; ";
const std::string makeFiles =
    "for n in $(seq 10); do mkdir $n; put 8 | split -b 41943 - $n/; put 104 of=$n/large; done; ";
const std::string filling = makeBallast + makeFiles + "rm ballast";

void fillExt(const Volume& volume, const std::string& type) {
  volume.run("mke2fs -qF -O ^metadata_csum,^metadata_csum_seed -E lazy_itable_init=0 -t " + type);
  const TemporaryFolder folder;
  volume.run("mount -o loop {} " + folder.path() + " && (cd " + folder.path() + "; " + filling + "); umount " +
             folder.path());
}

void fillFat(const Volume& volume, const std::string& options = "") {
  volume.run("mkfs.fat -F 32 " + options);
  const TemporaryFolder folder;
  volume.run("v={}; cd " + folder.path() + "; " + makeBallast + "mcopy -i $v ballast ::; rm ballast; " + makeFiles +
             "mcopy -s -i $v * ::; mdel -i $v ::ballast");
}

const std::string copySectors = "dd if=$volume of=$copy bs=1M conv=sparse,notrunc";
const std::string resizeFat = "fatresize -q -f -n 1 -s $((bytes - 1048576)) $volume 2>/dev/null";
const std::string resizeExt = "e2fsck -fy $volume && resize2fs -f $volume $((bytes / 1024))K";

/// The kernel that knows ReiserFS runs in an emulator, and has only the smallest tools.
void fillReiser(const Volume& volume) {
  volume.run("mkreiserfs -qf");
  const TemporaryFolder folder;
  folder.put(
      "script",
      "cd /a; yes | head -c 1048576 >/piece; put() { for i in $(seq $1); do echo /piece; done | xargs cat >$2; }; "
      "put 700 ballast; for n in $(seq 100); do put 11 $n; done; rm ballast; cd /; umount /a");
  volume.run(RESIZING_TESTS "/reiserfs-guest " + folder / "script");
}

const FileSystem fileSystems[] = {
    {"Ntfs", "7",
     [](const Volume& volume) {
       volume.run(mkntfs);
       Ntfs3g(volume, "rw").run(filling);
     },
     "ntfsclone -q -O $copy $volume", "ntfsresize -f -f -P -s $bytes $volume"},
    {"Ext4", "83", [](const Volume& volume) { fillExt(volume, "ext4"); }, "e2image -ra $volume $copy", resizeExt},
    {"Ext3", "83", [](const Volume& volume) { fillExt(volume, "ext3"); }, "e2image -ra $volume $copy", resizeExt},
    // The tools of these have no copy.
    {"Fat", "c", [](const Volume& volume) { fillFat(volume); }, copySectors, resizeFat},
    {"FatOfSectors", "c", [](const Volume& volume) { fillFat(volume, "-s 1"); }, copySectors, ""},
    {"Reiser", "83", fillReiser, copySectors,
     "reiserfsck --check -yq $volume && echo y | resize_reiserfs -q -s $((bytes / 1024))K $volume"},
};

template <class Function>
double secondsOf(Function function) {
  runTool("sync");
  const auto begin = std::chrono::steady_clock::now();
  function();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

/// Only that of one file system is kept.
const Volume& filled(const FileSystem& kind) {
  static const FileSystem* kept = nullptr;
  static std::optional<Volume> volume;
  if (std::exchange(kept, &kind) != &kind) kind.fill(volume.emplace(volumeSize));
  return *volume;
}

/// A size of 0 stands for a copy.
double timeOfPeer(const FileSystem& kind, std::uint64_t size) {
  const Volume volume(std::max(volumeSize, size)), copy(volumeSize);
  volume.put(filled(kind), 0);
  const std::string names =
      "volume=" + volume.path() + " copy=" + copy.path() + " bytes=" + std::to_string(size) + "; ";
  return secondsOf([&] { runTool(names + (size ? kind.resize : kind.copy) + " && sync $volume $copy"); });
}

double timeOfEngine(benchmark::State& state, const FileSystem& kind, std::uint64_t size) {
  WorkDisk disk(grownSize + 2 * MiB), other(volumeSize + 2 * MiB);
  disk.add(filled(kind), MiB, kind.partitionType);
  return secondsOf([&] {
    const Common::Error error = size ? disk.resize(MiB, size) : disk.copy(MiB, {MiB, volumeSize}, {}, &other);
    if (error.failed()) state.SkipWithError(Common::toUtf8(error.describe()).c_str());
  });
}

/// They take turns, so that both meet the same load.
void compare(benchmark::State& state, const FileSystem* kind, std::uint64_t size) {
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    theirs += timeOfPeer(*kind, size);
    const double seconds = timeOfEngine(state, *kind, size);
    state.SetIterationTime(seconds);
    ours += seconds;
  }
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  state.counters["timesPeer"] = ours / theirs;
  state.counters["peakMiB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

[[maybe_unused]] const bool areRegistered = [] {
  const std::pair<std::string, std::uint64_t> operations[] = {{"Copy", 0}, {"Shrink", shrunkSize}, {"Grow", grownSize}};
  for (const FileSystem& kind : fileSystems) {
    for (const auto& [name, size] : operations) {
      if (size != 0 && kind.resize.empty()) continue;  // fatresize takes no such clusters
      benchmark::RegisterBenchmark((kind.name + name).c_str(), compare, &kind, size)
          ->Unit(benchmark::kMillisecond)
          ->UseManualTime()
          ->Iterations(3);
    }
  }
  return true;
}();

}  // namespace
