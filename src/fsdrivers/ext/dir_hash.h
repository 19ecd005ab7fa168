// The hashes by which an indexed ext directory sorts its names.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace extfs {

/// Each comes twice, for the first code took a name's bytes as char, which has a sign on some machines only.
namespace HashVersion {
inline constexpr std::uint32_t legacy = 0, halfMd4 = 1, tea = 2;
inline constexpr std::uint32_t legacyUnsigned = 3, halfMd4Unsigned = 4, teaUnsigned = 5;
}  // namespace HashVersion

using HashState = std::array<std::uint32_t, 4>;

struct DirHashInfo {
  std::uint32_t version;
  HashState seed;  // all 0: that of MD4
};

struct NameHash {
  std::uint32_t hash, minorHash;
  bool operator==(const NameHash&) const = default;
};

/// Turns the volume's version, which says whether bytes have a sign, into that of a directory. Throws FileCorrupt for
/// one that no root may name, FileNotSupported for the legacy hash.
void SelectHashVersion(std::uint32_t& version, std::uint8_t rootVersion);
NameHash DirHash(std::string_view name, const DirHashInfo& info);

NameHash HalfMd4Hash(std::string_view name, HashState state, bool isSigned);
NameHash TeaHash(std::string_view name, HashState state, bool isSigned);
void HalfMd4Transform(HashState& state, const std::array<std::uint32_t, 8>& words);

}  // namespace extfs
