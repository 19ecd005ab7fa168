/*
 * Turns the device names of GRUB menus into a Location, and writes changed ones back in the old
 * spelling where it can. The text is put in parentheses, then its prefix picks the reader: disk
 * number, md, LVM or Linux device path. A path is rewritten as a disk name, through device.map
 * where that lists the disk, and goes through the disk reader too. The map is read once, when the
 * parser is made; parsing changes only the caller's Location.
 */
#include "boot/linux_menus/location_parser.h"

#include "boot/files/files.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub_config/line_reader.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/retarget_errors.h"

namespace RestoreAnywhere {
namespace {

// "hd0,1" becomes "(hd0,1)", so one set of prefixes serves both spellings. Empty text stays empty
// and ends in refuse.
std::string wrapInParentheses(const std::string& text) {
  return text.empty() || (text.front() == '(' && text.back() == ')') ? text : '(' + text + ')';
}

bool refuse(const std::string& text) {
  traceDetail(u"Unsupported grub root entry ({0}).", {text});
  return false;
}

class GrubLocationParserImpl : public GrubLocationParser {
 public:
  bool parse(const std::string& text, Location& location) const override {
    const std::string device = wrapInParentheses(text);
    // "(,msdos1)" names no disk; parseDevicePath builds such names.
    if (device.starts_with("(hd") || device.starts_with("(,")) return parseDisk(device, location);
    if (device.starts_with("(md")) return parseMd(device, location);
    if (device.starts_with("(lvm")) return parseLvm(device, location);
    return device.starts_with("(/dev/") ? parseDevicePath(device, location) : refuse(text);
  }

  bool parseDisk(const std::string& text, Location& location) const override {
    std::uint64_t disk = 0, partition = 0;
    // Location is written only after this check, so refused text leaves it untouched. The limits
    // themselves, loadersDisk and none, still pass.
    if (!kel::parseGrubDevice(text, disk, partition) || disk > Location::loadersDisk || partition > Location::none) {
      return refuse(text);
    }
    const std::string_view table = kel::grubTableWordOf(text);
    location.kind = Location::bios;
    location.disk = static_cast<std::uint32_t>(disk);
    location.partition = static_cast<std::uint32_t>(partition);
    // Without a table word the scheme stays 0, which respellDevice takes as unknown. Any word but
    // "gpt" counts as MBR.
    location.scheme = table.empty() ? 0 : table == "gpt" ? kel::Scheme::gpt : kel::Scheme::mbr;
    return true;
  }

  bool parseMd(const std::string& text, Location& location) const override {
    return parseMdDevice(kel::Grub2::linuxNameFromGrubDevice(text), location);
  }

  bool parseLvm(const std::string& text, Location& location) const override {
    return parseLvmLocation(kel::Grub2::linuxNameFromGrubDevice(text), location);
  }

  bool parseDevicePath(const std::string& text, Location& location) const override {
    const std::size_t comma = text.find(',');
    if (comma == text.npos || comma < 2) return false;
    // "(/dev/sda,msdos1)" becomes "(,msdos1)": the path is dropped and the partition kept.
    const std::string onOwnDisk = '(' + text.substr(comma);
    traceDetail(u"No device.map use {0} instead {1}.", {onOwnDisk, text});
    return parseDisk(onOwnDisk, location);
  }
};

class MappedGrubLocationParser final : public GrubLocationParserImpl {
 public:
  explicit MappedGrubLocationParser(ri_file& file) { readDeviceMap(file); }

  bool parseDevicePath(const std::string& text, Location& location) const override {
    const std::size_t comma = text.find(','), opening = text.find('(');
    if (comma == text.npos || opening > comma) return false;
    // In "(/dev/sda,msdos1)" the key is "/dev/sda". If the map gives "hd0" for it, parseDisk gets
    // "(hd0,msdos1)".
    const auto disk = deviceMap_.find(text.substr(opening + 1, comma - opening - 1));
    if (disk == deviceMap_.end()) return GrubLocationParserImpl::parseDevicePath(text, location);
    return parseDisk(text.substr(0, opening + 1) + disk->second + text.substr(comma), location);
  }

 private:
  void readDeviceMap(ri_file& file) {
    constexpr std::string_view space = " \t\n\r";
    for (std::string line; readTextLine(file, line) != noTextLine;) {
      const std::size_t opening = line.find('('), closing = line.find(')');
      // For "(hd0) /dev/sda" this is the index of "/dev/sda". Lines without a closed pair of
      // parentheses, or with nothing after it, are skipped.
      const std::size_t first =
          closing != line.npos && opening < closing ? line.find_first_not_of(space, closing + 1) : line.npos;
      if (first == line.npos) continue;
      // Where a device is listed twice, emplace keeps the first line's disk.
      deviceMap_.emplace(line.substr(first, line.find_first_of(space, first) - first),
                         line.substr(opening + 1, closing - opening - 1));
    }
  }

  std::map<std::string, std::string> deviceMap_;  // "/dev/sda" → "hd0"
};

}  // namespace

bool LocationParser::parseWithUefiMap(const std::string& text, Location& location, const UefiDiskMap& disks) const {
  if (!parse(text, location)) return false;
  // Other kinds, such as md and LVM, have no disk number to look up and pass through unchanged.
  if (location.kind == Location::bios && disks.contains(location.disk)) {
    location.kind = Location::uefiNode;
    location.uefi = makeUefiLocationSet(disks.at(location.disk));
  }
  return true;
}

ParserPtr GrubLocationParser::create(std::unique_ptr<ri_file> deviceMap) {
  // The map's text is copied while the parser is made, so the file may be closed when create
  // returns.
  const bool isUsable = deviceMap && deviceMap->getSize() <= kel::largestBootFile && !deviceMap->hasError();
  return isUsable ? std::make_shared<MappedGrubLocationParser>(*deviceMap) : std::make_shared<GrubLocationParserImpl>();
}

bool parseDeviceCommand(const Grub::Command& command, std::uint32_t& disk, UefiLocationParameters& node) {
  Grub::Arguments arguments;
  Location location;
  if (command.getArguments(arguments).failed() || arguments.size() != 2) return false;
  if (!GrubLocationParserImpl().parse(arguments[0], location) || location.disk == Location::none) return false;
  // Set before the node is read, so the caller may use it only when the result is true.
  disk = location.disk;
  return parseUefiLocation(arguments[1], node);
}

std::string respellDevice(const std::string& old, const Location& was, const Location& location) {
  constexpr std::string_view digits = "0123456789";
  // Searching from the comma skips the disk's own digits. Without a comma both are npos, and the
  // whole name is written anew.
  const std::size_t comma = old.find(','), first = old.find_first_of(digits, comma);
  const bool isSameDisk = was.isOnPlainDisk() && location.isOnPlainDisk() && was.disk == location.disk;
  if (!isSameDisk || first == old.npos) return locationGrubDeviceText(location);

  // The bare number holds for every kind of table.
  const bool isOtherTable = was.scheme && location.scheme && was.scheme != location.scheme;
  // A name without parentheses may end in its number; min then keeps substr(end) within the text.
  const std::size_t end = std::min(old.find_first_not_of(digits, first), old.size());
  // With partition 3, "(hd0,msdos1)" becomes "(hd0,msdos3)", or "(hd0,3)" when the table's kind
  // changes.
  return old.substr(0, isOtherTable ? comma + 1 : first) + std::to_string(location.partition) + old.substr(end);
}

}  // namespace RestoreAnywhere
