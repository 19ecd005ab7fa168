// Random tests run for a few seeds, or for those of SALVADEX_TEST_SEEDS=1-500.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

inline void forEachSeed(void (*test)(unsigned seed)) {
  unsigned first = 1, last = 4;
  if (const char* seeds = std::getenv("SALVADEX_TEST_SEEDS")) std::sscanf(seeds, "%u-%u", &first, &last);
  for (unsigned seed = first; seed <= last && !testing::Test::HasFailure(); ++seed) test(seed);
}
