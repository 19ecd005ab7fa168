// The drivers under libFuzzer. An input is the number of a sound volume, in one byte, and damage to be done to it. The
// volumes are the files in the folder that SALVADEX_FUZZ_VOLUMES names; their sectors have 512 bytes.
#include <filesystem>
#include <fstream>
#include <list>

#include "fuzz/damaged_volume.h"
#include "support/memory_disk.h"

namespace {

std::vector<SoundVolume> loadVolumes() {
  const char* folder = std::getenv("SALVADEX_FUZZ_VOLUMES");
  if (!folder) throw std::runtime_error("SALVADEX_FUZZ_VOLUMES names no folder");
  static std::list<MemoryDisk> disks;
  std::vector<SoundVolume> volumes;
  for (const std::filesystem::path& path :
       std::set<std::filesystem::path>(std::filesystem::directory_iterator(folder), {})) {
    std::vector<std::byte>& bytes = disks.emplace_back(std::filesystem::file_size(path) / 512).bytes();
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
    volumes.emplace_back(disks.back());
  }
  return volumes;
}

std::vector<SoundVolume> volumes;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  volumes = loadVolumes();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  DamagedVolume volume(volumes.at(data[0] % volumes.size()), std::as_bytes(std::span(data + 1, size - 1)));
  exerciseDrivers(volume);
  return 0;
}
