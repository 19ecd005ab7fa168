#include "boot/detection/linux_names.h"

#include <array>
#include <set>

#include "boot/files/texts.h"
#include "boot/grub/partition_root.h"
#include "boot/views/errors.h"
#include "boot/views/trace.h"

namespace kel {
namespace {

constexpr std::int32_t ideBus = 3, firstBusWithoutName = 13;

std::array<std::uint32_t, 3> positionOf(const disk_info& disk) {
  return {disk.getEngineValue246(), disk.getEngineValue247(), disk.getEngineValue248()};
}

/// a to z, then aa.
std::string lettersOf(std::size_t index) {
  constexpr std::size_t letters = 26;
  return (index < letters ? "" : lettersOf(index / letters - 1)) + static_cast<char>('a' + index % letters);
}

std::string scsiNameOf(const disk_info& disk) {
  std::set<std::array<std::uint32_t, 3>> positions;
  const ComputerPtr computer = disk.getComputer();
  const PitId pit = disk.getPitIdentifier();
  for (const DiskPtr& each : all(computer ? computer->getDisks() : nullptr)) {
    if (!pit || diskMatchesPit(pit, each)) positions.insert(positionOf(*each));
  }
  const auto own = positions.find(positionOf(disk));
  return own == positions.end() ? "" : "sd" + lettersOf(std::distance(positions.begin(), own));
}

std::string prettyNameOf(const PartitionPtr& root) {
  constexpr std::string_view key = "\nPRETTY_NAME=";
  constexpr std::size_t longest = 80;
  const std::string text = '\n' + readPartitionPath(root, "etc/os-release").value_or("");
  const std::size_t line = text.find(key);
  if (line == text.npos) return {};
  const std::string_view rest = std::string_view(text).substr(line + key.size());
  return std::string(stripQuotes(rest.substr(0, rest.find('\n')), '"').substr(0, longest));
}

}  // namespace

std::string linuxDeviceName(const PartitionPtr& partition) {
  constexpr std::string_view folder = "/dev/";
  const std::string path = narrowBytes(partition->getLinuxDeviceName());
  return path.size() > folder.size() && path.starts_with(folder) ? path.substr(folder.size())
                                                                 : linuxKernelDeviceName(partition);
}

std::string linuxKernelDeviceName(const PartitionPtr& partition) {
  const Common::WString known = partition->getSecondName();
  return known.empty() ? linuxPartitionDeviceName(partition) : narrowBytes(known);
}

std::string linuxPartitionDeviceName(const PartitionPtr& partition) {
  const DiskPtr disk = partition->getDisk();
  const std::string diskName = disk ? linuxDiskName(disk) : "";
  const std::uint32_t number = partition->getNumber(0);
  if (diskName.empty() || number == 0 || number == noPartitionNumber) return {};
  const std::string name = diskName + std::to_string(number);
  trace("Linux name of the partition: %s", name.c_str());
  return name;
}

std::string linuxDiskName(const DiskPtr& disk) {
  const auto bus = static_cast<std::int32_t>(disk->getEngineValue245());
  if (bus >= firstBusWithoutName) return {};
  const auto [controller, channel, device] = positionOf(*disk);
  const std::string name =
      bus == ideBus ? "hd" + lettersOf(2 * (2 * controller + channel) + device) : scsiNameOf(*disk);
  trace("Linux name of the disk: %s", name.c_str());
  return name;
}

Common::Error findPartitionByDeviceName(const ComputerSlice& slice, const std::string& name, PartitionPtr& partition) {
  partition = nullptr;
  for (const DiskPtr& disk : all(slice.getDisks())) {
    partition =
        findFirst(disk->getPartitions(), [&](const PartitionPtr& each) { return linuxDeviceName(each) == name; });
    if (partition) return {};
  }
  return Common::ErrorRecord::create(DetectionError::noMatch);
}

bool hasLinuxIssueFile(const PartitionPtr& partition) {
  // Where the file is made at each start, only a link to it is on the disk.
  const auto root = partition->openRootDirectory();
  return root && holdsEntry(*root, u"etc/issue");
}

Common::WString nameOfLinuxOn(const PartitionPtr& partition, const Common::WString& unknown) {
  std::vector<PartitionPtr> roots = {partition};
  if (!hasLinuxIssueFile(partition) && partition->getDisk()) {
    roots = all(partition->getDisk()->getPartitions());
    std::erase_if(roots, [](const PartitionPtr& each) { return !hasLinuxIssueFile(each); });
  }
  const Common::WString name = roots.size() == 1 ? Common::fromUtf8(prettyNameOf(roots[0])) : u"";
  return name.empty() ? unknown : name;
}

}  // namespace kel
