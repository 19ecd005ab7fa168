// Whether a Linux has a loader left, and what it takes to install one again. No loader is installed here.
#pragma once

#include "boot/grub/grub_layout.h"
#include "common/error.h"

namespace kel {

/// Whether these sectors begin with GRUB, or with a loader that we don't repair and that signs its boot sector.
bool holdsBiosLoader(const DiskPtr& disk, const SectorsPtr& sectors);
/// Whether GRUB's menu of a Linux lies there that neither a loader of its disk nor another disk's menu can start.
bool hasLostLinuxLoader(const ComputerPtr& computer, const PartitionPtr& partition);
/// Whether a BIOS started that Linux, and its disk has a GPT without the partition that such a loader lies in there.
bool lacksBiosBootPartition(const PartitionPtr& partition);
/// The next steps for the user of a Linux that has lost its loader.
Common::Error explainLostLinuxLoader(const PartitionPtr& partition);

}  // namespace kel
