// The bytes of an MBR and of the extended tables behind it.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstdint>
#include <span>

#include "fdisk/simple_disk.h"

namespace Fdisk::Format {

/// A partition entry as it lies on the disk.
struct MbrEntry {
  std::uint8_t status;  // 0x80: active
  std::array<std::uint8_t, 3> firstChs;
  std::uint8_t type;
  std::array<std::uint8_t, 3> lastChs;
  boost::endian::little_uint32_buf_t start;  // in sectors; from which sector, the table's place decides
  boost::endian::little_uint32_buf_t count;

  /// Free by the format's rule: the other bytes don't matter.
  bool isFree() const { return type == 0 && start.value() == 0; }
};
static_assert(sizeof(MbrEntry) == 16);

/// A boot manager's note of the types that it replaced when it hid partitions. Valid when the marker is 14 and all
/// bytes add up to 0. On most disks these bytes are boot code.
struct HiddenTypeRecord {
  boost::endian::little_uint32_buf_t loaderSector;
  std::array<std::uint8_t, 4> storedTypes;
  std::uint8_t drive;
  std::array<std::uint8_t, 2> modes;
  std::uint8_t checksum;
  boost::endian::little_uint16_buf_t marker;

  bool isValid() const;
  /// Sets the marker and the checksum.
  void seal();
};
static_assert(sizeof(HiddenTypeRecord) == 14);

/// The part of a table sector that carries the format, whatever the disk's sector size.
struct MbrSector {
  std::array<std::uint8_t, 426> bootCode;
  HiddenTypeRecord hiddenTypes;
  boost::endian::little_uint32_buf_t diskSignature;
  std::array<std::uint8_t, 2> notInterpreted;
  std::array<MbrEntry, 4> entries;
  boost::endian::little_uint16_buf_t bootSignature;  // 0xAA55

  static constexpr std::uint16_t goodSignature = 0xAA55;
};
static_assert(sizeof(MbrSector) == 512);

constexpr bool isExtendedType(std::uint8_t type) { return type == 0x05 || type == 0x0F || type == 0x85; }

}  // namespace Fdisk::Format
