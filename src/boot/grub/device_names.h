// GRUB's names for disks, partitions and files, such as "(hd0,msdos1)/boot/grub".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/text.h"

namespace kel {

/// For a disk or a partition that a device doesn't name.
inline constexpr std::uint32_t grubNoNumber = 0xFFFE;
/// The disk of "(,2)": that which the loader was started from.
inline constexpr std::uint32_t grubOwnDisk = 0xFFFF;

/// With its parentheses; empty when the path has none.
std::string grubDeviceOf(std::string_view path);
/// What follows the device.
std::string grubPathOf(std::string_view path);
std::string stripLeadingSlash(std::string_view path);

inline std::string grubCfgName() { return "grub.cfg"; }
/// The menu of a GRUB 2 with this prefix, from the root of its partition.
std::string grubCfgPathOf(std::string_view prefix);

/// False unless both name a partition.
bool sameGrubDisk(std::string_view a, std::string_view b);

/// The numbers as they stand: GRUB legacy counts partitions from 0, GRUB 2 from 1. A failure leaves both alone.
bool parseGrubDevice(std::string_view text, std::uint64_t& disk, std::uint64_t& partition);
/// "msdos" or "gpt" where GRUB 2 names the kind of table in front of the partition's number.
std::string_view grubTableWordOf(std::string_view device);
std::string formatGrubDevice(std::uint32_t disk, std::uint32_t partition, std::string_view tableWord = {});

Common::WString formatUInt(std::uint32_t value);

}  // namespace kel
