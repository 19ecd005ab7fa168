// The list of devices that a backup may have left in a Linux: what blkid printed then.
#pragma once

#include <map>
#include <string>

#include "common/file_object.h"

namespace RestoreAnywhere {

inline constexpr char fstabDeviceListPath[] = "etc/Quorvex/fstab_devices.meta";

/// The UUID of the file system on each device.
using FstabDeviceList = std::map<std::string, std::string>;

/// Takes the lines like `/dev/sda1: UUID="…"`, and passes over all others.
void readFstabDevicesMeta(ri_file& file, FstabDeviceList& devices);

}  // namespace RestoreAnywhere
