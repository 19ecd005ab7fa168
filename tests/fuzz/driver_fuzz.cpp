// The drivers under libFuzzer. An input is one byte that chooses a sound volume and a share of its files, and damage to
// be done to it. The volumes are the files in the folder that SALVADEX_FUZZ_VOLUMES names; their sectors have 512
// bytes.
#include "fuzz/damaged_volume.h"
#include "fuzz/mapped_volumes.h"

namespace {

std::vector<std::pair<SoundVolume, Share>> volumes;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  constexpr std::size_t shares = 7;
  for (MappedDisk& disk : mappedVolumes()) {
    const auto add = [&](Share share) { volumes.emplace_back(soundForDrivers(disk, share), share); };
    for (std::size_t first = 0; first < shares; ++first) add({first, shares});
    add({});  // only so are directories emptied
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const auto& [sound, share] = volumes.at(data[0] % volumes.size());
  DamagedVolume volume(sound, std::as_bytes(std::span(data + 1, size - 1)));
  exerciseDrivers(volume, share);
  return 0;
}
