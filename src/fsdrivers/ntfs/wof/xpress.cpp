#include "fsdrivers/ntfs/wof/xpress.h"

#include "fsdrivers/ntfs/format.h"

namespace ntfs {

namespace {

constexpr unsigned literalCount = 256, symbolCount = 512, longestCode = 15;
constexpr std::size_t tableSize = symbolCount / 2, shortestMatch = 3;

/// Bits come in 16-bit words, highest first. Whole bytes of long lengths lie between the words.
class BitReader {
 public:
  explicit BitReader(ByteSpan input) : input_(input) {
    bits_ = std::uint32_t{takeWord()} << 16;
    bits_ |= takeWord();
  }

  /// At most 16; zeros behind the end.
  unsigned peek(unsigned count) const { return static_cast<unsigned>(std::uint64_t{bits_} >> (32 - count)); }

  unsigned take(unsigned count) {
    if (count > available_) throw FileCorrupt();
    const unsigned value = peek(count);
    bits_ <<= count;
    available_ -= count;
    if (available_ < 16 && place_ < input_.size()) {
      const unsigned width = input_.size() - place_ > 1 ? 16 : 8;
      available_ += width;
      bits_ |= std::uint32_t{width == 16 ? takeWord() : takeByte()} << (32 - available_);
    }
    return value;
  }

  std::uint16_t takeByte() { return load<std::uint8_t>(input_, place_++); }
  std::uint16_t takeWord() { return load<u16>(input_, std::exchange(place_, place_ + 2)).value(); }

 private:
  const ByteSpan input_;
  std::size_t place_ = 0;
  std::uint32_t bits_;
  unsigned available_ = 32;
};

/// Of each symbol; 0 for one that isn't used.
using CodeLengths = std::array<std::uint8_t, symbolCount>;

CodeLengths ReadCodeLengths(ByteSpan input) {
  const ByteSpan table = partOf(input, 0, tableSize);
  CodeLengths lengths;
  for (unsigned symbol = 0; symbol < symbolCount; ++symbol) {
    lengths[symbol] = std::to_integer<std::uint8_t>(table[symbol / 2] >> symbol % 2 * 4) & 15;
  }
  return lengths;
}

/// A canonical code: shorter codes come first, and those of one length in the order of their symbols. So its tree
/// needs no nodes, only the leaves of each level.
class HuffmanCode {
 public:
  explicit HuffmanCode(const CodeLengths& lengths) {
    BuildHuffmanTree(lengths);
    for (unsigned start = 0, length = 1; start < leastLength_.size(); ++start) {
      while (start << (longestCode - startBits) >= end_[length]) ++length;
      leastLength_[start] = static_cast<std::uint8_t>(length);
    }
  }

  unsigned decode(BitReader& bits) const {
    const unsigned code = bits.peek(longestCode);
    unsigned length = leastLength_[code >> (longestCode - startBits)];
    while (code >= end_[length]) ++length;
    bits.take(length);
    return symbols_[firstIndex_[length] + ((code - end_[length - 1]) >> (longestCode - length))];
  }

 private:
  static constexpr unsigned startBits = 9;

  void BuildHuffmanTree(const CodeLengths& lengths) {
    std::array<unsigned, longestCode + 1> counts{};
    for (const std::uint8_t length : lengths) ++counts[length];
    for (unsigned length = 1, used = 0; length <= longestCode; used += counts[length++]) {
      nextIndex_[length] = firstIndex_[length] = used;
      end_[length] = end_[length - 1] + (counts[length] << (longestCode - length));
    }
    if (end_[longestCode] != 1u << longestCode) throw FileCorrupt();  // codes are missing, or too many
    for (std::uint16_t symbol = 0; symbol < symbolCount; ++symbol) {
      if (lengths[symbol]) InsertHuffmanCode(lengths[symbol], symbol);
    }
  }

  void InsertHuffmanCode(unsigned length, std::uint16_t symbol) { symbols_[nextIndex_[length]++] = symbol; }

  std::array<std::uint16_t, symbolCount> symbols_{};
  // For each length: where its symbols begin and end, and where its codes end when all are filled up to 15 bits.
  std::array<unsigned, longestCode + 1> firstIndex_{}, nextIndex_{}, end_{};
  std::array<std::uint8_t, 1 << startBits> leastLength_;  // of the codes that begin with these bits
};

std::size_t matchLength(unsigned code, BitReader& bits) {
  constexpr unsigned moreInByte = 15, moreInWord = 255;
  if (code < moreInByte) return code + shortestMatch;
  const unsigned more = bits.takeByte();
  return (more < moreInWord ? code + more : bits.takeWord()) + shortestMatch;
}

class Decompressor final : public WofDecompressor {
 public:
  using WofDecompressor::WofDecompressor;

  bool Decompress(ByteSpan input, std::span<std::byte> output) override {
    try {
      XpressHuffmanDecompress(input, output);
      return true;
    } catch (const Common::Error&) {
      return false;
    }
  }
};

}  // namespace

void XpressHuffmanDecompress(ByteSpan input, std::span<std::byte> output) {
  const HuffmanCode code(ReadCodeLengths(input));
  BitReader bits(input.subspan(tableSize));
  for (std::size_t out = 0; out < output.size();) {
    const unsigned symbol = code.decode(bits);
    if (symbol < literalCount) {
      output[out++] = static_cast<std::byte>(symbol);
      continue;
    }
    const std::size_t length = matchLength(symbol % 16, bits);
    const unsigned distanceBits = (symbol - literalCount) / 16;
    const std::size_t distance = (std::size_t{1} << distanceBits) + bits.take(distanceBits);
    if (distance > out || length > output.size() - out) throw FileCorrupt();
    // A match may reach into its own bytes, and so repeats them.
    for (const std::size_t end = out + length; out < end; ++out) output[out] = output[out - distance];
  }
}

std::unique_ptr<WofDecompressor> CreateWofDecompressor(std::uint32_t chunkSize) {
  return std::make_unique<Decompressor>(chunkSize);
}

}  // namespace ntfs
