// What the kernel tells in /sys and /proc about disks, partitions and mounts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vx {

/// The file's text without the line feed at its end; nothing when it can't be read.
std::optional<std::string> readSmallFile(const std::string& path);
std::uint64_t readNumber(const std::string& path, std::uint64_t fallback = 0);

/// The names of this machine's disks, such as "sda", in the order in which the kernel names them.
std::vector<std::string> listDisks();

/// A device name of /sys as a path: some drivers put a "!" for a "/".
std::string devicePath(std::string_view name);

/// A partition as the kernel shows it, in bytes of its disk.
struct SystemPartition {
  std::string name;
  std::uint32_t number = 0;
  std::uint64_t first = 0, size = 0;

  bool operator==(const SystemPartition&) const = default;
};
/// Those of the disk with this folder in /sys, by number.
std::vector<SystemPartition> readPartitions(const std::string& diskFolder);

/// Places and sizes in /sys count these, whatever the disk's sector size.
inline constexpr std::uint64_t sysfsSector = 512;

/// The number under which the firmware knows the disk with this signature and size; nothing when it doesn't tell, or
/// not clearly.
std::optional<std::uint8_t> findBiosNumber(std::uint32_t signature, std::uint64_t sectors,
                                           const std::string& folder = "/sys/firmware/edd");

struct Mount {
  std::uint64_t id = 0;
  std::uint64_t device = 0;  // as stat gives it; of no real device for a file system on several disks
  std::string source, point;
};
std::vector<Mount> readMounts();
/// Where the file system on this block device is mounted, in the order in which that was done.
std::vector<std::string> mountPointsOf(std::uint64_t device, const std::vector<Mount>& mounts);
bool isSwappedOn(std::uint64_t device);

/// The device number of a block device's node; 0 when it is none.
std::uint64_t blockDeviceNumber(const std::string& path);

}  // namespace vx
