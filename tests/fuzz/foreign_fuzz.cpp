// What keeps the search off foreign volumes and images of disks, under libFuzzer.
#include "fuzz/sparse_volume.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  examineForeign({data, size});
  return 0;
}
