// Makes the names of encrypted volumes in a Linux's /etc/crypttab follow their partitions.
#pragma once

#include "boot/linux/file_repair.h"

namespace RestoreAnywhere {

/// Throws nothing. A system without the file needs nothing.
Common::Error retargetCrypttabOn(const FileRepair& repair, const LinuxSystem& system);

}  // namespace RestoreAnywhere
