// What the boot records of FAT, NTFS, HPFS and exFAT have in common, and where their copies lie.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "resizer/fs_type.h"

namespace resizer {

struct BootRecord {
  using u16 = boost::endian::little_uint16_buf_t;
  using u32 = boost::endian::little_uint32_buf_t;
  using u64 = boost::endian::little_uint64_buf_t;

  struct Fat32Fields {
    std::array<std::uint8_t, 10> flags;
    u16 backup;  // from the partition's start
  };

  std::uint8_t jump;
  std::array<std::uint8_t, 2> code;
  std::array<char, 8> system;
  std::array<std::uint8_t, 13> layout;  // sector and cluster size, FATs, root directory, media
  std::array<std::uint8_t, 4> geometry;
  u32 hiddenSectors;  // in front of the partition
  std::array<std::uint8_t, 8> size;
  union {
    Fat32Fields fat32;
    u64 ntfsSectors;  // the copy follows the last one
  };
  std::array<std::uint8_t, 458> rest;
  u16 signature;

  bool isValid() const { return signature.value() == 0xAA55 && (jump == 0xE9 || jump == 0xEB); }

  /// Whether both describe the same volume. Label and state may differ.
  bool isCopyOf(const BootRecord& other) const { return isValid() && layout == other.layout && size == other.size; }

  /// The sector of the copy, from the partition's start; 0 when the type keeps none.
  std::uint64_t backupSector(std::uint32_t type) const {
    if (type == FSType::ntfs) return ntfsSectors.value();
    if (type == FSType::fat32) return fat32.backup.value();
    return type == FSType::exFat ? 12 : 0;
  }
};
static_assert(sizeof(BootRecord) == 512);
static_assert(offsetof(BootRecord, hiddenSectors) == 28 && offsetof(BootRecord, fat32.backup) == 50);

}  // namespace resizer
