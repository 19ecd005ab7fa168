// Writes the fuzzers' first inputs: of volumes made by their own tools, the sectors that recognition reads.
#include <array>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "fuzz/sparse_volume.h"
#include "resizer/rare_volumes.h"

namespace {

/// Notes which sectors are read, one after the other.
class Recorder : public Fdisk::SimpleDisk {
 public:
  explicit Recorder(DiskImage& volume) : volume_(volume) {
    sectorSize_ = volume.sectorSize();
    lastSector_ = volume.lastSector();
  }
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    for (std::uint64_t i = 0; i < count; ++i) read.insert(first + i);
    return volume_.io(operation, first, buffer, count);
  }
  std::set<std::uint64_t> read;

 private:
  DiskImage& volume_;
};

template <class Sectors>
void writeSectors(const std::filesystem::path& file, DiskImage& volume, const Sectors& sectors) {
  std::filesystem::create_directories(file.parent_path());
  std::ofstream out(file, std::ios::binary);
  for (const std::uint64_t sector : sectors) {
    const auto bytes = volume.sector(sector);
    if (std::ranges::all_of(bytes, [](std::byte b) { return b == std::byte{0}; })) continue;
    const auto number = static_cast<std::uint32_t>(sector);
    out.write(reinterpret_cast<const char*>(&number), sizeof number);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  }
}

/// Writes a seed with all that recognising and measuring the volume reads.
void writeSeed(const std::filesystem::path& file, DiskImage& volume, std::uint32_t type) {
  Recorder recorder(volume);
  auto partition = partitionOn(recorder);
  partition.candidates = 1u << type;
  (void)resizer::CheckPartition(partition);
  if (partition.type != type) throw std::runtime_error("no sound volume for " + file.string());
  writeSectors(file, volume, recorder.read);
}

void writeRefsSeed(const std::filesystem::path& file) {
  using namespace rare;
  RefsVolume volume;
  const std::string objects = addLabel(volume, 100, u"label");
  const std::string leaf = volume.addNode(120, allocator, {used(0, "\xFF")});
  const std::string space = volume.addNode(122, allocator, {{"a", leaf}}, true);
  volume.addCheckpoint(130, 9, objects, space);
  volume.addSuperblock(RefsVolume::superblock, {130, 130});
  writeSeed(file, volume, resizer::FSType::refs);
}

struct Seed {
  const char* type;
  std::uint32_t number;
  std::string command;
  std::uint64_t mebibytes;
};

/// A FAT volume with a file and a folder that holds a long name and another folder.
std::string filled(const std::string& make) {
  return "v={} && " + make +
         " $v && f=$(mktemp) && head -c 1500 /dev/zero > $f && mcopy -i $v $f ::/FILE && mmd -i $v ::/FOLDER "
         "::/FOLDER/INNER && mcopy -i $v $f '::/FOLDER/a long name' && rm $f";
}

/// Moves a FAT32 volume's first files to the front and leaves it four sectors of each FAT. No tool fills so small a
/// one, but reading whole FATs would take nearly all of a fuzzer's time.
void shrinkFat32(DiskImage& volume) {
  constexpr std::uint32_t kept = 4, files = 400;
  std::vector<std::byte> boot = volume.sector(0);
  const std::uint32_t reserved = static_cast<std::uint8_t>(boot[14]);
  std::uint32_t fat;
  std::memcpy(&fat, &boot[36], sizeof fat);
  for (std::uint32_t i = 0; i < kept; ++i) volume.setSector(reserved + kept + i, volume.sector(reserved + fat + i));
  for (std::uint32_t i = 0; i < files; ++i) {
    volume.setSector(reserved + 2 * kept + i, volume.sector(reserved + 2 * fat + i));
  }
  const std::uint32_t size = reserved + 2 * kept + files;
  std::memcpy(&boot[32], &size, sizeof size);
  std::memcpy(&boot[36], &kept, sizeof kept);
  for (const std::uint64_t copy : {0, 6}) volume.setSector(copy, boot);
}

using namespace resizer::FSType;
const Seed seeds[] = {
    {"ext4", ext4, "mkfs.ext4 -q -L name", 20},
    {"ext4", ext4, "mkfs.ext4 -q -O bigalloc,meta_bg,^resize_inode -b 1024", 20},
    {"ext3", ext3, "mkfs.ext3 -q", 20},
    {"ext2", ext2, "mkfs.ext2 -q -r 0 -O none", 20},
    {"reiserFs", reiserFs, "mkreiserfs -q -f -f -l name", 40},
    {"exFat", exFat, "mkfs.exfat -L name", 8},
    {"linuxSwap", linuxSwap, "mkswap -L name", 1},
    {"ntfs", ntfs, "mkntfs -F -Q -L name", 4},
    {"ntfs", ntfs, "mkntfs -F -Q -c 512", 4},
    {"fat16", fat16, filled("mkfs.fat -F 12 -n NAME"), 1},
    {"fat16", fat16, filled("mkfs.fat -F 16"), 9},
    {"fat32", fat32, filled("mkfs.fat -F 32 -s 1 -n NAME"), 35},
};

/// Volumes that the search keeps off. What it goes by lies in these sectors.
const std::string foreign[] = {
    "mkfs.btrfs -q -f -M", "mkfs.f2fs -q -f", "mkfs.xfs -q -f", "mkreiserfs -q -f -f",
    "cryptsetup luksFormat -q --pbkdf pbkdf2 --pbkdf-force-iterations 1000 --key-file /dev/zero --keyfile-size 32"};
/// The last ones are the bitmaps and the root folder of a ReiserFS.
constexpr std::array<std::uint64_t, 13> foreignSectors = {0,   1,   2,     8,     10,     32,    128,
                                                          129, 136, 65688, 65695, 262144, 524288};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return std::cerr << "make_seeds FOLDER\n", 1;
  const std::filesystem::path folder = argv[1];
  for (int i = 0; const Seed& seed : seeds) {
    Volume volume = makeVolume(seed.command, seed.mebibytes << 20);
    if (seed.number == fat32) shrinkFat32(volume);
    writeSeed(folder / seed.type / ("seed" + std::to_string(i++)), volume, seed.number);
  }
  for (int i = 0; const std::string& command : foreign) {
    Volume volume = makeVolume(command, 320 << 20);
    writeSectors(folder / "foreign" / ("seed" + std::to_string(i++)), volume, foreignSectors);
  }
  writeRefsSeed(folder / "refs" / "seed");
  DiskImage volume(rare::hpfsSectors);
  rare::addHpfs(volume);
  writeSeed(folder / "hpfs" / "seed", volume, hpfs);
}
