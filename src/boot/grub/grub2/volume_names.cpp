#include "boot/grub/grub2/volume_names.h"

#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/grub/device_names.h"

namespace kel::Grub2 {
namespace {

constexpr std::size_t none = std::string::npos;
const std::string mapper = "mapper/";

/// What follows the word where it begins a component of the name.
std::string textBehind(const std::string& word, const std::string& name) {
  const std::size_t place = name.find(word);
  return place != none && (place == 0 || name[place - 1] == '/') ? name.substr(place + word.size()) : "";
}

}  // namespace

std::string formatDevice(const std::string& first, const std::string& second) { return '(' + first + second + ')'; }

std::string formatDevice(const std::string& first, std::uint32_t second) {
  return formatDevice(first, std::to_string(second));
}

std::string linuxNameFromGrubDevice(const std::string& device) {
  const std::size_t close = device.find(')');
  if (close == none) return {};
  const std::pair<std::string, std::string> folders[] = {{"md/", "md"}, {"lvm/", mapper}};
  for (const auto& [folder, replacement] : folders) {
    const std::size_t place = device.find(folder);
    if (place == none) continue;
    if (place + folder.size() >= close) return {};
    return replacement + stripLeadingSlash(device.substr(0, close).substr(place + folder.size()));
  }

  const std::size_t open = device.find('(');
  if (std::uint64_t disk = 0, partition = 0; open > close || parseGrubDevice(device, disk, partition)) return {};
  const std::string name = device.substr(open + 1, close - open - 1);
  return name.find('/') == none && std::ranges::count(name, '-') == 1 ? mapper + name : "";
}

std::string grubDeviceFromLinuxName(const std::string& name, std::uint32_t flags) {
  const bool withFolder = flags & DeviceNames::withFolder;
  if (const std::string volume = textBehind(mapper, name); flags & DeviceNames::lvm && !volume.empty())
    return formatDevice(withFolder ? "lvm/" : "", volume);
  if (const std::string number = textBehind("md", name); flags & DeviceNames::md && !number.empty())
    return formatDevice(withFolder ? "md/" : "md", number);
  return {};
}

bool grubDeviceOfPartition(const PartitionPtr& partition, std::string& device, std::uint32_t flags) {
  const std::string name = linuxDeviceName(partition);
  if (name.empty()) return false;
  device = grubDeviceFromLinuxName(name, flags);
  return !device.empty();
}

PartitionPtr findPartitionByGrubPath(const std::string& path, const GrubLayout& layout) {
  const std::string name = linuxNameFromGrubDevice(grubDeviceOf(path));
  PartitionPtr partition;
  const auto finds = [&](const std::string& each) {
    return layout.partitionByLinuxName(each, partition).ok() && partition;
  };
  const bool isFound =
      !name.empty() && (finds(name) || (name.starts_with(mapper) && finds(name.substr(mapper.size()))));
  return isFound ? partition : nullptr;
}

std::string grubDeviceLike(std::string_view old, std::uint32_t disk, const partition_info& partition) {
  const char* table = partition.getDisk()->getEngineValue266() == Scheme::gpt ? "gpt" : "msdos";
  return formatGrubDevice(disk, partition.getNumber(0), grubTableWordOf(old).empty() ? "" : table);
}

}  // namespace kel::Grub2
