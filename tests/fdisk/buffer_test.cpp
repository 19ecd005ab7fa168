/*
 * Checks that a buffer has exactly the size asked for, even 1000 bytes aligned to 4096, at an
 * address divisible by the alignment.
 */
#include "fdisk/buffer.h"

#include <gtest/gtest.h>

TEST(AlignedBuffer, IsAsLongAsItWasAskedToBe) {
  Fdisk::AlignedBuffer buffer(0);
  for (const auto& [size, alignment] : {std::pair(512u, 512u), {1000u, 4096u}, {3u, 1u}}) {
    buffer.allocate(size, alignment);
    EXPECT_EQ(buffer.size(), size);
    EXPECT_EQ(buffer.bytes().size(), size);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer.data()) % alignment, 0u);
  }
}
