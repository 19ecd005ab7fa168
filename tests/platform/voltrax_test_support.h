// The disk library over disks that a test gives it.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/linux/voltrax.h"

/// The library runs over these disks, in the form of SALVADEX_DISKS, and ends with the object.
class GivenDisks {
 public:
  explicit GivenDisks(const std::string& disks, const std::string& faults = {}) {
    setenv("SALVADEX_DISKS", disks.c_str(), 1);
    setenv("SALVADEX_FAULTS", faults.c_str(), 1);
    VxInitInfo info;
    error = vxInitLibEx({}, info);
  }
  ~GivenDisks() {
    vxDoneLib();
    setenv("SALVADEX_DISKS", "", 1);
    setenv("SALVADEX_FAULTS", "", 1);
  }

  VxDriveHandle open(std::uint32_t number = 1) const {
    VxDriveHandle drive;
    EXPECT_EQ(vxStatus(vxOpenDrive(number, drive)), 0u);
    return drive;
  }

  Common::Error error;
};

/// All texts of a failure, as a terminal would show them.
inline std::string textOf(const Common::Error& error) {
  std::string text;
  for (Common::Error part = error; part.failed(); part = part.cause()) {
    text += (text.empty() ? "" : ": ") + Common::toUtf8(part.describe());
  }
  return text;
}

inline VxVolumeInfo infoOf(std::uint32_t volume) {
  VxVolumeHandle handle;
  VxVolumeInfo info;
  EXPECT_EQ(textOf(vxOpenVolume(volume, handle)), "");
  EXPECT_TRUE(handle && vxGetVolumeInfo(*handle, info).ok());
  return info;
}
