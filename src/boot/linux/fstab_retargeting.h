// Makes the first fields of one fstab follow their partitions.
#pragma once

#include "boot/linux/file_repair.h"

namespace RestoreAnywhere {

/// Throws nothing. Where several loaders lead to one system, only the first call changes its file.
Common::Error retargetFstabOn(FileRepair& repair, const kel::PartitionPtr& root);
/// Whether it has changed the entry's spec. One that leads nowhere stays as it is, and is checked at the start as
/// before.
bool remapFstabEntry(const FileRepair& repair, const kel::PartitionPtr& root, FstabEntry& entry,
                     const Verdict& verdict);

}  // namespace RestoreAnywhere
