// One recogniser under libFuzzer. The build says which.
#include "fuzz/sparse_volume.h"

/// The check of a FAT32 volume looks at each cluster several times, and more of them show nothing new.
constexpr std::uint64_t diskSize = resizer::FSType::FUZZED_TYPE == resizer::FSType::fat32 ? 16 << 20 : 8ull << 30;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  SparseVolume volume({data, size}, diskSize);
  examine(volume, resizer::FSType::FUZZED_TYPE);
  return 0;
}
