/*
 * Compares locations and writes them as GRUB devices. What counts depends on the kind: the names
 * of group and volume for a logical volume, shared nodes for a UEFI disk, and the disk number
 * otherwise.
 */
#include "boot/linux_mapping/location.h"

#include <tuple>

#include "boot/grub/device_names.h"
#include "boot/linux_mapping/device_names.h"

namespace RestoreAnywhere {

bool operator==(const Location& a, const Location& b) {
  if (a.kind != b.kind) return false;
  if (a.kind == Location::logicalVolume) return a.vg == b.vg && a.lv == b.lv;
  // One shared node is enough, so equality isn't transitive: with the same partition number, {a}
  // and {b} both equal {a, b} but not each other.
  const bool isSameDisk = a.kind == Location::uefiNode ? uefiLocationSetsIntersect(a.uefi, b.uefi) : a.disk == b.disk;
  return isSameDisk && a.partition == b.partition;
}

bool operator<(const Location& a, const Location& b) {
  if (a.kind != b.kind) return a.kind < b.kind;
  if (a.kind == Location::logicalVolume) return std::tie(a.vg, a.lv) < std::tie(b.vg, b.lv);
  if (a.kind != Location::uefiNode) return std::tie(a.disk, a.partition) < std::tie(b.disk, b.partition);
  return uefiLocationSetsIntersect(a.uefi, b.uefi) ? a.partition < b.partition : uefiLocationSetLess(a.uefi, b.uefi);
}

std::string locationGrubDeviceText(const Location& location) {
  // An array is named as a whole, so the partition, which parseMdDevice() sets to 0, is left out.
  if (location.kind == Location::mdArray) return locationGrubDiskText(location);
  if (location.kind == Location::logicalVolume) return "(lvm/" + deviceMapperName(location.vg, location.lv) + ')';
  return kel::formatGrubDevice(location.disk, location.partition);
}

std::string locationGrubDiskText(const Location& location) {
  return (location.kind == Location::mdArray ? "(md/" : "(hd") + std::to_string(location.disk) + ')';
}

}  // namespace RestoreAnywhere
