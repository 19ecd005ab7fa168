/*
 * Expands a unit chunk by chunk. Lznt1Decompress reads a chunk's header of two bytes, passes
 * packed chunks through Lznt1DecompressChunk to decodeChunk, copies stored ones, and moves both
 * spans on. A packed chunk that gives less than its 4096 bytes is filled up with zeros, so that
 * the next one still begins at its place.
 */
#include "resizer/ntfs/lznt1.h"

#include <algorithm>
#include <cstring>

namespace resizer {

namespace {

constexpr std::size_t chunkSize = 4096, wordSize = 2, groupSize = 8, shortestCopy = 3;
constexpr unsigned isCompressed = 0x8000, lengthMask = 0xFFF;

unsigned wordAt(std::span<const std::byte> bytes, std::size_t place) {
  return std::to_integer<unsigned>(bytes[place]) | std::to_integer<unsigned>(bytes[place + 1]) << 8;
}

/// Answers how many bytes the chunk gave.
std::size_t decodeChunk(std::span<std::byte> output, std::span<const std::byte> input) {
  std::size_t in = 0, out = 0;
  unsigned distanceBits = 4;
  while (in < input.size()) {
    unsigned flags = std::to_integer<unsigned>(input[in++]);
    // No flag set means eight literals, copied at once if both sides have room; else the loop
    // below stops at the exact byte.
    if (flags == 0 && input.size() - in >= groupSize && output.size() - out >= groupSize) {
      std::memcpy(&output[out], &input[in], groupSize);
      in += groupSize;
      out += groupSize;
      continue;
    }
    for (std::size_t item = 0; item < groupSize; ++item, flags >>= 1) {
      if (out == output.size() || in == input.size()) return out;
      if (!(flags & 1)) {
        output[out++] = input[in++];
        continue;
      }
      // Past 4096 bytes the distance would need more than 12 bits. Up to there it widens with the
      // output: at 10 bytes it has 4 bits, so token 0x1002 copies 2 + 3 = 5 bytes from 2 back;
      // from 17 bytes on it has 5.
      if (input.size() - in < wordSize || out > chunkSize) return out;
      while (std::size_t{1} << distanceBits < out) ++distanceBits;
      const unsigned token = wordAt(input, in);
      in += wordSize;
      const std::size_t distance = (token >> (16 - distanceBits)) + 1;
      if (distance > out) return out;
      const std::size_t length = std::min((token & 0xFFFF >> distanceBits) + shortestCopy, output.size() - out);
      // A copy may reach into its own bytes, and so repeats them.
      for (const std::size_t end = out + length; out < end; ++out) output[out] = output[out - distance];
    }
  }
  return out;
}

}  // namespace

void Lznt1DecompressChunk(std::span<std::byte> output, std::span<const std::byte> input) {
  std::ranges::fill(output.subspan(decodeChunk(output, input)), std::byte{0});
}

void Lznt1Decompress(std::span<std::byte> output, std::span<const std::byte> input) {
  while (!output.empty() && input.size() > wordSize) {
    const unsigned header = wordAt(input, 0);
    input = input.subspan(wordSize);
    std::size_t taken = std::min<std::size_t>(input.size(), (header & lengthMask) + 1);
    std::size_t given = std::min(output.size(), chunkSize);
    if (header & isCompressed) {
      Lznt1DecompressChunk(output.first(given), input.first(taken));
    } else {
      // A stored chunk has to be whole, with all length bits set, so a header of zero ends the
      // decoding here.
      if ((header & lengthMask) != lengthMask) break;
      taken = given = std::min(taken, given);
      std::memcpy(output.data(), input.data(), given);
    }
    input = input.subspan(taken);
    output = output.subspan(given);
  }
  std::ranges::fill(output, std::byte{0});
}

}  // namespace resizer
