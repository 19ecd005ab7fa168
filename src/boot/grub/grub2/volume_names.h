// GRUB 2's names for md and LVM volumes, and the way between them and Linux's names without "/dev/".
#pragma once

#include "boot/grub/grub_layout.h"

namespace kel::Grub2 {

/// Which volumes a version of GRUB knows, and how it spells them.
namespace DeviceNames {
inline constexpr std::uint32_t lvm = 1;
inline constexpr std::uint32_t md = 2;
inline constexpr std::uint32_t withFolder = 4;  // "(md/0)", not "(md0)"
inline constexpr std::uint32_t all = lvm | md | withFolder;
}  // namespace DeviceNames

std::string formatDevice(const std::string& first, const std::string& second);
std::string formatDevice(const std::string& first, std::uint32_t second);
inline std::string mdDeviceName(std::uint32_t number) { return formatDevice("md/", number); }
inline std::string lvmDeviceName(const std::string& name) { return formatDevice("lvm/", name); }

// Empty, or false, for whatever is no such volume.
std::string linuxNameFromGrubDevice(const std::string& device);
std::string grubDeviceFromLinuxName(const std::string& name, std::uint32_t flags);
bool grubDeviceOfPartition(const PartitionPtr& partition, std::string& device, std::uint32_t flags);
PartitionPtr findPartitionByGrubPath(const std::string& path, const GrubLayout& layout);

/// A plain partition, spelled as the old device is: with the kind of its table if that has one.
std::string grubDeviceLike(std::string_view old, std::uint32_t disk, const partition_info& partition);

}  // namespace kel::Grub2
