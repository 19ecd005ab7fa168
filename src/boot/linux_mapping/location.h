// Where a partition is, in the terms of a boot loader.
#pragma once

#include "boot/linux_mapping/uefi_location.h"

namespace RestoreAnywhere {

struct Location {
  static constexpr std::uint32_t none = 0xFFFE;
  static constexpr std::uint32_t loadersDisk = 0xFFFF;  // "(,1)"
  enum Kind : std::uint32_t { bios = 0, mdArray = 1, uefiNode = 2, logicalVolume = 3, empty = none };

  std::uint32_t disk = none;       // the N of "hdN" or of "mdN"
  std::uint32_t partition = none;  // from 0, but as it stands in the text where that was only parsed
  std::uint32_t flag = 0;          // not 0: the disk's number is a guess
  Kind kind = empty;
  UefiLocationSet uefi;
  std::string vg, lv;
  std::uint32_t scheme = 0;  // kel::Scheme, where it is known. GRUB 2 writes it before the number

  bool isOnPlainDisk() const { return kind == bios || kind == uefiNode; }
};

// Neither compares flag or scheme.
bool operator==(const Location& a, const Location& b);
bool operator<(const Location& a, const Location& b);

/// "(hd0,1)", "(,1)", "(md/0)" or "(lvm/vg0-root)".
std::string locationGrubDeviceText(const Location& location);
/// "(hd0)" or "(md/0)".
std::string locationGrubDiskText(const Location& location);

}  // namespace RestoreAnywhere
