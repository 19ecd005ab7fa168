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
/// Makes the checksum that a superblock had fit its new contents, by a field that nothing reads. So only the first half
/// of it changes: between two sectors that a disk writes, no system would take the volume.
void keepChecksum(Superblock& super);
/// Of a group's descriptor in its full size, with the feature GroupChecksums.
std::uint16_t checksumOfDescriptor(const Superblock& super, std::uint32_t group, std::span<const std::byte> descriptor);

template <class T>
std::span<const std::byte, sizeof(T)> bytesOf(const T& structure) {
  return std::as_bytes(std::span<const T, 1>(&structure, 1));
}

}  // namespace resizer::Ext
