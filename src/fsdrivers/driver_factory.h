// Finds the driver that knows a volume.
#pragma once

#include "fsdrivers/framework/driver.h"

/// Null when the volume is none of its kind, or can't be used. Only in the second case it says why.
using DriverProbe = DriverPtr (*)(const VolumeSource& source, Common::Error& why);

struct FileSystemDriverFactory {
  /// Tries all drivers, and writes nothing. With null it always says why.
  static DriverPtr Probe(const VolumeSource& source, Common::Error& why);
};
