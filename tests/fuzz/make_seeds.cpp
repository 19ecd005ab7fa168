// Writes the fuzzers' first inputs: of volumes made by their own tools, the sectors that recognition reads.
#include <filesystem>
#include <fstream>
#include <iostream>

#include "fuzz/sparse_volume.h"
#include "support/volume.h"

namespace {

/// Notes which sectors are read, one after the other.
class Recorder : public Fdisk::SimpleDisk {
 public:
  explicit Recorder(Volume& volume) : volume_(volume) {
    sectorSize_ = volume.sectorSize();
    lastSector_ = volume.lastSector();
  }
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    for (std::uint64_t i = 0; i < count; ++i) read.insert(first + i);
    return volume_.io(operation, first, buffer, count);
  }
  std::set<std::uint64_t> read;

 private:
  Volume& volume_;
};

struct Seed {
  const char* type;
  std::uint32_t number;
  const char* command;
  std::uint64_t mebibytes;
};

using namespace resizer::FSType;
const Seed seeds[] = {
    {"ext4", ext4, "mkfs.ext4 -q -L name", 20},
    {"ext4", ext4, "mkfs.ext4 -q -O bigalloc,meta_bg,^resize_inode -b 1024", 20},
    {"ext3", ext3, "mkfs.ext3 -q", 20},
    {"ext2", ext2, "mkfs.ext2 -q -r 0 -O none", 20},
    {"reiserFs", reiserFs, "mkreiserfs -q -f -f -l name", 40},
    {"exFat", exFat, "mkfs.exfat -L name", 8},
    {"linuxSwap", linuxSwap, "mkswap -L name", 1},
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return std::cerr << "make_seeds FOLDER\n", 1;
  for (int i = 0; const Seed& seed : seeds) {
    Volume volume = makeVolume(seed.command, seed.mebibytes << 20);
    Recorder recorder(volume);
    resizer::GenericPartitionInfo partition;
    partition.drive = &recorder;
    partition.size = volume.sectors();
    partition.type = seed.number;
    if (resizer::ProbePartition(partition).failed() || resizer::QuickCheckPartition(partition).failed()) {
      return std::cerr << seed.command << " makes no sound volume\n", 1;
    }
    const std::filesystem::path folder = std::filesystem::path(argv[1]) / seed.type;
    std::filesystem::create_directories(folder);
    std::ofstream file(folder / ("seed" + std::to_string(i++)), std::ios::binary);
    for (const std::uint64_t sector : recorder.read) {
      const auto bytes = volume.sector(sector);
      if (std::ranges::all_of(bytes, [](std::byte b) { return b == std::byte{0}; })) continue;
      const auto number = static_cast<std::uint32_t>(sector);
      file.write(reinterpret_cast<const char*>(&number), sizeof number);
      file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }
  }
}
