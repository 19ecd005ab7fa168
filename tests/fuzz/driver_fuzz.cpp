// The drivers under libFuzzer. An input is one byte that chooses a sound volume and a share of its files, and damage to
// be done to it. The volumes are the files in the folder that SALVADEX_FUZZ_VOLUMES names; their sectors have 512
// bytes.
#include <boost/interprocess/file_mapping.hpp>
#include <boost/interprocess/mapped_region.hpp>
#include <filesystem>
#include <list>

#include "fuzz/damaged_volume.h"

namespace {

/// Takes memory only for what is read: the smallest ReFS has 512 MiB.
class MappedDisk : public Fdisk::SimpleDisk {
 public:
  explicit MappedDisk(const std::filesystem::path& path)
      : file_(boost::interprocess::file_mapping(path.c_str(), boost::interprocess::read_only),
              boost::interprocess::read_only) {
    sectorSize_ = 512;
    lastSector_ = file_.get_size() / sectorSize_ - 1;
  }

  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    std::memcpy(buffer, static_cast<const char*>(file_.get_address()) + first * sectorSize_, count * sectorSize_);
    return {};
  }

 private:
  boost::interprocess::mapped_region file_;
};

std::vector<SoundVolume> loadVolumes() {
  const char* folder = std::getenv("SALVADEX_FUZZ_VOLUMES");
  if (!folder) throw std::runtime_error("SALVADEX_FUZZ_VOLUMES names no folder");
  constexpr std::size_t shares = 7;
  static std::list<MappedDisk> disks;
  std::vector<SoundVolume> volumes;
  for (const std::filesystem::path& path :
       std::set<std::filesystem::path>(std::filesystem::directory_iterator(folder), {})) {
    MappedDisk& disk = disks.emplace_back(path);
    for (std::size_t first = 0; first < shares; ++first) volumes.emplace_back(disk, Share{first, shares});
    volumes.emplace_back(disk);  // only so are directories emptied
  }
  return volumes;
}

std::vector<SoundVolume> volumes;

}  // namespace

/// With the usual 256 MiB of freed memory held back, two thirds of the time go into touching fresh pages.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=16:malloc_context_size=2"; }

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  volumes = loadVolumes();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const SoundVolume& sound = volumes.at(data[0] % volumes.size());
  DamagedVolume volume(sound, std::as_bytes(std::span(data + 1, size - 1)));
  exerciseDrivers(volume, sound.share);
  return 0;
}
