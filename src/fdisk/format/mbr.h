// The bytes of an MBR and of the extended tables behind it.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstdint>
#include <functional>
#include <vector>

#include "fdisk/simple_disk.h"

namespace Fdisk::Mbr {

/// How a partition's type stands in its entry.
enum HiddenMode : std::uint32_t {
  Visible = 0,
  Hidden = 1,  // as a type that old systems don't know
  Blank = 2    // as type 0
};

constexpr bool isExtendedType(std::uint32_t type) { return type == 0x05 || type == 0x0F || type == 0x85; }

/// Types that have a hidden form of their own: the type plus 0x10.
constexpr bool isWindowsDataType(std::uint32_t type) {
  return type == 0x01 || type == 0x04 || type == 0x06 || type == 0x07 || type == 0x0B || type == 0x0C || type == 0x0E;
}

}  // namespace Fdisk::Mbr

namespace Fdisk::Format {

using Mbr::isExtendedType;

/// A partition entry as it lies on the disk.
struct MbrEntry {
  std::uint8_t status;  // 0x80: active
  std::array<std::uint8_t, 3> firstChs;
  std::uint8_t type;
  std::array<std::uint8_t, 3> lastChs;
  boost::endian::little_uint32_buf_t start;  // in sectors; from which sector, the table's place decides
  boost::endian::little_uint32_buf_t count;

  static constexpr std::uint8_t dynamicType = 0x42;     // covers a dynamic disk, or one of its volumes
  static constexpr std::uint8_t protectiveType = 0xEE;  // covers a GPT

  /// Free by the format's rule: the other bytes don't matter.
  bool isFree() const { return type == 0 && start.value() == 0; }
  /// The image on an installation stick, which begins with the disk. Linux shows it as a partition.
  bool coversImage() const { return isFree() && count.value() != 0; }
  /// Some programs delete a partition by its type alone. Linux still counts it.
  bool lostItsType() const { return type == 0 && start.value() != 0 && count.value() != 0; }
  /// Leads to a further table, as Linux sees it.
  bool isLink() const { return isExtendedType(type) && count.value() != 0; }

  /// Start counts from base; the addresses in cylinders, heads and sectors are absolute.
  void place(std::uint64_t first, std::uint64_t sectors, std::uint64_t base, const Geometry& geometry);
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
  bool isBlank() const;
  /// Sets the marker and the checksum.
  void seal();
};
static_assert(sizeof(HiddenTypeRecord) == 14);

/// A partition's own type, whether its entry shows it or not.
struct MbrType {
  std::uint8_t type = 0;
  Mbr::HiddenMode mode = Mbr::Visible;

  bool operator==(const MbrType&) const = default;
};

/// The part of a table sector that carries the format, whatever the disk's sector size.
struct MbrSector {
  std::array<std::uint8_t, 426> bootCode;
  HiddenTypeRecord hiddenTypes;
  boost::endian::little_uint32_buf_t diskSignature;
  std::array<std::uint8_t, 2> notInterpreted;
  std::array<MbrEntry, 4> entries;
  boost::endian::little_uint16_buf_t bootSignature;  // 0xAA55

  static constexpr std::uint16_t goodSignature = 0xAA55;
  bool isSigned() const { return bootSignature.value() == goodSignature; }

  MbrType typeOf(unsigned slot) const;
  /// False when the type would have to be noted in the hidden-type record and boot code stands there.
  [[nodiscard]] bool setType(unsigned slot, MbrType type);

  bool operator==(const MbrSector& other) const;
};
static_assert(sizeof(MbrSector) == 512);

/// An address in cylinders, heads and sectors. Past cylinder 1023, and for an end within a cylinder, it is the last one
/// that the form can hold.
std::array<std::uint8_t, 3> encodeChs(std::uint64_t sector, const Geometry& geometry, bool end);

/// Fails when the sector can't be read. An unsigned one is no failure.
[[nodiscard]] Common::Error readTable(SimpleDisk& disk, std::uint64_t sector, MbrSector& table);

using TableChange = std::function<Common::Error(MbrSector&)>;

/// Reads sector 0, lets the function change the part that carries the table, and writes the sector back in one piece if
/// that changed anything. The rest of it stays. A change that fails writes nothing.
[[nodiscard]] Common::Error changeMbr(SimpleDisk& disk, const TableChange& change);

/// The same for a table of an extended partition. Where none can be read, the change begins with an empty one.
[[nodiscard]] Common::Error changeExtendedTable(SimpleDisk& disk, std::uint64_t sector, const TableChange& change);

/// No disk has more but one that was made to do harm.
inline constexpr std::size_t maxExtendedTables = 1024;

/// A table of an extended partition.
struct ExtendedTable {
  std::uint64_t sector;
  MbrSector table;
  std::uint64_t end = 0;  // of what the link to it covers in the extended partition

  /// The slot that leads on: the first link. 4 at the end of the chain.
  unsigned linkSlot() const;
  /// Old systems left garbage in the last two slots. Linux takes for it whatever reaches out of the link.
  bool isGarbage(unsigned slot) const;
};

/// The tables of an extended partition in the order of their links, which is that of the partitions' numbers. A chain
/// that is damaged, leads out of the extended partition or comes back to itself ends at its last good table.
std::vector<ExtendedTable> readExtendedTables(SimpleDisk& disk, std::uint64_t first, std::uint64_t count);

}  // namespace Fdisk::Format
