// A backup at its simplest: the blocks that a processor's bitmap names.
#pragma once

#include <fstream>

#include "fdisk/buffer.h"
#include "resizer/framework/bitmap.h"
#include "support/volume.h"

/// To the same places of the copy, whose other blocks stay.
inline void copyMarkedBlocks(Fdisk::SimpleDisk& from, const resizer::Bitmap& blocks, std::uint64_t blockSize,
                             const Volume& copy) {
  std::fstream file(copy.path(), std::ios::in | std::ios::out | std::ios::binary);
  const std::uint64_t sectors = blockSize / from.sectorSize();
  resizer::forEachSetRun(blocks, 0, blocks.size(), [&](std::uint64_t first, std::uint64_t end) {
    Fdisk::AlignedBuffer run((end - first) * blockSize);
    if (from.io(IoOp::Read, first * sectors, run.data(), (end - first) * sectors).failed())
      throw std::runtime_error("unreadable");
    file.seekp(static_cast<std::streamoff>(first * blockSize));
    file.write(reinterpret_cast<const char*>(run.data()), static_cast<std::streamsize>((end - first) * blockSize));
  });
}
