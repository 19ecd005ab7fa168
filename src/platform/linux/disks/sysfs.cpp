/*
 * Turns files and folders of /sys and /proc into disk names, partitions, mounts and device
 * numbers. The /sys side rests on readSmallFile() and readNumber(), where a missing file becomes a
 * fallback value; the tables of mounts and swap areas are read line by line and their names
 * unescaped. Paths and device numbers meet in blockDeviceNumber(), by which mountPointsOf() and
 * isSwappedOn() compare. Nothing is kept between calls, so an answer holds only for the moment of
 * reading.
 */
#include "platform/linux/disks/sysfs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <tuple>

#include "common/folder_entries.h"
#include "platform/linux/unique_fd.h"

namespace vx {
namespace {

/// Mount tables write blanks and the like as a backslash and three octal digits.
std::string unescape(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    unsigned value = 0;
    // Three more characters must follow, and all three must be octal digits: "\040" becomes a
    // blank, while "\04x" stays as it is.
    if (text[i] == '\\' && text.size() - i > 3 &&
        std::from_chars(text.data() + i + 1, text.data() + i + 4, value, 8).ptr == text.data() + i + 4) {
      out += static_cast<char>(value);
      i += 3;
    } else {
      out += text[i];
    }
  }
  return out;
}

bool isRealDisk(const std::string& name) {
  for (const char* other : {"loop", "ram", "zram", "dm-", "md", "sr"}) {
    if (name.starts_with(other)) return false;
  }
  const std::string folder = "/sys/block/" + name;
  // A size of 0 also stands for a size that can't be read. Where there is no "hidden" file the
  // fallback 0 lets the disk count as visible.
  return readNumber(folder + "/size") != 0 && readNumber(folder + "/hidden") == 0;
}

}  // namespace

std::optional<std::string> readSmallFile(const std::string& path) {
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  std::string text(4096, '\0');  // files of /sys are a page at most
  // A single read, so anything past 4096 bytes would be cut off.
  const ssize_t size = read(file.get(), text.data(), text.size());
  if (size < 0) return std::nullopt;
  text.resize(static_cast<std::size_t>(size));
  while (!text.empty() && text.back() == '\n') text.pop_back();
  return text;
}

std::uint64_t readNumber(const std::string& path, std::uint64_t fallback) {
  const auto text = readSmallFile(path);
  std::uint64_t value = 0;
  // Digits at the start are enough: "12 kB" gives 12. Text that is empty, starts with something
  // else or overflows 64 bits gives the fallback.
  if (!text || std::from_chars(text->data(), text->data() + text->size(), value).ec != std::errc()) return fallback;
  return value;
}

std::vector<std::string> listDisks() {
  std::vector<std::string> names;
  for (const auto& entry : Common::folderEntries("/sys/block")) {
    if (std::string name = entry.filename(); isRealDisk(name)) names.push_back(std::move(name));
  }
  // sdb comes before sdaa, nvme2n1 before nvme10n1.
  std::sort(names.begin(), names.end(), [](const std::string& a, const std::string& b) {
    // The first two letters keep disks of one kind together, then the shorter name wins, and only
    // names of equal length are compared as text.
    return std::make_tuple(a.substr(0, 2), a.size(), a) < std::make_tuple(b.substr(0, 2), b.size(), b);
  });
  return names;
}

std::string devicePath(std::string_view name) {
  std::string path = "/dev/" + std::string(name);
  // "cciss!c0d0" becomes "/dev/cciss/c0d0".
  std::replace(path.begin(), path.end(), '!', '/');
  return path;
}

std::vector<SystemPartition> readPartitions(const std::string& diskFolder) {
  std::vector<SystemPartition> partitions;
  // Without a slash rfind() gives npos, and npos + 1 is 0, so the whole text is taken as the name.
  const std::string disk = diskFolder.substr(diskFolder.rfind('/') + 1);
  for (const auto& entry : Common::folderEntries(diskFolder)) {
    const std::string name = entry.filename(), folder = entry;
    if (!name.starts_with(disk)) continue;
    // Folders without a "partition" file read as 0 and are passed over, as partitions count from
    // 1.
    const auto number = static_cast<std::uint32_t>(readNumber(folder + "/partition"));
    if (number == 0) continue;
    partitions.push_back(
        {name, number, readNumber(folder + "/start") * sysfsSector, readNumber(folder + "/size") * sysfsSector});
  }
  std::sort(partitions.begin(), partitions.end(), [](const auto& a, const auto& b) { return a.number < b.number; });
  return partitions;
}

