// Reads GRUB's names of devices: "(hd0,1)", "hd0,msdos1", "(md/0)", "(lvm/vg0-root)", "(/dev/sda,msdos1)".
#pragma once

#include "boot/grub_config/entries.h"
#include "boot/linux_mapping/location.h"
#include "common/file_object.h"

namespace RestoreAnywhere {

/// Numbers come as they stand in the text. What isn't understood leaves kind, disk and partition as they were.
class LocationParser {
 public:
  virtual ~LocationParser() = default;

  virtual bool parse(const std::string& text, Location& location) const = 0;
  /// A disk of the map is known by its node.
  bool parseWithUefiMap(const std::string& text, Location& location, const UefiDiskMap& disks) const;
};

class GrubLocationParser : public LocationParser {
 public:
  /// With GRUB's device.map, where there is one that can be read.
  static std::shared_ptr<GrubLocationParser> create(std::unique_ptr<ri_file> deviceMap = nullptr);

  // Each takes the text in parentheses.
  virtual bool parseDisk(const std::string& text, Location& location) const = 0;
  virtual bool parseMd(const std::string& text, Location& location) const = 0;
  virtual bool parseLvm(const std::string& text, Location& location) const = 0;
  /// A disk that no device.map names is taken for the loader's.
  virtual bool parseDevicePath(const std::string& text, Location& location) const = 0;
};
using ParserPtr = std::shared_ptr<GrubLocationParser>;

/// "device (hd0) HD(…)", by which GRUB legacy finds its disk under UEFI.
bool parseDeviceCommand(const Grub::Command& command, std::uint32_t& disk, UefiLocationParameters& node);

/// For the place of `old`, the text of `was`. Within a disk only the number changes, and all else stays as it is
/// spelled.
std::string respellDevice(const std::string& old, const Location& was, const Location& location);

}  // namespace RestoreAnywhere
