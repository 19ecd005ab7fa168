// XPRESS with Huffman codes, in which Windows packs the chunks of WOF files and of WIM archives.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace ntfs {

/// Fills all of the output from one chunk, or throws FileCorrupt.
void XpressHuffmanDecompress(std::span<const std::byte> input, std::span<std::byte> output);

class WofDecompressor {
 public:
  explicit WofDecompressor(std::uint32_t size) : chunkSize(size) {}
  virtual ~WofDecompressor() = default;
  virtual bool Decompress(std::span<const std::byte> input, std::span<std::byte> output) = 0;

  const std::uint32_t chunkSize;
};

std::unique_ptr<WofDecompressor> CreateWofDecompressor(std::uint32_t chunkSize);

}  // namespace ntfs
