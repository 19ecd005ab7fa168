// The bytes by which a BCD store names a device.
#pragma once

#include <vector>

#include "boot/menus/boot_menu.h"

namespace kel {

using DeviceData = std::vector<char>;

namespace DeviceKind {
inline constexpr std::uint64_t legacyPartition = 2;  // by its number
inline constexpr std::uint64_t boot = 5;
inline constexpr std::uint64_t partition = 6;
inline constexpr std::uint64_t locate = 8;
inline constexpr std::uint64_t wrapped = 0x100000000;
}  // namespace DeviceKind

namespace DeviceStyle {
inline constexpr std::uint64_t gpt = 0;
inline constexpr std::uint64_t mbr = 0x100000000;
}  // namespace DeviceStyle

/// What isn't valid counts as no device.
bool isValidDevice(const DeviceData& data);
DeviceClass classifyDevice(const DeviceData& data);

// Of a wrapped device and a long locate device, these mean the partition that is described inside it.
nt_boot_device_location decodeDevice(const DeviceData& data);
/// A failure leaves the data as it was.
[[nodiscard]] Common::Error encodeDevice(DeviceData& data, const nt_boot_device_location& location);
/// Makes it an empty partition device.
void resetPartitionDevice(DeviceData& data, std::uint64_t style);

/// Empty for any but a wrapped device.
Common::WString decodeWrappedFile(const DeviceData& data);

/// Only the two kinds of partition can be made.
[[nodiscard]] Common::Error makeEmptyPartitionDevice(std::uint64_t kind, std::uint64_t style, DeviceData& out);

}  // namespace kel
