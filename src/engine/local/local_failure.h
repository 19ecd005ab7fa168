// What can fail between the model and the disks of the running system.
#pragma once

#include <cstdint>

#include "common/catalogue.h"
#include "common/error.h"

/// An error code with its text; 0: only the program itself can cause it, and it has none.
struct LocalFailure {
  std::uint32_t code;
  TextId text = 0;
};

Common::Error fail(LocalFailure failure, Common::Site site = {});
/// The failure with the disk library's reason as its cause. That a disk is damaged is said in plain words in between.
Common::Error addVoltraxStatus(LocalFailure failure, const Common::Error& status, Common::Site site = {});
bool isNoSuchVolumeStatus(const Common::Error& status);
