// Tells the programs of Windows that the Virtual Disk Service has brought up new volumes.
#pragma once

namespace Fdisk::Vds {

/// The answer only goes to standard error: nobody has to listen.
void announceVolumes();

}  // namespace Fdisk::Vds
