// Feeds the partitioning core with changes and damaged tables.
#include <cstdio>
#include <cstdlib>

#include "hostile_tables.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string broken = TableStory({data, size}).tell();
  if (broken.empty()) return 0;
  std::fprintf(stderr, "%s\n", broken.c_str());
  std::abort();
}
