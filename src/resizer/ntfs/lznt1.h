// LZNT1, in which NTFS packs the units of compressed files. Malformed input ends the decoding: the rest is zeros.
#pragma once

#include <cstddef>
#include <span>

namespace resizer {

/// Fills all of the output from the chunks of one unit.
void Lznt1Decompress(std::span<std::byte> output, std::span<const std::byte> input);
/// Fills all of the output from one compressed chunk, without its header.
void Lznt1DecompressChunk(std::span<std::byte> output, std::span<const std::byte> input);

}  // namespace resizer
