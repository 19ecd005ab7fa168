// One recogniser under libFuzzer. The build says which.
#include "fuzz/sparse_volume.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  SparseVolume volume({data, size});
  examine(volume, resizer::FSType::FUZZED_TYPE);
  return 0;
}
