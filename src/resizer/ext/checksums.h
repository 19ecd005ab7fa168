// The checksums of ext4 and of its journal.
#pragma once

#include <cstdint>
#include <span>

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

inline constexpr std::uint32_t crc32cStart = 0xFFFFFFFF;

/// Goes on from an earlier sum. Unlike others, ext4 never inverts the result.
std::uint32_t crc32c(std::uint32_t sum, std::span<const std::byte> bytes);

std::uint32_t checksumOf(const Superblock& super);
/// Of a group's descriptor in its full size, with the feature GroupChecksums.
std::uint16_t checksumOfDescriptor(const Superblock& super, std::uint32_t group, std::span<const std::byte> descriptor);

template <class T>
std::span<const std::byte, sizeof(T)> bytesOf(const T& structure) {
  return std::as_bytes(std::span<const T, 1>(&structure, 1));
}

}  // namespace resizer::Ext
