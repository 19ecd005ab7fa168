// What the engine tells the partitioning core, which keeps a view of the same disks. A computer that wasn't started
// with dynamic volumes has none until somebody asks for its coreComputer(), and until then none of these reads a disk.
#pragma once

#include <string>

#include "common/error.h"
#include "common/guid.h"

class lu_computer;
class stddisk;

/// The computer's list of disks has changed.
void listDisksForCore(lu_computer& computer);
/// Its disks may hold something else. A failure is only traced.
void refreshCoreComputer(lu_computer& computer);
/// Comes before the disk is destroyed. All layers go with it.
void dropCoreDisk(lu_computer& computer, stddisk& disk);

struct DiskGroup {
  Common::Guid guid;
  std::string name;
};
/// Of the computer's dynamic disks; empty when there are none. From then on the core has a view of them.
DiskGroup getDiskGroup(const lu_computer& computer);

namespace Fdisk {
/// Makes the disk a dynamic one, at once. The volumes that replace its partitions keep their ids.
[[nodiscard]] Common::Error convertToDynamic(stddisk& disk, const Common::Guid& group);
}  // namespace Fdisk