std::optional<std::uint8_t> findBiosNumber(std::uint32_t signature, std::uint64_t sectors, const std::string& folder) {
  std::optional<std::uint8_t> found;
  for (const auto& entry : Common::folderEntries(folder)) {
    // int13_dev80 with the files mbr_signature ("0x1b2c3d4e") and sectors
    const std::string name = entry.filename();
    unsigned number = 0;
    // The 9 skips "int13_dev", so that "80" is read as hexadecimal 0x80. The firmware numbers hard
    // disks from there on.
    if (!name.starts_with("int13_dev") || std::sscanf(name.c_str() + 9, "%x", &number) != 1 || number < 0x80 ||
        number > 0xFF)
      continue;
    const std::string text = readSmallFile(entry / "mbr_signature").value_or("");
    // Without the test for empty text a missing signature would be read as 0 and match a disk
    // whose signature is 0.
    if (text.empty() || std::strtoul(text.c_str(), nullptr, 16) != signature) continue;
    if (readNumber(entry / "sectors") != sectors) continue;
    // Two disks with the same signature and size can't be told apart, so neither number is given.
    if (found) return std::nullopt;
    found = static_cast<std::uint8_t>(number);
  }
  return found;
}

std::vector<Mount> readMounts() {
  std::vector<Mount> mounts;
  std::ifstream table("/proc/self/mountinfo");
  for (std::string line; std::getline(table, line);) {
    // 36 35 98:0 /mnt1 /mnt2 rw,noatime master:1 - ext3 /dev/root rw
    std::istringstream fields(line);
    Mount mount;
    std::uint64_t parent = 0;
    unsigned major = 0, minor = 0;
    char colon = 0;
    std::string root, word;
    fields >> mount.id >> parent >> major >> colon >> minor >> root >> mount.point;
    // The number of optional fields such as "master:1" varies; the "-" ends them. In a line
    // without it the stream runs out here, and the next test drops the line.
    while (fields >> word && word != "-") {
    }
    // The word is the file system's type, which is read only to reach the source behind it.
    if (!(fields >> word >> mount.source)) continue;
    mount.device = makedev(major, minor);
    mount.point = unescape(mount.point);
    mount.source = unescape(mount.source);
    mounts.push_back(std::move(mount));
  }
  return mounts;
}

std::vector<std::string> mountPointsOf(std::uint64_t device, const std::vector<Mount>& mounts) {
  std::vector<std::string> points;
  for (const Mount& mount : mounts) {
    // File systems such as btrfs show a device with major number 0 that belongs to no disk, so
    // their source is looked up instead. Sources outside /dev, such as "tmpfs", are not looked up.
    const bool isHere = mount.device == device || (major(mount.device) == 0 && mount.source.starts_with("/dev/") &&
                                                   blockDeviceNumber(mount.source) == device);
    if (isHere) points.push_back(mount.point);
  }
  return points;
}

bool isSwappedOn(std::uint64_t device) {
  std::ifstream table("/proc/swaps");
  std::string line;
  std::getline(table, line);  // the headings
  while (std::getline(table, line)) {
    // The first column is the path, whose own blanks are escaped. A swap file is no block device,
    // so it yields 0 and matches no real one.
    if (blockDeviceNumber(unescape(line.substr(0, line.find(' ')))) == device) return true;
  }
  return false;
}

std::uint64_t blockDeviceNumber(const std::string& path) {
  struct stat status {};
  // The number is that of the device the node stands for (st_rdev), not of the file system that
  // holds the node (st_dev). Links are followed.
  return stat(path.c_str(), &status) == 0 && S_ISBLK(status.st_mode) ? status.st_rdev : 0;
}

}  // namespace vx
