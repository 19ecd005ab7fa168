/*
 * Takes GRUB's device and path names apart and puts them together, as text alone and without
 * looking at a disk. A name is split at its parentheses and its comma; a part that is missing
 * gives an empty text, or one of the two reserved numbers when a device is parsed.
 */
#include "boot/grub/device_names.h"

#include "common/number.h"

namespace kel {
namespace {

constexpr std::size_t none = std::string_view::npos;

bool parse(std::string_view text, std::uint64_t& number) {
  return Common::parseNumber(number, std::string(text).c_str());
}

/// From "(" up to the comma; empty without either.
std::string_view diskPartOf(std::string_view device) {
  // A missing '(' gives npos, which is never less than the comma's place, so only the comma needs
  // a test of its own.
  const std::size_t open = device.find('('), comma = device.find(',');
  return open < comma && comma != none ? device.substr(open, comma - open) : std::string_view();
}

}  // namespace

std::string grubDeviceOf(std::string_view path) {
  const std::size_t open = path.rfind('('), close = path.rfind(')');
  return open < close && close != none ? std::string(path.substr(open, close - open + 1)) : std::string();
}

std::string grubPathOf(std::string_view path) {
  const std::size_t close = path.rfind(')');
  // "(hd0,1)/boot" gives "/boot". A path with a ')' but no '(' has no device and is returned
  // whole.
  return std::string(close != none && path.find('(') != none ? path.substr(close + 1) : path);
}

// The bool serves as the count of characters to skip, so one slash goes at most, and an empty path
// stays empty.
std::string stripLeadingSlash(std::string_view path) { return std::string(path.substr(path.starts_with('/'))); }

std::string grubCfgPathOf(std::string_view prefix) {
  const std::string folder = stripLeadingSlash(grubPathOf(prefix));
  return folder + (folder.empty() || folder.ends_with('/') ? "" : "/") + grubCfgName();
}

bool sameGrubDisk(std::string_view a, std::string_view b) {
  // "(hd0,1)" and "(hd0,msdos2)" both shorten to "(hd0" and match. "(hd0)" has no comma, so it
  // matches nothing, not even itself.
  return !diskPartOf(a).empty() && diskPartOf(a) == diskPartOf(b);
}

// For "(hd0,msdos1)" the disk is what stands between "(hd" and the comma, 0, and the partition
// what follows the table word, 1. "(hd0)" leaves the partition at grubNoNumber, and "(,2)" the
// disk at grubOwnDisk. The results go through locals, so that a bad partition number doesn't leave
// a new disk number behind.
bool parseGrubDevice(std::string_view text, std::uint64_t& disk, std::uint64_t& partition) {
  constexpr std::string_view hardDisk = "(hd";
  const std::size_t comma = text.find(','), close = text.find(')');
  if (close == none || (comma != none && comma > close)) return false;

  std::uint64_t diskNumber = grubOwnDisk, partitionNumber = grubNoNumber;
  if (text.starts_with(hardDisk)) {
    if (!parse(text.substr(0, std::min(comma, close)).substr(hardDisk.size()), diskNumber)) return false;
  } else if (!text.starts_with("(,")) {
    return false;
  }
  if (comma != none && !parse(text.substr(0, close).substr(comma + 1 + grubTableWordOf(text).size()), partitionNumber))
    return false;
  disk = diskNumber;
  partition = partitionNumber;
  return true;
}

std::string_view grubTableWordOf(std::string_view device) {
  const std::size_t comma = device.find(',');
  for (const std::string_view word : {"msdos", "gpt"}) {
    if (comma != none && device.substr(comma + 1).starts_with(word)) return word;
  }
  return {};
}

std::string formatGrubDevice(std::uint32_t disk, std::uint32_t partition, std::string_view tableWord) {
  const std::string diskName = disk == grubOwnDisk ? "" : "hd" + std::to_string(disk);
  return '(' + diskName + ',' + std::string(tableWord) + std::to_string(partition) + ')';
}

Common::WString formatUInt(std::uint32_t value) { return Common::decimalText(value); }

}  // namespace kel
