/*
 * Computes the hashes that order names in an indexed ext directory. DirHash picks half MD4 or TEA
 * by the version, which SelectHashVersion has settled from the volume and the directory's root.
 * Either way the name is cut into pieces, each piece becomes words, and each transform folds those
 * into a state of four words from which the hash and minor hash are taken. Results must match what
 * is on disk bit for bit, so even the treatment of signed bytes counts.
 */
#include "fsdrivers/ext/dir_hash.h"

#include <bit>

#include "fsdrivers/framework/errors.h"

namespace extfs {

namespace {

constexpr HashState md4Start{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};

/// The start of what is left of a name, filled up with its length.
template <std::size_t count>
std::array<std::uint32_t, count> wordsOf(std::string_view rest, bool isSigned) {
  // The length fills all four bytes: "abc" gives 0x03030303, and its first word becomes
  // 0x03616263. Four characters push the padding out of a word entirely.
  auto padding = static_cast<std::uint32_t>(rest.size() | rest.size() << 8);
  padding |= padding << 16;
  std::array<std::uint32_t, count> words;
  words.fill(padding);
  for (std::size_t i = 0; i < std::min(rest.size(), 4 * count); ++i) {
    // A signed 0xE9 is -23 and borrows from the bytes in front of it, so names beyond ASCII hash
    // differently in the two modes.
    const int byte = isSigned ? static_cast<signed char>(rest[i]) : static_cast<unsigned char>(rest[i]);
    words[i / 4] = static_cast<std::uint32_t>(byte) + (words[i / 4] << 8);
  }
  return words;
}

void teaTransform(HashState& state, const std::array<std::uint32_t, 4>& words) {
  constexpr std::uint32_t goldenRatio = 0x9E3779B9;
  std::uint32_t left = state[0], right = state[1], sum = 0;
  for (int round = 0; round < 16; ++round) {
    sum += goldenRatio;
    left += ((right << 4) + words[0]) ^ (right + sum) ^ ((right >> 5) + words[1]);
    // Uses the left half just changed, so these two lines can't be swapped.
    right += ((left << 4) + words[2]) ^ (left + sum) ^ ((left >> 5) + words[3]);
  }
  state[0] += left;
  state[1] += right;
}

}  // namespace

void HalfMd4Transform(HashState& state, const std::array<std::uint32_t, 8>& words) {
  using Word = std::uint32_t;
  struct Round {
    Word (*mix)(Word, Word, Word);
    Word constant;
    std::array<std::size_t, 8> order;
    std::array<int, 4> shifts;
  };
  static constexpr Round rounds[] = {
      {[](Word x, Word y, Word z) { return (x & y) | (~x & z); }, 0, {0, 1, 2, 3, 4, 5, 6, 7}, {3, 7, 11, 19}},
      {[](Word x, Word y, Word z) { return (x & y) | (x & z) | (y & z); },
       0x5A827999,
       {1, 3, 5, 7, 0, 2, 4, 6},
       {3, 5, 9, 13}},
      {[](Word x, Word y, Word z) { return x ^ y ^ z; }, 0x6ED9EBA1, {3, 7, 2, 6, 1, 5, 0, 4}, {3, 9, 11, 15}},
  };
  HashState turn = state;  // the register whose turn it is stands in front
  for (const Round& round : rounds) {
    for (std::size_t step = 0; step < round.order.size(); ++step) {
      const Word sum = turn[0] + round.mix(turn[1], turn[2], turn[3]) + words[round.order[step]] + round.constant;
      // The new value moves to the second place, and the next register comes to the front. Each
      // round has eight steps, so after it all four are back in their places and can be added to
      // the old state below.
      turn = {turn[3], std::rotl(sum, round.shifts[step % 4]), turn[1], turn[2]};
    }
  }
  for (std::size_t i = 0; i < state.size(); ++i) state[i] += turn[i];
}

NameHash HalfMd4Hash(std::string_view name, HashState state, bool isSigned) {
  // wordsOf gets the whole rest and not just 32 bytes, for the padding depends on its length. An
  // empty name runs no transform and gives words of the starting state.
  for (std::size_t i = 0; i < name.size(); i += 32) HalfMd4Transform(state, wordsOf<8>(name.substr(i), isSigned));
  return {state[1], state[2]};
}

NameHash TeaHash(std::string_view name, HashState state, bool isSigned) {
  for (std::size_t i = 0; i < name.size(); i += 16) teaTransform(state, wordsOf<4>(name.substr(i), isSigned));
  return {state[0], state[1]};
}

void SelectHashVersion(std::uint32_t& version, std::uint8_t rootVersion) {
  if (rootVersion > HashVersion::tea) throw FileCorrupt();
  if (rootVersion == HashVersion::legacy) throw FileNotSupported();
  // A volume with version 4 and a root with 2 give 5, TEA with unsigned bytes; a volume with 1
  // gives 2. The old value of version is needed here, so the call must not be repeated with
  // another volume's result.
  version = rootVersion + (version > HashVersion::tea ? HashVersion::legacyUnsigned : 0);
}

NameHash DirHash(std::string_view name, const DirHashInfo& info) {
  const bool isSigned = info.version <= HashVersion::tea;
  // Versions 3 to 5 become 0 to 2. The legacy hash, in either form, and unknown versions are then
  // refused.
  const std::uint32_t version = isSigned ? info.version : info.version - HashVersion::legacyUnsigned;
  if (version != HashVersion::halfMd4 && version != HashVersion::tea) throw FileNotSupported();
  const HashState state = info.seed == HashState{} ? md4Start : info.seed;
  NameHash result = version == HashVersion::tea ? TeaHash(name, state, isSigned) : HalfMd4Hash(name, state, isSigned);
  // The lowest bit is the index's own, and the highest hash stands for a directory's end.
  result.hash = std::min(result.hash & ~1u, 0xFFFFFFFCu);
  // A hash of 0xFFFFFFFF first becomes 0xFFFFFFFE and is then lowered to 0xFFFFFFFC. The minor
  // hash stays as computed.
  return result;
}

}  // namespace extfs
