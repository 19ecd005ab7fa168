// The names that Linux gives software RAID and logical volumes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "boot/linux_mapping/location.h"
#include "common/error.h"

namespace RestoreAnywhere {

/// Empty pieces are kept.
std::vector<std::string> splitAt(std::string_view text, char separator);

/// "md127". The location stays as it is for any other name.
bool parseMdDevice(const std::string& name, Location& location);

/// "/dev/vg0/root", "/dev/mapper/vg0-root", "vg0/root" or "vg0-root".
Common::Error parseLvmDevice(const std::string& path, std::string& vg, std::string& lv);
bool parseLvmLocation(const std::string& path, Location& location);

// The device mapper joins group and volume by a hyphen, and doubles those within them.
std::string escapeDeviceMapperPart(std::string_view text);
std::string deviceMapperName(std::string_view vg, std::string_view lv);
Common::Error splitDmName(std::string name, std::string& vg, std::string& lv);
/// Takes it off the name, unless it is the last.
std::string nextDmNamePart(std::string& name);

}  // namespace RestoreAnywhere
