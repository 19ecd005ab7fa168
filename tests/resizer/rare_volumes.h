// ReFS and HPFS, which no tool here makes: volumes built byte by byte from their published layouts.
#pragma once

#include "analysis.h"
#include "support/refs_volume.h"

namespace rare {

/// The row of an allocator that says which of some clusters are used, a bit each.
inline RefsVolume::Row used(std::uint64_t firstCluster, const std::string& bits) {
  std::string value(56, '\0');
  putNumber(value, 0, 4 * firstCluster);
  putNumber(value, 8, 4 * 8 * std::uint64_t{bits.size()});
  putNumber<std::uint32_t>(value, 24, 2);
  putNumber<std::uint32_t>(value, 48, 56);
  putNumber(value, 52, static_cast<std::uint32_t>(bits.size()));
  return {value.substr(0, 16), value + bits};
}

inline constexpr std::uint64_t objectTable = 2, information = 0x500, allocator = 13;

/// The object table, with a label behind it.
inline std::string addLabel(RefsVolume& volume, std::uint64_t page, std::u16string_view label) {
  const std::string root =
      volume.addNode(page, information, {{number(0x500), "x"}, {number(0x510), utf16(label)}, {number(0x520), ""}});
  return volume.addNode(page + 1, objectTable, {{number(0) + number(0x500), root}});
}

inline constexpr std::uint32_t hpfsSectors = 2000;

/// A boot record and two blocks that hold nothing.
inline void addHpfs(Fdisk::SimpleDisk& disk) {
  std::string boot(512, '\0'), super(512, '\0');
  putNumber<std::uint32_t>(boot, 32, hpfsSectors);
  boot.replace(39, 4, "\x78\x56\x34\x12").replace(43, 11, "DATA\0\0\0\0\0\0\0"s).replace(54, 8, "HPFS    ");
  boot.replace(510, 2, "\x55\xAA").replace(0, 1, "\xEB");
  putNumber<std::uint64_t>(super, 0, 0xFA53E9C5F995E849);
  putNumber<std::uint32_t>(super, 16, hpfsSectors);
  putNumber<std::uint32_t>(super, 20, 3);
  putNumber<std::uint32_t>(super, 48, 100);
  putNumber<std::uint32_t>(super, 52, 1000);
  putNumber<std::uint32_t>(super, 56, 1099);
  edit(disk, {{0, boot}, {16 * 512, super}, {17 * 512, "\x49\x18\x91\xF9\xC5\x29\x52\xFA"}});
}

}  // namespace rare
